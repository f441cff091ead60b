#include "DailyModel.h"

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
constexpr int firstYear = 2010, lastYear = 2039;        // of dividends
constexpr int paymentSeason = 42;     // trading days of a year on which companies pay dividends

enum Subject : uint64_t { pathOfMarket = 1, pathOfIndustry = 2, flowSizes = 0x90, levels = 0xa0, steps = 0xb0, dayShapes = 0xc0, suspensions = 0xd0,
                          payments = 0xe0, lossYears = 0xe1, rushes = 0xe7, rushLengths = 0xe8, sealedDays = 0xe9, moods = 0xf0 };

// In what a share differs from others, all its life: a number from 0 to 1.
enum Trait : uint64_t { moveWithMarket = 3, moveWithIndustry = 4, moveAlone = 5, popularity = 7, largeOrders = 8 };
double traitOf (const Share& share, Trait trait) { return randomFraction (share.key, trait); }

constexpr double bonusLogs[] = { 0, 0, 0.1823215568, 0.2623642645, 0.3364722366, 0.4054651081 };   // ln (1 + tenths / 10); 1 doesn't occur
// How far the price falls on an ex-rights day, as a logarithm.
double logFactor (const ExRights& event) { return event.yield * (1 + event.yield / 2) + bonusLogs[event.newSharesPerTen]; }

int tenthOfMay2024()                      // pictures and descriptions of the program show this day
{
    static const int day = tradingDayNumber (timeOfDate (2024, 5, 10));
    return day;
}

size_t at (int place) { return static_cast<size_t> (place); }
int roundHalfUp (double price) { return static_cast<int> (price + 0.5); }   // prices are positive

// A few shares have a scenario: something happens to them whenever the program starts, so that users can look at it.
bool hasScenario (const Share& share) { return share.scenario != Scenario::none; }

// A share's luck in one segment of days, from 0 to 1. Multiples of an irrational number spread evenly: a quarter of all shares has less than 0.25.
double evenLuckOf (const Share& share, double irrational, uint64_t segmentBits)
{
    const double luck = share.number * irrational + randomFraction (segmentBits);
    return luck - std::floor (luck);
}

// The shares whose luck lies between two numbers.
struct LuckRange
{
    double from, end;
    bool   has (double luck) const { return luck >= from && luck < end; }
    // When something begins for a share with this luck: for one share after the other, within the 64 days from `firstDay` on.
    int dayFrom (int firstDay, double luck) const { return firstDay + static_cast<int> ((luck - from) / (end - from) * segmentDays); }
};

// For how many days running buyers push a share to its upper limit: mostly one, now and then up to five.
int daysAtUpperLimit (uint64_t shareSeed, int segment)
{
    const auto luck = randomBits (shareSeed, rushLengths, static_cast<uint64_t> (segment)) % 100;
    return 1 + (luck >= 78) + (luck >= 91) + (luck >= 96) + (luck >= 99);
}
} // namespace

// Now and then buyers (or sellers) rush into a share: it goes to its limit, once or for some days running, or touches it and breaks away.
struct DailyModel::Rush
{
    enum class Kind { none, up, down, touch };
    Kind kind = Kind::none;
    int  first = 0, days = 0;

    bool touchesLimitOn (int day) const { return kind == Kind::touch && day == first; }

    // How far the price moves from the day before, as a logarithm: `usual` without this rush, and by at most about `limit` with it.
    double moveOn (int day, double usual, double limit) const
    {
        if (kind == Kind::none || day < first || day > first + days)
            return usual;
        if (kind == Kind::touch)
            return day == first ? 0.55 * limit : usual;      // it closes somewhat below the limit
        const int direction = kind == Kind::up ? 1 : -1;
        constexpr double beyondLimit = 0.04;          // the price wants to go further than it may, and comes back after the rush
        if (day == first)
            return direction * (limit + beyondLimit);
        const bool isOver = day == first + days;
        return isOver ? usual - direction * beyondLimit : direction * limit;
    }
};

// What happens to a share in a segment of 64 days. What began in the segment before may reach into this one.
struct DailyModel::Segment
{
    Rush rush, earlierRush;
    Stretch suspension, earlierSuspension;
    std::vector<ExRights> exRights;
    std::array<double, segmentDays> levels;       // how far the share is from its usual price by itself, as logarithms
    std::array<double, segmentDays> targets;      // prices that the share wants to have, in price steps

    bool touchesLimitOn (int day) const { return rush.touchesLimitOn (day) || earlierRush.touchesLimitOn (day); }
    bool isSuspendedOn (int day) const { return suspension.has (day) || earlierSuspension.has (day); }
};

DailyModel::DailyModel (const FixedHistory& f, uint64_t s, int startDay)
    : programStartDay (startDay), files (f), seed (randomBits (s, 0x5eed))
{
    constexpr double dailyMove = 0.0125, partKept = 0.9975;
    marketPath = commonPath (randomBits (seed, pathOfMarket), dailyMove, partKept);
    industryPaths = std::make_unique<IndustryPath[]> (industryTable().size());
    for (int year = firstYear; year <= lastYear; ++year)
        firstPaymentDays.push_back (tradingDayNumber (timeOfDate (year, 5, 20)) + 1);    // owners decide on dividends in May
}

uint64_t DailyModel::seedFor (uint64_t key) const { return randomBits (seed, key); }

// How prices that have something in common rise and fall together: a logarithm for each day. They wander, but come back after some months.
std::vector<float> DailyModel::commonPath (uint64_t key, double dailyMove, double partKept)
{
    std::vector<float> path (allTradingDays().size());
    Random random (key);
    double level = dailyMove * 8 * random.normal();
    double unrest = 1;
    for (size_t day = 0; day < path.size(); ++day)
    {
        if (day % 32 == 0)                               // calm and restless weeks follow each other
            unrest = 0.55 + 0.9 * random.fraction() * random.fraction() + (random.below (9) == 0 ? 0.7 : 0);
        level = level * partKept + dailyMove * unrest * random.normal();
        path[day] = static_cast<float> (level);
    }
    return path;
}

// How the shares of an industry rise and fall together: a logarithm for each day. The path is made when somebody first needs it.
const float* DailyModel::industryPath (int industry) const
{
    constexpr double dailyMove = 0.0075, partKept = 0.996;
    auto& kept = industryPaths[static_cast<size_t> (industry)];
    const auto key = randomBits (seed, pathOfIndustry, static_cast<uint64_t> (industry));
    std::call_once (kept.once, [&] { kept.path = commonPath (key, dailyMove, partKept); });
    return kept.path.data();
}

// The first day on which a share is traded. Users find a newcomer among the examples, listed 15 trading days ago; all others are there much longer.
int DailyModel::listedDay (const Share& share) const
{
    if (share.scenario == Scenario::newcomer)
        return std::max (0, programStartDay - 15);
    const int latestPossible = std::min (programStartDay, tenthOfMay2024()) - 120 - static_cast<int> (share.key % 400);
    return std::max (0, std::min (share.listedDay, latestPossible));
}

// Whether a company loses money in a year. Some always do, and some thirty others a year, each with the same chance.
bool DailyModel::losesMoneyIn (const Share& share, int year) const
{
    constexpr double chance = 0.05;
    return share.losesEveryYear
        || (share.mayLoseSomeYears && randomFraction (seedOf (share), lossYears, static_cast<uint64_t> (year)) < chance);
}

// What a company gives its owners in a year, and on which day: a part of its profit, and sometimes new shares. The day is -1 if it gives nothing.
ExRights DailyModel::yearlyEvent (const Share& share, int year) const
{
    Random random (randomBits (seedOf (share), payments, static_cast<uint64_t> (year)));
    const int luck = random.below (100);
    if (share.hasRiskWarning || share.isBShare() || losesMoneyIn (share, year - 1) || luck > 64)
        return {};

    ExRights event;
    event.day = firstPaymentDays[at (year - firstYear)] + random.below (paymentSeason);
    if (event.day % segmentDays == 0)                    // prices begin anew every 64 days, and that day can't have a dividend
        ++event.day;
    event.yield = 0.004 + 0.03 * random.fraction() * random.fraction();
    constexpr int banks = 0;                             // their row in industryTable()
    if (share.industry == banks)
        event.yield = 0.035 + 0.01 * random.fraction();
    const double profit = Company::usualYield (share, year - 1);         // as part of the price, like the yield
    event.yield = std::min (event.yield, 0.5 * profit);
    if (luck < 9)                                        // a few also give new shares
        event.newSharesPerTen = 2 + random.below (4);
    return event;
}

// What an example company gives its owners, every 240 trading days: money, but every eighth time new shares. On 10 May 2024, the latest money came 60
// days ago, and the latest shares 300 days ago.
static ExRights eventOfStory (int number)
{
    const int latestMoney = tenthOfMay2024() - 60, numberOfLatestMoney = latestMoney / 240;
    const int day = latestMoney + 240 * (number - numberOfLatestMoney);
    const bool hasNewShares = number % 8 == (numberOfLatestMoney - 1) % 8;
    return hasNewShares ? ExRights { .day = day, .newSharesPerTen = 3 } : ExRights { .day = day, .yield = 0.018 };
}

// The days from `firstDay` to `lastDay` on which a company paid a dividend or gave its owners new shares.
std::vector<ExRights> DailyModel::exRights (const Share& share, int firstDay, int lastDay) const
{
    std::vector<ExRights> events;
    if (isFromFile (share))                              // a file tells nothing of dividends
        return events;
    if (share.scenario == Scenario::dividends)
    {
        for (int number = 0; eventOfStory (number).day <= lastDay; ++number)
            events.push_back (eventOfStory (number));
    }
    else
    {
        for (int year = firstYear; year <= lastYear; ++year)
            if (const int seasonStart = firstPaymentDays[at (year - firstYear)]; seasonStart <= lastDay && seasonStart + paymentSeason >= firstDay)
                events.push_back (yearlyEvent (share, year));
    }
    const int earliest = std::max (firstDay, listedDay (share) + 21);    // a company that was just listed pays nothing yet
    std::erase_if (events, [&] (const ExRights& event) { return event.day < earliest || event.day > lastDay; });
    return events;
}

// What dividends and new shares changed from the beginning of 2024 to `day`. For an earlier day, it is the way back from 2024 to that day.
DailyModel::Capital DailyModel::capital (const Share& share, int day) const
{
    static const int beginningOf2024 = tradingDayNumber (timeOfDate (2024, 1, 1));
    Capital change;
    for (const auto& event : exRights (share, std::min (day, beginningOf2024) + 1, std::max (day, beginningOf2024)))
    {
        change.shareFactor *= 1 + event.newSharesPerTen / 10.0;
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

// How far a share is from its usual price when a segment of 64 days begins, as a logarithm: random moves of six segments, which fade with time.
double DailyModel::levelAtStart (const Share& share, int segment) const
{
    const auto key = randomBits (seedOf (share), levels);
    double level = 0;
    double weight = hasScenario (share) ? 0.05 : 0.16;   // a share with a scenario stays near its usual price
    for (int ago = 0; ago < 6; ++ago)
    {
        level += weight * randomNormal (key, static_cast<uint64_t> (64 + segment - ago));        // 64: even the first ones look back
        weight *= 0.8;
    }
    return level;
}

// Whether buyers or sellers rush into a share during one segment of its days, and when. A quarter of all shares has a rush upwards.
DailyModel::Rush DailyModel::rushOf (const Share& share, int segment) const
{
    if (hasScenario (share) || share.isBShare())
        return {};
    constexpr double goldenRatio = 0.6180339887498949;
    const double luck = evenLuckOf (share, goldenRatio, randomBits (seed, rushes, static_cast<uint64_t> (segment)));
    constexpr LuckRange upwards { 0, 0.25 }, downwards { 0.25, 0.285 }, touching { 0.285, 0.395 };
    const int secondDay = segment * segmentDays + 1;
    if (upwards.has (luck))
        return { Rush::Kind::up, upwards.dayFrom (secondDay, luck), daysAtUpperLimit (seedOf (share), segment) };
    if (downwards.has (luck))
        return { Rush::Kind::down, downwards.dayFrom (secondDay, luck), 1 };
    if (touching.has (luck))
        return { Rush::Kind::touch, touching.dayFrom (secondDay, luck), 1 };
    return {};
}

// How far the price of a share moves compared with others. It depends on how far it may move in a day.
static double restlessnessOf (const Share& share)
{
    if (share.limitPercent == 10)
        return share.priceLevel > 1000 ? 0.7 : 1;
    return share.limitPercent == 5 ? 0.5 : 1.25;
}

// Draws how far a share goes away from its usual price on the days of a segment, without its market: a random walk to where the next segment begins.
void DailyModel::drawLevels (const Share& share, int segment, Segment& out) const
{
    const auto key = randomBits (seedOf (share), steps, static_cast<uint64_t> (segment));
    const double deviation = (0.011 + 0.012 * traitOf (share, moveAlone)) * restlessnessOf (share);
    constexpr double logsOfLimits[] = { 0, 0.0488, 0.0953, 0.1398, 0.1823 };     // ln 1.05, ln 1.1 and so on, one for each 5 percent
    const double limit = logsOfLimits[share.limitPercent / 5];
    std::array<double, segmentDays + 1> walk {};
    for (int i = 1; i <= segmentDays; ++i)
    {
        const auto bits = randomBits (key, static_cast<uint64_t> (i));
        // News moves the price much more, and its daily limits may hold it back for some days. So there is no news near the ends of a segment.
        const bool hasNews = i > 2 && i < segmentDays - 8 && bits % 61 == 0;
        const double usualMove = deviation * (hasNews ? 3.6 : 1) * randomNormal (randomBits (bits));
        walk[at (i)] = walk[at (i - 1)] + out.rush.moveOn (segment * segmentDays + i, usualMove, limit);
    }
    const double start = levelAtStart (share, segment), end = levelAtStart (share, segment + 1);
    for (int i = 0; i < segmentDays; ++i)                // bends the walk, so that it leads from `start` to `end`
    {
        const double partOver = static_cast<double> (i) / segmentDays;           // of the segment
        out.levels[at (i)] = start + (end - start) * partOver + walk[at (i)] - partOver * walk.back();
    }
}

// How far buyers push up the share whose scenario is a run of days at its upper limit, as a logarithm. It begins two days before the program starts.
static double pushOfLimitRun (int daysSinceProgramStart)
{
    if (daysSinceProgramStart < -2)
        return 0;
    if (daysSinceProgramStart <= 0)                      // each day further than its limit allows
        return 0.16 * (daysSinceProgramStart + 3) + 0.2;
    return 0.30 / (1 + 0.1 * daysSinceProgramStart);     // the price comes back
}

// Finds out what happens to a share in a segment of 64 days, and which prices it wants to have on those from `from` to `to`.
void DailyModel::fillSegment (const Share& share, int segment, int from, int to, Segment& out) const
{
    const int firstDay = segment * segmentDays, lastDay = firstDay + segmentDays - 1;
    out.rush = rushOf (share, segment);
    out.earlierRush = segment > 0 ? rushOf (share, segment - 1) : Rush();
    out.suspension = suspensionOf (share, segment);
    out.earlierSuspension = suspensionOf (share, segment - 1);
    out.exRights = exRights (share, firstDay, lastDay);
    drawLevels (share, segment, out);

    const double withMarket = (0.7 + 0.6 * traitOf (share, moveWithMarket)) * restlessnessOf (share);
    const double withIndustry = (0.6 + 0.8 * traitOf (share, moveWithIndustry)) * restlessnessOf (share);
    const auto* industry = share.industry >= 0 ? industryPath (share.industry) : nullptr;
    const double usualPrice = share.priceLevel * (share.info->decimals == 3 ? 1000 : 100);       // in steps
    for (int day = std::max (from, firstDay); day <= std::min (to, lastDay); ++day)
    {
        double level = out.levels[at (day - firstDay)] + withMarket * marketPath[at (day)];
        if (industry != nullptr)
            level += withIndustry * industry[day];
        const double partOver = static_cast<double> (day - firstDay) / segmentDays;              // of the segment
        for (const auto& event : out.exRights)           // what the price loses on an ex-rights day, it gains over the segment
            level += logFactor (event) * (partOver - (day >= event.day ? 1 : 0));
        if (share.scenario == Scenario::limitRun)
            level += pushOfLimitRun (day - programStartDay);
        out.targets[at (day - firstDay)] = usualPrice * exponential (level);
    }
}

// When a share isn't traded for some days. In each segment of 64 days, this happens to one share in 32: to few on any day, but never to none.
DailyModel::Stretch DailyModel::suspensionOf (const Share& share, int segment) const
{
    if (share.scenario == Scenario::suspended)
        return { programStartDay - 9, programStartDay + 6 };
    constexpr double rootOfTwoMinusOne = 0.4142135623730950;
    const double luck = evenLuckOf (share, rootOfTwoMinusOne, randomBits (seed, suspensions, static_cast<uint64_t> (segment)));
    constexpr LuckRange suspended { 0, 1 / 32.0 };
    if (hasScenario (share) || ! suspended.has (luck))
        return {};
    const int first = suspended.dayFrom (segment * segmentDays, luck);
    const int days = 2 + static_cast<int> (randomBits (seedOf (share), suspensions, static_cast<uint64_t> (segment)) % 9);
    return { first, first + days };
}

// `day`, or, if the share was suspended then, the latest day before that suspension.
int DailyModel::latestTradingDay (const Share& share, int day) const
{
    const auto isInSuspensionOf = [&] (int segment) { return suspensionOf (share, segment).has (day); };
    while (day > 0 && (isInSuspensionOf (day / segmentDays) || isInSuspensionOf (day / segmentDays - 1)))
        --day;
    return day;
}

// The close of a day: `target`, which is where the share wants to be, as far as its limits allow.
int DailyModel::closeOf (const Share& share, const DayBar& bar, double target) const
{
    if (share.scenario == Scenario::limitBroken && bar.day == programStartDay)
    {
        const double change = share.limitPercent * 0.006;                // 60 percent of the way to the limit
        return roundHalfUp (bar.previousClose * (1 + change));
    }
    const int close = std::clamp (roundHalfUp (target), bar.lowerLimit, bar.upperLimit);
    const bool isLimitRun = share.scenario == Scenario::limitRun && bar.day >= programStartDay - 2;
    if (! hasScenario (share) || isLimitRun)
        return close;
    // Other shares with a scenario never close at a limit: users would take that for the scenario.
    const int distanceFromLimit = std::max (1, bar.previousClose / 200);
    if (close == bar.upperLimit)
        return close - distanceFromLimit;
    return close == bar.lowerLimit ? close + distanceFromLimit : close;
}

// Which part of a company's circulating shares changes hands on a usual day: the larger a company, the smaller it is.
double DailyModel::usualTurnover (const Share& share)
{
    const double liking = traitOf (share, popularity);
    const double partInSmallCompany = (share.isBShare() ? 0.007 : 0.055) * (0.5 + 1.5 * liking * liking);
    return partInSmallCompany / (1 + std::sqrt (share.usualValue() / 5e9));
}

// Most shares with a scenario trade at many prices, so that there is something to be seen.
static bool isLively (const Share& share)
{
    return hasScenario (share) && share.scenario != Scenario::suspended && share.scenario != Scenario::limitRun;
}

// Makes up the open and the highest and lowest price of a day around its close, which is given.
void DailyModel::shapePrices (const Share& share, bool touchesLimit, Random& random, DayBar& bar) const
{
    const auto withinLimits = [&] (double price) { return std::clamp (roundHalfUp (price), bar.lowerLimit, bar.upperLimit); };
    const double change = static_cast<double> (bar.close) / bar.previousClose - 1;
    const double restlessness = share.limitPercent == 5 ? 0.6 : 1;
    bar.open = withinLimits (bar.previousClose * (1 + 0.3 * change + 0.005 * restlessness * random.normal()));
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double reach = restlessness * (0.002 + 0.011 * random.fraction()) + 0.15 * std::abs (change);          // beyond top and bottom
    bar.high = withinLimits (top * (1 + reach * random.fraction() * 1.4));
    bar.low = withinLimits (bottom * (1 - reach * random.fraction() * 1.4));
    if (isLively (share))
    {
        const int roomForManyPrices = std::max (24, bar.previousClose / 120);
        bar.high = std::min (bar.upperLimit, std::max (bar.high, top + roomForManyPrices));
        bar.low = std::max (bar.lowerLimit, std::min (bar.low, bottom - roomForManyPrices));
    }
    if (touchesLimit || (share.scenario == Scenario::limitBroken && bar.day == programStartDay))
        bar.high = bar.upperLimit;
}

// Makes up how many lots were traded on a day, and for how much money: the further the price moved, the more. At a sealed limit hardly anybody sells.
void DailyModel::shapeVolume (const Share& share, double usualTurnover, bool isSealed, Random& random, DayBar& bar) const
{
    const double change = std::abs (static_cast<double> (bar.close) / bar.previousClose - 1);
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    const double moodOfWeeks = randomNormal (seedOf (share), moods, static_cast<uint64_t> (bar.day / 12));
    const double mood = 0.35 * moodOfWeeks + 0.22 * random.normal();
    const double interest = (0.45 + 9 * change + 8 * range) * exponential (mood);                // 1 on an ordinary day

    const double circulatingLots = share.circulatingShares / 100;
    double lots = circulatingLots * usualTurnover * interest * (isSealed ? 0.2 : 1);
    lots = std::min (0.35 * circulatingLots, lots) + (isLively (share) ? 22000 : 0);
    // Enough lots for some minute to reach the highest price and the lowest, and some more, so that quiet days differ, too.
    const double fewestLots = (isLively (share) ? 30000 : 6500) + 5000 * interest;
    bar.lots = static_cast<int64_t> (std::max (fewestLots, lots));

    const double averagePrice = (bar.open + bar.high + bar.low + bar.close) / 4.0 + 0.05 * (bar.high - bar.low) * random.normal();
    const double amount = std::clamp<double> (averagePrice, bar.low, bar.high) * static_cast<double> (bar.lots);
    bar.amount = std::clamp (static_cast<int64_t> (amount), bar.low * bar.lots, bar.high * bar.lots);
}

// Makes up a day around its close. Of 16 shares that close at their upper limit, one is sealed: it was there all day. Two more opened there.
void DailyModel::shapeDay (const Share& share, double usualTurnover, bool touchesLimit, DayBar& bar) const
{
    bool isSealed = false, opensAtLimit = false;
    if (! hasScenario (share) && bar.close == bar.upperLimit)
    {
        const auto luck = randomBits (seedOf (share), sealedDays, static_cast<uint64_t> (bar.day)) % 16;
        isSealed = luck == 0;
        opensAtLimit = luck == 1 || luck == 2;
    }
    Random random (randomBits (seedOf (share), dayShapes, static_cast<uint64_t> (bar.day)));
    const bool isDayOfLimitRun = share.scenario == Scenario::limitRun && bar.day == programStartDay;
    if (isSealed || isDayOfLimitRun)
        bar.open = bar.high = bar.low = bar.close;
    else
        shapePrices (share, touchesLimit, random, bar);
    if (opensAtLimit)
        bar.open = bar.high = bar.upperLimit;
    shapeVolume (share, usualTurnover, isSealed, random, bar);
}

// The days of a share, from `first` on, that aren't made up: their minutes come from a file, or somebody's trade has changed them.
DailyModel::GivenDays DailyModel::givenDaysOf (const Share& share, int first) const
{
    if (! isAnyDayGiven)
        return {};
    std::shared_lock lock (mutex);
    return { givenDays.lower_bound ({ share.number, first }), givenDays.lower_bound ({ share.number + 1, 0 }) };
}

// A day before its first trade, with its price limits. What a company pays or gives on an ex-rights day makes its shares cheaper.
static DayBar beginDay (const Share& share, int day, int closeBefore, const std::vector<ExRights>& events)
{
    DayBar bar;
    bar.day = day;
    bar.scale.stepsPerYuan = share.info->decimals == 3 ? 1000 : 100;
    bar.previousClose = closeBefore;
    const auto event = std::ranges::find (events, day, &ExRights::day);
    if (event != events.end())
    {
        const int sharesForTen = 10 + event->newSharesPerTen;
        bar.previousClose = std::max (1, roundHalfUp (10.0 * (closeBefore - event->cash (closeBefore)) / sharesForTen));
        bar.exRightsFactor = static_cast<double> (bar.previousClose) / closeBefore;
    }
    bar.upperLimit = limitOf (bar.previousClose, share.limitPercent);
    bar.lowerLimit = std::max (1, limitOf (bar.previousClose, -share.limitPercent));
    return bar;
}

// The days of a share from `first` to `last`, as far as it was listed. Days on which it wasn't traded are among them.
std::vector<DayBar> DailyModel::days (const Share& share, int first, int last, Content content) const
{
    if (const auto* rows = files.fixedBarsOf (share.info->code))
    {
        auto bars = barsOfFile (*rows, share.limitPercent, first, last);
        for (auto& bar : bars)
            bar.traded = bar.lots > 0;                   // some files also have the days of a suspension
        return bars;
    }
    const int latestKnownDay = static_cast<int> (marketPath.size()) - 1;
    return makeDays (share, std::max (first, listedDay (share)), std::min (last, latestKnownDay), content);
}

// Makes up the days of a share. Each begins with the close of the day before, so some days before `first` are made, too, and left out afterwards.
std::vector<DayBar> DailyModel::makeDays (const Share& share, int first, int last, Content content) const
{
    std::vector<DayBar> bars;
    if (first > last)
        return bars;
    bars.reserve (static_cast<size_t> (last - first + 1));
    const int start = std::max (listedDay (share), first - settlingDays);
    const auto givenDaysOfShare = givenDaysOf (share, start);
    const double turnover = usualTurnover (share);
    Segment segment;
    fillSegment (share, start / segmentDays, start, last, segment);
    const double discount = start == listedDay (share) ? 0.9 : 1;        // a new share is issued for less than it is worth
    int close = std::max (1, roundHalfUp (segment.targets[at (start % segmentDays)] * discount));
    for (int day = start; day <= last; ++day)
    {
        if (day % segmentDays == 0 && day > start)
            fillSegment (share, day / segmentDays, start, last, segment);
        auto bar = beginDay (share, day, close, segment.exRights);
        const auto givenDay = givenDaysOfShare.find ({ share.number, day });
        if (givenDay != givenDaysOfShare.end())
            bar = givenDay->second->bar;                 // given by a file, or changed by somebody's trade
        else if (! segment.isSuspendedOn (day))
        {
            bar.traded = true;
            bar.close = closeOf (share, bar, segment.targets[at (day % segmentDays)]);
            if (day >= first && content == Content::wholeBars)
                shapeDay (share, turnover, segment.touchesLimitOn (day), bar);
        }
        close = bar.lastPrice();
        if (day >= first)
            bars.push_back (bar);
    }
    return bars;
}

// Divides money among orders of four sizes, by their parts of it, and each into purchases and sales. A size with the lean 0.1 buys for 60 percent.
static Flows divideAmount (int64_t amount, const double (&parts)[4], const double (&leans)[4])
{
    Flows flows {};
    const double sumOfParts = std::accumulate (std::begin (parts), std::end (parts), 0.0);
    int64_t lostByRounding = amount;
    for (size_t size = 0; size < 4; ++size)
    {
        const double amountOfSize = parts[size] / sumOfParts * static_cast<double> (amount);
        auto &bought = flows[2 * size], &sold = flows[2 * size + 1];
        bought = static_cast<int64_t> (amountOfSize * (0.5 + leans[size]));
        sold = static_cast<int64_t> (amountOfSize * (0.5 - leans[size]));
        lostByRounding -= bought + sold;
    }
    flows.back() += lostByRounding;
    return flows;
}

// How the money traded on a day divides into purchases and sales by orders of four sizes. Where large orders buy, small ones mostly sell.
Flows DailyModel::flowsOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return {};
    if (const auto givenDay = findGivenDay (share, bar.day))
        return givenDay->flows;                          // given by a file, or changed by somebody's trade
    Random random (randomBits (seedOf (share), flowSizes, static_cast<uint64_t> (bar.day)));
    double lean = std::clamp (2.2 * bar.change(), -0.16, 0.16) + 0.03 * random.normal();         // of large orders: above 0 they buy more
    if (share.scenario == Scenario::limitBroken && bar.day == programStartDay)
        lean = 0.26;
    const double partOfLargest = 0.12 + 0.1 * traitOf (share, largeOrders);
    const double parts[4] = { partOfLargest * (0.6 + 0.8 * random.fraction()), 0.2 + 0.08 * random.fraction(), 0.27 + 0.05 * random.fraction(), 0.3 };
    const double leans[4] = { lean * 1.3, lean * 0.8 + 0.02 * random.normal(), -0.25 * lean + 0.02 * random.normal(), -0.7 * lean };
    return divideAmount (bar.amount, parts, leans);
}

// Keeps a day that isn't made up. Later days follow from its close.
void DailyModel::setGivenDay (const Share& share, GivenDay day)
{
    std::unique_lock lock (mutex);
    givenDays[{ share.number, day.bar.day }] = std::make_shared<const GivenDay> (std::move (day));
    isAnyDayGiven = true;
}

// A day that isn't made up: its minutes come from a file, or somebody's trade has changed it. Null for all others.
std::shared_ptr<const GivenDay> DailyModel::findGivenDay (const Share& share, int day) const
{
    if (! isAnyDayGiven)
        return nullptr;
    std::shared_lock lock (mutex);
    const auto found = givenDays.find ({ share.number, day });
    return found == givenDays.end() ? nullptr : found->second;
}

// Counts prices in steps so small that all prices of a file are whole numbers of them: 0.01 yuan, or down to 0.0001.
static Scale scaleOf (const std::vector<FixedBar>& rows)
{
    Scale scale { 100, 1 };
    const auto isWhole = [] (double number) { return std::abs (number - std::floor (number + 0.5)) <= 1e-4; };
    for (const auto& row : rows)
        for (const double price : { row.open, row.high, row.low, row.close })
            while (scale.stepsPerYuan < 10000 && ! isWhole (price * scale.stepsPerYuan))
                scale.stepsPerYuan *= 10;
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

// The days of a file from `first` to `last`, as bars. `limitPercent` is how far the security may move in a day.
std::vector<DayBar> barsOfFile (const std::vector<FixedBar>& rows, int limitPercent, int first, int last)
{
    const auto scale = scaleOf (rows);
    std::vector<DayBar> bars;
    int previousClose = scale.inSteps (rows.front().open);
    for (const auto& row : rows)
    {
        DayBar bar;
        bar.day = tradingDayNumber (row.time);
        bar.traded = true;
        bar.scale = scale;
        bar.previousClose = previousClose;
        bar.open = scale.inSteps (row.open);
        bar.high = scale.inSteps (row.high);
        bar.low = scale.inSteps (row.low);
        bar.close = scale.inSteps (row.close);
        bar.lots = static_cast<int64_t> (row.volume + 0.5);
        bar.amount = static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5);
        setLimits (bar, limitPercent);
        previousClose = bar.close;
        if (bar.day >= first && bar.day <= last)
            bars.push_back (bar);
    }
    return bars;
}

} // namespace market
