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

// The figures that a page shows of a share or sector.
Facts factsOf (const market::Exchange& exchange, const v1::ObjInfo& info)
{
    const auto snapshot = exchange.snapshot (info.code);
    const auto& quote = snapshot.quote;
    const bool isShare = exchange.findBlock (info.code) == nullptr, isTradedToday = quote.last > 0;
    Facts facts;
    if (isTradedToday)
        addTrade (facts, snapshot, isShare);
    if (isShare)
    {
        const auto* textWithoutRatio = quote.pe < 0 ? "亏损" : "--";
        facts.push_back ({ "市盈率", quote.pe > 0 ? fixedText (quote.pe, 2) : textWithoutRatio });
        facts.push_back ({ "总市值", moneyText (quote.totalValue) });
    }
    return facts;
}
}

// The day bars for a chart of 60 days, and those before it that its average of 20 days needs.
static json::Array barsOfChart (const market::Exchange& exchange, const v1::ObjInfo& info)
{
    constexpr size_t shownDays = 60, averagedDays = 20;
    const auto tomorrow = exchange.now() + market::secondsPerDay;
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
