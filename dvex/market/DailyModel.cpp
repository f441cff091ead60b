#include "DailyModel.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Calendar.h"
#include "Company.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// A share's path is made of segments. The level with which each segment begins can be computed directly, and a random walk leads from
// one to the next. So a day of any year costs the same.
constexpr int segmentDays = 64;
constexpr int settlingDays = 24;      // days computed before the asked ones, so that older price limits no longer matter
constexpr int firstYear = 2010, lastYear = 2040;
constexpr int paymentSeason = 42;     // trading days of a year on which companies pay dividends

enum Subject : uint64_t { pathOfMarket = 1, pathOfIndustry = 2, flowSizes = 0x90, levels = 0xa0, steps = 0xb0, dayShapes = 0xc0, suspensions = 0xd0,
                          payments = 0xe0, lossYears = 0xe1, rushes = 0xe7, rushLengths = 0xe8, sealedDays = 0xe9, moods = 0xf0 };

// In what a share differs from others, all its life: a number from 0 to 1.
enum Trait : uint64_t { moveWithMarket = 3, moveWithIndustry = 4, moveAlone = 5, popularity = 7, largeOrders = 8 };
double traitOf (const Share& share, Trait trait) { return unitOf (mix (share.key, trait)); }

constexpr double bonusLogs[] = { 0, 0, 0.1823215568, 0.2623642645, 0.3364722366, 0.4054651081 };   // ln (1 + tenths / 10); 1 doesn't occur
// How far the price falls on an ex-rights day, as a logarithm.
double logFactor (const ExRights& event) { return event.yield * (1 + event.yield / 2) + bonusLogs[event.bonusTenths]; }

int exampleDay()                          // 10 May 2024: pictures and descriptions of the program show this day
{
    static const int day = dayNumber (timeOfDate (2024, 5, 10));
    return day;
}

int roundHalfUp (double price) { return static_cast<int> (price + 0.5); }   // prices are positive

// A few shares have a story: something happens to them whenever the program starts, so that users can look at it.
bool hasStory (const Share& share) { return share.story != Story::none; }

// From 0 to 1. The multiples of an irrational number spread evenly, so shares take turns, and each segment of days shifts them.
double turnOf (const Share& share, double irrational, uint64_t segmentBits)
{
    const double turn = share.number * irrational + unitOf (segmentBits);
    return turn - std::floor (turn);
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
    const auto luck = mix (shareSeed, rushLengths, static_cast<uint64_t> (segment)) % 100;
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
    bool touchesLimitIn (int step) const { return kind == Kind::touch && has (step); }

    // How far the price goes in one step of the segment, as a logarithm. `usual` is how far it would go without this rush.
    double stepOf (int step, double usual, double limit) const
    {
        constexpr double beyondLimit = 0.04;          // on the first day the price wants to go so much further, and afterwards it comes back
        if (touchesLimitIn (step))
            return 0.55 * limit;                      // it closes somewhat below
        const int direction = kind == Kind::up ? 1 : kind == Kind::down ? -1 : 0;
        if (has (step))
            return direction * (limit + (step == first ? beyondLimit : 0));
        return step == first + days ? usual - direction * beyondLimit : usual;
    }
};

struct DailyModel::Segment
{
    Rush rush;
    std::array<double, segmentDays + 1> walk;     // how far the share has come by its own random steps, as logarithms
    std::array<double, segmentDays> targets;      // prices that the share wants to have, in price steps
};

DailyModel::DailyModel (const FixedHistory& f, uint64_t s, int startDay)
    : programStartDay (startDay), files (f), seed (mix (s, 0x5eed))
{
    constexpr double dailyMove = 0.0125, partKept = 0.9975;
    marketPath = commonPath (mix (seed, pathOfMarket), dailyMove, partKept);
    industryPaths = std::make_unique<IndustryPath[]> (industryTable().size());
    for (int year = firstYear; year <= lastYear; ++year)
        firstPaymentDays.push_back (dayNumber (timeOfDate (year, 5, 20)) + 1);           // owners decide on dividends in May
}

uint64_t DailyModel::seedFor (uint64_t key) const { return mix (seed, key); }

// How many securities rise and fall together: a logarithm for each day. It wanders, but comes back, as each day keeps only a part of the one before.
std::vector<float> DailyModel::commonPath (uint64_t key, double dailyMove, double partKept)
{
    std::vector<float> path (allTradingDays().size());
    Random random (key);
    double level = dailyMove * 8 * random.bell(), unrest = 1;
    for (size_t i = 0; i < path.size(); ++i)
    {
        if (i % 32 == 0)                                 // calm and restless weeks follow each other
            unrest = 0.55 + 0.9 * random.unit() * random.unit() + (random.below (9) == 0 ? 0.7 : 0);
        level = level * partKept + dailyMove * unrest * random.bell();
        path[i] = static_cast<float> (level);
    }
    return path;
}

// How the shares of an industry rise and fall together: a logarithm for each day. The path is made when somebody first needs it.
const float* DailyModel::industryPath (int industry) const
{
    constexpr double dailyMove = 0.0075, partKept = 0.996;
    auto& kept = industryPaths[static_cast<size_t> (industry)];
    const auto key = mix (seed, pathOfIndustry, static_cast<uint64_t> (industry));
    std::call_once (kept.once, [&] { kept.path = commonPath (key, dailyMove, partKept); });
    return kept.path.data();
}

// The first day on which a share is traded: 15 trading days before the program starts for the newcomer among the examples, at least 120 for others.
int DailyModel::listedDay (const Share& share) const
{
    if (share.story == Story::newcomer)
        return std::max (0, programStartDay - 15);
    const int latestPossible = std::min (programStartDay, exampleDay()) - 120 - static_cast<int> (share.key % 400);
    return std::max (0, std::min (share.listedDay, latestPossible));
}

// Some thirty companies a year turn from a profit to a loss, and as many back.
bool DailyModel::losesMoneyIn (const Share& share, int year) const
{
    constexpr double chance = 0.05;
    return share.losesEveryYear
        || (share.mayLoseSomeYears && unitOf (mix (seedOf (share), lossYears, static_cast<uint64_t> (year))) < chance);
}

// The day of a year on which a company pays its dividend, and some give new shares. Its day is -1 if the company does neither.
ExRights DailyModel::yearlyEvent (const Share& share, int year) const
{
    Random random (mix (seedOf (share), payments, static_cast<uint64_t> (year)));
    const int luck = random.below (100);
    const bool paysNothing = share.hasRiskWarning || share.isB() || losesMoneyIn (share, year - 1) || luck > 64;
    if (paysNothing || year < firstYear || year >= lastYear)
        return {};
    ExRights event;
    event.day = firstPaymentDays[static_cast<size_t> (year - firstYear)] + random.below (paymentSeason);
    if (event.day % segmentDays == 0)                    // the price of each segment's first day is computed without dividends
        ++event.day;
    event.yield = 0.004 + 0.03 * random.unit() * random.unit();
    constexpr int banks = 0;                             // their row in industryTable()
    if (share.industry == banks)
        event.yield = 0.035 + 0.01 * random.unit();
    event.yield = std::min (event.yield, 0.5 * Company::usualYield (share, year - 1));           // hardly anybody pays more than was earned
    if (luck < 9)                                        // a few also give new shares
        event.bonusTenths = 2 + random.below (4);
    return event;
}

// Ex-rights days of the share whose story is that it pays dividends: on 10 May 2024, it paid one 60 trading days ago, and gave new shares 300 ago.
static ExRights eventOfStory (int number)
{
    constexpr int distance = 240, distanceOfBonuses = 8; // trading days; new shares take the place of every eighth dividend
    const int day = (exampleDay() - 60) % distance + number * distance;
    const bool isBonus = number % distanceOfBonuses == (exampleDay() - 300) / distance % distanceOfBonuses;
    return isBonus ? ExRights { .day = day, .bonusTenths = 3 } : ExRights { .day = day, .yield = 0.018 };
}

// The days from `firstDay` to `lastDay` on which a company paid a dividend or gave its owners new shares.
std::vector<ExRights> DailyModel::exRights (const Share& share, int firstDay, int lastDay) const
{
    std::vector<ExRights> events;
    if (isFromFile (share))                              // a file tells nothing of dividends
        return events;
    const auto addIfWithin = [&] (const ExRights& event)
    {
        const bool isListedLongEnough = event.day > listedDay (share) + 20;
        if (event.day >= firstDay && event.day <= lastDay && isListedLongEnough)
            events.push_back (event);
    };
    if (share.story == Story::dividends)
        for (int number = 0; eventOfStory (number).day <= lastDay; ++number)
            addIfWithin (eventOfStory (number));
    else
        for (size_t i = 0; i < firstPaymentDays.size(); ++i)
            if (firstPaymentDays[i] <= lastDay && firstPaymentDays[i] + paymentSeason >= firstDay)
                addIfWithin (yearlyEvent (share, firstYear + static_cast<int> (i)));
    return events;
}

// What dividends and new shares changed from the beginning of 2024 to `day`. For an earlier day, it is the way back from 2024 to that day.
DailyModel::Capital DailyModel::capital (const Share& share, int day) const
{
    static const int beginningOf2024 = dayNumber (timeOfDate (2024, 1, 1));
    Capital change;
    for (const auto& event : exRights (share, std::min (day, beginningOf2024) + 1, std::max (day, beginningOf2024)))
    {
        change.shareFactor *= 1 + event.bonusTenths / 10.0;
        change.dividends += event.yield;
    }
    if (day < beginningOf2024)
        return { 1 / change.shareFactor, -change.dividends };
    return change;
}

double DailyModel::circulatingShares (const Share& share, int day) const
{
    return std::floor (share.circulatingShares * capital (share, day).shareFactor);
}

double DailyModel::totalShares (const Share& share, int day) const { return std::floor (share.totalShares * capital (share, day).shareFactor); }

// How far the price is from its usual one when a segment of 64 days begins, as a logarithm: random moves add up, and fade with time.
double DailyModel::levelAtStart (const Share& share, int segment) const
{
    constexpr int segmentsRemembered = 6, shift = 64;    // shift: the first segments look back, too, and their numbers mustn't be below 0
    const auto key = mix (seedOf (share), levels);
    double level = 0, weight = hasStory (share) ? 0.05 : 0.16;           // a share with a story stays near its usual price
    for (int ago = 0; ago < segmentsRemembered; ++ago)
    {
        level += weight * bellOf (mix (key, static_cast<uint64_t> (segment - ago + shift)));
        weight *= 0.8;
    }
    return level;
}

// Whether buyers or sellers rush into a share during one segment of its days, and when. For each segment, every share has a number between 0 and
// 1, its turn. The turns of all shares are spread evenly, so a quarter of them has a rush upwards.
DailyModel::Rush DailyModel::rushOf (const Share& share, int segment) const
{
    if (hasStory (share) || share.isB())
        return {};
    constexpr double goldenRatio = 0.6180339887498949;
    constexpr TurnRange upwards { 0, 0.25 }, downwards { 0.25, 0.285 }, touching { 0.285, 0.395 };
    const double turn = turnOf (share, goldenRatio, mix (seed, rushes, static_cast<uint64_t> (segment)));
    if (upwards.has (turn))
        return { .kind = Rush::Kind::up, .first = upwards.stepOf (turn), .days = daysAtUpperLimit (seedOf (share), segment) };
    if (downwards.has (turn))
        return { .kind = Rush::Kind::down, .first = downwards.stepOf (turn), .days = 1 };
    if (touching.has (turn))
        return { .kind = Rush::Kind::touch, .first = touching.stepOf (turn), .days = 1 };
    return {};
}

// Whether a share reaches its upper limit during a day, but closes below it. The first day of a segment belongs to the last step of the one before.
bool DailyModel::touchesLimit (const Share& share, const Segment& segment, int day) const
{
    const int step = day % segmentDays;
    if (step > 0)
        return segment.rush.touchesLimitIn (step);
    return day > 0 && rushOf (share, day / segmentDays - 1).touchesLimitIn (segmentDays);
}

// How far the price of a share moves compared with others. It depends on how far it may move in a day.
static double restlessnessOf (const Share& share)
{
    if (share.limitPercent != 10)
        return share.limitPercent == 5 ? 0.5 : 1.25;
    return share.priceLevel > 1000 ? 0.7 : 1;
}

// Adds up the random steps that a share makes by itself within a segment of 64 days. The last one leads to the first day of the next segment.
void DailyModel::drawWalk (const Share& share, int segment, Segment& out) const
{
    const auto key = mix (seedOf (share), steps, static_cast<uint64_t> (segment));
    const double deviation = (0.011 + 0.012 * traitOf (share, moveAlone)) * restlessnessOf (share);
    const double limit = share.limitPercent == 5 ? 0.0488 : share.limitPercent == 20 ? 0.1823 : 0.0953;          // of the price, as a logarithm
    out.walk[0] = 0;
    for (int i = 1; i <= segmentDays; ++i)
    {
        const auto bits = mix (key, static_cast<uint64_t> (i));
        // News moves the price much more, but not near the ends of a segment: there, the price has to be free of earlier limits.
        const bool hasNews = i > 2 && i < segmentDays - 8 && bits % 61 == 0;
        const double usualStep = deviation * (hasNews ? 3.6 : 1) * bellOf (mix (bits));
        out.walk[static_cast<size_t> (i)] = out.walk[static_cast<size_t> (i - 1)] + out.rush.stepOf (i, usualStep, limit);
    }
}

// Finds the prices that a share wants to have on the days of a segment from `from` to `to`. All moves are added up as logarithms.
void DailyModel::fillSegment (const Share& share, int segment, int from, int to, Segment& out) const
{
    out.rush = rushOf (share, segment);
    drawWalk (share, segment, out);
    const double start = levelAtStart (share, segment), end = levelAtStart (share, segment + 1);
    const double withMarket = (0.7 + 0.6 * traitOf (share, moveWithMarket)) * restlessnessOf (share);
    const double withIndustry = (0.6 + 0.8 * traitOf (share, moveWithIndustry)) * restlessnessOf (share);
    const auto* industry = share.industry >= 0 ? industryPath (share.industry) : nullptr;
    const int first = segment * segmentDays, lastKnownDay = static_cast<int> (marketPath.size()) - 1;
    const auto events = exRights (share, first, first + segmentDays - 1);
    const double usualPrice = share.priceLevel * (share.info->decimals == 3 ? 1000 : 100);       // in steps
    for (int i = std::max (0, from - first); i < std::min (segmentDays, to + 1 - first); ++i)
    {
        const int day = std::min (first + i, lastKnownDay);
        const double part = static_cast<double> (i) / segmentDays;               // of the segment
        double level = start + (end - start) * part;
        level += out.walk[static_cast<size_t> (i)];
        level -= part * out.walk.back();                 // so that the walk ends where the next segment begins
        level += withMarket * marketPath[static_cast<size_t> (day)];
        if (industry != nullptr)
            level += withIndustry * industry[day];
        for (const auto& event : events)                 // what the price loses on an ex-rights day, it gains over the segment
            level += logFactor (event) * (part - (first + i >= event.day ? 1 : 0));
        const int sinceStart = day - programStartDay;
        if (share.story == Story::limitRun && sinceStart >= -2)          // pushed up for three days, then slowly back
            level += sinceStart <= 0 ? 0.16 * (sinceStart + 3) + 0.2 : 0.30 / (1 + 0.1 * sinceStart);
        out.targets[static_cast<size_t> (i)] = usualPrice * exponential (level);
    }
}

// When a share isn't traded for some days. For each segment of days, every share has a number between 0 and 1, its turn. The turns of all shares are
// spread evenly, so one share in 32 is suspended, and they begin one after the other: few on any day, but never none.
DailyModel::Stretch DailyModel::suspensionOf (const Share& share, int segment) const
{
    if (share.story == Story::suspended)
        return { programStartDay - 9, programStartDay + 6 };
    if (hasStory (share))
        return {};
    constexpr double partSuspended = 1 / 32.0, rootOfTwo = 0.4142135623730950;           // what it has behind the point is irrational
    const double turn = turnOf (share, rootOfTwo, mix (seed, suspensions, static_cast<uint64_t> (segment)));
    if (turn >= partSuspended)
        return {};
    const int start = segment * segmentDays + static_cast<int> (turn / partSuspended * segmentDays);
    const int days = 2 + static_cast<int> (mix (seedOf (share), suspensions, static_cast<uint64_t> (segment)) % 9);
    return { start, start + days };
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

// The close of a day: `target` is where the share wants to be, as far as its limits allow. Shares with a story close at a limit only as part of it.
int DailyModel::closeOf (const Share& share, const DayBar& bar, double target) const
{
    const int distanceFromLimit = std::max (1, bar.previousClose / 200);
    if (share.story == Story::limitBroken && bar.day == programStartDay)
    {
        const double partOfPrice = share.limitPercent * 0.006;           // 60 percent of the way to the limit
        return std::min (bar.upperLimit - distanceFromLimit, roundHalfUp (bar.previousClose * (1 + partOfPrice)));
    }
    const int close = std::clamp (roundHalfUp (target), bar.lowerLimit, bar.upperLimit);
    const bool isLimitRun = share.story == Story::limitRun && bar.day >= programStartDay - 2;
    if (! hasStory (share) || isLimitRun)
        return close;
    if (close == bar.upperLimit)
        return close - distanceFromLimit;
    return close == bar.lowerLimit ? close + distanceFromLimit : close;
}

// Which part of a company's circulating shares changes hands on a usual day: the larger a company, the smaller it is.
double DailyModel::usualTurnover (const Share& share)
{
    const double liking = traitOf (share, popularity);
    return (share.isB() ? 0.007 : 0.055) * (0.5 + 1.5 * liking * liking) / (1 + std::sqrt (share.usualValue() / 5e9));
}

// Most shares with a story trade at many prices, so that there is something to be seen.
static bool isLively (const Share& share) { return hasStory (share) && share.story != Story::suspended && share.story != Story::limitRun; }

// Makes up the prices of a day around its close, which is given.
void DailyModel::shapePrices (const Share& share, bool touchesLimit, Random& random, DayBar& bar) const
{
    const int before = bar.previousClose;
    const auto withinLimits = [&] (double price) { return std::clamp (roundHalfUp (price), bar.lowerLimit, bar.upperLimit); };
    const double change = static_cast<double> (bar.close) / before - 1;
    const double restlessness = share.limitPercent == 5 ? 0.6 : 1;
    bar.open = withinLimits (before * (1 + 0.3 * change + 0.005 * restlessness * random.bell()));
    const double reach = restlessness * (0.002 + 0.011 * random.unit()) + 0.15 * std::abs (change);              // beyond open and close
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    bar.high = withinLimits (top * (1 + reach * random.unit() * 1.4));
    bar.low = withinLimits (bottom * (1 - reach * random.unit() * 1.4));
    if (isLively (share))
    {
        const int room = std::max (24, before / 120);    // for many prices
        bar.high = std::min (bar.upperLimit, std::max (bar.high, top + room));
        bar.low = std::max (bar.lowerLimit, std::min (bar.low, bottom - room));
    }
    if (touchesLimit || (share.story == Story::limitBroken && bar.day == programStartDay))
        bar.high = bar.upperLimit;
}

// Makes up how many lots were traded on a day, and for how much money: the further the price moved, the more. At a sealed limit hardly anybody sells.
void DailyModel::shapeVolume (const Share& share, double usualTurnover, bool isSealed, Random& random, DayBar& bar) const
{
    const double change = std::abs (static_cast<double> (bar.close) / bar.previousClose - 1);
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    const double mood = 0.35 * bellOf (mix (seedOf (share), moods, static_cast<uint64_t> (bar.day / 12))) + 0.22 * random.bell();
    const double interest = (0.45 + 9 * change + 8 * range) * exponential (mood);                // 1 on an ordinary day
    const double allLots = share.circulatingShares / 100;
    const double lots = allLots * usualTurnover * interest * (isSealed ? 0.2 : 1);
    // Enough lots for some minute to reach the highest price and the lowest, and some more, so that quiet days differ, too.
    const double fewestLots = (isLively (share) ? 30000 : 6500) + 5000 * interest;
    bar.lots = static_cast<int64_t> (std::max (fewestLots, std::min (0.35 * allLots, lots) + (isLively (share) ? 22000 : 0)));
    const double averagePrice = (bar.open + bar.high + bar.low + bar.close) / 4.0 + 0.05 * (bar.high - bar.low) * random.bell();
    const double amount = std::clamp<double> (averagePrice, bar.low, bar.high) * static_cast<double> (bar.lots);
    bar.amount = std::clamp (static_cast<int64_t> (amount), bar.low * bar.lots, bar.high * bar.lots);
}

// Makes up a day around its close. Of 16 shares that close at their upper limit, one is sealed: it was there all day. Two more opened there.
void DailyModel::shapeDay (const Share& share, double usualTurnover, bool touchesLimit, DayBar& bar) const
{
    Random random (mix (seedOf (share), dayShapes, static_cast<uint64_t> (bar.day)));
    const bool closesAtUpperLimit = ! hasStory (share) && bar.close == bar.upperLimit;
    const auto luck = closesAtUpperLimit ? mix (seedOf (share), sealedDays, static_cast<uint64_t> (bar.day)) % 16 : 15;
    const bool isSealed = luck == 0, opensAtLimit = luck == 1 || luck == 2;
    const bool isDayOfLimitRun = share.story == Story::limitRun && bar.day == programStartDay;
    if (isSealed || isDayOfLimitRun)
        bar.open = bar.high = bar.low = bar.close;
    else
        shapePrices (share, touchesLimit, random, bar);
    if (opensAtLimit)
        bar.open = bar.high = bar.upperLimit;
    shapeVolume (share, usualTurnover, isSealed, random, bar);
}

// The days of a share, from `first` on, that aren't made up: their minutes come from a file, or somebody's trade has changed them.
DailyModel::SettledDays DailyModel::settledDaysOf (const Share& share, int first) const
{
    if (! anySettled)
        return {};
    std::shared_lock lock (mutex);
    return { settledDays.lower_bound ({ share.number, first }), settledDays.lower_bound ({ share.number + 1, 0 }) };
}

// A day before its first trade, with its price limits. On an ex-rights day (else `exRights` is null), it begins below the close of the day before.
static DayBar beginDay (const Share& share, int day, int closeBefore, const ExRights* exRights)
{
    DayBar bar;
    bar.day = day;
    bar.scale.steps = share.info->decimals == 3 ? 1000 : 100;
    bar.previousClose = closeBefore;
    if (exRights != nullptr)
    {
        const int sharesForTen = 10 + exRights->bonusTenths;
        bar.previousClose = std::max (1, roundHalfUp (10.0 * (closeBefore - exRights->cash (closeBefore)) / sharesForTen));
        bar.exRightsFactor = static_cast<double> (bar.previousClose) / closeBefore;
    }
    bar.upperLimit = limitOf (bar.previousClose, share.limitPercent);
    bar.lowerLimit = std::max (1, limitOf (bar.previousClose, -share.limitPercent));
    return bar;
}

std::vector<DayBar> DailyModel::days (const Share& share, int first, int last, Content content) const
{
    if (const auto* rows = files.empty() ? nullptr : files.daysOf (share.info->code))
    {
        auto bars = barsOfFile (*rows, share.limitPercent, first, last);
        for (auto& bar : bars)
            bar.traded = bar.lots > 0;                   // some files also have the days of a suspension
        return bars;
    }

    const int listed = listedDay (share);
    first = std::max (first, listed);
    last = std::min (last, static_cast<int> (marketPath.size()) - 1);
    std::vector<DayBar> bars;
    if (first > last)
        return bars;
    bars.reserve (static_cast<size_t> (last - first + 1));

    // Each day begins with the close of the day before, so some earlier days are needed, too.
    const int start = std::max (listed, first - settlingDays);
    const auto events = exRights (share, start, last);
    auto event = events.begin();
    const auto settledDaysOfShare = settledDaysOf (share, start);
    const double turnover = usualTurnover (share);
    Segment segment;
    Stretch suspension, earlierSuspension;               // one may reach into the next segment
    int segmentNumber = -1, close = 0;
    for (int day = start; day <= last; ++day)
    {
        if (day / segmentDays != segmentNumber)
        {
            segmentNumber = day / segmentDays;
            fillSegment (share, segmentNumber, start, last, segment);
            suspension = suspensionOf (share, segmentNumber);
            earlierSuspension = suspensionOf (share, segmentNumber - 1);
        }
        const double target = segment.targets[static_cast<size_t> (day % segmentDays)];
        if (day == start)
            close = std::max (1, roundHalfUp (target * (day == listed ? 0.9 : 1)));              // a new share is issued for less than it is worth

        const bool isExRightsDay = event != events.end() && event->day == day;
        auto bar = beginDay (share, day, close, isExRightsDay ? &*event : nullptr);
        if (isExRightsDay)
            ++event;
        const bool isSuspended = suspension.has (day) || earlierSuspension.has (day);
        if (const auto known = settledDaysOfShare.find ({ share.number, day }); known != settledDaysOfShare.end())
            bar = known->second->bar;
        else if (! isSuspended)
        {
            bar.traded = true;
            bar.close = closeOf (share, bar, target);
            if (day >= first && content == Content::wholeBars)
                shapeDay (share, turnover, touchesLimit (share, segment, day), bar);
        }
        close = bar.lastPrice();
        if (day >= first)
            bars.push_back (bar);
    }
    return bars;
}

// How the money traded on a day divides into purchases and sales by orders of four sizes. Where large orders buy, small ones mostly sell.
Flows DailyModel::flowsOf (const Share& share, const DayBar& bar) const
{
    Flows flows {};
    if (! bar.traded)
        return flows;
    if (const auto known = settled (share, bar.day); known != nullptr && known->path != nullptr)
        return known->flows;
    Random random (mix (seedOf (share), flowSizes, static_cast<uint64_t> (bar.day)));
    double lean = std::clamp (2.2 * bar.change(), -0.16, 0.16) + 0.03 * random.bell();           // of large orders: above 0 they buy more
    if (share.story == Story::limitBroken && bar.day == programStartDay)
        lean = 0.26;
    const double partOfLargest = 0.12 + 0.1 * traitOf (share, largeOrders);
    const double parts[4] = { partOfLargest * (0.6 + 0.8 * random.unit()), 0.2 + 0.08 * random.unit(), 0.27 + 0.05 * random.unit(), 0.3 };
    const double leans[4] = { lean * 1.3, lean * 0.8 + 0.02 * random.bell(), -0.25 * lean + 0.02 * random.bell(), -0.7 * lean };
    const double sumOfParts = std::accumulate (std::begin (parts), std::end (parts), 0.0);
    int64_t lostByRounding = bar.amount;
    for (size_t size = 0; size < 4; ++size)
    {
        const double amount = parts[size] / sumOfParts * static_cast<double> (bar.amount);
        auto &bought = flows[2 * size], &sold = flows[2 * size + 1];
        bought = static_cast<int64_t> (amount * (0.5 + leans[size]));
        sold = static_cast<int64_t> (amount * (0.5 - leans[size]));
        lostByRounding -= bought + sold;
    }
    flows.back() += lostByRounding;
    return flows;
}

// Keeps a day that isn't made up. Later days follow from its close.
void DailyModel::settle (const Share& share, SettledDay day)
{
    std::unique_lock lock (mutex);
    settledDays[{ share.number, day.bar.day }] = std::make_shared<const SettledDay> (std::move (day));
    anySettled = true;
}

// A day that isn't made up: its minutes come from a file, or somebody's trade has changed it. Null for all others.
std::shared_ptr<const SettledDay> DailyModel::settled (const Share& share, int day) const
{
    if (! anySettled)
        return nullptr;
    std::shared_lock lock (mutex);
    const auto found = settledDays.find ({ share.number, day });
    return found == settledDays.end() ? nullptr : found->second;
}

// Counts prices in steps so small that all prices of a file are whole numbers of them: 0.01 yuan, or down to 0.0001.
static Scale scaleOf (const std::vector<FixedBar>& rows)
{
    Scale scale { 100, 1 };
    const auto isWhole = [] (double number) { return std::abs (number - std::floor (number + 0.5)) <= 1e-4; };
    for (const auto& row : rows)
        for (const double price : { row.open, row.high, row.low, row.close })
            while (scale.steps < 10000 && ! isWhole (price * scale.steps))
                scale.steps *= 10;
    return scale;
}

// Gives a day from a file its price limits. If its prices went more than a hundredth further, it had none. Adjusted prices may go a little further.
static void setLimits (DayBar& bar, int limitPercent)
{
    const int upper = limitOf (bar.previousClose, limitPercent), lower = limitOf (bar.previousClose, -limitPercent);
    const int tolerance = bar.previousClose / 100;
    const bool hasLimits = bar.high <= upper + tolerance && bar.low >= lower - tolerance;
    bar.upperLimit = hasLimits ? std::max (upper, bar.high) : DayBar::noLimit;
    bar.lowerLimit = hasLimits ? std::min (lower, bar.low) : 0;
}

std::vector<DayBar> barsOfFile (const std::vector<FixedBar>& rows, int limitPercent, int first, int last)
{
    const auto scale = scaleOf (rows);
    const auto inSteps = [&] (double price) { return static_cast<int> (std::floor (price * scale.steps + 0.5)); };
    std::vector<DayBar> bars;
    int previousClose = inSteps (rows.front().open);
    for (const auto& row : rows)
    {
        DayBar bar;
        bar.day = dayNumber (row.time);
        bar.traded = true;
        bar.scale = scale;
        bar.previousClose = previousClose;
        bar.open = inSteps (row.open);
        bar.high = inSteps (row.high);
        bar.low = inSteps (row.low);
        bar.close = inSteps (row.close);
        bar.lots = static_cast<int64_t> (row.volume + 0.5);
        bar.amount = static_cast<int64_t> (row.amount * scale.steps + 0.5);
        setLimits (bar, limitPercent);
        previousClose = bar.close;
        if (bar.day >= first && bar.day <= last)
            bars.push_back (bar);
    }
    return bars;
}

} // namespace market
