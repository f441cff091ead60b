// What was written: about one security by the day bar it belongs to, and page by page.
#include <dvex/news.h>

#include <ranges>

#include "services/Service.h"

// The news about one security by the days on which its chart marks them. These days are in milliseconds.
static v1::NewsOfDays newsOf (const service::Library& library, const std::string& code)
{
    constexpr size_t barsOfYear = 260;
    const auto& exchange = library.exchange;
    std::vector<int64_t> days;                           // with a bar in the chart
    for (const auto& bar : exchange.dayBars (code, barsOfYear, exchange.currentDay()))           // up to yesterday
        days.push_back (bar.time);
    days.push_back (exchange.currentDay());

    v1::NewsOfDays news;
    for (const auto& article : library.articles.ofSecurity (code))
    {
        // News of a weekend or of a suspension stands on the next day with trade, which may be still to come.
        const auto dayOfArticle = market::beijingMidnight (article.time);
        const auto markedDay = std::ranges::lower_bound (days, dayOfArticle);
        const bool isOnChart = dayOfArticle >= days.front() && markedDay != days.end();
        if (isOnChart)
            news[static_cast<uint64_t> (*markedDay) * 1000].emplace_back (article.title, article.link);
    }
    return news;
}

// Sends the news that a security's chart marks. If the request fails, there are no marks.
void v1::QZdata_getNews (const std::string& code, NewsCallback callback)
{
    const auto library = service::Library::running();
    if (! library || ! callback)
        return;
    library->request ("v1::QZdata_getNews", { code }, [&owner = *library, code, callback = std::move (callback)] (const runtime::Outcome& outcome)
    {
        callback (code, outcome.kind == runtime::Outcome::Kind::normal ? newsOf (owner, code) : v1::NewsOfDays());
    });
}

namespace service
{
// An announcement or a research paper as the program's lists read it.
static json::Value recordOf (const market::Article& article)
{
    const bool isPaper = article.subject == market::Subject::research;
    const std::string page = isPaper ? "info_3.0" : "info_gg_3.0";
    return json::Object { { "id", article.id }, { "secCode", article.code }, { "secName", isPaper ? "" : article.name },
                          { "title", article.title }, { "date", market::timeText (article.time) }, { "sources", article.source },
                          { "link", "http://news.tarnwick.test/soft_news/" + page + ".html?url=" + article.link }, { "abs", "" },
                          { "researcherName", article.author }, { "researchOrgShortName", isPaper ? article.source : "" },
                          { "classiName", isPaper ? "个股研报" : "公司公告" }, { "content", isPaper ? article.link : "" } };
}

// Answers one page of the newest announcements or research papers on some shares. The first page has the number 1.
static void answerList (const std::string& call, market::Subject subject, const std::vector<std::string>& codes, int page,
                        CodesCallback callback, int pageSize)
{
    answer (call, { runtime::joined (codes, ","), std::to_string (page), std::to_string (pageSize) },
            toTextCallback (std::move (callback), codes), [=] (Library& library)
    {
        if (page < 1 || pageSize < 1)
            throw std::invalid_argument ("there is no such page");
        const auto size = static_cast<size_t> (pageSize);
        const auto articlesBefore = (static_cast<size_t> (page) - 1) * size;
        const auto found = library.articles.latest (subject, articlesBefore, size, codes);
        const auto pages = (found.total + size - 1) / size;              // the last one may be shorter
        const json::Object data { { "pageNum", page }, { "pageSize", pageSize }, { "total", found.total }, { "pages", pages },
                                  { "list", json::Array (found.articles | std::views::transform (recordOf)) } };
        return json::Object { { "state", true }, { "data", data } }.text();
    });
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
