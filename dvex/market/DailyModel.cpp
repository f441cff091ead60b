#include "DailyModel.h"

#include <algorithm>
#include <cmath>

#include "Calendar.h"
#include "Company.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// A share's path is made of segments: between two knots, which can be computed for any segment directly, lies a random walk
// that ends at the second knot. So a day of any year costs the same.
constexpr int segmentDays = 64;
constexpr int settlingDays = 24;      // days computed before the asked ones, so that older price limits no longer matter
constexpr int firstYear = 2010;

constexpr double bonusLogs[] = { 0, 0, 0.1823215568, 0.2623642645, 0.3364722366, 0.4054651081 };   // ln (1 + tenths / 10); 1 doesn't occur
double logFactor (const ExRights& event) { return event.yield * (1 + event.yield / 2) + bonusLogs[event.bonusTenths]; }

int exampleDay()                          // on which examples are looked at
{
    static const int day = dayNumber (timeOfDate (2024, 5, 10));
    return day;
}

int roundHalfUp (double price) { return static_cast<int> (price + 0.5); }   // prices are positive

// From 0 to 1. The multiples of an irrational number spread evenly, so shares take turns, and each segment of days shifts them.
double turnOf (const Share& share, double irrational, uint64_t segmentBits)
{
    const double turn = share.number * irrational + unitOf (segmentBits);
    return turn - std::floor (turn);
}

double rushTurnOf (const Share& share, uint64_t seed, int segment)
{
    constexpr double goldenRatio = 0.6180339887498949;
    return turnOf (share, goldenRatio, mix (seed, 0xe7, static_cast<uint64_t> (segment)));
}

// The shares whose turn lies between two numbers. Their turns also spread them over the steps of the segment.
struct TurnRange
{
    double from, end;

    bool has (double turn) const { return turn >= from && turn < end; }
    int  stepOf (double turn) const { return 1 + static_cast<int> ((turn - from) / (end - from) * segmentDays); }
};

// Mostly one, now and then up to five in a row.
int daysAtUpperLimit (uint64_t shareSeed, int segment)
{
    const auto luck = mix (shareSeed, 0xe8, static_cast<uint64_t> (segment)) % 100;
    return luck < 78 ? 1 : luck < 91 ? 2 : luck < 96 ? 3 : luck < 99 ? 4 : 5;
}
} // namespace

// Now and then buyers (or sellers) rush into a share: it goes to its limit, once or for some days running, or touches it and
// breaks away. The shares take turns, so that no day is without.
struct DailyModel::Rush
{
    enum class Kind { none, up, down, touch };
    Kind kind = Kind::none;
    int  first = 0, days = 0;                     // steps of the segment; step 1 leads to its second day

    bool has (int step) const { return kind != Kind::none && step >= first && step < first + days; }
};

struct DailyModel::Segment
{
    std::array<double, segmentDays> targets;      // price the share wants to have, in steps
    Rush rush;
};

DailyModel::DailyModel (const FixedHistory& f, uint64_t s, int anchor_)
    : fixed (f), seed (mix (s, 0x5eed)), anchorDay (anchor_)
{
    marketLog = commonPath (mix (seed, 1), 0.0125, 0.9975);
    industryLogs = std::make_unique<IndustryLog[]> (industryTable().size());
    for (int year = firstYear; year <= 2040; ++year)
        exRightsStarts.push_back (dayNumber (timeOfDate (year, 5, 20)) + 1);
}

uint64_t DailyModel::mixed (uint64_t key) const { return mix (seed, key); }

// A level that many securities share: it wanders, but comes back in the long run.
std::vector<float> DailyModel::commonPath (uint64_t key, double deviation, double keep)
{
    std::vector<float> path (allTradingDays().size());
    Random random (key);
    double level = deviation * 8 * random.bell(), unrest = 1;
    for (size_t i = 0; i < path.size(); ++i)
    {
        if (i % 32 == 0)
            unrest = 0.55 + 0.9 * random.unit() * random.unit() + (random.below (9) == 0 ? 0.7 : 0);
        level = level * keep + deviation * unrest * random.bell();
        path[i] = static_cast<float> (level);
    }
    return path;
}

const float* DailyModel::industryLog (int industry) const
{
    auto& log = industryLogs[static_cast<size_t> (industry)];
    std::call_once (log.once, [&] { log.path = commonPath (mix (seed, 2, static_cast<uint64_t> (industry)), 0.0075, 0.996); });
    return log.path.data();
}

int DailyModel::listedDay (const Share& share) const
{
    if (share.story == Story::newcomer)
        return std::max (0, anchorDay - 15);
    // An exchange that starts in earlier years has its listings earlier too.
    return std::max (0, std::min (share.listedDay, std::min (anchorDay, exampleDay()) - 120 - static_cast<int> (share.key % 400)));
}

// Some thirty companies a year turn from a profit to a loss, and as many back.
bool DailyModel::loses (const Share& share, int year) const
{
    return share.loses || (share.mayLose && unitOf (mix (seedOf (share), 0xe1, static_cast<uint64_t> (year))) < 0.05);
}

ExRights DailyModel::yearlyEvent (const Share& share, int year) const
{
    Random random (mix (mixed (share.key), 0xe0, static_cast<uint64_t> (year)));
    const int chance = random.below (100);
    if (share.st || share.isB() || loses (share, year - 1) || year < firstYear || year > 2039 || chance > 64)
        return {};
    ExRights event;
    event.day = exRightsStarts[static_cast<size_t> (year - firstYear)] + random.below (42);
    if (event.day % segmentDays == 0)
        ++event.day;
    event.yield = 0.004 + 0.03 * random.unit() * random.unit();
    constexpr int banks = 0;                             // their row in industryTable()
    if (share.industry == banks)
        event.yield = 0.035 + 0.01 * random.unit();
    event.yield = std::min (event.yield, 0.5 * Company::usualYield (share, year - 1));           // hardly anybody pays more than was earned
    if (chance < 9)
        event.bonusTenths = 2 + random.below (4);
    return event;
}

std::vector<ExRights> DailyModel::exRights (const Share& share, int firstDay, int lastDay) const
{
    std::vector<ExRights> events;
    if (fixed.daysOf (share.info->code) != nullptr)      // prices from a file don't follow them
        return events;
    const auto add = [&] (const ExRights& event)
    {
        if (event.day >= firstDay && event.day <= lastDay && event.day > listedDay (share) + 20)
            events.push_back (event);
    };
    if (share.story == Story::dividends)
    {
        constexpr int year = 240, bonusYears = 8;        // a bonus takes the place of every eighth dividend
        const int firstBonus = (exampleDay() - 300) / year % bonusYears;
        for (int day = (exampleDay() - 60) % year, number = 0; day <= lastDay; day += year, ++number)
            add (number % bonusYears == firstBonus ? ExRights { day, 0, 3 } : ExRights { day, 0.018, 0 });
        return events;
    }
    for (size_t i = 0; i < exRightsStarts.size(); ++i)
        if (exRightsStarts[i] <= lastDay && exRightsStarts[i] + 45 >= firstDay)
            if (const auto event = yearlyEvent (share, firstYear + static_cast<int> (i)); event.day >= 0)
                add (event);
    return events;
}

DailyModel::Capital DailyModel::capital (const Share& share, int day) const
{
    static const int reference = dayNumber (timeOfDate (2024, 1, 1));
    Capital capital;
    for (const auto& event : exRights (share, std::min (day, reference) + 1, std::max (day, reference)))
    {
        capital.shares *= 1 + event.bonusTenths / 10.0;
        capital.paid += event.yield;
    }
    return day >= reference ? capital : Capital { 1 / capital.shares, -capital.paid };
}

double DailyModel::circulating (const Share& share, int day) const 
{
    return std::floor (share.circulating * capital (share, day).shares);
}

double DailyModel::total (const Share& share, int day) const { return std::floor (share.total * capital (share, day).shares); }

double DailyModel::knot (const Share& share, int segment) const
{
    const auto key = mix (mixed (share.key), 0xa0);
    double level = 0, weight = share.story == Story::none ? 0.16 : 0.05;
    for (int i = 0; i < 6; ++i, weight *= 0.8)
        level += weight * bellOf (mix (key, static_cast<uint64_t> (segment - i + 64)));
    return level;
}

// Whether buyers or sellers rush into a share during one segment of its days, and when. For each segment, every share has a number between 0 and
// 1, its turn. The turns of all shares are spread evenly, so a quarter of them has a rush upwards.
DailyModel::Rush DailyModel::rushOf (const Share& share, int segment) const
{
    const bool isExample = share.story != Story::none;
    if (isExample || share.isB())
        return {};
    constexpr TurnRange upwards { 0, 0.25 }, downwards { 0.25, 0.285 }, touching { 0.285, 0.395 };
    const double turn = rushTurnOf (share, seed, segment);
    if (upwards.has (turn))
        return { .kind = Rush::Kind::up, .first = upwards.stepOf (turn), .days = daysAtUpperLimit (seedOf (share), segment) };
    if (downwards.has (turn))
        return { .kind = Rush::Kind::down, .first = downwards.stepOf (turn), .days = 1 };
    if (touching.has (turn))
        return { .kind = Rush::Kind::touch, .first = touching.stepOf (turn), .days = 1 };
    return {};
}

// The first day of a segment is reached by the last step of the one before.
bool DailyModel::touchesLimit (const Share& share, const Segment& segment, int day) const
{
    const int step = day % segmentDays;
    const auto rush = step > 0 ? segment.rush : day > 0 ? rushOf (share, day / segmentDays - 1) : Rush();
    return rush.kind == Rush::Kind::touch && rush.has (step > 0 ? step : segmentDays);
}

void DailyModel::fillSegment (const Share& share, int segment, int from, int to, Segment& out) const
{
    const int first = segment * segmentDays;
    const auto key = mix (mixed (share.key), 0xb0, static_cast<uint64_t> (segment));
    const double start = knot (share, segment), end = knot (share, segment + 1);
    const double calm = share.limitPercent == 5 ? 0.5 : share.limitPercent == 20 ? 1.25 : share.priceLevel > 1000 ? 0.7 : 1;
    const double withMarket = (0.7 + 0.6 * unitOf (mix (share.key, 3))) * calm, withIndustry = (0.6 + 0.8 * unitOf (mix (share.key, 4))) * calm;
    const double deviation = (0.011 + 0.012 * unitOf (mix (share.key, 5))) * calm;
    const auto* industry = share.industry >= 0 ? industryLog (share.industry) : nullptr;

    const auto& rush = out.rush = rushOf (share, segment);
    const double limit = share.limitPercent == 5 ? 0.0488 : share.limitPercent == 20 ? 0.1823 : 0.0953;   // as a logarithm
    std::array<double, segmentDays + 1> walk;
    walk[0] = 0;
    for (int i = 1; i <= segmentDays; ++i)
    {
        const auto bits = mix (key, static_cast<uint64_t> (i));
        // Now and then news: a much larger step. Never near a knot, where the price has to be free of earlier limits.
        const bool news = i > 2 && i < segmentDays - 8 && bits % 61 == 0;
        double step = deviation * (news ? 3.6 : 1) * bellOf (mix (bits));
        // The price wants to go further than its limit, which holds it there. Afterwards it has calmed down.
        constexpr double haste = 0.04;
        const int direction = rush.kind == Rush::Kind::up ? 1 : rush.kind == Rush::Kind::down ? -1 : 0;
        if (rush.has (i))
            step = direction == 0 ? 0.55 * limit : direction * (limit + (i == rush.first ? haste : 0));
        else if (rush.kind != Rush::Kind::none && i == rush.first + rush.days)
            step -= direction * haste;
        walk[static_cast<size_t> (i)] = walk[static_cast<size_t> (i - 1)] + step;
    }

    const auto events = exRights (share, first, first + segmentDays - 1);
    const double scale = share.priceLevel * (share.info->decimals == 3 ? 1000 : 100);
    const auto days = static_cast<int> (marketLog.size());
    for (int i = std::max (0, from - first); i < std::min (segmentDays, to + 1 - first); ++i)
    {
        const int day = std::min (first + i, days - 1);
        const double part = static_cast<double> (i) / segmentDays;
        double level = start + (end - start) * part + walk[static_cast<size_t> (i)] - part * walk[segmentDays]
                     + withMarket * marketLog[static_cast<size_t> (day)];
        if (industry != nullptr)
            level += withIndustry * industry[day];
        for (const auto& event : events)                 // knots know nothing of them: what the price loses on that day, it gains over the segment
            level += logFactor (event) * (part - (first + i >= event.day ? 1 : 0));
        if (share.story == Story::limitRun && day >= anchorDay - 2)   // pushed up for three days, then slowly back
            level += day <= anchorDay ? 0.16 * (day - anchorDay + 3) + 0.2 : 0.30 / (1 + 0.1 * (day - anchorDay));
        out.targets[static_cast<size_t> (i)] = scale * exponential (level);
    }
}

DailyModel::Stretch DailyModel::suspensionOf (const Share& share, int segment) const
{
    if (share.story != Story::none)
        return share.story == Story::suspended ? Stretch { anchorDay - 9, anchorDay + 6 } : Stretch();
    constexpr double part = 1 / 32.0;                    // of all shares: few are suspended on any day, but never none
    const double turn = turnOf (share, 0.4142135623730950, mix (seed, 0xd0, static_cast<uint64_t> (segment)));
    if (turn >= part)
        return {};
    const int start = segment * segmentDays + static_cast<int> (turn / part * segmentDays);
    return { start, start + 2 + static_cast<int> (mix (mixed (share.key), 0xd0, static_cast<uint64_t> (segment)) % 9) };
}

bool DailyModel::isSuspended (const Share& share, int day) const
{
    return suspensionOf (share, day / segmentDays).has (day) || suspensionOf (share, day / segmentDays - 1).has (day);
}

int DailyModel::latestTradingDay (const Share& share, int day) const
{
    while (day > 0 && isSuspended (share, day))
        --day;
    return day;
}

int DailyModel::closeOf (const Share& share, const DayBar& bar, double target) const
{
    const int close = std::clamp (roundHalfUp (target), bar.down, bar.up);
    const int step = std::max (1, bar.previousClose / 200);
    if (share.story == Story::limitBroken && bar.day == anchorDay)
        return std::min (bar.up - step, roundHalfUp (bar.previousClose * (1 + share.limitPercent * 0.006)));
    // The securities that examples use close at a limit only where that is their story.
    const bool avoidsLimits = share.story != Story::none && (share.story != Story::limitRun || bar.day < anchorDay - 2);
    return avoidsLimits && close == bar.up ? close - step : avoidsLimits && close == bar.down ? close + step : close;
}

double DailyModel::usualTurnover (const Share& share)
{
    // The larger a company, the fewer of its shares change hands.
    const double liking = unitOf (mix (share.key, 7));
    return (share.isB() ? 0.007 : 0.055) * (0.5 + 1.5 * liking * liking) / (1 + std::sqrt (share.size() / 5e9));
}

void DailyModel::shapeDay (const Share& share, double usualTurnover, bool touchesLimit, DayBar& bar) const
{
    const auto key = mixed (share.key);
    Random random (mix (key, 0xc0, static_cast<uint64_t> (bar.day)));
    const int before = bar.previousClose;
    const auto within = [&] (double price) { return std::clamp (roundHalfUp (price), bar.down, bar.up); };
    const bool today = bar.day == anchorDay;
    const bool lively = share.story != Story::none && share.story != Story::suspended && share.story != Story::limitRun;

    // Of the shares that close at their upper limit, one in sixteen was there all day, hardly traded, and two more opened there.
    const auto turn = share.story == Story::none && bar.close == bar.up ? mix (key, 0xe9, static_cast<uint64_t> (bar.day)) % 16 : 15;
    const bool isLocked = turn == 0, opensAtLimit = turn < 3;
    if (isLocked || (share.story == Story::limitRun && today))
        bar.open = bar.high = bar.low = bar.close;
    else
    {
        const double change = static_cast<double> (bar.close) / before - 1;
        const double calm = share.limitPercent == 5 ? 0.6 : 1;
        bar.open = within (before * (1 + 0.3 * change + 0.005 * calm * random.bell()));
        const double reach = calm * (0.002 + 0.011 * random.unit()) + 0.15 * std::abs (change);
        const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
        bar.high = within (top * (1 + reach * random.unit() * 1.4));
        bar.low = within (bottom * (1 - reach * random.unit() * 1.4));
        if (lively)   // enough room for many prices
        {
            const int room = std::max (24, before / 120);
            bar.high = std::min (bar.up, std::max (bar.high, top + room));
            bar.low = std::max (bar.down, std::min (bar.low, bottom - room));
        }
        if ((share.story == Story::limitBroken && today) || touchesLimit)
            bar.high = bar.up;
        if (opensAtLimit)
            bar.open = bar.high = bar.up;
    }

    const double change = std::abs (static_cast<double> (bar.close) / before - 1);
    const double range = static_cast<double> (bar.high - bar.low) / before;
    const double mood = 0.35 * bellOf (mix (key, 0xf0, static_cast<uint64_t> (bar.day / 12))) + 0.22 * random.bell();
    const double all = share.circulating / 100;
    const double interest = (0.45 + 9 * change + 8 * range) * exponential (mood);
    const double lots = all * usualTurnover * interest * (isLocked ? 0.2 : 1);
    // Enough lots for some minute to reach the highest price and the lowest, and some more, so that quiet days differ, too.
    const double least = (lively ? 30000 : 6500) + 5000 * interest;
    bar.lots = static_cast<int64_t> (std::max (least, std::min (0.35 * all, lots) + (lively ? 22000 : 0)));
    const double average = (bar.open + bar.high + bar.low + bar.close) / 4.0 + 0.05 * (bar.high - bar.low) * random.bell();
    const double amount = std::clamp<double> (average, bar.low, bar.high) * static_cast<double> (bar.lots);
    bar.amount = std::clamp (static_cast<int64_t> (amount), bar.low * bar.lots, bar.high * bar.lots);
}

std::vector<DayBar> DailyModel::days (const Share& share, int first, int last, Whole whole) const
{
    if (const auto* rows = fixed.empty() ? nullptr : fixed.daysOf (share.info->code))
    {
        auto bars = barsOfFile (*rows, share.limitPercent, first, last);
        for (auto& bar : bars)
            bar.traded = bar.lots > 0;                   // some files also have the days of a suspension
        return bars;
    }

    const int listed = listedDay (share);
    first = std::max (first, listed);
    last = std::min (last, static_cast<int> (marketLog.size()) - 1);
    std::vector<DayBar> bars;
    if (first > last)
        return bars;
    bars.reserve (static_cast<size_t> (last - first + 1));

    const int start = std::max (listed, first - settlingDays);
    const auto events = exRights (share, start, last);
    auto event = events.begin();
    std::map<int, std::shared_ptr<const SettledDay>> settled;
    if (anySettled)
    {
        std::shared_lock lock (mutex);
        for (auto it = settledDays.lower_bound ({ share.number, start }); it != settledDays.end()
            && it->first.first == share.number; ++it)
            settled.emplace (it->first.second, it->second);
    }

    const int steps = share.info->decimals == 3 ? 1000 : 100;
    const double usual = usualTurnover (share);
    Segment segment;
    Stretch suspension, earlierSuspension;               // one may reach into the next segment
    int loaded = -1, close = 0;
    for (int day = start; day <= last; ++day)
    {
        if (day / segmentDays != loaded)
        {
            fillSegment (share, loaded = day / segmentDays, start, last, segment);
            suspension = suspensionOf (share, loaded);
            earlierSuspension = suspensionOf (share, loaded - 1);
        }
        const double target = segment.targets[static_cast<size_t> (day % segmentDays)];
        if (close == 0)
            close = std::max (1, roundHalfUp (target * (day == listed ? 0.9 : 1)));              // a new share is issued for less than it is worth

        DayBar bar;
        bar.day = day;
        bar.scale.steps = steps;
        bar.previousClose = close;
        if (event != events.end() && event->day == day)
        {
            const int tenths = 10 + event->bonusTenths;
            bar.previousClose = std::max (1, roundHalfUp (10.0 * (close - event->cash (close)) / tenths));
            bar.exFactor = static_cast<double> (bar.previousClose) / close;
            ++event;
        }
        bar.up = limitOf (bar.previousClose, share.limitPercent);
        bar.down = std::max (1, limitOf (bar.previousClose, -share.limitPercent));
        if (const auto known = settled.find (day); known != settled.end())
        {
            bar = known->second->bar;
            close = bar.close;
        }
        else if (suspension.has (day) || earlierSuspension.has (day))
        {
            close = bar.previousClose;
        }
        else
        {
            bar.traded = true;
            close = bar.close = closeOf (share, bar, target);
            if (day >= first && whole == Whole::all)
                shapeDay (share, usual, touchesLimit (share, segment, day), bar);
        }
        if (day >= first)
            bars.push_back (bar);
    }
    return bars;
}

Flows DailyModel::flowsOf (const Share& share, const DayBar& bar) const
{
    Flows flows {};
    if (! bar.traded)
        return flows;
    if (const auto known = settled (share, bar.day); known != nullptr && known->path != nullptr)
        return known->flows;
    Random random (mix (mixed (share.key), 0x90, static_cast<uint64_t> (bar.day)));
    // Of the large orders; small ones lean the other way.
    double lean = std::clamp (2.2 * bar.change(), -0.16, 0.16) + 0.03 * random.bell();
    if (share.story == Story::limitBroken && bar.day == anchorDay)
        lean = 0.26;
    const double large = 0.12 + 0.1 * unitOf (mix (share.key, 8));
    const double shares[4] = { large * (0.6 + 0.8 * random.unit()), 0.2 + 0.08 * random.unit(), 0.27 + 0.05 * random.unit(), 0.3 };
    const double leans[4] = { lean * 1.3, lean * 0.8 + 0.02 * random.bell(), -0.25 * lean + 0.02 * random.bell(), -0.7 * lean };
    double sum = 0;
    for (const double part : shares)
        sum += part;
    int64_t rest = bar.amount;
    for (size_t i = 0; i < 4; ++i)
    {
        const double part = shares[i] / sum * static_cast<double> (bar.amount);
        flows[2 * i] = static_cast<int64_t> (part * (0.5 + leans[i]));
        flows[2 * i + 1] = static_cast<int64_t> (part * (0.5 - leans[i]));
        rest -= flows[2 * i] + flows[2 * i + 1];
    }
    flows[7] += rest;   // what rounding left over
    return flows;
}

void DailyModel::settle (const Share& share, SettledDay day)
{
    std::unique_lock lock (mutex);
    settledDays[{ share.number, day.bar.day }] = std::make_shared<const SettledDay> (std::move (day));
    anySettled = true;
}

std::shared_ptr<const SettledDay> DailyModel::settled (const Share& share, int day) const
{
    if (! anySettled)
        return nullptr;
    std::shared_lock lock (mutex);
    const auto found = settledDays.find ({ share.number, day });
    return found == settledDays.end() ? nullptr : found->second;
}

std::vector<DayBar> barsOfFile (const std::vector<FixedBar>& rows, int limitPercent, int first, int last)
{
    // As many decimals as the file has.
    Scale scale { 100, 1 };
    for (const auto& row : rows)
        for (const double price : { row.open, row.high, row.low, row.close })
            while (scale.steps < 10000 && std::abs (price * scale.steps - std::floor (price * scale.steps + 0.5)) > 1e-4)
                scale.steps *= 10;
    const auto inSteps = [&] (double price) { return static_cast<int> (std::floor (price * scale.steps + 0.5)); };

    std::vector<DayBar> bars;
    int close = inSteps (rows.front().open);
    for (const auto& row : rows)
    {
        DayBar bar;
        bar.day = dayNumber (row.time);
        bar.traded = true;
        bar.scale = scale;
        bar.previousClose = close;
        bar.open = inSteps (row.open);
        bar.high = inSteps (row.high);
        bar.low = inSteps (row.low);
        bar.close = close = inSteps (row.close);
        bar.lots = static_cast<int64_t> (row.volume + 0.5);
        bar.amount = static_cast<int64_t> (row.amount * scale.steps + 0.5);
        bar.up = limitOf (bar.previousClose, limitPercent);
        bar.down = limitOf (bar.previousClose, -limitPercent);
        const int rounding = bar.previousClose / 100;    // the limits are rounded to a cent; of adjusted prices, a cent can be much
        // Not in a share's first days, nor on an ex-rights day.
        const bool hasLimits = bar.high <= bar.up + rounding && bar.low >= bar.down - rounding;
        bar.up = hasLimits ? std::max (bar.up, bar.high) : DayBar::noLimit;
        bar.down = hasLimits ? std::min (bar.down, bar.low) : 0;
        if (bar.day >= first && bar.day <= last)
            bars.push_back (bar);
    }
    return bars;
}

} // namespace market
