// What stands beside lists about the security that is chosen there.
#include <algorithm>
#include <ranges>

#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::fixedText, market::moneyText, market::Subject;

std::vector<FigureTable::Fact> factsOf (const market::Exchange& exchange, const v1::ObjInfo& info)
{
    const auto [quote, flows, orders, isCleared] = exchange.moment (info.code);
    const bool isShare = exchange.findBlock (info.code) == nullptr;
    std::vector<FigureTable::Fact> facts;
    if (quote.last > 0)                                  // before the first trade, five days would be four
    {
        facts.push_back (percentFact ("5日涨跌", 100 * quote.change5Days));
        if (isShare)
            facts.push_back ({ "换手率", fixedText (quote.turnover, 2) + "%" });
        else
            facts.push_back ({ "上涨 / 下跌", std::to_string (quote.rising) + " / " + std::to_string (quote.falling) });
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

// The newest ones of all kinds. Only a few are asked for, as each looks up the trade of its time.
std::vector<market::Article> newestArticles (const market::Articles& articles, const std::string& code)
{
    constexpr size_t shown = 5;
    std::vector<market::Article> newest;
    for (const auto subject : { Subject::news, Subject::announcement, Subject::research, Subject::focus, Subject::markets })
        std::ranges::move (articles.latest (subject, 0, shown, { code }).articles, std::back_inserter (newest));
    std::ranges::stable_sort (newest, std::greater(), &market::Article::time);
    newest.resize (std::min (newest.size(), shown));
    return newest;
}
}

json::Value makeGlance (Library& library, const std::string& code, const std::string& ranking)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    constexpr size_t shownBars = 60, averagedBars = 20;
    json::Array bars, articles, background;
    for (const auto& article : newestArticles (library.articles, info->code))
        articles.add (articleCard (article));
    const auto end = exchange.now() + market::secondsPerDay;
    for (const auto& bar : exchange.bars (info->code, market::dayPeriod, shownBars + averagedBars, end, market::Adjustment::forward))
        bars.add (dayRecord (bar, *info));
    for (const auto& table : makeBackground (library, ranking, info->code))
        background.add (table.toJson());
    json::Object answer { { "code", info->code }, { "name", info->name }, { "bars", bars }, { "facts", toJson (factsOf (exchange, *info)) },
                          { "articles", articles }, { "background", background } };
    if (const auto* industry = exchange.industryOf (info->code))
        answer.add ("industry", stockCard (exchange, industry->code));
    return answer;
}
}
