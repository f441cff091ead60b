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

// The traded days of one share, prices in the terms of the newest. `i` is the day in question.
struct Series
{
    struct Day { int number = 0; double open = 0, high = 0, low = 0, close = 0, volume = 0, net = 0, amount = 0; };
    std::vector<Day> days;
    std::vector<double> closes { 0 }, volumes { 0 }, nets { 0 };         // sums of all days before
    std::vector<double> strength;                                        // RSI (6), when it is needed

    void sumUp()
    {
        for (const auto& day : days)
        {
            closes.push_back (closes.back() + day.close);
            volumes.push_back (volumes.back() + day.volume);
            nets.push_back (nets.back() + day.net);
        }
    }

    void findStrength()
    {
        double gains = 0, moves = 0;
        strength.assign (days.size(), 50);
        for (size_t i = 1; i < days.size(); ++i)
        {
            const double change = days[i].close - days[i - 1].close;
            gains = (gains * 5 + std::max (change, 0.0)) / 6;
            moves = (moves * 5 + std::abs (change)) / 6;
            strength[i] = moves > 0 ? 100 * gains / moves : 50;
        }
    }

    static double sum (const std::vector<double>& sums, size_t i, size_t count) { return sums[i + 1] - sums[i + 1 - count]; }
    double average (size_t i, size_t count) const { return dropRounding (sum (closes, i, count) / static_cast<double> (count)); }
    double close (size_t i) const { return average (i, 1); }             // rounded as the averages that it is compared with
    double usualVolume (size_t i, size_t count) const { return sum (volumes, i, count) / static_cast<double> (count); }
    double net (size_t i, size_t count) const { return sum (nets, i, count); }
    double change (size_t i) const { return dropRounding (days[i].close / days[i - 1].close - 1); }
    bool   crosses (size_t i, size_t fast, size_t slow) const
    {
        return average (i, fast) >= average (i, slow) && average (i - 1, fast) < average (i - 1, slow);
    }
    double buying (size_t i) const { return days[i].amount > 0 ? days[i].net / days[i].amount : 0; }

    size_t lowestClose (size_t first, size_t last) const
    {
        return static_cast<size_t> (std::min_element (days.begin() + static_cast<std::ptrdiff_t> (first),
            days.begin() + static_cast<std::ptrdiff_t> (last) + 1,
            [] (const Day& a, const Day& b) { return a.close < b.close; }) - days.begin());
    }
};

bool strongVolume (const Series& s, size_t i) { return s.change (i) >= 0.03 && s.days[i].volume > 1.8 * s.usualVolume (i - 1, 5); }

bool trend (const Series& s, size_t i)
{
    const double slow = s.average (i, 20), middle = s.average (i, 10), fast = s.average (i, 5);
    return s.close (i) > fast && fast > middle && middle > slow && slow > s.average (i - 5, 20);
}

bool breakout (const Series& s, size_t i)
{
    double least = s.days[i - 1].close, most = least;
    for (size_t k = i - 20; k < i; ++k)
    {
        least = std::min (least, s.days[k].close);
        most = std::max (most, s.days[k].close);
    }
    return s.close (i) > dropRounding (most) && dropRounding (most / least) <= 1.12;
}

bool recovery (const Series& s, size_t i)
{
    const auto& day = s.days[i];
    if (day.close <= day.open || day.close <= (day.high + day.low) / 2)
        return false;
    return std::all_of (s.days.begin() + static_cast<std::ptrdiff_t> (i) - 19, s.days.begin() + static_cast<std::ptrdiff_t> (i),
        [&] (const auto& d) { return d.low >= day.low; });
}

bool reversal (const Series& s, size_t i)
{
    if (s.close (i) <= s.average (i, 20))
        return false;
    for (size_t k = i - 10; k < i; ++k)
        if (s.close (k) >= s.average (k, 20))
            return false;
    return true;
}

// Lower than at the low before, but with more strength left.
bool divergence (const Series& s, size_t i)
{
    if (s.change (i) <= 0)
        return false;
    for (size_t k = i - 5; k < i; ++k)
        if (s.lowestClose (k - 19, k) == k)
            if (const auto before = s.lowestClose (k - 19, k - 3); s.strength[k] > s.strength[before])
                return true;
    return false;
}

bool stays (const Series& s, size_t i)
{
    for (size_t k = i - 4; k <= i; ++k)
        if (s.average (k, 20) < s.average (k, 60))
            return false;
    return true;
}

bool gathered (const Series& s, size_t i)
{
    int bought = 0;
    double least = s.days[i].close, most = least;
    for (size_t k = i - 4; k <= i; ++k)
    {
        bought += s.days[k].net > 0 ? 1 : 0;
        least = std::min (least, s.days[k].close);
        most = std::max (most, s.days[k].close);
    }
    return bought >= 4 && dropRounding (most / least) < 1.04;
}

bool touchesAverage (const Series& s, size_t i)
{
    const double middle = s.average (i, 10), slow = s.average (i, 20);
    return dropRounding (s.days[i].low) <= middle && s.close (i) > middle && middle > slow && slow > s.average (i - 5, 20);
}

bool refuelled (const Series& s, size_t i)
{
    return s.change (i) > 0 && s.change (i - 4) >= 0.05
        && std::abs (s.change (i - 1)) < 0.02 && std::abs (s.change (i - 2)) < 0.02 && std::abs (s.change (i - 3)) < 0.02;
}

bool moneyComes (const Series& s, size_t i) { return s.net (i, 3) > 0; }
bool moneyTurns (const Series& s, size_t i) { return s.net (i, 5) >= 0 && s.net (i - 1, 5) < 0; }

struct Rule { const char* name; size_t before; bool flows; bool (*fits) (const Series&, size_t); };

// A text takes the first rule whose name it ends with. `before` is how many earlier bars a rule looks at.
constexpr Rule rules[] {
    { "放量上攻", 5, false, strongVolume },
    { "趋势共振", 24, false, trend },
    { "震荡突破", 20, false, breakout },
    { "探底回升", 19, false, recovery },
    { "趋势反转", 29, false, reversal },
    { "背离反弹", 24, false, divergence },
    { "中期彩带蓝变粉", 60, false, [] (const Series& s, size_t i) { return s.crosses (i, 20, 60); } },
    { "蓝变粉", 10, false, [] (const Series& s, size_t i) { return s.crosses (i, 5, 10); } },
    { "维持粉色", 63, false, stays },
    { "站上中轨", 20, false, [] (const Series& s, size_t i) { return s.crosses (i, 1, 20); } },
    { "开始进场", 5, true, moneyTurns },
    { "主力进场", 5, true, moneyTurns },
    { "吸筹完毕", 4, true, gathered },
    { "放量金柱", 20, false, [] (const Series& s, size_t i) { return s.change (i) > 0 && s.days[i].volume > 2 * s.usualVolume (i, 20); } },
    { "多头启动", 20, false, [] (const Series& s, size_t i) { return s.crosses (i, 5, 20) && s.days[i].volume > s.usualVolume (i, 5); } },
    { "资金增持", 2, true, moneyComes },
    { "快速增持", 0, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.03; } },
    { "火速增持", 0, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.06; } },
    { "极速增持", 0, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.1; } },
    { "顺藤摸瓜", 24, false, touchesAverage },
    { "空中加油", 5, false, refuelled },
    { "双维优选1", 24, true, [] (const Series& s, size_t i) { return moneyComes (s, i) && trend (s, i); } },
    { "双维优选2", 5, true, [] (const Series& s, size_t i) { return s.buying (i) > 0.03 && strongVolume (s, i); } },
    { "双维优选3", 19, true, [] (const Series& s, size_t i) { return moneyComes (s, i) && recovery (s, i); } },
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
constexpr SignalSet needStrength = signalsWhere ([] (const Rule& rule) { return rule.fits == divergence; });
} // namespace

Signals::Signals (const Directory& d, const DailyModel& m, const ShareDays& s) : directory (d), model (m), shares (s) {}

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

std::vector<SignalSet> Signals::compute (const Share& share, int64_t time, int days, SignalSet wanted) const
{
    std::vector<SignalSet> given (static_cast<size_t> (std::max (0, days)));
    const int last = dayNumber (time);
    if (share.isB() || days <= 0 || last < 0)
        return given;

    const int first = last - days + 1;
    const auto bars = model.days (share, std::max (0, first - static_cast<int> (warmUp)), last);
    const auto progress = progressAt (midnightOf (last), time);
    const bool flows = (wanted & needFlows) != 0;
    Series series;
    series.days.reserve (bars.size());
    for (const auto& bar : bars)
    {
        if (! bar.traded)
            continue;
        Series::Day day { bar.day, 1.0 * bar.open, 1.0 * bar.high, 1.0 * bar.low, 1.0 * bar.close, static_cast<double> (bar.lots) };
        if (bar.day == last && progress < wholeDay && model.fixedHistory().daysOf (share.info->code) == nullptr)
        {
            const auto moment = shares.moment (share, last, progress, flows ? ShareDays::flows : ShareDays::prices);
            if (! moment.opened)
                continue;
            day = { bar.day, 1.0 * moment.open, 1.0 * moment.high, 1.0 * moment.low, 1.0 * moment.last,
                    static_cast<double> (moment.lots) / usualPart (progress),
                    static_cast<double> (mainNetOf (moment.flows)), static_cast<double> (moment.amount) };
        }
        else if (flows)
        {
            day.net = static_cast<double> (mainNetOf (model.flowsOf (share, bar)));
            day.amount = static_cast<double> (bar.amount);
        }
        series.days.push_back (day);
    }

    // In yuan, earlier prices in today's terms.
    double factor = bars.empty() ? 0 : bars.back().scale.price (1);
    auto bar = bars.rbegin();
    for (auto day = series.days.rbegin(); day != series.days.rend(); ++day)
    {
        for (; bar != bars.rend() && bar->day > day->number; ++bar)
            factor *= bar->exFactor;
        for (double* price : { &day->open, &day->high, &day->low, &day->close })
            *price *= factor;
    }

    series.sumUp();
    if ((wanted & needStrength) != 0)
        series.findStrength();
    for (size_t i = series.days.size(); i-- > 0 && series.days[i].number >= first;)
        for (size_t rule = 0; rule < std::size (rules); ++rule)
            if ((wanted >> rule & 1) != 0 && i >= rules[rule].before && rules[rule].fits (series, i))
                given[static_cast<size_t> (series.days[i].number - first)] |= 1u << rule;
    return given;
}

template <typename Accept>
std::vector<std::string> Signals::choose (std::span<const std::string> codes, SignalSet wanted, int64_t time, int days,
    const Accept& accept) const
{
    std::vector<char> chosen (codes.size());
    if (wanted != 0)
        inParts (codes.size(), [&] (size_t, size_t first, size_t last)
        {
            for (size_t i = first; i < last; ++i)
                if (const auto* share = directory.findShare (codes[i]))
                    chosen[i] = accept (compute (*share, time, days, wanted));
        });
    std::vector<std::string> list;
    for (size_t i = 0; i < codes.size(); ++i)
        if (chosen[i] != 0)
            list.push_back (codes[i]);
    return list;
}

std::vector<std::string> Signals::within (std::span<const std::string> codes, std::string_view text, int64_t time, int days) const
{
    if (text.empty())
        return { codes.begin(), codes.end() };
    return choose (codes, named (text), time, days, [] (const auto& given)
                   { return std::any_of (given.begin(), given.end(), [] (SignalSet set) { return set != 0; }); });
}

std::vector<std::string> Signals::fresh (std::span<const std::string> codes, std::string_view text, int64_t time, int quiet) const
{
    return choose (codes, named (text), time, quiet + 1, [] (const auto& given)
                   { return given.back() != 0 && std::all_of (given.begin(), given.end() - 1, [] (SignalSet set) { return set == 0; }); });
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
    const int from = firstDayFrom (first), to = dayNumber (last);
    if (wanted == 0 || from > to)
        return {};
    std::array<std::vector<Pick>, partsOfWork> found;
    inParts (codes.size(), [&] (size_t part, size_t begin, size_t end)
    {
        const int before = quiet + within - 1;
        for (size_t i = begin; i < end; ++i)
        {
            const auto* share = directory.findShare (codes[i]);
            if (share == nullptr)
                continue;
            const auto given = compute (*share, last + clock_times::afterHoursEnd, to - from + 1 + before, wanted);
            int since = 0;                               // days since all wanted signals were last given together
            for (int k = within - 1; k < static_cast<int> (given.size()); ++k)
            {
                SignalSet together = 0;
                for (int back = 0; back < within; ++back)
                    together |= given[static_cast<size_t> (k - back)];
                if (together == wanted && since >= quiet && k >= before)
                    found[part].push_back ({ codes[i], midnightOf (from + k - before) });
                since = together == wanted ? 0 : since + 1;
            }
        }
    });
    std::vector<Pick> picks;
    for (auto& part : found)
        picks.insert (picks.end(), std::make_move_iterator (part.begin()), std::make_move_iterator (part.end()));
    return picks;
}

std::vector<Signals::Outcome> Signals::outcomes (const std::vector<Pick>& picks, int64_t newest) const
{
    constexpr int periods[] = { 3, 10, 20 };
    std::vector<Outcome> outcomes (picks.size());
    inParts (picks.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
        {
            const auto* share = directory.findShare (picks[i].code);
            const int day = dayNumber (picks[i].day);
            const auto bars = share == nullptr ? std::vector<DayBar>() : model.days (*share, day, std::min (dayNumber (newest), day + periods[2]));
            if (bars.empty())
                continue;
            // Later prices in the terms of the day.
            const double base = bars[0].lastPrice();
            double high = base, low = base, close = base, factor = 1;
            for (auto bar = bars.begin() + 1; bar != bars.end(); ++bar)
            {
                factor /= bar->exFactor;
                if (bar->traded)
                {
                    high = std::max (high, bar->high * factor);
                    low = std::min (low, bar->low * factor);
                    close = bar->close * factor;
                }
                for (size_t k = 0; k < 3; ++k)
                    if (bar->day - day <= periods[k])
                    {
                        outcomes[i].gain[k] = 100 * (high / base - 1);
                        outcomes[i].amplitude[k] = 100 * (high - low) / base;
                        outcomes[i].change[k] = 100 * (close / base - 1);
                    }
            }
        }
    });
    return outcomes;
}

std::vector<SignalSet> Signals::of (const std::string& code, int64_t time, int days) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? std::vector<SignalSet> (static_cast<size_t> (std::max (0, days))) : compute (*share, time, days, ~0u);
}

} // namespace market
