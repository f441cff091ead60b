// What was written: about one security by the day bar it belongs to, and page by page.
#include <dvex/news.h>

#include "services/Service.h"

// The news about one security by the day on which a chart marks them. The days are in milliseconds.
static v1::NewsOfDays newsOf (const service::Library& library, const std::string& code)
{
    constexpr size_t yearOfBars = 260;
    const auto& exchange = library.exchange;
    std::vector<int64_t> barDays;
    for (const auto& bar : exchange.dayBars (code, yearOfBars, exchange.currentDay()))
        barDays.push_back (bar.time);
    barDays.push_back (exchange.currentDay());           // the bars above end with the day before

    v1::NewsOfDays days;
    for (const auto& article : library.articles.ofSecurity (code))
    {
        // News of a weekend or of a suspension stands on the next day with trade.
        const auto written = market::beijingMidnight (article.time);
        const auto day = std::lower_bound (barDays.begin(), barDays.end(), written);
        if (day != barDays.end() && written >= barDays.front())
            days[static_cast<uint64_t> (*day) * 1000].emplace_back (article.title, article.link);
    }
    return days;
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
static json::Value write (const market::Article& article)
{
    const bool paper = article.subject == market::Subject::research;
    const auto page = "http://news.tarnwick.test/soft_news/" + std::string (paper ? "info_3.0" : "info_gg_3.0") + ".html?url=" + article.link;
    return json::Object { { "id", article.id }, { "secCode", article.code }, { "secName", paper ? "" : article.name }, { "title", article.title },
                          { "date", market::timeText (article.time) }, { "sources", article.source }, { "link", page }, { "abs", "" },
                          { "researcherName", article.author }, { "researchOrgShortName", paper ? article.source : "" },
                          { "classiName", paper ? "个股研报" : "公司公告" }, { "content", paper ? article.link : "" } };
}

// Answers one page of the newest announcements or research papers on some shares.
static void answerList (const std::string& call, market::Subject subject, const std::vector<std::string>& codes, int page,
                        CodesCallback callback, int pageSize)
{
    answer (call, { runtime::joined (codes, ","), std::to_string (page), std::to_string (pageSize) },
            forCodes (std::move (callback), codes), [=] (Library& library)
    {
        if (page < 1 || pageSize < 1)
            throw std::invalid_argument ("there is no such page");
        const auto size = static_cast<size_t> (pageSize);
        const auto part = library.articles.latest (subject, (static_cast<size_t> (page) - 1) * size, size, codes);
        json::Array list;
        for (const auto& article : part.articles)
            list.add (write (article));
        return json::Object { { "state", true }, { "data", json::Object { { "pageNum", page }, { "pageSize", pageSize }, { "total", part.total },
                                                                          { "pages", (part.total + size - 1) / size }, { "list", list } } } }.text();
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
