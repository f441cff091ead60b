#include "Signals.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "Averages.h"
#include "Calendar.h"
#include "Parts.h"

namespace market
{
struct TradedDay { int number = 0; double open = 0, high = 0, low = 0, close = 0, volume = 0, mainForceNet = 0, amount = 0; };

// The days on which a share was traded, the newest last, with prices comparable with the newest. A day is named by its place among them.
struct ShareHistory
{
    std::vector<TradedDay> days;
    struct Sums { double closes = 0, volumes = 0, mainForceNets = 0; };
    std::vector<Sums> sums;                                              // over all days before each day, and over all days
    mutable std::vector<double> strengths;                               // found when the first one is asked for

    // Adds up the figures of all days before each day, and at last of all days, so that averages are found quickly.
    void prepareAverages()
    {
        Sums total;
        sums.reserve (days.size() + 1);
        for (const auto& day : days)
        {
            sums.push_back (total);
            total.closes += day.close;
            total.volumes += day.volume;
            total.mainForceNets += day.mainForceNet;
        }
        sums.push_back (total);
    }

    // The relative strength index (RSI) of a day: how much of the latest price moves went upwards, in percent.
    double strength (size_t day) const
    {
        if (strengths.empty())
            findStrengths();
        return strengths[day];
    }

    // Finds the relative strength index of all days, which is 50 until the price moves.
    void findStrengths() const
    {
        double averageGain = 0, averageMove = 0;
        strengths.assign (days.size(), 50);
        for (size_t day = 1; day < days.size(); ++day)
        {
            const double change = days[day].close - days[day - 1].close;
            averageGain = (averageGain * 5 + std::max (change, 0.0)) / 6;
            averageMove = (averageMove * 5 + std::abs (change)) / 6;
            if (averageMove > 0)
                strengths[day] = 100 * averageGain / averageMove;
        }
    }

    double sum (double Sums::*figure, size_t day, size_t count) const { return sums[day + 1].*figure - sums[day + 1 - count].*figure; }
    double average (double Sums::*figure, size_t day, size_t count) const { return sum (figure, day, count) / static_cast<double> (count); }
    double averageClose (size_t day, size_t count) const { return dropRoundingErrors (average (&Sums::closes, day, count)); }
    double averageVolume (size_t day, size_t count) const { return average (&Sums::volumes, day, count); }
    double mainForceNet (size_t day, size_t count) const { return sum (&Sums::mainForceNets, day, count); }

    double close (size_t day) const { return averageClose (day, 1); }    // rounded as the averages that it is compared with
    double change (size_t day) const { return dropRoundingErrors (days[day].close / days[day - 1].close - 1); }
    double mainForcePart (size_t day) const { return days[day].amount > 0 ? days[day].mainForceNet / days[day].amount : 0; }     // of all trade

    // Whether the average close over a few days has risen above that over many days on this day.
    bool crossesAbove (size_t day, size_t fewDays, size_t manyDays) const
    {
        return averageClose (day, fewDays) >= averageClose (day, manyDays) && averageClose (day - 1, fewDays) < averageClose (day - 1, manyDays);
    }

    auto   daysFrom (size_t first, size_t last) const { return std::span (days).subspan (first, last - first + 1); }
    auto   closesFrom (size_t first, size_t last) const { return std::views::transform (daysFrom (first, last), &TradedDay::close); }
    size_t dayOfLowestClose (size_t first, size_t last) const
    {
        const auto closes = closesFrom (first, last);
        return first + static_cast<size_t> (std::ranges::min_element (closes) - closes.begin());
    }
};

namespace
{
// The price rises by at least 3 percent, and much more is traded than on the five days before.
bool risesAtHighVolume (const ShareHistory& share, size_t today)
{
    return share.change (today) >= 0.03 && share.days[today].volume > 1.8 * share.averageVolume (today - 1, 5);
}

// The price is above its average over 5 days, which is above that over 10 days, which is above that over 20 days, and this last average rises.
bool risesInAllAverages (const ShareHistory& share, size_t today)
{
    const double over5Days = share.averageClose (today, 5), over10Days = share.averageClose (today, 10);
    const double over20Days = share.averageClose (today, 20), over20DaysBefore = share.averageClose (today - 5, 20);
    return share.close (today) > over5Days && over5Days > over10Days && over10Days > over20Days && over20Days > over20DaysBefore;
}

// The price closes above all closes of the 20 days before, which differed by at most 12 percent.
bool breaksOut (const ShareHistory& share, size_t today)
{
    const auto [lowest, highest] = std::ranges::minmax (share.closesFrom (today - 20, today - 1));
    return share.close (today) > dropRoundingErrors (highest) && dropRoundingErrors (highest / lowest) <= 1.12;
}

// The price falls to the lowest one of 20 days, but closes higher than it opened, and in the upper half of the day's range.
bool recoversFromLow (const ShareHistory& share, size_t today)
{
    const auto& day = share.days[today];
    if (day.close <= day.open || day.close <= (day.high + day.low) / 2)
        return false;
    return std::ranges::all_of (share.daysFrom (today - 19, today - 1), [&] (const TradedDay& earlier) { return earlier.low >= day.low; });
}

// The price closes above its average over 20 days, for the first time after ten days below it.
bool returnsAboveAverage (const ShareHistory& share, size_t today)
{
    if (share.close (today) <= share.averageClose (today, 20))
        return false;
    for (size_t earlier = today - 10; earlier < today; ++earlier)
        if (share.close (earlier) >= share.averageClose (earlier, 20))
            return false;
    return true;
}

// Whether the price closes at its lowest of 20 days, but falls with less force than at the low before.
bool isWeakLow (const ShareHistory& share, size_t day)
{
    const size_t firstDay = day - 19;
    return share.dayOfLowestClose (firstDay, day) == day && share.strength (day) > share.strength (share.dayOfLowestClose (firstDay, day - 3));
}

// The price rises, after a weak low on one of the five days before.
bool risesAfterWeakFall (const ShareHistory& share, size_t today)
{
    const auto isWeak = [&] (size_t day) { return isWeakLow (share, day); };
    return share.change (today) > 0 && std::ranges::any_of (std::views::iota (today - 5, today), isWeak);
}

// For five days, the average close of 20 days hasn't been below that of 60 days.
bool staysAboveLongAverage (const ShareHistory& share, size_t today)
{
    for (size_t day = today - 4; day <= today; ++day)
        if (share.averageClose (day, 20) < share.averageClose (day, 60))
            return false;
    return true;
}

// A sign that investors with large orders (the "main force") are buying a share without moving its price. On at least
// four of the last five days they bought more than they sold, while the price changed by less than 4 percent.
bool isBoughtQuietly (const ShareHistory& share, size_t today)
{
    const size_t firstDay = today - 4;
    const auto daysBought = std::ranges::count_if (share.daysFrom (firstDay, today), [] (const TradedDay& day) { return day.mainForceNet > 0; });

    // Without dropping rounding errors, exactly 4 percent could look like less.
    const auto [lowest, highest] = std::ranges::minmax (share.closesFrom (firstDay, today));
    return daysBought >= 4 && dropRoundingErrors (highest / lowest) < 1.04;
}

// In a rise, the price falls to its average over 10 days, but closes above that average.
bool touchesAverage (const ShareHistory& share, size_t today)
{
    const double over10Days = share.averageClose (today, 10), over20Days = share.averageClose (today, 20);
    const bool isInRise = over10Days > over20Days && over20Days > share.averageClose (today - 5, 20);
    return isInRise && dropRoundingErrors (share.days[today].low) <= over10Days && share.close (today) > over10Days;
}

// The price rises again, after a day on which it rose by at least 5 percent and three quiet days.
bool risesAfterPause (const ShareHistory& share, size_t today)
{
    const auto isQuiet = [&] (size_t day) { return std::abs (share.change (day)) < 0.02; };
    return share.change (today) > 0 && isQuiet (today - 1) && isQuiet (today - 2) && isQuiet (today - 3) && share.change (today - 4) >= 0.05;
}

bool mainForceBuys (const ShareHistory& share, size_t day) { return share.mainForceNet (day, 3) > 0; }
bool mainForceBeginsToBuy (const ShareHistory& share, size_t day) { return share.mainForceNet (day, 5) >= 0 && share.mainForceNet (day - 1, 5) < 0; }

// Each rule looks at `daysBefore` earlier days. A text takes the first rule whose name it ends with.
struct Rule { const char* nameOfSignal; size_t daysBefore; bool needsFlows; bool (*isMet) (const ShareHistory&, size_t today); };
constexpr Rule rules[] {
    { "放量上攻", 5, false, risesAtHighVolume },
    { "趋势共振", 24, false, risesInAllAverages },
    { "震荡突破", 20, false, breaksOut },
    { "探底回升", 19, false, recoversFromLow },
    { "趋势反转", 29, false, returnsAboveAverage },
    { "背离反弹", 24, false, risesAfterWeakFall },
    { "中期彩带蓝变粉", 60, false, [] (const auto& share, size_t day) { return share.crossesAbove (day, 20, 60); } },
    { "蓝变粉", 10, false, [] (const auto& share, size_t day) { return share.crossesAbove (day, 5, 10); } },
    { "维持粉色", 63, false, staysAboveLongAverage },
    { "站上中轨", 20, false, [] (const auto& share, size_t day) { return share.crossesAbove (day, 1, 20); } },
    { "开始进场", 5, true, mainForceBeginsToBuy },
    { "主力进场", 5, true, mainForceBeginsToBuy },
    { "吸筹完毕", 4, true, isBoughtQuietly },
    { "放量金柱", 20, false,
      [] (const auto& share, size_t day) { return share.change (day) > 0 && share.days[day].volume > 2 * share.averageVolume (day, 20); } },
    { "多头启动", 20, false,
      [] (const auto& share, size_t day) { return share.crossesAbove (day, 5, 20) && share.days[day].volume > share.averageVolume (day, 5); } },
    { "资金增持", 2, true, mainForceBuys },
    { "快速增持", 0, true, [] (const auto& share, size_t day) { return share.mainForcePart (day) > 0.03; } },
    { "火速增持", 0, true, [] (const auto& share, size_t day) { return share.mainForcePart (day) > 0.06; } },
    { "极速增持", 0, true, [] (const auto& share, size_t day) { return share.mainForcePart (day) > 0.1; } },
    { "顺藤摸瓜", 24, false, touchesAverage },
    { "空中加油", 5, false, risesAfterPause },
    { "双维优选1", 24, true, [] (const auto& share, size_t day) { return mainForceBuys (share, day) && risesInAllAverages (share, day); } },
    { "双维优选2", 5, true, [] (const auto& share, size_t day) { return share.mainForcePart (day) > 0.03 && risesAtHighVolume (share, day); } },
    { "双维优选3", 19, true, [] (const auto& share, size_t day) { return mainForceBuys (share, day) && recoversFromLow (share, day); } },
};
static_assert (std::size (rules) <= 32);
constexpr int daysNeededByRules = 95;                    // even after a suspension

bool hasSignal (SignalSet signals, size_t number) { return (signals >> number & 1) != 0; }

bool needFlows (SignalSet signals)
{
    for (size_t i = 0; i < std::size (rules); ++i)
        if (hasSignal (signals, i) && rules[i].needsFlows)
            return true;
    return false;
}

// Which of the wanted signals a share gives on a day. If it isn't traded on that day, it gives none.
SignalSet signalsOn (int day, const ShareHistory& history, SignalSet wanted)
{
    const auto found = std::ranges::lower_bound (history.days, day, {}, &TradedDay::number);
    if (found == history.days.end() || found->number != day)
        return 0;
    const auto today = static_cast<size_t> (found - history.days.begin());
    SignalSet signals = 0;
    for (size_t i = 0; i < std::size (rules); ++i)
        if (hasSignal (wanted, i) && today >= rules[i].daysBefore && rules[i].isMet (history, today))
            signals |= 1u << i;
    return signals;
}
} // namespace

Signals::Signals (const Directory& d, const DailyModel& m, const ShareDays& s) : directory (d), model (m), shares (s) {}

// A signal tells that the price of a share may soon rise. Each signal has a name and one bit in a SignalSet. Finds the
// signal that a text names. The text may begin with the name of an indicator: "orva蓝变粉" names the signal "蓝变粉".
SignalSet Signals::named (std::string_view text)
{
    // A name can end with another signal's name. The longer name comes first in `rules`, so it is found first.
    for (size_t rule = 0; rule < std::size (rules); ++rule)
        if (text.ends_with (rules[rule].nameOfSignal))
            return 1u << rule;
    return unknownSignal;
}

std::vector<std::string> Signals::namesOf (SignalSet signals)
{
    std::vector<std::string> names;
    for (size_t i = 0; i < std::size (rules); ++i)
        if (hasSignal (signals, i))
            names.emplace_back (rules[i].nameOfSignal);
    return names;
}

// The prices of a share at a moment of a day, and what was traded until then.
ShareSnapshot Signals::tradeUntil (Progress now, const Share& share, const DayBar& bar, bool withMoneyFlows) const
{
    if (now < wholeDay)
        return shares.snapshot (share, bar.day, now, withMoneyFlows ? ShareDays::withFlows : ShareDays::onlyPrices);
    return { .opened = true, .open = bar.open, .high = bar.high, .low = bar.low, .last = bar.close,
             .lots = bar.lots, .amount = bar.amount, .flows = withMoneyFlows ? model.flowsOf (share, bar) : Flows() };
}

// How a share was traded on a day up to `time`, or nothing if it wasn't. Prices are multiplied by `priceFactor`, which
// turns them from steps (such as 0.01 yuan) into yuan, and evens out the falls that dividends cause between days.
std::optional<TradedDay> Signals::dayUntil (int64_t time, const Share& share, const DayBar& dayRecord, double priceFactor, bool withMoneyFlows) const
{
    if (! dayRecord.traded)
        return std::nullopt;
    auto progress = progressAt (midnightOf (dayRecord.day), time);

    // The prices of some shares come from a file. For each day, the file only has the prices and the volume of the
    // whole day, so the day of such a share is treated as over.
    if (progress < wholeDay && model.isFromFile (share))
        progress = wholeDay;

    const auto trade = tradeUntil (progress, share, dayRecord, withMoneyFlows);
    if (! trade.opened)
        return std::nullopt;

    // Expect the volume of the whole day, so that it can be compared with other days. Lots are packs of shares.
    const double expectedVolume = static_cast<double> (trade.lots) / usualPartOfVolume (progress);

    // The main force are investors with large orders. Its net is what they bought, less what they sold.
    const auto mainForceNet = static_cast<double> (mainForceNetOf (trade.flows));
    return TradedDay { .number = dayRecord.day, .open = trade.open * priceFactor, .high = trade.high * priceFactor, .low = trade.low * priceFactor,
                       .close = trade.last * priceFactor, .volume = expectedVolume,
                       .mainForceNet = mainForceNet, .amount = static_cast<double> (trade.amount) };
}

// By what the prices of each day are multiplied to be in yuan, and comparable with the latest in spite of dividends.
static std::vector<double> priceFactors (const std::vector<DayBar>& days)
{
    if (days.empty())
        return {};
    const double yuanPerPriceStep = days.back().units.priceToYuan (1);
    std::vector<double> factors (days.size(), yuanPerPriceStep);
    for (size_t day = days.size() - 1; day > 0; --day)
        factors[day - 1] = factors[day] * days[day].exRightsFactor;
    return factors;
}

// The days on which a share was traded, the last one only up to `time`. They begin early enough to find its signals from `firstDay` on.
ShareHistory Signals::historyOf (const Share& share, int firstDay, int64_t time, bool withMoneyFlows) const
{
    const auto bars = model.days (share, std::max (0, firstDay - daysNeededByRules), tradingDayNumber (time));
    const auto factors = priceFactors (bars);
    ShareHistory history;
    history.days.reserve (bars.size());
    for (size_t i = 0; i < bars.size(); ++i)
        if (const auto day = dayUntil (time, share, bars[i], factors[i], withMoneyFlows))
            history.days.push_back (*day);
    history.prepareAverages();
    return history;
}

// Finds which of the wanted signals a share gave on each of the latest days up to a time, the newest last.
std::vector<SignalSet> Signals::signalsByDay (const std::string& code, int64_t time, int days, SignalSet wanted) const
{
    const auto* share = directory.findShare (code);
    const int lastDay = tradingDayNumber (time), firstDay = lastDay - days + 1;
    if (share == nullptr || share->isBShare() || days <= 0 || lastDay < 0)
        return std::vector<SignalSet> (static_cast<size_t> (std::max (0, days)));
    const auto history = historyOf (*share, firstDay, time, needFlows (wanted));
    std::vector<SignalSet> signals;
    for (int day = firstDay; day <= lastDay; ++day)
        signals.push_back (signalsOn (day, history, wanted));
    return signals;
}

struct SignalSearch { SignalSet wanted = 0; int firstDay = 0; int64_t endTime = 0; int quietDaysBefore = 0, withinDays = 1; };
static int firstDayNeeded (const SignalSearch& search) { return search.firstDay - search.quietDaysBefore - search.withinDays + 1; }
struct SignalsOfDays { int firstDay; std::vector<SignalSet> signals; SignalSet on (int day) const { return signals[size_t (day - firstDay)]; } };

// Whether a share gave each of the wanted signals on a day or shortly before.
static bool areAllGiven (const SignalsOfDays& signals, int day, const SignalSearch& search)
{
    SignalSet recentSignals = 0;
    for (int recentDay = day - search.withinDays + 1; recentDay <= day; ++recentDay)
        recentSignals |= signals.on (recentDay);
    return (recentSignals & search.wanted) == search.wanted;
}

// On which days all wanted signals are given, after enough quiet days on which they weren't.
static std::vector<int> daysWithSignalsAfterQuietTime (const SignalsOfDays& signals, const SignalSearch& search)
{
    std::vector<int> days;
    int quietDays = 0;
    const int firstQuietDay = search.firstDay - search.quietDaysBefore, lastDay = tradingDayNumber (search.endTime);
    for (int day = firstQuietDay; day <= lastDay; ++day)
    {
        const bool isFound = areAllGiven (signals, day, search);
        if (day >= search.firstDay && isFound && quietDays >= search.quietDaysBefore)
            days.push_back (day);
        quietDays = isFound ? 0 : quietDays + 1;
    }
    return days;
}

// Finds the days on which a share gave all wanted signals after a quiet time.
std::vector<Signals::Pick> Signals::findPicksOfShare (const std::string& code, const SignalSearch& search) const
{
    const int firstDay = firstDayNeeded (search), lastDay = tradingDayNumber (search.endTime);
    const SignalsOfDays signals { firstDay, signalsByDay (code, search.endTime, lastDay - firstDay + 1, search.wanted) };
    std::vector<Pick> picks;
    for (const int day : daysWithSignalsAfterQuietTime (signals, search))
        picks.push_back ({ code, midnightOf (day) });
    return picks;
}

std::vector<Signals::Pick> Signals::findPicks (std::span<const std::string> codes, const SignalSearch& search) const
{
    if (search.wanted == unknownSignal || search.firstDay > tradingDayNumber (search.endTime))
        return {};
    std::vector<std::vector<Pick>> picksByShare (codes.size());
    parallelFor (codes.size(), [&] (size_t i) { picksByShare[i] = findPicksOfShare (codes[i], search); });
    std::vector<Pick> allPicks;
    for (auto& picks : picksByShare)
        std::ranges::move (picks, std::back_inserter (allPicks));
    return allPicks;
}

// The shares that gave a signal on the latest trading day, but not on the `quietDays` before.
std::vector<std::string> Signals::codesWithNewSignal (std::span<const std::string> codes, std::string_view signal, int64_t time, int quietDays) const
{
    const SignalSearch search { .wanted = named (signal), .firstDay = tradingDayNumber (time), .endTime = time, .quietDaysBefore = quietDays };
    std::vector<std::string> list;
    for (auto& pick : findPicks (codes, search))
        list.push_back (std::move (pick.code));
    return list;
}

// The shares that gave a signal on the latest trading day. If no signal is named, these are all shares.
std::vector<std::string> Signals::codesWithSignal (std::span<const std::string> codes, std::string_view signal, int64_t time) const
{
    return signal.empty() ? std::vector (codes.begin(), codes.end()) : codesWithNewSignal (codes, signal, time, 0);
}

// Users search for shares by signals, such as a strong rise. The signals may come on different days: if `withinDays` is
// 3, one on Monday and another on Wednesday are enough. Finds the days on which this search would have found a share
// that it hadn't found on any of the `quietDays` days before.
std::vector<Signals::Pick> Signals::findNewPicks (std::span<const std::string> codes, const std::vector<std::string>& namesOfSignals,
    int64_t firstMidnight, int64_t lastMidnight, int quietDays, int withinDays) const
{
    // Each signal is one bit of `wanted`. No share can give a signal that doesn't exist.
    SignalSet wanted = 0;
    for (const auto& name : namesOfSignals)
    {
        const auto signal = named (name);
        if (signal == unknownSignal)
            return {};
        wanted |= signal;
    }

    // The search ends when all trade of the last day is over.
    const auto endTime = lastMidnight + clock_times::afterHoursEnd;
    return findPicks (codes, { .wanted = wanted, .firstDay = firstTradingDayFrom (firstMidnight), .endTime = endTime,
                               .quietDaysBefore = quietDays, .withinDays = withinDays });
}

constexpr int periodsOfOutcomes[] = { 3, 10, 20 };       // trading days after a pick

struct PricesSincePick { double highest, lowest, latest; };

// The prices of a share after it was picked, up to `lastDay`. They are raised by the dividends that were paid since.
static PricesSincePick pricesUntil (int lastDay, double priceOfPick, std::span<const DayBar> daysAfterPick)
{
    PricesSincePick prices { .highest = priceOfPick, .lowest = priceOfPick, .latest = priceOfPick };
    double dividendFactor = 1;
    for (const auto& day : daysAfterPick)
    {
        if (day.day > lastDay)
            break;
        dividendFactor /= day.exRightsFactor;
        if (! day.traded)
            continue;
        prices.highest = std::max (prices.highest, day.high * dividendFactor);
        prices.lowest = std::min (prices.lowest, day.low * dividendFactor);
        prices.latest = day.close * dividendFactor;
    }
    return prices;
}

// Shows what became of a share that the program's rules picked on some day: how far its price moved within the next 3,
// 10 and 20 trading days, in percent.
static Signals::Outcome outcomeOf (int dayOfPick, const std::vector<DayBar>& days)
{
    // The first of these days is the day of the pick.
    const double priceOfPick = days.front().lastPrice();
    const auto daysAfterPick = std::span (days).subspan (1);
    Signals::Outcome outcome;
    for (size_t period = 0; period < std::size (periodsOfOutcomes); ++period)
    {
        // Find the highest, the lowest and the latest price of the period. The price of the pick counts, too.
        const int lastDay = dayOfPick + periodsOfOutcomes[period];
        const auto prices = pricesUntil (lastDay, priceOfPick, daysAfterPick);
        outcome.gain[period] = 100 * (prices.highest / priceOfPick - 1);
        outcome.amplitude[period] = 100 * (prices.highest - prices.lowest) / priceOfPick;
        outcome.change[period] = 100 * (prices.latest / priceOfPick - 1);
    }
    return outcome;
}

// What became of each pick, up to the day `newest`.
std::vector<Signals::Outcome> Signals::outcomes (const std::vector<Pick>& picks, int64_t newest) const
{
    std::vector<Outcome> outcomes (picks.size());
    parallelFor (picks.size(), [&] (size_t i)
    {
        const auto* share = directory.findShare (picks[i].code);
        if (share == nullptr)
            return;
        const int dayOfPick = tradingDayNumber (picks[i].day);
        const int lastDay = std::min (tradingDayNumber (newest), dayOfPick + std::ranges::max (periodsOfOutcomes));
        if (const auto bars = model.days (*share, dayOfPick, lastDay); ! bars.empty())
            outcomes[i] = outcomeOf (dayOfPick, bars);
    });
    return outcomes;
}
} // namespace market
