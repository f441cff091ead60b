// 涨停复盘: the shares that closed at their upper limit, and what became of them on the next day.
#include <algorithm>
#include <cmath>

#include "market/LimitUps.h"
#include "market/Parts.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange;

// How many days in a row a share had closed at its limit; 0: it didn't on that day.
int daysInRow (const Exchange& exchange, const std::string& code, int day)
{
    const auto end = market::midnightOf (day) + market::secondsPerDay;
    const auto latest = exchange.bars (code, market::dayPeriod, 1, end, market::Adjustment::none);       // most shares need no more
    return latest.empty() || market::dayNumber (latest[0].time) != day || ! market::isLimitUp (latest[0], *exchange.find (code)) ? 0 : market::limitUpsBefore (exchange, code, end);
}

const char* fateOf (const v1::Dyna& quote)
{
    constexpr double halfStep = 0.0005;
    return quote.last <= 0 ? "停牌" : quote.last >= quote.limitUp - halfStep ? "继续涨停" : quote.high >= quote.limitUp - halfStep ? "涨停后打开" : quote.last <= quote.limitDown + halfStep ? "跌停" : "未触及涨停";
}
}

void rankLimitUps (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto& all = allShares (exchange);
    const int next = newestTradedDay (exchange), day = next - 1;
    std::vector<int> daysOf (all.size());
    market::inParts (all.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            daysOf[i] = daysInRow (exchange, all[i], day);
    });
    struct Share { std::string code; int days; };
    std::vector<Share> shares;
    for (size_t i = 0; i < all.size(); ++i)
        if (daysOf[i] > 0)
            shares.push_back ({ all[i], daysOf[i] });
    std::ranges::stable_sort (shares, std::greater(), &Share::days);
    std::vector<std::string> codes;
    for (const auto& share : shares)
        codes.push_back (share.code);
    const auto quotes = exchange.quotesOn (codes, market::midnightOf (next));

    const bool isToday = market::midnightOf (next) == market::beijingMidnight (exchange.now());        // else today hasn't begun, or has no trade
    const std::string then = isToday ? "今日" : "次日";
    table.columns = { { "连续涨停", Kind::number }, { then + "开盘", Kind::percent }, { then + "最高", Kind::percent }, { isToday ? "最新价" : "收盘价", Kind::price }, { then + "涨跌", Kind::percent }, { "成交额", Kind::number }, { then } };
    std::vector<double> changes;
    double sum = 0;
    int rising = 0, held = 0, highestRun = 0;
    const std::string* leader = nullptr;
    for (size_t i = 0; i < shares.size(); ++i)
    {
        const auto& quote = quotes[i];
        const auto fate = std::string (fateOf (quote));
        const bool wasTraded = quote.last > 0, isHeld = fate == "继续涨停";
        const auto moveTo = [&] (double price) { return known (wasTraded ? 100 * (price / quote.previousClose - 1) : std::nan ("")); };
        if (wasTraded)
        {
            changes.push_back (quote.changePercent);
            sum += quote.changePercent;
            rising += quote.changePercent > 0;
            held += isHeld;
        }
        if (const int run = shares[i].days + isHeld; run > highestRun)
        {
            highestRun = run;
            leader = &shares[i].code;
        }
        if (table.rows.size() < longestTable)
            table.rows.push_back (rowOf (exchange, shares[i].code, { shares[i].days, moveTo (quote.open), moveTo (quote.high), known (wasTraded ? quote.last : std::nan ("")), moveTo (quote.last),
                                                                     known (wasTraded ? quote.amount : std::nan ("")), fate }));
    }
    const auto date = dayText (market::midnightOf (day));
    table.note = date + "收盘涨停的股票，上市初期不设涨跌幅的除外" + limited (shares.size(), "连续涨停最久");
    table.facts.push_back ({ date + "涨停", std::to_string (shares.size()) + "只" });
    if (! changes.empty())
    {
        const auto count = static_cast<double> (changes.size());
        table.facts.push_back ({ then + "上涨", std::to_string (rising) + "只", "占" + market::fixedText (100 * rising / count, 0) + "%" });
        table.facts.push_back (percentFact (isToday ? "今日平均涨跌" : "次日平均涨跌", sum / count));
        table.facts.push_back ({ "继续涨停", std::to_string (held) + "只", "晋级率" + market::fixedText (100 * held / count, 0) + "%" });
    }
    table.facts.push_back (shareFact (exchange, "连续涨停最久", leader, std::to_string (highestRun) + "天"));
    table.picture = pictureOfMoves (date + "涨停的股票，" + dayText (market::midnightOf (next)) + "的涨跌", changes);
}

Background backgroundOfLimitUps (Library& library, const std::string& code)
{
    constexpr size_t shown = 10;
    const auto& exchange = library.exchange;
    const auto& info = *exchange.find (code);
    const auto bars = exchange.bars (code, market::dayPeriod, daysOfBackground, exchange.now() + market::secondsPerDay, market::Adjustment::none);
    FigureTable table;
    int count = 0, rose = 0, followed = 0;
    for (size_t i = bars.size(); i-- > 0;)
        if (market::isLimitUp (bars[i], info))
        {
            ++count;
            const auto* next = i + 1 < bars.size() ? &bars[i + 1] : nullptr;
            const auto moveTo = [&] (double price) { return 100 * (price / next->previousClose - 1); };
            followed += next != nullptr;
            rose += next != nullptr && next->close > next->previousClose;
            if (table.rows.size() < shown)
                table.rows.push_back ({ {}, {}, {}, { market::dateText (bars[i].time), known (next != nullptr ? moveTo (next->open) : std::nan ("")), known (next != nullptr ? moveTo (next->high) : std::nan ("")),
                                                      known (next != nullptr ? moveTo (next->close) : std::nan ("")) } });
        }
    table.title = "近一年涨停" + std::to_string (count) + "次" + (followed > 0 ? "，次日上涨" + std::to_string (rose) + "次" : "");
    table.columns = { { "日期" }, { "次日开盘", Kind::percent }, { "次日最高", Kind::percent }, { "次日收盘", Kind::percent } };
    return count > 0 ? Background { table } : Background();
}
}
