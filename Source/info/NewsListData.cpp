#include "info/NewsListData.h"

#include <dvex/news.h>

#include "QZ_Common/Json.h"

juce::String CGongGaoData::getKindName() const { return kind == Kind::papers ? "研报"_s : "公告"_s; }

const NewsListRecord* CGongGaoData::getRecord (int row) const
{
    const auto page = pages.find (row / pageSize + 1);
    const auto place = static_cast<size_t> (row % pageSize);
    return juce::isPositiveAndBelow (row, numRows) && page != pages.end() && place < page->second.records.size()
         ? &page->second.records[place]
         : nullptr;
}

void CGongGaoData::request (int row)
{
    const int number = juce::jmax (0, row) / pageSize + 1;
    requestPage (number);
    if (number * pageSize < numRows)
        requestPage (number + 1);
}

void CGongGaoData::requestPage (int number)
{
    auto& page = pages[number];
    if (std::exchange (page.version, version) == version)
        return;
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

void CGongGaoData::read (int number, const juce::var& answer)
{
    auto& page = pages[number];
    const auto content = answer["data"];
    const int total = readInt (content, "total");
    const auto rows = readElements (content, "list");
    if (! readBool (answer, "state") || ! content["list"].isArray() || (rows.isEmpty() && total > (number - 1) * pageSize))
        return page.question->askAgainLater();

    page.records.clear();
    for (const auto& row : rows)
        page.records.push_back ({ .id = readText (row, "id"), .secName = readText (row, "secName"), .title = readText (row, "title"),
                                  .date = readText (row, "date"), .link = readText (row, "link"), .content = readText (row, "content") });
    numRows = juce::jlimit (0, mostRows, total);
    page.total = total;
    for (auto& [other, earlier] : pages)
        if (earlier.total != total && ! earlier.question->isWaiting())
            earlier.version = 0;                         // newer articles have moved its rows further down
    if (listener != nullptr)
        listener->listArrived();
}
