// What was written: about one security by the day bar it belongs to, and page by page.
#include <dvex/news.h>

#include <ranges>

#include "services/Service.h"

// The days in the chart of a security: its last 260 days before today, and today.
static std::vector<int64_t> daysOfChart (const market::Exchange& exchange, const std::string& code)
{
    const auto today = exchange.currentDay();
    std::vector<int64_t> days;
    for (const auto& bar : exchange.dayBars (code, 260, today))
        days.push_back (bar.time);
    days.push_back (today);
    return days;
}

// Finds the news that is marked in the chart of a security, by the day at which the mark stands. The chart only has
// days with trade, so news of a weekend is marked on the next of them.
static v1::NewsOfDays newsByDay (const service::Library& library, const std::string& code)
{
    const auto days = daysOfChart (library.exchange, code);
    v1::NewsOfDays news;
    for (const auto& article : library.articles.ofSecurity (code))
    {
        const auto dayOfArticle = market::beijingMidnight (article.time);

        // The first day in the chart from the article on. If the article is newer than all of them, there is none.
        const auto markedDay = std::ranges::lower_bound (days, dayOfArticle);
        const bool isInChart = dayOfArticle >= days.front() && markedDay != days.end();

        // The result has its days in milliseconds, unlike all other times here.
        constexpr uint64_t millisecondsPerSecond = 1000;
        if (isInChart)
            news[static_cast<uint64_t> (*markedDay) * millisecondsPerSecond].emplace_back (article.title, article.link);
    }
    return news;
}

// Simulates a request to a server for the news that the chart of a security marks. If the request fails, the answer is empty.
void v1::QZdata_getNews (const std::string& code, NewsCallback callback)
{
    const auto library = service::Library::running();
    if (! library || ! callback)
        return;
    library->request ("v1::QZdata_getNews", { code }, [&running = *library, code, callback = std::move (callback)] (const runtime::Outcome& outcome)
    {
        callback (code, outcome.kind == runtime::Outcome::Kind::normal ? newsByDay (running, code) : v1::NewsOfDays());
    });
}

namespace service
{
// Describes an article for one of two lists in the program: announcements of companies ("公司公告"), and research papers,
// in which analysts judge a company ("个股研报").
static json::Value recordOf (const market::Article& article)
{
    const bool isPaper = article.subject == market::Subject::research;

    // The address of a web page that shows the article. The program opens this page for an announcement.
    const std::string pageName = isPaper ? "info_3.0" : "info_gg_3.0";
    const std::string webPage = "http://news.tarnwick.test/soft_news/" + pageName + ".html?url=" + article.link;

    // For a paper, the program ignores `webPage`, and only needs the name of the document.
    const std::string documentOfPaper = isPaper ? article.link : "";

    // The list of papers writes "secName" before each title. These titles already begin with the name of the company.
    const std::string companyBeforeTitle = isPaper ? "" : article.name;

    // No article has an abstract ("abs").
    return json::Object { { "id", article.id }, { "secCode", article.code }, { "secName", companyBeforeTitle },
                          { "title", article.title }, { "date", market::timeText (article.time) }, { "sources", article.source },
                          { "link", webPage }, { "abs", "" },
                          { "researcherName", article.author }, { "researchOrgShortName", isPaper ? article.source : "" },
                          { "classiName", isPaper ? "个股研报" : "公司公告" }, { "content", documentOfPaper } };
}

// Writes one page of a list of articles, the newest first. The first page has the number 1.
static std::string writePage (const market::Articles& articles, market::Subject subject, const std::vector<std::string>& codes,
                              int page, int pageSize)
{
    if (page < 1 || pageSize < 1)
        throw std::invalid_argument ("there is no such page");
    const auto size = static_cast<size_t> (pageSize);
    const auto articlesBefore = (static_cast<size_t> (page) - 1) * size;
    const auto found = articles.latest (subject, articlesBefore, size, codes);
    const auto pages = (found.total + size - 1) / size;
    const json::Object data { { "pageNum", page }, { "pageSize", pageSize }, { "total", found.total }, { "pages", pages },
                              { "list", json::Array (found.articles | std::views::transform (recordOf)) } };
    return json::Object { { "state", true }, { "data", data } }.text();
}

// Answers a request of the program for one page of a list: announcements of companies, or research papers on them, the
// newest first. `codes` says which companies; if it is empty, all of them count.
static void answerList (const std::string& call, market::Subject subject, const std::vector<std::string>& codes, int pageNumber,
                        CodesCallback callback, int pageSize)
{
    const Arguments argumentsForLog { runtime::joined (codes, ","), std::to_string (pageNumber), std::to_string (pageSize) };

    // writePage() runs later, on another thread. The callback gets the text of the page, and also `codes`, so that the
    // caller knows which of his requests this answers.
    answer (call, argumentsForLog, toTextCallback (std::move (callback), codes),
            [=] (Library& library) { return writePage (library.articles, subject, codes, pageNumber, pageSize); });
}
}

// 公告: announcements of companies.
void dvex::QZdata_getGongGao (const std::vector<std::string>& codes, int page, CodesCallback callback, int pageSize)
{
    service::answerList ("dvex::QZdata_getGongGao", market::Subject::announcement, codes, page, std::move (callback), pageSize);
}

// 研报: research papers on companies.
void dvex::QZdata_getYanBao (const std::vector<std::string>& codes, int page, CodesCallback callback, int pageSize)
{
    service::answerList ("dvex::QZdata_getYanBao", market::Subject::research, codes, page, std::move (callback), pageSize);
}
