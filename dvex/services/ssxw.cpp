// Headlines of the status bar: the newest articles on companies.
#include <dvex/ssxw.h>

#include "services/Service.h"

namespace service
{
// Makes records of the newest articles on companies. Their titles run through the status bar of the program, and a click
// opens the article.
static json::Object headlines (const Library& library)
{
    constexpr size_t first = 0, count = 20;
    std::vector<json::Value> records;

    // The keys are abbreviated Chinese: code of the company (gpdm), date (xwrq) and title (xwbt).
    for (const auto& article : library.articles.latest (market::Subject::news, first, count).articles)
        records.push_back (json::Object { { "gpdm", article.code }, { "xwrq", market::compactDateText (article.time) },
                                          { "xwbt", article.title }, { "url", article.link } });
    return keyedByNumber (records);
}

static Feed news { "ssxw", [] (Library& library, const Arguments& subscription, CheckTimes times)
{
    const auto companiesInNews = library.articles.codesSince (market::Subject::news, times.lastCheck + 1);
    if (! companiesInNews.empty())
        news.pushToSubscribers (subscription, json::Object { { "ShangShiGongSiXinWen", headlines (library) } }.text());
} };
}

void companyNews::get (JsonCallback callback)
{
    service::answer ("ssxw::get", {}, std::move (callback),
                     [] (service::Library& library) { return service::nodeMessage ("/news", service::headlines (library).text()); });
}
void companyNews::subscribe (JsonCallback callback) { service::news.subscribe ({}, std::move (callback)); }
void companyNews::unsubscribe() { service::news.unsubscribe ({}); }
