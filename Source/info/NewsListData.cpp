#include "info/NewsListData.h"

#include <dvex/news.h>

#include "QZ_Common/Json.h"

juce::String CGongGaoData::getKindName() const { return kind == Kind::papers ? "研报"_s : "公告"_s; }

const NewsListRecord* CGongGaoData::getRecord (int row) const
{
    const auto page = pages.find (row / pageSize + 1);   // pages are counted from 1
    if (! juce::isPositiveAndBelow (row, numRows) || page == pages.end())
        return nullptr;
    const auto& records = page->second.records;
    const auto rowOfPage = static_cast<size_t> (row % pageSize);
    return rowOfPage < records.size() ? &records[rowOfPage] : nullptr;
}

// Asks for the page with this row, and for the next one, to which the user may scroll.
void CGongGaoData::request (int row)
{
    const int number = juce::jmax (0, row) / pageSize + 1;
    requestPage (number);
    const bool hasNextPage = number * pageSize < numRows;
    if (hasNextPage)
        requestPage (number + 1);
}

// Asks for a page, unless that was done since the last refresh.
void CGongGaoData::requestPage (int number)
{
    auto& page = pages[number];
    if (page.version == version)
        return;
    page.version = version;
    if (page.question != nullptr)
        return page.question->askAgain();

    page.question = std::make_unique<LibraryQuestion> ([this, number] (const juce::var& answer) { read (number, answer); }, [this]
    {
        if (listener != nullptr)
            listener->listFailed();
    });
    page.question->ask ([number, papers = kind == Kind::papers] (JsonCallback callback)
    {
        const auto ask = papers ? dvex::getResearchPapers : dvex::getAnnouncements;
        ask ({}, number, [callback = std::move (callback)]
            (const std::string& json, const std::vector<std::string>&, dvex::getter_indicator status)
        {
            callback (json, {}, status);
        }, pageSize);
    });
}

// The server's answer with the articles of a page. An answer without articles counts only behind the last one; else the page is asked
// for again later.
void CGongGaoData::read (int number, const juce::var& answer)
{
    auto& page = pages[number];
    const auto content = answer["data"];
    const int total = readInt (content, "total");
    const auto rows = readElements (content, "list");
    const bool isValid = readBool (answer, "state") && content["list"].isArray();
    const bool lacksArticles = rows.isEmpty() && total > (number - 1) * pageSize;
    if (! isValid || lacksArticles)
        return page.question->askAgainLater();

    page.records.clear();
    for (const auto& row : rows)
        page.records.push_back ({ .id = readText (row, "id"), .secName = readText (row, "secName"), .title = readText (row, "title"),
                                  .date = readText (row, "date"), .link = readText (row, "link"), .content = readText (row, "content") });
    numRows = juce::jlimit (0, mostRows, total);

    // If the number of articles has changed, new ones have moved the rows of pages that came earlier. These pages are asked for again.
    page.total = total;
    for (auto& [otherNumber, otherPage] : pages)
        if (otherPage.total != total && ! otherPage.question->isWaiting())
            otherPage.version = neverAsked;
    if (listener != nullptr)
        listener->listArrived();
}
