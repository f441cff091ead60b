#include "info/NewsListData.h"

#include <dvex/news.h>

#include "QZ_Common/Json.h"

static int pageOfRow (int row) { return 1 + row / CGongGaoData::pageSize; }      // the server counts pages from 1

// Fetches a page of the newest announcements or research papers.
static void fetchArticles (CGongGaoData::Kind kind, int page, JsonCallback callback)
{
    const std::vector<std::string> noFilter;
    const auto fetch = kind == CGongGaoData::Kind::papers ? dvex::getResearchPapers : dvex::getAnnouncements;
    const auto passOn = [callback] (const std::string& articles, const auto& /*filter*/, auto status) { callback (articles, /*unused*/ {}, status); };
    fetch (noFilter, page, passOn, CGongGaoData::pageSize);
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
    loadPage (number);
    const bool hasNextPage = number * pageSize < numRows;
    if (hasNextPage)
        loadPage (number + 1);
}

void CGongGaoData::refresh()
{
    for (auto& [number, page] : pages)
        page.needsLoading = true;
}

// The server sends the long list of articles in pages. Loads one of them, unless it is up to date.
void CGongGaoData::loadPage (int number)
{
    auto& page = pages[number];
    if (! page.needsLoading)
        return;
    page.needsLoading = false;

    // The page was asked for before: its question to the server is repeated.
    if (page.question != nullptr)
        return page.question->askAgain();

    const auto take = [this, number] (const juce::var& answer) { takePage (number, answer); };
    page.question = std::make_unique<LibraryQuestion> (take, [this] { tellFailure(); });
    page.question->ask ([this, number] (JsonCallback callback) { fetchArticles (kind, number, std::move (callback)); });
}

// Whether the server has sent the articles of a page. Only a page behind the end of the list may be empty.
static bool isComplete (const juce::var& answer, int pageNumber)
{
    const auto content = answer["data"];
    const bool isValid = readBool (answer, "state") && content["list"].isArray();
    const bool isBehindEnd = readInt (content, "total") <= (pageNumber - 1) * CGongGaoData::pageSize;
    return isValid && (isBehindEnd || ! readElements (content, "list").isEmpty());
}

// The server sends the long list of articles in pages. Takes over the articles of one page.
void CGongGaoData::takePage (int number, const juce::var& answer)
{
    auto& page = pages[number];
    if (! isComplete (answer, number))
        return page.question->askAgainLater();

    page.records.clear();
    for (const auto& article : readElements (answer["data"], "list"))
        page.records.push_back ({ .id = readText (article, "id"), .secName = readText (article, "secName"), .title = readText (article, "title"),
                                  .date = readText (article, "date"), .link = readText (article, "link"), .content = readText (article, "content") });

    // If the whole list has another length than before, articles have moved from one page to another.
    page.lengthOfList = readInt (answer["data"], "total");
    numRows = juce::jlimit (0, mostRows, page.lengthOfList);
    markOutdatedPages (page.lengthOfList);
    if (listener != nullptr)
        listener->listArrived();
}

// The server sends the long list of articles in pages. When the length of the list changes, articles move from one page
// to another. Pages that came before are then loaded again when they are needed.
void CGongGaoData::markOutdatedPages (int lengthOfList)
{
    // A page that hasn't come yet can't be outdated.
    for (auto& [number, page] : pages)
        if (page.question->isAnswered() && page.lengthOfList != lengthOfList)
            page.needsLoading = true;
}
