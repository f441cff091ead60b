// What stands beside lists about the security that is chosen there.
#include <ranges>

#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::fixedText, market::moneyText;

// The figures beside a ranking, on the security that is chosen there. Those of today, and of the five days up to today, wait for its first trade.
std::vector<FigureTable::Fact> factsOf (const market::Exchange& exchange, const v1::ObjInfo& info)
{
    const auto snapshot = exchange.snapshot (info.code);
    const auto& quote = snapshot.quote;
    const bool isShare = exchange.findBlock (info.code) == nullptr;
    const bool isTradedToday = quote.last > 0;
    const bool isMoneyKnown = snapshot.flows.mainForceNet5Days != 0;     // not of B shares
    std::vector<FigureTable::Fact> facts;
    if (isTradedToday)
        facts.push_back (percentFact ("5日涨跌", 100 * quote.change5Days));
    if (isTradedToday && isShare)
        facts.push_back ({ "换手率", fixedText (quote.turnover, 2) + "%" });
    if (isTradedToday && ! isShare)
        facts.push_back ({ "上涨 / 下跌", std::to_string (quote.rising) + " / " + std::to_string (quote.falling) });
    if (isTradedToday && isMoneyKnown)
    {
        facts.push_back (moneyFact ("主力净额", static_cast<double> (snapshot.flows.mainForceNet)));
        facts.push_back (moneyFact ("5日主力净额", static_cast<double> (snapshot.flows.mainForceNet5Days)));
    }
    if (isShare)
    {
        const auto* textWithoutRatio = quote.pe < 0 ? "亏损" : "--";      // a loss, or no report yet
        facts.push_back ({ "市盈率", quote.pe > 0 ? fixedText (quote.pe, 2) : textWithoutRatio });
        facts.push_back ({ "总市值", moneyText (quote.totalValue) });
    }
    return facts;
}
}

// What stands beside a ranking on the security that is chosen there: its bars, figures and articles, and what the ranking itself knows of it.
json::Value makeGlance (Library& library, const std::string& code, const std::string& ranking)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    constexpr size_t shownBars = 60, averagedBars = 20;                  // the average of the first shown bar needs earlier ones
    const auto tomorrow = exchange.now() + market::secondsPerDay;
    json::Array bars;
    for (const auto& bar : exchange.bars (info->code, market::dayPeriod, shownBars + averagedBars, tomorrow, market::Adjustment::forward))
        bars.add (dayRecord (bar, *info));
    constexpr int mostArticles = 5;
    const ArticleChoice onThisSecurity { "all", std::vector { info->code } };
    const auto articles = newestArticles (library, onThisSecurity, 0, mostArticles).articles;
    json::Object answer {
        { "code", info->code },
        { "name", info->name },
        { "bars", bars },
        { "facts", toJson (factsOf (exchange, *info)) },
        { "articles", json::Array (articles | std::views::transform (articleCard)) },
        { "background", json::Array (makeBackground (library, ranking, info->code) | std::views::transform (&FigureTable::toJson)) } };
    if (const auto* industry = exchange.industryOf (info->code))
        answer.add ("industry", stockCard (exchange, industry->code));
    return answer;
}
}
