// What was written about one security, by the day bar it belongs to.
#include <dvex/news.h>

#include "services/Service.h"

static v1::NewsOfDays newsOf (const service::Library& library, const std::string& code)
{
    v1::NewsOfDays days;
    const auto tradingDays = library.exchange.tradingDays();
    for (const auto& article : library.articles.ofSecurity (code))
    {
        // News of a closed day stands on the next trading day.
        const auto day = std::lower_bound (tradingDays.begin(), tradingDays.end(), market::beijingMidnight (article.time));
        if (day != tradingDays.end() && *day <= library.exchange.currentDay())
            days[static_cast<uint64_t> (*day) * 1000].emplace_back (article.title, article.link);
    }
    return days;
}

void v1::QZdata_getNews (const std::string& code, NewsCallback callback)
{
    const auto library = service::Library::running();
    if (! library || ! callback)
        return;
    library->request ("v1::QZdata_getNews", { code }, [&owner = *library, code, callback = std::move (callback)] (const runtime::Fate& fate)
    {
        callback (code, fate.kind == runtime::Fate::Kind::normal ? newsOf (owner, code) : v1::NewsOfDays());
    });
}
