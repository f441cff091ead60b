// What stands beside lists about the security that is chosen there.
#include <ranges>

#include "market/NumberText.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::fixedText, market::moneyText;
using Facts = std::vector<FigureTable::Fact>;

// When a user chooses a share or a sector in a list, figures on it appear beside the list. This adds those on its latest
// trade. A sector is a group of shares, such as an industry.
void addTrade (Facts& facts, const market::Snapshot& snapshot, bool isShare)
{
    // The change of the price in five days. change5Days is a fraction: 0.1 stands for 10%.
    const auto& quote = snapshot.quote;
    facts.push_back (percentFact ("5日涨跌", 100 * quote.change5Days));

    // Of a share, the turnover: how many percent of the company's shares changed hands today. Of a sector, how many of
    // its shares rose and fell.
    if (isShare)
        facts.push_back ({ "换手率", fixedText (quote.turnover, 2) + "%" });
    else
        facts.push_back ({ "上涨 / 下跌", std::to_string (quote.rising) + " / " + std::to_string (quote.falling) });

    // Large orders come from big investors, the "main force". This is the money for which they bought, less that for
    // which they sold, today and in five days. Some shares have no such figures, and the sum is 0.
    const bool hasLargeOrders = snapshot.flows.mainForceNet5Days != 0;
    if (hasLargeOrders)
    {
        facts.push_back (moneyFact ("主力净额", static_cast<double> (snapshot.flows.mainForceNet)));
        facts.push_back (moneyFact ("5日主力净额", static_cast<double> (snapshot.flows.mainForceNet5Days)));
    }
}

// When a user chooses a share or a sector in a list, these figures on it appear beside the list. A sector is a group of
// shares, such as an industry.
Facts factsOf (const market::Exchange& exchange, const v1::ObjInfo& info)
{
    const auto snapshot = exchange.snapshot (info.code);
    const auto& quote = snapshot.quote;

    // The exchange calls all groups of shares blocks. Until something is traded today, the last price is 0.
    const bool isShare = exchange.findBlock (info.code) == nullptr, isTradedToday = quote.last > 0;
    Facts facts;
    if (isTradedToday)
        addTrade (facts, snapshot, isShare);
    if (isShare)
    {
        // The price-earnings ratio (pe) tells how many times the yearly profit of a company one pays for its shares.
        // After a loss, it is negative, and the page says "亏损" (loss) instead.
        const auto* textWithoutRatio = quote.pe < 0 ? "亏损" : "--";
        facts.push_back ({ "市盈率", quote.pe > 0 ? fixedText (quote.pe, 2) : textWithoutRatio });

        // What all shares of the company are worth together.
        facts.push_back ({ "总市值", moneyText (quote.totalValue) });
    }
    return facts;
}
}

// Makes the bars for a chart of the latest 60 days: each has the prices of one day. The chart also draws averages of 20
// days, so it needs the bars of 20 more days before the first one that it shows.
static json::Array barsOfChart (const market::Exchange& exchange, const v1::ObjInfo& info)
{
    constexpr size_t shownDays = 60, averagedDays = 20;

    // The chart has all days before this time, so today is included.
    const auto tomorrow = exchange.now() + market::secondsPerDay;

    // A dividend makes the price of a share drop. `forward` lowers all earlier prices as much, so that no drop is seen.
    json::Array bars;
    for (const auto& bar : exchange.bars (info.code, market::dayPeriod, shownDays + averagedDays, tomorrow, market::Adjustment::forward))
        bars.add (dayRecord (bar, info));
    return bars;
}

// Tells a page the most important things about a share, a stock index or a sector. The page shows a `ranking`, such as
// the shares that executives buy. When the user chooses a row of this ranking, the answer appears beside the ranking.
json::Value makeGlance (Library& library, const std::string& code, const std::string& ranking)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    // The newest articles of all kinds.
    constexpr int skippedArticles = 0, shownArticles = 5;
    const ArticleChoice aboutSecurity { .kind = "all", .codes = std::vector { info->code } };
    const auto articles = newestArticles (library, aboutSecurity, skippedArticles, shownArticles).articles;

    // "bars" are the daily prices for a chart.
    json::Object answer { { "code", info->code }, { "name", info->name }, { "bars", barsOfChart (exchange, *info) } };
    answer.add ("facts", toJson (factsOf (exchange, *info))).add ("articles", json::Array (articles | std::views::transform (articleCard)));

    // "background" has tables that suit the ranking. Beside a ranking of purchases by executives, for example, a table
    // lists what executives have bought and sold of this share.
    answer.add ("background", json::Array (makeBackgroundTables (library, ranking, info->code) | std::views::transform (&FigureTable::toJson)));

    // Only a share belongs to an industry.
    if (const auto* industry = exchange.industryOf (info->code))
        answer.add ("industry", stockCard (exchange, industry->code));
    return answer;
}
}
