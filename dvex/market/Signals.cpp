#include "Signals.h"

#include <algorithm>
#include <cmath>

#include "Averages.h"
#include "Calendar.h"
#include "Parts.h"

namespace market
{
namespace
{
constexpr size_t warmUp = 95;                            // bars before the first day that is looked at

// The traded days of one share, prices in the terms of the newest. In its functions and in the rules, `i` is the place of the day in question.
struct Series
{
    struct Day { int number = 0; double open = 0, high = 0, low = 0, close = 0, volume = 0, net = 0, amount = 0; };
    std::vector<Day> days;
    std::vector<double> sumsOfCloses { 0 }, sumsOfVolumes { 0 }, sumsOfNets { 0 };       // of all days before
    std::vector<double> strength;                                        // RSI (6), when it is needed

    void sumUp()
    {
        for (const auto& day : days)
        {
            sumsOfCloses.push_back (sumsOfCloses.back() + day.close);
            sumsOfVolumes.push_back (sumsOfVolumes.back() + day.volume);
            sumsOfNets.push_back (sumsOfNets.back() + day.net);
        }
    }

    // Finds the relative strength of each day: how much of the latest moves went upwards, in percent.
    void findStrength()
    {
        double gains = 0, moves = 0;                     // averages that fade over six days
        strength.assign (days.size(), 50);
        for (size_t i = 1; i < days.size(); ++i)
        {
            const double change = days[i].close - days[i - 1].close;
            gains = (gains * 5 + std::max (change, 0.0)) / 6;
            moves = (moves * 5 + std::abs (change)) / 6;
            strength[i] = moves > 0 ? 100 * gains / moves : 50;
        }
    }

    // Of the last `count` days up to the day in question.
    static double sum (const std::vector<double>& sums, size_t i, size_t count) { return sums[i + 1] - sums[i + 1 - count]; }
    double average (size_t i, size_t count) const { return dropRounding (sum (sumsOfCloses, i, count) / static_cast<double> (count)); }
    double close (size_t i) const { return average (i, 1); }             // rounded as the averages that it is compared with
    double usualVolume (size_t i, size_t count) const { return sum (sumsOfVolumes, i, count) / static_cast<double> (count); }
    double net (size_t i, size_t count) const { return sum (sumsOfNets, i, count); }
    double change (size_t i) const { return dropRounding (days[i].close / days[i - 1].close - 1); }
    bool   crosses (size_t i, size_t fast, size_t slow) const
    {
        return average (i, fast) >= average (i, slow) && average (i - 1, fast) < average (i - 1, slow);
    }
    double buying (size_t i) const { return days[i].amount > 0 ? days[i].net / days[i].amount : 0; }

    std::span<const Day> daysFrom (size_t first, size_t last) const { return std::span (days).subspan (first, last - first + 1); }
    size_t lowestClose (size_t first, size_t last) const                 // the day with it, from one day to another
    {
        const auto some = daysFrom (first, last);
        return first + static_cast<size_t> (std::ranges::min_element (some, {}, &Day::close) - some.begin());
    }
    std::pair<double, double> rangeOfCloses (size_t first, size_t last) const            // the lowest and the highest
    {
        const auto [lowest, highest] = std::ranges::minmax_element (daysFrom (first, last), {}, &Day::close);
        return { lowest->close, highest->close };
    }
};

bool risesAtHighVolume (const Series& s, size_t i) { return s.change (i) >= 0.03 && s.days[i].volume > 1.8 * s.usualVolume (i - 1, 5); }

// The price is above its average over 5 days, this one above that over 10 days, this one above that over 20 days, and the last one rises.
bool risesInAllAverages (const Series& s, size_t i)
{
    const double over20Days = s.average (i, 20), over10Days = s.average (i, 10), over5Days = s.average (i, 5);
    return s.close (i) > over5Days && over5Days > over10Days && over10Days > over20Days && over20Days > s.average (i - 5, 20);
}

// The price rises above all closes of the last 20 days, which lay within 12 percent.
bool breaksOut (const Series& s, size_t i)
{
    const auto [lowest, highest] = s.rangeOfCloses (i - 20, i - 1);
    return s.close (i) > dropRounding (highest) && dropRounding (highest / lowest) <= 1.12;
}

// The price falls to the lowest one of 20 days, but closes higher than it opened, and in the upper half of the day's range.
bool recoversFromLow (const Series& s, size_t i)
{
    const auto& day = s.days[i];
    if (day.close <= day.open || day.close <= (day.high + day.low) / 2)
        return false;
    return std::ranges::all_of (s.daysFrom (i - 19, i - 1), [&] (const auto& earlier) { return earlier.low >= day.low; });
}

// The price closes above its average over 20 days, for the first time after ten days below it.
bool returnsAboveAverage (const Series& s, size_t i)
{
    if (s.close (i) <= s.average (i, 20))
        return false;
    for (size_t earlier = i - 10; earlier < i; ++earlier)
        if (s.close (earlier) >= s.average (earlier, 20))
            return false;
    return true;
}

// The price rises from a low that is lower than the one before, but at which its strength was greater: the fall had lost its force.
bool risesAfterWeakFall (const Series& s, size_t i)
{
    if (s.change (i) <= 0)
        return false;
    for (size_t low = i - 5; low < i; ++low)
    {
        const bool isLowest = s.lowestClose (low - 19, low) == low;
        if (isLowest && s.strength[low] > s.strength[s.lowestClose (low - 19, low - 3)])
            return true;
    }
    return false;
}

// For five days the average over 20 days has been above that over 60 days.
bool staysAboveLongAverage (const Series& s, size_t i)
{
    for (size_t day = i - 4; day <= i; ++day)
        if (s.average (day, 20) < s.average (day, 60))
            return false;
    return true;
}

// On at least four of the last five days the main force bought more than it sold, while the price hardly moved.
bool isGatheredQuietly (const Series& s, size_t i)
{
    const auto daysBought = std::ranges::count_if (s.daysFrom (i - 4, i), [] (const auto& day) { return day.net > 0; });
    const auto [lowest, highest] = s.rangeOfCloses (i - 4, i);
    return daysBought >= 4 && dropRounding (highest / lowest) < 1.04;
}

// In a rise, the price falls to its average over 10 days during the day, but closes above it.
bool touchesAverage (const Series& s, size_t i)
{
    const double over10Days = s.average (i, 10), over20Days = s.average (i, 20);
    const bool isInRise = over10Days > over20Days && over20Days > s.average (i - 5, 20);
    return isInRise && dropRounding (s.days[i].low) <= over10Days && s.close (i) > over10Days;
}

// The price rises again, after a day on which it rose by 5 percent and three quiet days.
bool risesAfterPause (const Series& s, size_t i)
{
    const auto isQuiet = [&] (size_t day) { return std::abs (s.change (day)) < 0.02; };
    return s.change (i) > 0 && s.change (i - 4) >= 0.05 && isQuiet (i - 1) && isQuiet (i - 2) && isQuiet (i - 3);
}

bool moneyComes (const Series& s, size_t i) { return s.net (i, 3) > 0; }
bool moneyTurns (const Series& s, size_t i) { return s.net (i, 5) >= 0 && s.net (i - 1, 5) < 0; }

struct Rule { const char* name; size_t before; bool flows; bool (*fits) (const Series&, size_t); };

// A text takes the first rule whose name it ends with. `before` is how many earlier bars a rule looks at.
constexpr Rule rules[] {
    { "放量上攻", 5, false, risesAtHighVolume },
    { "趋势共振", 24, false, risesInAllAverages },
    { "震荡突破", 20, false, breaksOut },
    { "探底回升", 19, false, recoversFromLow },
    { "趋势反转", 29, false, returnsAboveAverage },
    { "背离反弹", 24, false, risesAfterWeakFall },
    { "中期彩带蓝变粉", 60, false, [] (const Series& s, size_t i) { return s.crosses (i, 20, 60); } },
    { "蓝变粉", 10, false, [] (const Series& s, size_t i) { return s.crosses (i, 5, 10); } },
    { "维持粉色", 63, false, staysAboveLongAverage },
    { "站上中轨", 20, false, [] (const Series& s, size_t i) { return s.crosses (i, 1, 20); } },
    { "开始进场", 5, true, moneyTurns },
    { "主力进场", 5, true, moneyTurns },
    { "吸筹完毕", 4, true, isGatheredQuietly },
    { "放量金柱", 20, false, [] (const Series& s, size_t i) { return s.change (i) > 0 && s.days[i].volume > 2 * s.usualVolume (i, 20); } },
    { "多头启动", 20, false, [] (const Series& s, size_t i) { return s.crosses (i, 5, 20) && s.days[i].volume > s.usualVolume (i, 5); } },
    { "资金增持", 2, true, moneyComes },
    { "快速增持", 0, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.03; } },
    { "火速增持", 0, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.06; } },
    { "极速增持", 0, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.1; } },
    { "顺藤摸瓜", 24, false, touchesAverage },
    { "空中加油", 5, false, risesAfterPause },
    { "双维优选1", 24, true, [] (const Series& s, size_t i) { return moneyComes (s, i) && risesInAllAverages (s, i); } },
    { "双维优选2", 5, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.03 && risesAtHighVolume (s, i); } },
    { "双维优选3", 19, true, [] (const Series& s, size_t i) { return moneyComes (s, i) && recoversFromLow (s, i); } },
};
static_assert (std::size (rules) <= 32);

constexpr SignalSet signalsWhere (bool (*isSo) (const Rule&))
{
    SignalSet set = 0;
    for (size_t i = 0; i < std::size (rules); ++i)
        set |= isSo (rules[i]) ? 1u << i : 0;
    return set;
}
constexpr SignalSet needFlows = signalsWhere ([] (const Rule& rule) { return rule.flows; });
constexpr SignalSet needStrength = signalsWhere ([] (const Rule& rule) { return rule.fits == risesAfterWeakFall; });
} // namespace

Signals::Signals (const Directory& d, const DailyModel& m, const ShareDays& s) : directory (d), model (m), shares (s) {}

// The signal that a text ends with; 0 if there is none. Before its name, a text may name an indicator.
SignalSet Signals::named (std::string_view text)
{
    for (size_t i = 0; i < std::size (rules); ++i)
        if (text.ends_with (rules[i].name))
            return 1u << i;
    return 0;
}

std::vector<std::string> Signals::namesOf (SignalSet signals)
{
    std::vector<std::string> names;
    for (size_t i = 0; i < std::size (rules); ++i)
        if ((signals >> i & 1) != 0)
            names.emplace_back (rules[i].name);
    return names;
}

static Series::Day finishedDay (const DailyModel& model, const Share& share, const DayBar& bar, bool withFlows)
{
    const auto net = withFlows ? mainForceNetOf (model.flowsOf (share, bar)) : 0;
    return { bar.day, 1.0 * bar.open, 1.0 * bar.high, 1.0 * bar.low, 1.0 * bar.close,
             static_cast<double> (bar.lots), static_cast<double> (net), static_cast<double> (bar.amount) };
}

// A day that still runs, as far as it has come. Its volume is projected to the full day.
static Series::Day runningDay (int number, const ShareSnapshot& snapshot, Progress progress)
{
    return { number, 1.0 * snapshot.open, 1.0 * snapshot.high, 1.0 * snapshot.low, 1.0 * snapshot.last,
             static_cast<double> (snapshot.lots) / usualPartOfVolume (progress),
             static_cast<double> (mainForceNetOf (snapshot.flows)), static_cast<double> (snapshot.amount) };
}

// Turns prices from steps into yuan, and makes earlier ones comparable with the newest: the price falls on ex-rights days.
static void makeComparable (std::vector<Series::Day>& days, const std::vector<DayBar>& bars)
{
    double factor = bars.empty() ? 0 : bars.back().scale.price (1);
    auto bar = bars.rbegin();
    for (auto day = days.rbegin(); day != days.rend(); ++day)
    {
        for (; bar != bars.rend() && bar->day > day->number; ++bar)
            factor *= bar->exRightsFactor;
        for (double* price : { &day->open, &day->high, &day->low, &day->close })
            *price *= factor;
    }
}

// Which of the wanted signals a share gave on each of the last `days` trading days up to a time, the newest last.
std::vector<SignalSet> Signals::findSignals (const Share& share, int64_t time, int days, SignalSet wanted) const
{
    std::vector<SignalSet> given (static_cast<size_t> (std::max (0, days)));
    const int last = tradingDayNumber (time), first = last - days + 1;
    if (share.isBShare() || days <= 0 || last < 0)
        return given;

    const auto progress = progressAt (midnightOf (last), time);
    const bool isLastRunning = progress < wholeDay && ! model.isFromFile (share), withFlows = (wanted & needFlows) != 0;
    const auto bars = model.days (share, std::max (0, first - static_cast<int> (warmUp)), last);
    Series series;
    series.days.reserve (bars.size());
    for (const auto& bar : bars)
    {
        if (! bar.traded)
            continue;
        if (bar.day < last || ! isLastRunning)
            series.days.push_back (finishedDay (model, share, bar, withFlows));
        else if (const auto snapshot = shares.snapshot (share, last, progress, withFlows ? ShareDays::flows : ShareDays::prices); snapshot.opened)
            series.days.push_back (runningDay (last, snapshot, progress));
    }
    makeComparable (series.days, bars);
    series.sumUp();
    if ((wanted & needStrength) != 0)
        series.findStrength();

    for (size_t i = series.days.size(); i-- > 0 && series.days[i].number >= first;)
        for (size_t rule = 0; rule < std::size (rules); ++rule)
        {
            const bool isWanted = (wanted >> rule & 1) != 0, hasDaysEnough = i >= rules[rule].before;
            if (isWanted && hasDaysEnough && rules[rule].fits (series, i))
                given[static_cast<size_t> (series.days[i].number - first)] |= 1u << rule;
        }
    return given;
}

// Chooses shares by the signals that they gave on the last `days` trading days up to a time. `accept` gets one set of signals for each day.
template <typename Accept>
std::vector<std::string> Signals::choose (std::span<const std::string> codes, SignalSet wanted, int64_t time, int days,
    const Accept& accept) const
{
    std::vector<char> isChosen (codes.size());
    if (wanted != 0)
        parallelForParts (codes.size(), [&] (size_t, size_t first, size_t last)
        {
            for (size_t i = first; i < last; ++i)
                if (const auto* share = directory.findShare (codes[i]))
                    isChosen[i] = accept (findSignals (*share, time, days, wanted));
        });
    std::vector<std::string> list;
    for (size_t i = 0; i < codes.size(); ++i)
        if (isChosen[i] != 0)
            list.push_back (codes[i]);
    return list;
}

static bool hasSignal (SignalSet set) { return set != 0; }

// The shares that gave a signal on one of the last `days` trading days. An empty text restricts nothing.
std::vector<std::string> Signals::codesWithSignal (std::span<const std::string> codes, std::string_view text, int64_t time, int days) const
{
    if (text.empty())
        return { codes.begin(), codes.end() };
    return choose (codes, named (text), time, days, [] (const auto& given) { return std::ranges::any_of (given, hasSignal); });
}

// The shares that give a signal now, and didn't on the `quiet` days before.
std::vector<std::string> Signals::codesWithNewSignal (std::span<const std::string> codes, std::string_view text, int64_t time, int quiet) const
{
    return choose (codes, named (text), time, quiet + 1, [] (const auto& given)
                   { return hasSignal (given.back()) && std::none_of (given.begin(), given.end() - 1, hasSignal); });
}

// The places of days on which all wanted signals were given within the last `within` days, for the first time after `quiet` other days.
static std::vector<int> placesOfFirstDays (const std::vector<SignalSet>& givenByDay, SignalSet wanted, int quiet, int within)
{
    std::vector<int> places;
    int quietDays = 0;
    for (int day = within - 1; day < std::ssize (givenByDay); ++day)
    {
        SignalSet recentlyGiven = 0;
        for (int daysAgo = 0; daysAgo < within; ++daysAgo)
            recentlyGiven |= givenByDay[static_cast<size_t> (day - daysAgo)];
        const bool areAllThere = recentlyGiven == wanted;
        if (areAllThere && quietDays >= quiet)
            places.push_back (day);
        quietDays = areAllThere ? 0 : quietDays + 1;
    }
    return places;
}

std::vector<Signals::Pick> Signals::firstDays (std::span<const std::string> codes, const std::vector<std::string>& texts,
    int64_t first, int64_t last, int quiet, int within) const
{
    SignalSet wanted = 0;
    for (const auto& text : texts)
    {
        if (named (text) == 0)
            return {};
        wanted |= named (text);
    }
    const int firstDay = firstTradingDayFrom (first), lastDay = tradingDayNumber (last);
    if (wanted == 0 || firstDay > lastDay)
        return {};

    const int daysBefore = quiet + within - 1;           // so many more are looked at
    std::array<std::vector<Pick>, numParallelParts> found;
    parallelForParts (codes.size(), [&] (size_t part, size_t begin, size_t end)
    {
        for (size_t i = begin; i < end; ++i)
        {
            const auto* share = directory.findShare (codes[i]);
            if (share == nullptr)
                continue;
            const auto given = findSignals (*share, last + clock_times::afterHoursEnd, lastDay - firstDay + 1 + daysBefore, wanted);
            for (const int place : placesOfFirstDays (given, wanted, quiet, within))
                found[part].push_back ({ codes[i], midnightOf (firstDay + place - daysBefore) });
        }
    });
    std::vector<Pick> picks;
    for (auto& part : found)
        picks.insert (picks.end(), std::make_move_iterator (part.begin()), std::make_move_iterator (part.end()));
    return picks;
}

constexpr int periodsOfOutcomes[] = { 3, 10, 20 };       // trading days after a pick

// What became of a share that was picked at the close of a day, the first one of `bars`.
static Signals::Outcome outcomeOf (int dayOfPick, const std::vector<DayBar>& bars)
{
    Signals::Outcome outcome;
    const double priceOfPick = bars[0].lastPrice();
    double high = priceOfPick, low = priceOfPick, close = priceOfPick;
    double factor = 1;                                   // makes later prices comparable: they fall on ex-rights days
    for (auto bar = bars.begin() + 1; bar != bars.end(); ++bar)
    {
        factor /= bar->exRightsFactor;
        if (bar->traded)
        {
            high = std::max (high, bar->high * factor);
            low = std::min (low, bar->low * factor);
            close = bar->close * factor;
        }
        for (size_t i = 0; i < std::size (periodsOfOutcomes); ++i)
            if (bar->day - dayOfPick <= periodsOfOutcomes[i])
            {
                outcome.gain[i] = 100 * (high / priceOfPick - 1);
                outcome.amplitude[i] = 100 * (high - low) / priceOfPick;
                outcome.change[i] = 100 * (close / priceOfPick - 1);
            }
    }
    return outcome;
}

std::vector<Signals::Outcome> Signals::outcomes (const std::vector<Pick>& picks, int64_t newest) const
{
    std::vector<Outcome> outcomes (picks.size());
    parallelForParts (picks.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
        {
            const auto* share = directory.findShare (picks[i].code);
            if (share == nullptr)
                continue;
            const int day = tradingDayNumber (picks[i].day);
            const int lastDay = std::min (tradingDayNumber (newest), day + std::ranges::max (periodsOfOutcomes));
            if (const auto bars = model.days (*share, day, lastDay); ! bars.empty())
                outcomes[i] = outcomeOf (day, bars);
        }
    });
    return outcomes;
}

std::vector<SignalSet> Signals::signalsByDay (const std::string& code, int64_t time, int days) const
{
    constexpr SignalSet all = ~0u;
    const auto* share = directory.findShare (code);
    return share == nullptr ? std::vector<SignalSet> (static_cast<size_t> (std::max (0, days))) : findSignals (*share, time, days, all);
}

} // namespace market
