#include "info/NewsListData.h"

#include <dvex/news.h>

#include "QZ_Common/Json.h"

static int pageOfRow (int row) { return 1 + row / CGongGaoData::pageSize; }      // the server counts pages from 1

// Asks the server for a page of the articles on all securities.
static void askForPage (CGongGaoData::Kind kind, int number, JsonCallback callback)
{
    const auto ask = kind == CGongGaoData::Kind::papers ? dvex::getResearchPapers : dvex::getAnnouncements;
    const std::vector<std::string> allSecurities;
    const auto passOn = [callback = std::move (callback)] (const auto& json, const auto&, auto status) { callback (json, {}, status); };
    ask (allSecurities, number, passOn, CGongGaoData::pageSize);
}

juce::String CGongGaoData::getKindName() const { return kind == Kind::papers ? "研报"_s : "公告"_s; }

const NewsListRecord* CGongGaoData::getRecord (int row) const
{
    const auto page = pages.find (pageOfRow (row));
    if (! juce::isPositiveAndBelow (row, numRows) || page == pages.end())
        return nullptr;
    const auto& records = page->second.records;
    const auto rowOfPage = static_cast<size_t> (row % pageSize);
    return rowOfPage < records.size() ? &records[rowOfPage] : nullptr;
}

// Asks for the page with this row, and for the next one, to which the user may scroll.
void CGongGaoData::request (int row)
{
    const int number = pageOfRow (juce::jmax (0, row));
    requestPage (number);
    const bool hasNextPage = number * pageSize < numRows;
    if (hasNextPage)
        requestPage (number + 1);
}

void CGongGaoData::refresh()
{
    for (auto& [number, page] : pages)
        page.isRequested = false;
}

// Asks for the articles of a page, unless that was done since the last refresh.
void CGongGaoData::requestPage (int number)
{
    auto& page = pages[number];
    if (page.isRequested)
        return;
    page.isRequested = true;
    if (page.question != nullptr)
        return page.question->askAgain();

    page.question = std::make_unique<LibraryQuestion> ([this, number] (const juce::var& answer) { takePage (number, answer); },
                                                       [this] { tellFailure(); });
    page.question->ask ([this, number] (JsonCallback callback) { askForPage (kind, number, std::move (callback)); });
}

// The server has sent the articles of a page. If articles are missing, the page is asked for again later.
void CGongGaoData::takePage (int number, const juce::var& answer)
{
    auto& page = pages[number];
    const auto content = answer["data"];
    const auto articles = readElements (content, "list");
    const int totalOfAllPages = readInt (content, "total"), totalOfEarlierPages = (number - 1) * pageSize;
    const bool areArticlesMissing = articles.isEmpty() && totalOfAllPages > totalOfEarlierPages;
    const bool isAnswerValid = readBool (answer, "state") && content["list"].isArray();
    if (areArticlesMissing || ! isAnswerValid)
        return page.question->askAgainLater();

    page.records.clear();
    for (const auto& article : articles)
        page.records.push_back ({ .id = readText (article, "id"), .secName = readText (article, "secName"),
                                  .title = readText (article, "title"), .date = readText (article, "date"),
                                  .link = readText (article, "link"), .content = readText (article, "content") });
    page.totalWhenRead = totalOfAllPages;
    numRows = juce::jlimit (0, mostRows, totalOfAllPages);

    // New articles move all others to later rows. Pages that were read before the new articles came will be asked for again.
    for (auto& [otherNumber, otherPage] : pages)
        if (otherPage.question->isAnswered() && otherPage.totalWhenRead != totalOfAllPages)
            otherPage.isRequested = false;
    if (listener != nullptr)
        listener->listArrived();
}
