// Headlines of the status bar: the newest articles on companies.
#include <dvex/ssxw.h>

#include "services/Service.h"

namespace service
{
// The newest 20 articles on companies, numbered from 1.
static json::Value headlines (const Library& library)
{
    constexpr size_t count = 20;
    json::Object items;
    int number = 0;
    for (const auto& article : library.articles.latest (market::Subject::news, 0, count).articles)
    {
        auto day = market::dateText (article.time);
        std::erase (day, '-');
        items.add (std::to_string (++number), json::Object { { "gpdm", article.code }, { "xwrq", day },
                                                             { "xwbt", article.title }, { "url", article.link } });
    }
    return items;
}

// Pushes the headlines when an article on a company was written since the last times.
static void watch (Library& library, const Arguments& arguments, CheckTimes times);
static Feed news { "ssxw", watch };

static void watch (Library& library, const Arguments& arguments, CheckTimes times)
{
    if (! library.articles.codesSince (market::Subject::news, times.lastCheck + 1).empty())
        news.pushToSubscribers (arguments, json::Object { { "ShangShiGongSiXinWen", headlines (library) } }.text());
}
}

void ssxw::get (JsonCallback callback)
{
    service::answer ("ssxw::get", {}, std::move (callback),
                     [] (service::Library& library) { return service::nodeMessage ("/news", service::headlines (library).text); });
}
void ssxw::subscribe (JsonCallback callback) { service::news.subscribe ({}, std::move (callback)); }
void ssxw::unsubscribe() { service::news.unsubscribe ({}); }
