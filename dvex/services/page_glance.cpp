// What stands beside lists about the security that is chosen there.
#include <algorithm>

#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "market/TradeAt.h"
#include "services/PageFigures.h"

namespace service
{
using market::fixedText, market::moneyText;

static std::vector<FigureTable::Fact> factsOf (const market::Exchange& exchange, const v1::ObjInfo& info)
{
    const auto [quote, flows, orders, isCleared] = exchange.moment (info.code);
    const bool isShare = exchange.findBlock (info.code) == nullptr;
    std::vector<FigureTable::Fact> facts;
    if (quote.last > 0)                                  // before the first trade, five days would be four
    {
        facts = { percentFact ("5日涨跌", 100 * quote.change5Days),
                  isShare ? FigureTable::Fact { "换手率", fixedText (quote.turnover, 2) + "%" } : FigureTable::Fact { "上涨 / 下跌", std::to_string (quote.rising) + " / " + std::to_string (quote.falling) } };
        if (flows.mainNet5Days != 0)                     // 0: a B share
        {
            facts.push_back (moneyFact ("主力净额", static_cast<double> (flows.mainNet)));
            facts.push_back (moneyFact ("5日主力净额", static_cast<double> (flows.mainNet5Days)));
        }
    }
    if (isShare)
    {
        facts.push_back ({ "市盈率", quote.pe > 0 ? fixedText (quote.pe, 2) : quote.pe < 0 ? "亏损" : "--" });
        facts.push_back ({ "总市值", moneyText (quote.totalValue) });
    }
    return facts;
}

json::Value makeGlance (Library& library, const std::string& code, const std::string& ranking)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    constexpr size_t shownBars = 60, averagedBars = 20, shownArticles = 5;
    json::Array bars, articles, background;
    using market::Subject;
    std::vector<market::Article> written;                // only what is shown: each one looks up the trade of its time
    for (const auto subject : { Subject::news, Subject::announcement, Subject::research, Subject::focus, Subject::markets })
        std::ranges::move (library.articles.latest (subject, 0, shownArticles, { info->code }).articles, std::back_inserter (written));
    std::ranges::stable_sort (written, std::greater(), &market::Article::time);
    written.resize (std::min (written.size(), shownArticles));
    for (const auto& article : written)
        articles.add (articleCard (article));
    for (const auto& bar : exchange.bars (info->code, market::dayPeriod, shownBars + averagedBars, exchange.now() + market::secondsPerDay, market::Adjustment::forward))
        bars.add (dayRecord (bar, *info));
    for (const auto& table : makeBackground (library, ranking, info->code))
        background.add (table.toJson());
    json::Object answer { { "code", info->code }, { "name", info->name }, { "bars", bars }, { "facts", toJson (factsOf (exchange, *info)) }, { "articles", articles },
                          { "background", background } };
    if (const auto* industry = industryOf (exchange, info->code))
        answer.add ("industry", stockCard (exchange, industry->code));
    return answer;
}
}
