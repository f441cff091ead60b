#include "DailyModel.h"

#include <numeric>

#include "Calendar.h"
#include "Company.h"
#include "Listings.h"

namespace market
{
namespace
{
constexpr int daysPerPeriod = 64;     // prices are made up for so many days at a time
constexpr int settlingDays = 24;      // days computed before the asked ones, so that older price limits no longer matter
constexpr int firstYear = 2010, lastYear = 2039;        // of dividends
constexpr int paymentSeason = 42;     // trading days of a year on which companies pay dividends

enum Subject : uint64_t { marketMoves = 1, industryMoves = 2, flowSizes = 0x90, starts = 0xa0, ownMoves = 0xb0, shapes = 0xc0, suspensions = 0xd0,
                          payments = 0xe0, losses = 0xe1, jumps = 0xe7, jumpLengths = 0xe8, sealedDays = 0xe9, moods = 0xf0, dailyModel = 0x5eed };

// In what a share differs from others, all its life: a number from 0 to 1.
enum Trait : uint64_t { moveWithMarket = 3, moveWithIndustry = 4, moveAlone = 5, popularity = 7, largeOrders = 8 };
double traitOf (const Share& share, Trait trait) { return randomFraction (share.key, trait); }
// A part between two percentages. `luck` is from 0 to 1: the more luck, the larger is the part.
double partBetween (int least, int most, double luck) { return least / 100.0 + (most - least) / 100.0 * luck; }

constexpr double bonusLogs[] = { 0, 0, 0.1823215568, 0.2623642645, 0.3364722366, 0.4054651081 };   // ln (1 + tenths / 10); 1 doesn't occur
// How far the price falls on an ex-rights day, as a logarithm.
double priceFallOf (const ExRights& event) { return event.yield * (1 + event.yield / 2) + bonusLogs[event.newSharesPerTen]; }

// The day on which the pictures in the program's manual were taken.
int dayOfPictures() { static const int day = tradingDayNumber (timeOfDate (2024, 5, 10)); return day; }

size_t at (int place) { return static_cast<size_t> (place); }
int roundHalfUp (double price) { return static_cast<int> (price + 0.5); }   // prices are positive
int withinLimits (double price, const DayBar& bar) { return std::clamp (roundHalfUp (price), bar.lowerLimit, bar.upperLimit); }
bool isNearlyWhole (double number) { return std::abs (number - std::floor (number + 0.5)) <= 1e-4; }
uint64_t keyOfPeriod (int period) { return static_cast<uint64_t> (period + 64); }
int stepsPerYuanOf (const Share& share) { return share.info->decimals == 3 ? 1000 : 100; }

// A few shares are examples: something happens to them whenever the program starts, so that users can look at it.
bool isExample (const Share& share) { return share.scenario != Scenario::none; }

// Something happens to all shares whose luck, a number from 0 to 1, lies between two numbers. The more luck, the later in the period.
struct LuckRange
{
    double from, end;
    bool   has (double luck) const { return luck >= from && luck < end; }
    int    dayFor (double luck, int firstDay) const { return firstDay + static_cast<int> ((luck - from) / (end - from) * daysPerPeriod); }
};
constexpr LuckRange luckOfRise { 0, 0.25 }, luckOfFall { 0.25, 0.285 }, luckOfShortRise { 0.285, 0.395 }, oneIn32 { 0, 1 / 32.0 };

// Makes up for how many days running buyers push a simulated share to its upper limit: mostly one, now and then up to five.
int daysAtUpperLimit (uint64_t shareSeed, int period)
{
    const auto luck = randomBits (shareSeed, jumpLengths, static_cast<uint64_t> (period)) % 100;
    return 1 + (luck >= 78) + (luck >= 91) + (luck >= 96) + (luck >= 99);
}
} // namespace

// A sudden change of a share's price: it closes at its daily limit for a day or more, or only touches it.
struct DailyModel::Jump
{
    int    firstDay = -1, days = 0;
    double partOfLimit = 0;           // how far the price moves on each of these days: 1 is as far as it may rise, -1 as far as it may fall
    double extra = 0;                 // added on the first day, and taken back on the day after the last

    bool isOn (int day) const { return day >= firstDay && day < firstDay + days; }
    bool touchesLimitOn (int day) const { return isOn (day) && partOfLimit > 0 && partOfLimit < 1; }

    // How far people want to move the price on a day, as a logarithm. Without the jump, this would be `usualMove`.
    double moveOn (int day, double usualMove, double limit) const
    {
        const double move = isOn (day) ? partOfLimit * limit : usualMove;
        if (day == firstDay)
            return move + extra;
        if (day == firstDay + days)
            return move - extra;
        return move;
    }
};

// How the prices of a market move the price of a share. `path` says how far they are from normal on each day, as logarithms.
struct Influence { const float* path = nullptr; double weight = 0; double on (int day) const { return path != nullptr ? weight * path[day] : 0; } };

// What happens to a share in a period of 64 days. Each distance says how far its price is from its usual price, as a logarithm.
struct DailyModel::Period
{
    Stretch days, suspension, earlierSuspension;
    Jump jump, earlierJump;
    std::vector<ExRights> dividends;
    Influence market, industry;
    double usualTurnover = 0, distanceAtStart = 0, distanceAtEnd = 0;
    std::array<double, daysPerPeriod + 1> randomWalk {};

    bool touchesLimitOn (int day) const { return jump.touchesLimitOn (day) || earlierJump.touchesLimitOn (day); }
    bool isSuspendedOn (int day) const { return suspension.has (day) || earlierSuspension.has (day); }

    // The distance on a random way from `distanceAtStart` to `distanceAtEnd`.
    double distanceOn (int day) const
    {
        const int daysSinceStart = day - days.first;
        const double partOfWay = static_cast<double> (daysSinceStart) / daysPerPeriod;
        const double straightWay = distanceAtStart + (distanceAtEnd - distanceAtStart) * partOfWay;
        const double walkMissesEndBy = randomWalk.back();
        return straightWay + randomWalk[at (daysSinceStart)] - walkMissesEndBy * partOfWay;
    }
};

// How the prices of a market move together: by how much on a usual day, and which part of their distance from normal remains a day later.
struct CommonMoves { double dailyMove, remainingPart; };
constexpr CommonMoves movesOfMarket { 0.0125, 0.9975 }, movesOfIndustry { 0.0075, 0.996 };

// Makes up how nervous a market is for some weeks: mostly less than 1, but every ninth time much more.
static double makeUpNervousness (Random& r) { return 0.55 + 0.9 * r.fraction() * r.fraction() + (r.below (9) == 0 ? 0.7 : 0); }

// Makes up how far the prices of a market are from normal on each day, as logarithms. They move at random, but tend back to normal.
static std::vector<float> makeCommonPath (uint64_t key, const CommonMoves& moves)
{
    constexpr int daysOfSameNervousness = 32;
    std::vector<float> path (allTradingDays().size());
    Random random (key);
    double distance = 8 * moves.dailyMove * random.normal(), nervousness = 1;
    for (size_t day = 0; day < path.size(); ++day)
    {
        if (day % daysOfSameNervousness == 0)
            nervousness = makeUpNervousness (random);
        const double randomMove = moves.dailyMove * nervousness * random.normal();
        distance = distance * moves.remainingPart + randomMove;
        path[day] = static_cast<float> (distance);
    }
    return path;
}

// Makes up what all shares have in common: the moves of the market, and the season in which companies pay dividends.
DailyModel::DailyModel (const FixedHistory& fixedHistory, uint64_t seedOfExchange, int startDay)
    : programStartDay (startDay), files (fixedHistory), seed (randomBits (seedOfExchange, dailyModel))
{
    marketPath = makeCommonPath (randomBits (seed, marketMoves), movesOfMarket);
    industryPaths = std::make_unique<IndustryPath[]> (industryTable().size());
    for (int year = firstYear; year <= lastYear; ++year)
        dividendSeasons.push_back ({ .year = year, .firstDay = tradingDayNumber (timeOfDate (year, 5, 20)) + 1 });
}

// How far the prices of an industry are from normal on each day, as logarithms. They are made up when they are first needed.
const float* DailyModel::industryPath (int industry) const
{
    auto& prices = industryPaths[at (industry)];
    const auto key = randomBits (seed, industryMoves, static_cast<uint64_t> (industry));
    std::call_once (prices.isMade, [&] { prices.path = makeCommonPath (key, movesOfIndustry); });
    return prices.path.data();
}

// The first day on which a simulated share was traded. All but newcomers have a long chart, also in the pictures of the manual.
int DailyModel::listedDay (const Share& share) const
{
    if (share.scenario == Scenario::newcomer)
        return std::max (0, programStartDay - 15);
    const int daysInChart = 120 + static_cast<int> (share.key % 400);
    const int latestDay = std::min (programStartDay, dayOfPictures()) - daysInChart;
    return std::clamp (share.listedDay, 0, std::max (0, latestDay));
}

// Whether a simulated company loses money in a year. Some companies always do, and some may do so in any year, with a chance of 5 percent.
bool DailyModel::losesMoneyIn (const Share& share, int year) const
{
    return share.losesEveryYear || (share.mayLoseSomeYears && randomFraction (seedOf (share), losses, static_cast<uint64_t> (year)) < 0.05);
}

// Makes up which part of its price a simulated share pays as a dividend. Banks pay more, but nobody more than half of last year's profit.
static double dividendYield (const Share& share, int year, Random& random)
{
    double yield = 0.004 + 0.03 * random.fraction() * random.fraction();
    constexpr int banks = 0;                             // their row in industryTable()
    if (share.industry == banks)
        yield = 0.035 + 0.01 * random.fraction();
    const double halfOfProfit = 0.5 * Company::earningsYield (share, year - 1);          // as part of the price, like the yield
    return std::min (yield, halfOfProfit);
}

static int avoidFirstOfPeriod (int day) { return day % daysPerPeriod == 0 ? day + 1 : day; }

// Makes up the dividend of a simulated company in a year, if it pays one: money, and sometimes new shares.
std::optional<ExRights> DailyModel::dividendIn (const Share& share, int year, int startOfSeason) const
{
    constexpr int percentWithDividend = 65, percentWithNewShares = 9;
    Random random (randomBits (seedOf (share), payments, static_cast<uint64_t> (year)));
    const int luck = random.below (100);
    if (luck >= percentWithDividend || share.hasRiskWarning || share.isBShare() || losesMoneyIn (share, year - 1))
        return {};
    ExRights dividend { .day = avoidFirstOfPeriod (startOfSeason + random.below (paymentSeason)) };
    dividend.yield = dividendYield (share, year, random);
    if (luck < percentWithNewShares)
        dividend.newSharesPerTen = 2 + random.below (4);
    return dividend;
}

// Makes up the dividends of an example company until `lastDay`: money every 240 trading days, but every eighth time new shares.
static std::vector<ExRights> dividendsOfExample (int lastDay)
{
    constexpr int interval = 240;
    const int dayOfNewShares = dayOfPictures() - 300;
    std::vector<ExRights> dividends;
    for (int day = dayOfNewShares % interval; day <= lastDay; day += interval)
    {
        const bool givesNewShares = (day - dayOfNewShares) % (8 * interval) == 0;
        dividends.push_back (givesNewShares ? ExRights { .day = day, .newSharesPerTen = 3 } : ExRights { .day = day, .yield = 0.018 });
    }
    return dividends;
}

// Makes up the dividends of a simulated company in all years whose season of dividends touches the given days.
std::vector<ExRights> DailyModel::makeDividends (const Share& share, int firstDay, int lastDay) const
{
    std::vector<ExRights> dividends;
    for (const auto& season : dividendSeasons)
        if (season.firstDay <= lastDay && season.firstDay + paymentSeason >= firstDay)
            if (const auto dividend = dividendIn (share, season.year, season.firstDay))
                dividends.push_back (*dividend);
    return dividends;
}

// The dividends of a simulated company from `firstDay` to `lastDay`, in money or new shares. New companies pay none for some weeks.
std::vector<ExRights> DailyModel::exRights (const Share& share, int firstDay, int lastDay) const
{
    if (isFromFile (share))
        return {};
    auto dividends = share.scenario == Scenario::dividends ? dividendsOfExample (lastDay) : makeDividends (share, firstDay, lastDay);
    const int firstPossible = std::max (firstDay, listedDay (share) + 21);
    std::erase_if (dividends, [&] (const ExRights& dividend) { return dividend.day < firstPossible || dividend.day > lastDay; });
    return dividends;
}

// How a company's capital on a day differs from that at the beginning of 2024, because of dividends and new shares.
DailyModel::CapitalChange DailyModel::capitalChange (const Share& share, int day) const
{
    static const int startOf2024 = tradingDayNumber (timeOfDate (2024, 1, 1));
    const int earlierDay = std::min (day, startOf2024), laterDay = std::max (day, startOf2024);
    CapitalChange change;
    for (const auto& dividend : exRights (share, earlierDay + 1, laterDay))
    {
        change.shareFactor *= 1 + dividend.newSharesPerTen / 10.0;
        change.dividends += dividend.yield;
    }
    return day < startOf2024 ? CapitalChange { 1 / change.shareFactor, -change.dividends } : change;
}

// Makes up how far a share's price is from its usual price when a period begins, as a logarithm. Earlier periods count less and less.
double DailyModel::distanceAtStart (const Share& share, int period) const
{
    const auto key = randomBits (seedOf (share), starts);
    double distance = 0, weight = isExample (share) ? 0.05 : 0.16;
    for (int periodsAgo = 0; periodsAgo <= 5; ++periodsAgo)
    {
        distance += weight * randomNormal (key, keyOfPeriod (period - periodsAgo));
        weight *= 0.8;
    }
    return distance;
}

// Makes up a share's luck in a period: a number from 0 to 1, spread evenly over all shares.
double DailyModel::evenLuckOf (const Share& share, uint64_t subject, int period) const
{
    const double distanceBetweenShares = subject == jumps ? 0.6180339887498949 : 0.4142135623730950;
    const double luck = share.number * distanceBetweenShares + randomFraction (seed, subject, static_cast<uint64_t> (period));
    return luck - std::floor (luck);
}

// Makes up whether a share's price suddenly rises or falls in a period, and on which days.
DailyModel::Jump DailyModel::jumpOf (const Share& share, int period) const
{
    if (period < 0 || isExample (share) || share.isBShare())
        return {};
    const double luck = evenLuckOf (share, jumps, period);
    const int start = period * daysPerPeriod + 1;
    if (luckOfRise.has (luck))
        return { .firstDay = luckOfRise.dayFor (luck, start), .days = daysAtUpperLimit (seedOf (share), period), .partOfLimit = 1, .extra = 0.04 };
    if (luckOfFall.has (luck))
        return { .firstDay = luckOfFall.dayFor (luck, start), .days = 1, .partOfLimit = -1, .extra = -0.04 };
    if (luckOfShortRise.has (luck))
        return { .firstDay = luckOfShortRise.dayFor (luck, start), .days = 1, .partOfLimit = 0.55 };
    return {};
}

// How much the price of a share moves compared with others: less if it may only move by 5 percent a day, or if the share is very dear.
static double restlessnessOf (const Share& share)
{
    if (share.limitPercent == 10)
        return share.usualPrice > 1000 ? 0.7 : 1;
    return share.limitPercent == 5 ? 0.5 : 1.25;
}

static bool hasNews (uint64_t keyOfDay, int dayOfPeriod) { return keyOfDay % 61 == 0 && dayOfPeriod >= 3 && dayOfPeriod <= 55; }

// Makes up how far a share's price has moved by itself until each day of a period, as logarithms. On days with news, it moves much further.
void DailyModel::makeWalk (const Share& share, int periodNumber, Period& period) const
{
    constexpr double logsOfLimits[] = { 0, 0.0488, 0.0953, 0.1398, 0.1823 };       // of 0, 5, 10, 15 and 20 percent
    const double limit = logsOfLimits[share.limitPercent / 5];
    const double usualMove = (0.011 + 0.012 * traitOf (share, moveAlone)) * restlessnessOf (share);
    const auto key = randomBits (seedOf (share), ownMoves, static_cast<uint64_t> (periodNumber));
    for (int day = 1; day <= daysPerPeriod; ++day)
    {
        const auto keyOfDay = randomBits (key, static_cast<uint64_t> (day));
        const double move = usualMove * (hasNews (keyOfDay, day) ? 3.6 : 1) * randomNormal (randomBits (keyOfDay));
        period.randomWalk[at (day)] = period.randomWalk[at (day - 1)] + period.jump.moveOn (period.days.first + day, move, limit);
    }
}

// How an ex-rights day changes the prices of its period, as a logarithm: they fall on that day, and regain this by rising a little on all 64 days.
static double effectOf (const ExRights& event, int day)
{
    const double partRegained = static_cast<double> (day % daysPerPeriod) / daysPerPeriod, partLost = day >= event.day ? 1 : 0;
    return priceFallOf (event) * (partRegained - partLost);
}

// How far buyers push up the price of an example share, as a logarithm: more on each day until the program starts, and then less and less.
static double pushToUpperLimit (int daysSinceProgramStart)
{
    if (daysSinceProgramStart < -2)
        return 0;
    if (daysSinceProgramStart <= 0)
        return 0.16 * (daysSinceProgramStart + 3) + 0.2;
    return 0.3 / (1 + 0.1 * daysSinceProgramStart);
}

// Makes up what happens to a share in the period of 64 days to which a day belongs. Some of it began in the period before.
DailyModel::Period DailyModel::makePeriod (const Share& share, int day) const
{
    const int number = day / daysPerPeriod, firstDay = number * daysPerPeriod, end = firstDay + daysPerPeriod;
    Period period;
    period.days = { .first = firstDay, .end = end };
    period.suspension = suspensionOf (share, number);
    period.earlierSuspension = suspensionOf (share, number - 1);
    period.dividends = exRights (share, firstDay, end - 1);
    period.usualTurnover = usualTurnover (share);
    period.jump = jumpOf (share, number);
    period.earlierJump = jumpOf (share, number - 1);
    period.distanceAtStart = distanceAtStart (share, number);
    period.distanceAtEnd = distanceAtStart (share, number + 1);
    makeWalk (share, number, period);
    period.market = { marketPath.data(), partBetween (70, 130, traitOf (share, moveWithMarket)) * restlessnessOf (share) };
    if (share.industry >= 0)
        period.industry = { industryPath (share.industry), partBetween (60, 140, traitOf (share, moveWithIndustry)) * restlessnessOf (share) };
    return period;
}

// What a share would cost at the end of a day, in price steps, if prices had no daily limits.
double DailyModel::closeWithoutLimits (const Share& share, int day, const Period& period) const
{
    double distance = period.distanceOn (day) + period.market.on (day) + period.industry.on (day);
    for (const auto& dividend : period.dividends)
        distance += effectOf (dividend, day);
    if (share.scenario == Scenario::limitRun)
        distance += pushToUpperLimit (day - programStartDay);
    return share.usualPrice * stepsPerYuanOf (share) * exponential (distance);
}

// Makes up on which days of a period trade in a share is suspended. This happens to one share in 32.
DailyModel::Stretch DailyModel::suspensionOf (const Share& share, int period) const
{
    if (share.scenario == Scenario::suspended)
        return { .first = programStartDay - 9, .end = programStartDay + 6 };
    const double luck = evenLuckOf (share, suspensions, period);
    if (isExample (share) || ! oneIn32.has (luck))
        return {};
    const int firstDay = oneIn32.dayFor (luck, period * daysPerPeriod);
    const int days = 2 + static_cast<int> (randomBits (seedOf (share), suspensions, static_cast<uint64_t> (period)) % 9);
    return { .first = firstDay, .end = firstDay + days };
}

bool DailyModel::isSuspendedOn (const Share& share, int day) const
{
    const int period = day / daysPerPeriod;
    return suspensionOf (share, period).has (day) || suspensionOf (share, period - 1).has (day);
}

// The latest day up to `day` on which trade in a share wasn't suspended.
int DailyModel::latestTradingDay (const Share& share, int day) const
{
    while (day > 0 && isSuspendedOn (share, day))
        --day;
    return day;
}

// Moves a price a little away from the highest and the lowest price that are allowed on its day.
static int awayFromLimits (int price, const DayBar& bar)
{
    const int halfPercent = std::max (1, bar.previousClose / 200);
    if (price == bar.upperLimit)
        return price - halfPercent;
    return price == bar.lowerLimit ? price + halfPercent : price;
}

// Makes up the last price of a day. Example shares don't close at a daily limit, unless they are an example of just this.
int DailyModel::closeOf (const Share& share, const DayBar& bar, const Period& period) const
{
    if (fallsBackFromLimitOn (bar.day, share))
        return roundHalfUp (bar.previousClose * (1 + share.limitPercent * 0.006));
    const int close = withinLimits (closeWithoutLimits (share, bar.day, period), bar);
    const bool isExampleOfLimit = share.scenario == Scenario::limitRun && bar.day >= programStartDay - 2;
    return isExample (share) && ! isExampleOfLimit ? awayFromLimits (close, bar) : close;
}

// Which part of a simulated company's circulating shares changes hands on a usual day. The larger a company is, the smaller is this part.
double DailyModel::usualTurnover (const Share& share)
{
    const double liking = traitOf (share, popularity);
    const double partInSmallCompany = (share.isBShare() ? 0.007 : 0.055) * (0.5 + 1.5 * liking * liking);
    constexpr double valueOfLargeCompany = 5e9;          // yuan
    return partInSmallCompany / (1 + std::sqrt (share.usualValue() / valueOfLargeCompany));
}

// Most example shares trade at many prices, so that there is something to be seen.
static bool isLively (const Share& s) { return isExample (s) && s.scenario != Scenario::suspended && s.scenario != Scenario::limitRun; }

// Widens the range of a simulated day's prices, as far as its price limits allow, so that users see trades at many prices.
static void makeRoomForManyPrices (DayBar& bar)
{
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const int room = std::max (24, bar.previousClose / 120);             // price steps above the open and the close, and as many below
    bar.high = std::min (bar.upperLimit, std::max (bar.high, top + room));
    bar.low = std::max (bar.lowerLimit, std::min (bar.low, bottom - room));
}

// Makes up the first, the highest and the lowest price of a day from its last one. The further the price has moved, the wider is their range.
static void addUsualPrices (const Share& share, Random& random, DayBar& bar)
{
    const double change = bar.change(), restlessness = share.limitPercent == 5 ? 0.6 : 1;
    const double surpriseAtOpening = 0.005 * restlessness * random.normal();
    bar.open = withinLimits (bar.previousClose * (1 + 0.3 * change + surpriseAtOpening), bar);
    const double range = restlessness * (0.002 + 0.011 * random.fraction()) + 0.15 * std::abs (change);
    bar.high = withinLimits (std::max (bar.open, bar.close) * (1 + range * random.fraction() * 1.4), bar);
    bar.low = withinLimits (std::min (bar.open, bar.close) * (1 - range * random.fraction() * 1.4), bar);
    if (isLively (share))
        makeRoomForManyPrices (bar);
}

// Makes up how busy trade in a share is on a day: 1 is usual. The further its price moves, the busier it is.
static double makeUpActivity (uint64_t shareSeed, const DayBar& bar, Random& random)
{
    const double change = std::abs (bar.change()), range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    const double activityFromPrices = 0.45 + 9 * change + 8 * range;
    const int fortnight = bar.day / 12;
    const double luckOfFortnight = randomNormal (shareSeed, moods, static_cast<uint64_t> (fortnight)), luckOfDay = random.normal();
    return activityFromPrices * exponential (0.35 * luckOfFortnight + 0.22 * luckOfDay);
}

// Makes up how many lots of 100 shares are traded on a day. The busier trade is, the more they are.
static double makeUpLots (const Share& share, double usualTurnover, double activity, bool hasFewSellers)
{
    const double allLots = share.circulatingShares / 100;
    const double wantedLots = allLots * usualTurnover * activity * (hasFewSellers ? 0.2 : 1);
    const double lots = std::min (wantedLots, 0.35 * allLots);
    return isLively (share) ? std::max (30000 + 5000 * activity, lots + 22000) : std::max (6500 + 5000 * activity, lots);
}

// Makes up for how much money a day's lots were traded.
static int64_t makeUpAmount (const DayBar& bar, Random& random)
{
    const double middle = (bar.open + bar.high + bar.low + bar.close) / 4.0;
    const double averagePrice = middle + 0.05 * (bar.high - bar.low) * random.normal();
    return static_cast<int64_t> (std::clamp<double> (averagePrice, bar.low, bar.high) * static_cast<double> (bar.lots));
}

// Makes up whether a share that closes at its upper limit has been there since the morning. This happens `chance` times in 16.
static bool isAtLimitEarly (const Share& share, uint64_t shareSeed, const DayBar& bar, uint64_t chance)
{
    return bar.close == bar.upperLimit && ! isExample (share) && randomBits (shareSeed, sealedDays, static_cast<uint64_t> (bar.day)) % 16 < chance;
}

// Makes up the first, the highest and the lowest price of a day whose last price is known.
void DailyModel::addPrices (const Share& share, const Period& period, Random& random, DayBar& bar) const
{
    addUsualPrices (share, random, bar);
    if (isAtLimitEarly (share, seedOf (share), bar, 3))
        bar.open = bar.high = bar.upperLimit;
    else if (period.touchesLimitOn (bar.day) || fallsBackFromLimitOn (bar.day, share))
        bar.high = bar.upperLimit;
}

// Makes up the prices and the volume of a day whose last price is known.
void DailyModel::completeDay (const Share& share, const Period& period, DayBar& bar) const
{
    const auto key = seedOf (share);
    Random random (randomBits (key, shapes, static_cast<uint64_t> (bar.day)));
    const bool staysAtLimit = isAtLimitEarly (share, key, bar, 1);
    if (staysAtLimit || isExampleAtLimitOn (bar.day, share))
        bar.open = bar.high = bar.low = bar.close;
    else
        addPrices (share, period, random, bar);
    const double activity = makeUpActivity (key, bar, random);
    bar.lots = static_cast<int64_t> (makeUpLots (share, period.usualTurnover, activity, staysAtLimit));
    bar.amount = makeUpAmount (bar, random);
}

// Copies the days of a share, from `first` on, that are stored instead of made up.
DailyModel::StoredDays DailyModel::storedDaysOf (const Share& share, int first) const
{
    if (! isAnyDayStored)
        return {};
    std::shared_lock lock (mutex);
    const std::pair firstDay (share.number, first), firstDayOfNextShare (share.number + 1, 0);
    return StoredDays (storedDays.lower_bound (firstDay), storedDays.lower_bound (firstDayOfNextShare));
}

// A day of a share before its first trade. After a dividend, the share is worth less than on the day before.
static DayBar beginDay (const Share& share, int day, int closeBefore, const std::vector<ExRights>& dividends)
{
    DayBar bar { .day = day, .scale = { .stepsPerYuan = stepsPerYuanOf (share) }, .previousClose = closeBefore };
    const auto dividend = std::ranges::find (dividends, day, &ExRights::day);
    if (dividend != dividends.end())
    {
        bar.previousClose = dividend->priceAfter (closeBefore);
        bar.exRightsFactor = static_cast<double> (bar.previousClose) / closeBefore;
    }
    bar.upperLimit = limitOf (bar.previousClose, share.limitPercent);
    bar.lowerLimit = std::max (1, limitOf (bar.previousClose, -share.limitPercent));
    return bar;
}

// The days of a share from `first` to `last`, from a file or simulated, as far as it was listed. Days on which it wasn't traded are among them.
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
    const int firstDay = std::max (first, listedDay (share)), lastDay = std::min (last, latestKnownDay);
    return firstDay <= lastDay ? makeDays (share, firstDay, lastDay, content) : std::vector<DayBar>();
}

// What a simulated share costs before its first made-up day. A new share is issued for less than it is worth.
static int firstPrice (double worth, bool isNew) { return std::max (1, roundHalfUp (worth * (isNew ? 0.9 : 1))); }

// Makes up a day of a share from the last price of the day before.
DayBar DailyModel::makeDay (const Share& share, int day, int closeBefore, const Period& period, Content content) const
{
    auto bar = beginDay (share, day, closeBefore, period.dividends);
    if (period.isSuspendedOn (day))
        return bar;
    bar.traded = true;
    bar.close = closeOf (share, bar, period);
    if (content != Content::closesOnly)
        completeDay (share, period, bar);
    return bar;
}

// Makes up the days of a share. It begins some days before the first wanted one, because each price depends on the one before.
std::vector<DayBar> DailyModel::makeDays (const Share& share, int firstWanted, int lastWanted, Content content) const
{
    const int listed = listedDay (share), firstDay = std::max (listed, firstWanted - settlingDays);
    const auto stored = storedDaysOf (share, firstDay);
    auto period = makePeriod (share, firstDay);
    int latestPrice = firstPrice (closeWithoutLimits (share, firstDay, period), firstDay == listed);
    std::vector<DayBar> bars;
    bars.reserve (at (lastWanted - firstWanted + 1));
    for (int day = firstDay; day <= lastWanted; ++day)
    {
        if (day == period.days.end)
            period = makePeriod (share, day);
        const bool isWanted = day >= firstWanted;
        const auto neededContent = isWanted ? content : Content::closesOnly;
        const auto storedDay = stored.find ({ share.number, day });
        const auto bar = storedDay != stored.end() ? storedDay->second->bar : makeDay (share, day, latestPrice, period, neededContent);
        latestPrice = bar.lastPrice();
        if (isWanted)
            bars.push_back (bar);
    }
    return bars;
}

// Divides a day's money among orders of four sizes, and the money of each size into purchases and sales.
static Flows divideAmount (int64_t amount, const std::array<double, 4>& weights, const std::array<double, 4>& surplusOfPurchases)
{
    const double sumOfWeights = std::accumulate (weights.begin(), weights.end(), 0.0);
    Flows flows;
    for (size_t size = 0; size < weights.size(); ++size)
    {
        const double amountOfSize = weights[size] / sumOfWeights * static_cast<double> (amount);
        flows[2 * size] = static_cast<int64_t> (amountOfSize * (0.5 + surplusOfPurchases[size]));
        flows[2 * size + 1] = static_cast<int64_t> (amountOfSize * (0.5 - surplusOfPurchases[size]));
    }
    const int64_t lostByRounding = amount - std::accumulate (flows.begin(), flows.end(), int64_t { 0 });
    flows.back() += lostByRounding;
    return flows;
}

// Makes up how much was bought and sold on a day by orders of four sizes, the largest first. On a day of rising prices, large orders buy more.
Flows DailyModel::flowsOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return {};
    if (const auto storedDay = findStoredDay (share, bar.day))
        return storedDay->flows;
    Random random (randomBits (seedOf (share), flowSizes, static_cast<uint64_t> (bar.day)));
    double surplus = std::clamp (2.2 * bar.change(), -0.16, 0.16) + 0.03 * random.normal();
    if (fallsBackFromLimitOn (bar.day, share))
        surplus = 0.26;
    const double largest = partBetween (12, 22, traitOf (share, largeOrders)) * partBetween (60, 140, random.fraction());
    const double large = partBetween (20, 28, random.fraction()), medium = partBetween (27, 32, random.fraction()), small = 0.3;
    const double surplusOfLarge = 0.8 * surplus + 0.02 * random.normal(), surplusOfMedium = -0.25 * surplus + 0.02 * random.normal();
    return divideAmount (bar.amount, { largest, large, medium, small }, { 1.3 * surplus, surplusOfLarge, surplusOfMedium, -0.7 * surplus });
}

void DailyModel::storeDay (const Share& share, StoredDay day)
{
    std::unique_lock lock (mutex);
    storedDays[{ share.number, day.bar.day }] = std::make_shared<const StoredDay> (std::move (day));
    isAnyDayStored = true;
}

// A day that isn't made up: its minutes come from a file, or somebody's trade has changed it. Null for all others.
std::shared_ptr<const StoredDay> DailyModel::findStoredDay (const Share& share, int day) const
{
    if (! isAnyDayStored)
        return nullptr;
    std::shared_lock lock (mutex);
    const auto found = storedDays.find ({ share.number, day });
    return found == storedDays.end() ? nullptr : found->second;
}

// Finds the price step of a file: 0.01 yuan, or a smaller one if its prices have more decimals.
static Scale scaleOf (const std::vector<FixedBar>& rows)
{
    Scale scale { .stepsPerYuan = 100, .sharesPerLot = 1 };
    for (const auto& row : rows)
        for (const double price : { row.open, row.high, row.low, row.close })
            while (scale.stepsPerYuan < 10000 && ! isNearlyWhole (price * scale.stepsPerYuan))
                scale.stepsPerYuan *= 10;
    return scale;
}

// Gives a day from a file the usual price limits, unless its prices lie far outside.
static void setLimits (DayBar& bar, int limitPercent)
{
    const int upper = limitOf (bar.previousClose, limitPercent), lower = limitOf (bar.previousClose, -limitPercent), margin = bar.previousClose / 100;
    const bool isFarOutside = bar.high > upper + margin || bar.low < lower - margin;
    bar.upperLimit = isFarOutside ? DayBar::noLimit : std::max (upper, bar.high);
    bar.lowerLimit = isFarOutside ? 0 : std::min (lower, bar.low);
}

// Turns a row of a file into a bar, with prices in whole steps.
static DayBar barOfRow (const FixedBar& row, const Scale& scale, int previousClose)
{
    return { .day = tradingDayNumber (row.time), .traded = true, .scale = scale, .previousClose = previousClose,
             .open = scale.inSteps (row.open), .high = scale.inSteps (row.high), .low = scale.inSteps (row.low), .close = scale.inSteps (row.close),
             .lots = static_cast<int64_t> (row.volume + 0.5), .amount = static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5) };
}

// The days of a file from `first` to `last`, as bars. `limitPercent` is how far the security may move in a day.
std::vector<DayBar> barsOfFile (const std::vector<FixedBar>& rows, int limitPercent, int first, int last)
{
    const auto scale = scaleOf (rows);
    std::vector<DayBar> bars;
    int previousClose = scale.inSteps (rows.front().open);
    for (const auto& row : rows)
    {
        auto bar = barOfRow (row, scale, previousClose);
        previousClose = bar.close;
        setLimits (bar, limitPercent);
        if (bar.day >= first && bar.day <= last)
            bars.push_back (bar);
    }
    return bars;
}

} // namespace market
