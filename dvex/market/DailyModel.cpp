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
constexpr int firstYear = 2010, lastYear = 2039, paymentSeason = 42;     // companies pay dividends in these years, on so many trading days of each

enum Subject : uint64_t { forMarketPrices = 1, forIndustryPrices = 2, forFlows = 0x90, forStartsOfPeriods = 0xa0, forOwnMoves = 0xb0,
                          forPricesAndVolume = 0xc0, forSuspensions = 0xd0, forDividends = 0xe0, forLosses = 0xe1, forJumps = 0xe7,
                          forJumpLengths = 0xe8, forDaysAtLimit = 0xe9, forMoods = 0xf0, forAllPrices = 0x5eed };       // subjects of random numbers

// In what a share differs from others, all its life: a number from 0 to 1.
enum Trait : uint64_t { moveWithMarket = 3, moveWithIndustry = 4, moveWithoutMarket = 5, popularity = 7, largeOrders = 8 };
double traitOf (const Share& share, Trait trait) { return randomFraction (share.key, trait); }
// A percentage between two others, as a factor. `luck` is from 0 to 1: the more luck, the larger it is.
double percentBetween (int least, int most, double luck) { return least / 100.0 + (most - least) / 100.0 * luck; }

constexpr double bonusLogs[] = { 0, 0, 0.1823215568, 0.2623642645, 0.3364722366, 0.4054651081 };   // ln (1 + tenths / 10); 1 doesn't occur
constexpr double logsOfLimits[] = { 0, 0.0488, 0.0953, 0.1398, 0.1823 };               // of 0, 5, 10, 15 and 20 percent
double dailyLimitOf (const Share& share) { return logsOfLimits[share.limitPercent / 5]; }
// How far the price falls on an ex-rights day, as a logarithm.
double priceFallOf (const ExRights& event) { return event.yield * (1 + event.yield / 2) + bonusLogs[event.newSharesPerTen]; }

// The day that the pictures in the program's manual show.
int dayOfManualScreenshots() { static const int day = tradingDayNumber (timeOfDate (2024, 5, 10)); return day; }

int withinLimits (double price, const DayBar& bar) { return std::clamp (roundHalfUp (price), bar.lowerLimit, bar.upperLimit); }
bool isNearlyWhole (double number) { return std::abs (number - std::floor (number + 0.5)) <= 1e-4; }
uint64_t keyOfPeriod (int period) { return static_cast<uint64_t> (period + 64); }
double stepToNextShare (uint64_t subject) { return subject == forJumps ? 0.6180339887498949 : 0.4142135623730950; } // multiples are spread evenly
int stepsPerYuanOf (const Share& share) { return share.info->decimals == 3 ? 1000 : 100; }

// An event that happens in each period to some shares: those whose luck, a number from 0 to 1, lies between two numbers.
struct RandomEvent
{
    double leastLuck, mostLuck;

    // The day of the event for a share with this luck, if it happens to the share. The more luck, the later is the day.
    std::optional<int> dayIfItHappens (double luck, int firstPossibleDay) const
    {
        if (luck < leastLuck || luck >= mostLuck)
            return {};
        const double partOfPeriod = (luck - leastLuck) / (mostLuck - leastLuck);
        return firstPossibleDay + static_cast<int> (partOfPeriod * daysPerPeriod);
    }
};
constexpr RandomEvent sharpRise { 0, 0.25 }, sharpFall { 0.25, 0.285 }, shortRise { 0.285, 0.395 }, haltOfTrade { 0, 1 / 32.0 };

// Makes up for how many days running buyers push a simulated share to its upper limit: mostly one, now and then up to five.
int daysAtUpperLimit (uint64_t shareSeed, int period)
{
    const auto luck = randomBits (shareSeed, forJumpLengths, static_cast<uint64_t> (period)) % 100;
    return 1 + (luck >= 78) + (luck >= 91) + (luck >= 96) + (luck >= 99);
}

// A sudden change of a share's price: it closes at its daily limit for a day or more, or only touches it.
struct Jump
{
    Stretch days;
    double partOfAllowedMove = 0;     // how far the price moves on each of these days: 1 is as far as it may rise, -1 as far as it may fall
    double overreaction = 0;          // how much further people want to move it on the first day; they correct this on the day after the last

    bool touchesLimitOn (int day) const { return days.has (day) && partOfAllowedMove > 0 && partOfAllowedMove < 1; }

    // How far a simulated share's price moves on a day, as a logarithm: 0.1 is a rise by about 10 percent. On the
    // `days` of this jump, the price moves by a fixed part of `dailyLimit`, the most that the exchange allows in a day.
    double adaptMove (int day, double ordinaryMove, double dailyLimit) const
    {
        const double move = days.has (day) ? partOfAllowedMove * dailyLimit : ordinaryMove;

        // On the first day, people want to move the price beyond its limit, which holds it there. On the day after the
        // jump, they have calmed down.
        const int dayAfterJump = days.end;
        if (day == days.first)
            return move + overreaction;
        return day == dayAfterJump ? move - overreaction : move;
    }
};

// Jumps of a price: as far as the exchange allows in a day, or about half as far. Only a rise may last several days.
Jump jumpToUpperLimit (int day, int dayCount) { return { .days = { day, day + dayCount }, .partOfAllowedMove = 1, .overreaction = 0.04 }; }
Jump jumpToLowerLimit (int day) { return { .days = { day, day + 1 }, .partOfAllowedMove = -1, .overreaction = -0.04 }; }
Jump jumpHalfWayUp (int day) { return { .days = { day, day + 1 }, .partOfAllowedMove = 0.55 }; }

// How the prices of a market move the price of a share. `path` says how far they are from normal on each day, as logarithms.
struct Influence { const float* path; double weight; double effectOn (int day) const { return path != nullptr ? weight * path[day] : 0; } };

// What happens to a share in a period of 64 days. Each distance says how far its price is from its usual price, as a logarithm.
struct Period
{
    Stretch days, suspension, earlierSuspension;
    Jump jump, earlierJump;
    std::vector<ExRights> dividends;
    double distanceAtStart = 0, distanceAtEnd = 0;
    std::array<double, daysPerPeriod + 1> randomWalk {};

    bool touchesLimitOn (int day) const { return jump.touchesLimitOn (day) || earlierJump.touchesLimitOn (day); }
    bool isSuspendedOn (int day) const { return suspension.has (day) || earlierSuspension.has (day); }

    // How far a simulated share's price is from its usual price on a day of this period, as a logarithm: 0.1 is about
    // 10 percent above it. It goes from `distanceAtStart` to `distanceAtEnd`, with random detours.
    double distanceFromUsualPriceOn (int day) const
    {
        const int daysSinceStart = day - days.first;
        const double dailyStep = (distanceAtEnd - distanceAtStart) / daysPerPeriod;
        const double onStraightLine = distanceAtStart + dailyStep * daysSinceStart;

        // The random walk may end anywhere. Each day takes off an equal part of this, so that the detours end at 0.
        const double endOfWalk = randomWalk.back(), dailyCorrection = endOfWalk / daysPerPeriod;
        return onStraightLine + randomWalk[size_t (daysSinceStart)] - dailyCorrection * daysSinceStart;
    }
};
} // namespace

// How the prices of a market move together: by how much on a usual day, and which part of their distance from normal remains a day later.
struct CommonMoves { double dailyMove, remainingPart; };
constexpr CommonMoves usualMovesOfMarket { 0.0125, 0.9975 }, usualMovesOfIndustry { 0.0075, 0.996 };

// Makes up how nervous a market is for some weeks: mostly less than 1, but every ninth time much more.
static double makeUpNervousness (Random& r) { return 0.55 + 0.9 * r.fraction() * r.fraction() + (r.below (9) == 0 ? 0.7 : 0); }

// Makes up how all prices of the market, or of an industry, rise and fall together. The path says for each day how far
// they are from normal, as a logarithm: 0.1 is about 10 percent above it.
static std::vector<float> makeCommonPath (uint64_t key, const CommonMoves& moves)
{
    constexpr int daysOfSameNervousness = 32;
    std::vector<float> path (allTradingDays().size());
    Random random (key);

    // Prices needn't be normal at first: chance decides how far above or below they begin.
    constexpr int usualDistanceInMoves = 8;
    double distanceFromNormal = usualDistanceInMoves * moves.dailyMove * random.normal(), nervousness = 1;
    for (size_t day = 0; day < path.size(); ++day)
    {
        // The more nervous people are, the further prices move in a day.
        if (day % daysOfSameNervousness == 0)
            nervousness = makeUpNervousness (random);
        const double randomMove = moves.dailyMove * nervousness * random.normal();

        // The remaining part is a little less than 1, which slowly draws prices back to normal.
        distanceFromNormal = distanceFromNormal * moves.remainingPart + randomMove;
        path[day] = static_cast<float> (distanceFromNormal);
    }
    return path;
}

// Makes up how the whole market moves, and finds out when dividends begin in each year. Each industry is only made up when it is needed.
DailyModel::DailyModel (const FixedHistory& fixedHistory, uint64_t seedOfExchange, int startDay)
    : programStartDay (startDay), files (fixedHistory), seed (randomBits (seedOfExchange, forAllPrices))
{
    marketPath = makeCommonPath (seedFor (forMarketPrices), usualMovesOfMarket);
    industryPaths = std::make_unique<IndustryPath[]> (industryTable().size());
    for (int year = firstYear; year <= lastYear; ++year)
        dividendSeasons.push_back ({ .year = year, .firstDay = firstTradingDayFrom (timeOfDate (year, 5, 21)) });
}

// How far the prices of an industry are from normal on each day, as logarithms. They are made up when they are first needed.
const float* DailyModel::industryPath (int industry) const
{
    if (industry < 0)
        return nullptr;
    auto& prices = industryPaths[size_t (industry)];
    const auto key = randomBits (seed, forIndustryPrices, static_cast<uint64_t> (industry));
    std::call_once (prices.isMade, [&] { prices.path = makeCommonPath (key, usualMovesOfIndustry); });
    return prices.path.data();
}

// For how many days a share must have been traded before users first look at its chart: from 120 to 519.
static int daysBeforeFirstChart (const Share& share) { return 120 + static_cast<int> (share.key % 400); }

// The day on which a simulated share is first traded at the exchange. Trading days are numbered from 0.
int DailyModel::listedDay (const Share& share) const
{
    // One share shows users what a newcomer looks like: it is first traded 15 days before the program starts.
    if (share.scenario == Scenario::newcomer)
        return std::max (0, programStartDay - 15);

    // Users see charts from the start of the program on. The pictures in its manual may show an earlier day.
    const int firstDayWithCharts = std::min (programStartDay, dayOfManualScreenshots());

    // By then, a share must have been traded for at least 120 days, so that its chart isn't too short. A share that
    // would be listed too late for this is listed earlier.
    const int latestPossibleDay = firstDayWithCharts - daysBeforeFirstChart (share);
    return std::max (0, std::min (share.listedDay, latestPossibleDay));
}

// Whether a simulated company loses money in a year. Some companies always do, and some may do so in any year, with a chance of 5 percent.
bool DailyModel::losesMoneyIn (const Share& share, int year) const
{
    return share.losesEveryYear || (share.mayLoseSomeYears && randomFraction (seedOf (share), forLosses, static_cast<uint64_t> (year)) < 0.05);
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

static int avoidStartOfPeriod (int day) { return day % daysPerPeriod == 0 ? day + 1 : day; }      // new random prices begin on it
static int makeUpPaymentDay (int startOfSeason, Random& random) { return avoidStartOfPeriod (startOfSeason + random.below (paymentSeason)); }

// Makes up the dividend of a simulated company in a year, if it pays one: money, and sometimes new shares.
static std::optional<ExRights> dividendIn (const DailyModel& model, const Share& share, int year, int startOfSeason)
{
    Random random (randomBits (model.seedOf (share), forDividends, static_cast<uint64_t> (year)));
    const int luck = random.below (100);
    const bool wantsToPay = luck < 65, addsNewShares = luck < 9;
    if (! wantsToPay || share.hasRiskWarning || share.isBShare() || model.losesMoneyIn (share, year - 1))
        return {};
    return ExRights { .day = makeUpPaymentDay (startOfSeason, random), .yield = dividendYield (share, year, random),
                      .newSharesPerTen = addsNewShares ? 2 + random.below (4) : 0 };
}

// Makes up the dividends of a share that is there to show users what dividends look like. There is one every 240 days:
// mostly money (1.8 percent of the share's price), but every eighth time three new shares for every ten old ones.
static std::vector<ExRights> dividendsOfDemo (int lastDay)
{
    constexpr int daysBetweenDividends = 240;

    // The pictures in the manual show a certain day, and new shares that came 300 trading days earlier. So one
    // dividend must fall on that earlier day.
    const int dayWithNewShares = dayOfManualScreenshots() - 300;

    // If new shares come on day 500, there are dividends on the days 20, 260, 500, 740 and so on.
    const int firstDividendDay = dayWithNewShares % daysBetweenDividends;
    std::vector<ExRights> dividends;
    for (int day = firstDividendDay; day <= lastDay; day += daysBetweenDividends)
    {
        // Every eighth dividend brings new shares, counted from `dayWithNewShares` in both directions.
        const bool bringsNewShares = (day - dayWithNewShares) % (8 * daysBetweenDividends) == 0;
        dividends.push_back (bringsNewShares ? ExRights { .day = day, .newSharesPerTen = 3 } : ExRights { .day = day, .yield = 0.018 });
    }
    return dividends;
}

// Makes up the dividends of a simulated company in all years whose season of dividends touches the given days.
std::vector<ExRights> DailyModel::makeDividends (const Share& share, int firstDay, int lastDay) const
{
    if (share.scenario == Scenario::dividends)
        return dividendsOfDemo (lastDay);
    std::vector<ExRights> dividends;
    for (const auto& season : dividendSeasons)
        if (season.firstDay <= lastDay && season.firstDay + paymentSeason >= firstDay)
            if (const auto dividend = dividendIn (*this, share, season.year, season.firstDay))
                dividends.push_back (*dividend);
    return dividends;
}

// The dividends of a simulated company from `firstDay` to `lastDay`, in money or new shares. New companies pay none for 21 days.
std::vector<ExRights> DailyModel::exRights (const Share& share, int firstDay, int lastDay) const
{
    if (isFromFile (share))
        return {};
    const int firstPossible = std::max (firstDay, listedDay (share) + 21);
    auto dividends = makeDividends (share, firstPossible, lastDay);      // also some before and after these days
    std::erase_if (dividends, [&] (const ExRights& dividend) { return dividend.day < firstPossible || dividend.day > lastDay; });
    return dividends;
}

// How a company's capital on a day differs from that at the beginning of 2024, because of dividends and new shares.
DailyModel::CapitalChange DailyModel::capitalChange (const Share& share, int day) const
{
    static const int startOf2024 = tradingDayNumber (timeOfDate (2024, 1, 1));
    const int earlierDay = std::min (day, startOf2024), laterDay = std::max (day, startOf2024);
    CapitalChange changeUntilLaterDay;
    for (const auto& dividend : exRights (share, earlierDay + 1, laterDay))
    {
        changeUntilLaterDay.shareFactor *= 1 + dividend.newSharesPerTen / 10.0;
        changeUntilLaterDay.dividends += dividend.yield;
    }
    const CapitalChange changeBackToEarlierDay { 1 / changeUntilLaterDay.shareFactor, -changeUntilLaterDay.dividends };
    return day < startOf2024 ? changeBackToEarlierDay : changeUntilLaterDay;
}

// Makes up a share's luck in a period of 64 days, a number from 0 to 1. An event, such as a sudden rise of the price,
// happens to all shares whose luck lies in a certain range.
double DailyModel::luckOf (const Share& share, uint64_t event, int period) const
{
    // Only the luck of the first share is random. Equal steps from share to share spread luck more evenly than random
    // numbers, so that the event happens to about as many shares in each period.
    const double luckOfFirstShare = randomFraction (seed, event, static_cast<uint64_t> (period));
    const double sumOfSteps = luckOfFirstShare + share.number * stepToNextShare (event);

    // Only the decimals count: after 1, luck goes on from 0.
    return sumOfSteps - std::floor (sumOfSteps);
}

// How much the price of a share moves compared with others: the more, the further it may move in a day, which is 5, 10 or 20 percent.
static double restlessnessOf (const Share& share)
{
    if (share.limitPercent == 10)
        return share.usualPrice > 1000 ? 0.7 : 1;        // very dear shares move less
    return share.limitPercent == 5 ? 0.5 : 1.25;
}

// Makes up whether there is news of a share on a day, as on about one day in 61. There is none near the beginning and the
// end of a period of 64 days, where the price has to be free of the price limits of earlier days.
static bool hasNews (int dayOfPeriod, uint64_t randomBitsOfDay) { return dayOfPeriod >= 3 && dayOfPeriod <= 55 && randomBitsOfDay % 61 == 0; }

// Makes up how far a share's price moves on a day, apart from the moves of the whole market. The result is a logarithm:
// 0.01 is a rise by about 1 percent. Each share has a new random seed for every period of 64 days, and
// `dayOfPeriod` is the number of the day in this period.
static double makeUpMove (double usualMove, uint64_t seedOfPeriod, int dayOfPeriod)
{
    const auto randomBitsOfDay = randomBits (seedOfPeriod, static_cast<uint64_t> (dayOfPeriod));

    // On a day with news of the share, the price mostly moves farther.
    const double typicalMove = hasNews (dayOfPeriod, randomBitsOfDay) ? 3.6 * usualMove : usualMove;

    // The day's random bits have already decided whether there is news, so new bits are made for the move.
    return typicalMove * randomNormal (randomBits (randomBitsOfDay));
}

// How an ex-rights day changes the prices of its period, as a logarithm: they fall on that day, and regain this by rising a little on all 64 days.
static double effectOf (const ExRights& event, int day)
{
    const double partRegained = static_cast<double> (day % daysPerPeriod) / daysPerPeriod, partLost = day >= event.day ? 1 : 0;
    return priceFallOf (event) * (partRegained - partLost);
}

// How far a share for demonstration is above its usual price, as a logarithm. It rises for three days, falls sharply, and then ever more slowly.
static double riseAndFall (int day) { return day <= 3 ? 0.2 + 0.16 * day : 0.3 / (1 + 0.1 * (day - 3)); }

// Makes up on which days trade in a share is suspended, so that nobody can buy or sell it. For an ordinary
// share, the result is the suspension that begins in the given period of 64 days, or empty if there is none.
Stretch DailyModel::suspensionFrom (const Share& share, int period) const
{
    // Some shares are there to show users something. One of them has a single suspension, around the start of the
    // program, which is returned for every period. The others are never suspended.
    if (share.isDemo())
        return share.scenario == Scenario::suspended ? Stretch { programStartDay - 9, programStartDay + 6 } : Stretch();

    // Luck decides whether an ordinary share is suspended, and from which day on.
    const double luck = luckOf (share, forSuspensions, period);
    const auto firstDay = haltOfTrade.dayIfItHappens (luck, period * daysPerPeriod);
    if (! firstDay.has_value())
        return {};

    // The suspension lasts from 2 to 10 days.
    const auto extraDays = randomBits (seedOf (share), forSuspensions, static_cast<uint64_t> (period)) % 9;
    return { .first = *firstDay, .end = *firstDay + 2 + static_cast<int> (extraDays) };
}

// The latest day up to `day` on which a share could be traded. Sometimes its trade is suspended for some days.
int DailyModel::latestTradingDay (const Share& share, int day) const
{
    // At most one suspension begins in each period of 64 days, and lasts up to 15 days. So only the latest two matter.
    const int period = day / daysPerPeriod;
    const auto suspensionInPeriod = suspensionFrom (share, period), suspensionInPeriodBefore = suspensionFrom (share, period - 1);
    while (day > 0 && (suspensionInPeriod.has (day) || suspensionInPeriodBefore.has (day)))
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

// Which part of a simulated company's circulating shares changes hands on a usual day. The larger a company is, the smaller is this part.
double DailyModel::usualTurnover (const Share& share)
{
    const double liking = traitOf (share, popularity);
    const double partInSmallCompany = (share.isBShare() ? 0.007 : 0.055) * (0.5 + 1.5 * liking * liking);
    constexpr double valueOfLargeCompany = 5e9;          // yuan
    return partInSmallCompany / (1 + std::sqrt (share.usualValue() / valueOfLargeCompany));
}

// Most shares for demonstration are traded much and at many prices, so that there is something to be seen.
static bool isLivelyDemo (const Share& s) { return s.isDemo() && s.scenario != Scenario::suspended && s.scenario != Scenario::limitRun; }

// Widens the range between a simulated day's lowest and highest price, so that users see trades at many prices.
// The range stays within the day's limits: the exchange allows no prices beyond them.
static void widenRange (DayBar& bar)
{
    // `open` and `close` are the first and the last price of the day.
    const int higherOfBoth = std::max (bar.open, bar.close), lowerOfBoth = std::min (bar.open, bar.close);

    // The day's highest price must be above `open` and `close` by at least this distance, and its lowest price must be
    // as far below `open` and `close`. Prices are counted in steps, mostly of 0.01 yuan.
    const int leastDistance = std::max (24, bar.previousClose / 120);
    bar.high = std::min (bar.upperLimit, std::max (bar.high, higherOfBoth + leastDistance));
    bar.low = std::max (bar.lowerLimit, std::min (bar.low, lowerOfBoth - leastDistance));
}

// Makes up a simulated day's first price (`open`), its highest and its lowest one. Its last one (`close`) is known.
static void addUsualPrices (const Share& share, Random& random, DayBar& bar)
{
    // Shares that the exchange allows to move by only 5 percent a day are less restless than others.
    const double changeSinceDayBefore = bar.change(), restlessness = share.limitPercent == 5 ? 0.6 : 1;

    // The day begins with a part of its whole change, and a small surprise.
    const double changeAtOpening = 0.3 * changeSinceDayBefore, surpriseAtOpening = 0.005 * restlessness * random.normal();
    bar.open = withinLimits (bar.previousClose * (1 + changeAtOpening + surpriseAtOpening), bar);

    // The highest and the lowest price lie a little beyond the first and the last one: further if the day changes much.
    const double range = restlessness * (0.002 + 0.011 * random.fraction()) + 0.15 * std::abs (changeSinceDayBefore);
    const double rangeAbove = range * random.fraction() * 1.4, rangeBelow = range * random.fraction() * 1.4;
    bar.high = withinLimits (std::max (bar.open, bar.close) * (1 + rangeAbove), bar);
    bar.low = withinLimits (std::min (bar.open, bar.close) * (1 - rangeBelow), bar);

    // Some shares are there to show users lively trade at many prices.
    if (isLivelyDemo (share))
        widenRange (bar);
}

// Makes up how busy trade in a share is on a simulated day: about 1 on a usual day, and 2 if twice as much is traded.
static double makeUpActivity (uint64_t shareSeed, const DayBar& bar, Random& random)
{
    // The more the price moves, the more people trade. `change` and `range` are fractions of the last price of the day
    // before: if that was 10 yuan, a range of 0.02 means that the highest price is 0.20 yuan above the lowest one.
    const double change = std::abs (bar.change()), range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    const double activityFromPrices = 0.45 + 9 * change + 8 * range;

    // People's mood stays the same for some days, and each day has its own luck. Both are 0 on average.
    constexpr int daysOfSameMood = 12;
    const double mood = randomNormal (shareSeed, forMoods, static_cast<uint64_t> (bar.day / daysOfSameMood)), luckOfDay = random.normal();
    return activityFromPrices * exponential (0.35 * mood + 0.22 * luckOfDay);
}

// Makes up how many lots of 100 shares are traded on a day: at least some thousands, and many more for most shares for demonstration.
static double makeUpLots (const Share& share, double usualTurnover, double activity, bool hasFewSellers)
{
    const double allLots = share.circulatingShares / 100;
    const double wantedLots = allLots * usualTurnover * activity * (hasFewSellers ? 0.2 : 1);
    const double lots = std::min (wantedLots, 0.35 * allLots);
    if (isLivelyDemo (share))
        return std::max (lots + 22000, 30000 + 5000 * activity);
    return std::max (lots, 6500 + 5000 * activity);
}

// Makes up how much money was paid for a share on a simulated day. Prices count steps of 0.01 yuan, and `lots` counts
// packets of 100 shares. So price times lots is the money in yuan. For shares with smaller price steps, the money has a
// smaller unit, too.
static int64_t makeUpAmount (const DayBar& bar, Random& random)
{
    const double middle = (bar.open + bar.high + bar.low + bar.close) / 4.0;

    // The average price is a little off the middle, but never outside the day's prices.
    const double randomPrice = middle + 0.05 * (bar.high - bar.low) * random.normal();
    const double averagePrice = std::clamp<double> (randomPrice, bar.low, bar.high);
    return static_cast<int64_t> (averagePrice * static_cast<double> (bar.lots));
}

// Begins a day of a share with the price of the day before, less the dividend, and with the highest and the lowest price that are allowed.
static DayBar beginDay (const Share& share, int day, int closeBefore, const std::vector<ExRights>& dividends)
{
    DayBar bar { .day = day, .units = { .stepsPerYuan = stepsPerYuanOf (share) }, .previousClose = closeBefore };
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

// The prices and the volume of a share on each trading day from `first` to `last`.
// To save time, `content` may ask for the last price of each day only.
std::vector<DayBar> DailyModel::days (const Share& share, int first, int last, Content content) const
{
    // A few shares may have their days in a file. All others are made up.
    if (const auto* rows = files.fixedBarsOf (share.info->code))
    {
        auto bars = barsOfFile (*rows, share.limitPercent, first, last);
        for (auto& bar : bars)
            bar.traded = bar.lots > 0;                   // some files also have the days of a suspension
        return bars;
    }

    // There are no days before the share was listed, that is, first traded, and none after the end of the calendar.
    const int lastDayOfCalendar = static_cast<int> (allTradingDays().size()) - 1;
    const int firstDay = std::max (first, listedDay (share)), lastDay = std::min (last, lastDayOfCalendar);
    return firstDay <= lastDay ? makeDays (share, firstDay, lastDay, content) : std::vector<DayBar>();
}

// The prices and the volume of a share on a day. Before it was listed, nothing was traded.
DayBar findDay (const DailyModel& model, const Share& share, int day)
{
    const auto days = model.days (share, day, day);
    return days.empty() ? DayBar() : days[0];
}

// Makes up the days of a share one after the other, because each begins with the last price of the day before.
struct DailyModel::Simulation
{
    const DailyModel& model;
    const Share& share;
    int day;                                             // the next one
    const uint64_t seedOfShare = model.seedOf (share);
    const StoredDays storedDays = copyStoredDays();
    const double turnover = usualTurnover (share), restlessness = restlessnessOf (share);
    const Influence market { model.marketPath.data(), percentBetween (70, 130, traitOf (share, moveWithMarket)) * restlessness };
    const Influence industry { model.industryPath (share.industry), percentBetween (60, 140, traitOf (share, moveWithIndustry)) * restlessness };
    Period period = makePeriod (day / daysPerPeriod);
    const double partOfWorth = day == model.listedDay (share) ? 0.9 : 1;                 // a new share is issued for less than it is worth
    int latestPrice = std::max (1, roundHalfUp (closeWithoutLimits() * partOfWorth));

    // Copies the days of the share, from `day` on, that are stored instead of made up.
    StoredDays copyStoredDays() const
    {
        if (! model.isAnyDayStored)
            return {};
        std::shared_lock lock (model.mutex);
        const auto begin = model.storedDays.lower_bound ({ share.number, day }), end = model.storedDays.lower_bound ({ share.number + 1, 0 });
        return StoredDays (begin, end);
    }

    // Makes up how far the share's price is from its usual price when a period begins, as a logarithm. It changes slowly from period to period.
    double distanceFromUsualPrice (int periodNumber) const
    {
        const auto key = randomBits (seedOfShare, forStartsOfPeriods);
        double distance = 0, weight = share.isDemo() ? 0.05 : 0.16;
        for (int periodsAgo = 0; periodsAgo <= 5; ++periodsAgo)
        {
            distance += weight * randomNormal (key, keyOfPeriod (periodNumber - periodsAgo));
            weight *= 0.8;
        }
        return distance;
    }

    // Makes up whether and when the share's price jumps in a period of 64 days: up or down as far as the exchange
    // allows in a day (to the upper or lower limit), or about half as far up.
    Jump jumpIn (int periodNumber) const
    {
        // Shares that are there to show users something don't jump by chance. Nor do B shares, traded in foreign money.
        if (periodNumber < 0 || share.isDemo() || share.isBShare())
            return {};

        // One random number from 0 to 1, the luck, decides on the jump and its day. Each jump has its own range of
        // luck: a sharp rise happens from 0 to 0.25. With a luck of 0, the rise begins on the first possible day, and
        // with 0.125 half a period later.
        const double luck = model.luckOf (share, forJumps, periodNumber);
        const int firstPossibleDay = periodNumber * daysPerPeriod + 1;
        if (const auto firstDay = sharpRise.dayIfItHappens (luck, firstPossibleDay))
            return jumpToUpperLimit (*firstDay, daysAtUpperLimit (seedOfShare, periodNumber));
        if (const auto firstDay = sharpFall.dayIfItHappens (luck, firstPossibleDay))
            return jumpToLowerLimit (*firstDay);
        if (const auto firstDay = shortRise.dayIfItHappens (luck, firstPossibleDay))
            return jumpHalfWayUp (*firstDay);
        return {};
    }

    // Makes up how the share's price wanders in a period of 64 days, apart from the moves of the whole market. For each
    // day, the walk says how far the price has come since the first day, as a logarithm: 0.01 is a rise by about 1
    // percent.
    auto makeWalk (int periodNumber, const Jump& jump) const
    {
        // How far the price moves on a usual day differs from share to share. `restlessness` is larger for shares whose
        // price the exchange lets move further in a day.
        const double usualMove = (0.011 + 0.012 * traitOf (share, moveWithoutMarket)) * restlessness;
        const auto seedOfPeriod = randomBits (seedOfShare, forOwnMoves, static_cast<uint64_t> (periodNumber));

        // `walk[3]` is how far the price has come three days after the first day of the period. `walk[0]` stays 0, and
        // `walk[64]` belongs to the first day of the next period.
        std::array<double, daysPerPeriod + 1> walk {};
        for (int dayOfPeriod = 1; dayOfPeriod <= daysPerPeriod; ++dayOfPeriod)
        {
            const int dayNumber = periodNumber * daysPerPeriod + dayOfPeriod;
            const double ordinaryMove = makeUpMove (usualMove, seedOfPeriod, dayOfPeriod);

            // A jump is a sudden large change of the price, which may take several days. On the day after, the price
            // may go back a little. All other days keep their ordinary move.
            const double move = jump.adaptMove (dayNumber, ordinaryMove, dailyLimitOf (share));
            walk[size_t (dayOfPeriod)] = walk[size_t (dayOfPeriod - 1)] + move;
        }
        return walk;
    }

    // Makes up what happens to the share in a period of 64 days: a suspension, when nobody can trade it, a sudden jump
    // of its price, dividends, and how the price wanders at random.
    Period makePeriod (int periodNumber) const
    {
        const Stretch days { .first = periodNumber * daysPerPeriod, .end = (periodNumber + 1) * daysPerPeriod };
        const auto jump = jumpIn (periodNumber);

        // The earlier suspension and jump began in the period before, but may last into this one.
        // The distances say how far the price is from its usual price when the period starts and ends.
        return { .days = days,
                 .suspension = model.suspensionFrom (share, periodNumber), .earlierSuspension = model.suspensionFrom (share, periodNumber - 1),
                 .jump = jump, .earlierJump = jumpIn (periodNumber - 1), .dividends = model.exRights (share, days.first, days.end - 1),
                 .distanceAtStart = distanceFromUsualPrice (periodNumber), .distanceAtEnd = distanceFromUsualPrice (periodNumber + 1),
                 .randomWalk = makeWalk (periodNumber, jump) };
    }

    // Makes up the share's last price of the day, in price steps, as if it had no daily limits. One share demonstrates a sharp rise and fall.
    double closeWithoutLimits() const
    {
        double logOfChange = period.distanceFromUsualPriceOn (day) + market.effectOn (day) + industry.effectOn (day);
        for (const auto& dividend : period.dividends)
            logOfChange += effectOf (dividend, day);
        if (model.demonstratesRiseAndFall (day, share))
            logOfChange += riseAndFall (model.dayOfRiseAndFall (day));
        return share.usualPrice * stepsPerYuanOf (share) * exponential (logOfChange);
    }

    // Invents the share's last price of a day, within its price limits. Shares that demonstrate something to users have rules of their own.
    int closeOf (const DayBar& bar) const
    {
        if (model.demonstratesTouchOfLimit (day, share))
            return closeBelowUpperLimit (bar);
        const int close = withinLimits (closeWithoutLimits(), bar);
        return mayCloseAtLimit() ? close : awayFromLimits (close, bar);
    }

    // Makes up whether the share, if it closes at its upper limit, has been there since the morning. This happens `chance` times in 16.
    bool isAtLimitEarly (const DayBar& bar, uint64_t chance) const
    {
        return bar.close == bar.upperLimit && ! share.isDemo() && randomBits (seedOfShare, forDaysAtLimit, static_cast<uint64_t> (day)) % 16 < chance;
    }
    bool mayCloseAtLimit() const { return ! share.isDemo() || model.demonstratesRiseAndFall (day, share); }
    int closeBelowUpperLimit (const DayBar& bar) const { return roundHalfUp (bar.previousClose * (1 + 0.6 * share.limitPercent / 100)); }
    bool opensAtLimit (const DayBar& bar) const { return isAtLimitEarly (bar, 3); }
    bool staysAtUpperLimit (const DayBar& bar) const { return isAtLimitEarly (bar, 1); }
    bool standsStillAllDay (const DayBar& bar) const { return staysAtUpperLimit (bar) || model.isDemoAtLimitOn (day, share); }

    // Makes up the first, the highest and the lowest price of a simulated day. Its last price is known already.
    // The upper limit is the highest price that the exchange allows on the day.
    void addPrices (Random& random, DayBar& bar) const
    {
        addUsualPrices (share, random, bar);

        // Some days that end at the upper limit begin there, too.
        if (opensAtLimit (bar))
            bar.open = bar.high = bar.upperLimit;

        // Some days touch the limit, but end below it. Mostly this is chance. One share does so on the day when the
        // program starts, so that users can always see what the program shows in this case.
        if (period.touchesLimitOn (day) || model.demonstratesTouchOfLimit (day, share))
            bar.high = bar.upperLimit;
    }

    // Makes up the other prices and the volume of a day whose last price is known.
    void completeDay (DayBar& bar) const
    {
        Random random (randomBits (seedOfShare, forPricesAndVolume, static_cast<uint64_t> (day)));
        if (standsStillAllDay (bar))
            bar.open = bar.high = bar.low = bar.close;
        else
            addPrices (random, bar);
        const double activity = makeUpActivity (seedOfShare, bar, random);
        bar.lots = static_cast<int64_t> (makeUpLots (share, turnover, activity, staysAtUpperLimit (bar)));
        bar.amount = makeUpAmount (bar, random);
    }

    // Makes up a day of the share from the last price of the day before.
    DayBar makeDay (int closeBefore, Content content) const
    {
        auto bar = beginDay (share, day, closeBefore, period.dividends);
        if (period.isSuspendedOn (day))
            return bar;
        bar.traded = true;
        bar.close = closeOf (bar);
        if (content != Content::closesOnly)
            completeDay (bar);
        return bar;
    }

    // Returns the next day of the share, with its prices and its volume. Days come one after the other, because each is
    // made up from the last price of the day before. `content` may ask for the last price only.
    DayBar makeNextDay (Content content)
    {
        // What happens to the share is made up for 64 days at a time. makeDay() follows it.
        if (! period.days.has (day))
            period = makePeriod (day / daysPerPeriod);

        // A day is stored if a user's trade has changed it, or if its minutes come from a file.
        const auto stored = storedDays.find ({ share.number, day });
        const auto bar = stored != storedDays.end() ? stored->second->bar : makeDay (latestPrice, content);
        latestPrice = bar.lastPrice();
        ++day;
        return bar;
    }
};

// Makes up the days of a share from `firstWanted` to `lastWanted`.
std::vector<DayBar> DailyModel::makeDays (const Share& share, int firstWanted, int lastWanted, Content content) const
{
    Simulation simulation { *this, share, std::max (listedDay (share), firstWanted - settlingDays) };
    while (simulation.day < firstWanted)
        simulation.makeNextDay (Content::closesOnly);
    std::vector<DayBar> bars;
    bars.reserve (static_cast<size_t> (lastWanted - firstWanted + 1));
    while (simulation.day <= lastWanted)
        bars.push_back (simulation.makeNextDay (content));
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
        int64_t &purchases = flows[2 * size], &sales = flows[2 * size + 1];
        purchases = static_cast<int64_t> (amountOfSize * (0.5 + surplusOfPurchases[size]));
        sales = static_cast<int64_t> (amountOfSize * (0.5 - surplusOfPurchases[size]));
    }
    const int64_t lostByRounding = amount - std::accumulate (flows.begin(), flows.end(), int64_t { 0 });
    flows.back() += lostByRounding;
    return flows;
}

// Makes up by how much the purchases of a share exceed its sales on a day: mostly above 0 if the price rises, and below
// if it falls. At 0.1, purchases are 60 percent of the money, and sales 40 percent.
static double makeUpSurplus (const DayBar& bar, Random& random) { return std::clamp (2.2 * bar.change(), -0.16, 0.16) + 0.03 * random.normal(); }

// Makes up how a day's money is divided among the largest, large, medium and small orders. Twice the weight is twice
// the money.
static std::array<double, 4> makeUpWeights (const Share& share, Random& random)
{
    const double usualWeightOfLargest = percentBetween (12, 22, traitOf (share, largeOrders));
    const double largest = usualWeightOfLargest * percentBetween (60, 140, random.fraction());
    const double large = percentBetween (20, 28, random.fraction()), medium = percentBetween (27, 32, random.fraction());
    constexpr double small = 0.3;
    return { largest, large, medium, small };
}

// Makes up by how much purchases exceed sales among the largest, large, medium and small orders, if `surplus` is that
// of the whole day. While larger orders buy, smaller ones sell.
static std::array<double, 4> makeUpSurplusBySize (double surplus, Random& random)
{
    const double large = 0.8 * surplus + 0.02 * random.normal(), medium = -0.25 * surplus + 0.02 * random.normal();
    return { 1.3 * surplus, large, medium, -0.7 * surplus };
}

// Makes up how much of a day's money was paid in purchases of a share and how much in sales, by orders of four sizes. A
// trade counts as a purchase if the buyer took the offer of a waiting seller.
Flows DailyModel::flowsOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return {};

    // A day is stored if a user's trade has changed it, or if its minutes come from a file.
    if (const auto storedDay = findStoredDay (share, bar.day))
        return storedDay->flows;

    Random random (randomBits (seedOf (share), forFlows, static_cast<uint64_t> (bar.day)));

    // A surplus says by how much purchases exceed half of the day's money: at 0.1, purchases are about 60 percent.
    const double usualSurplus = makeUpSurplus (bar, random);

    // On the day when the program starts, one share shows users a price that touches its upper limit, the highest price
    // that the exchange allows. Many people buy on that day.
    const double surplus = demonstratesTouchOfLimit (bar.day, share) ? 0.26 : usualSurplus;
    const auto weights = makeUpWeights (share, random);
    return divideAmount (bar.amount, weights, makeUpSurplusBySize (surplus, random));
}

void DailyModel::storeDay (const Share& share, const StoredDay& day)
{
    std::unique_lock lock (mutex);
    storedDays[{ share.number, day.bar.day }] = std::make_shared<const StoredDay> (day);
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
static Units unitsOf (const std::vector<FixedBar>& rows)
{
    Units units { .stepsPerYuan = 100, .sharesPerLot = 1 };
    for (const auto& row : rows)
        for (const double price : { row.open, row.high, row.low, row.close })
            while (units.stepsPerYuan < 10000 && ! isNearlyWhole (price * units.stepsPerYuan))
                units.stepsPerYuan *= 10;
    return units;
}

// The exchange sets a highest and a lowest price for each day, the limits. A file with prices doesn't tell the limits,
// so this guesses them: usually, they are `limitPercent` above and below the last price of the day before.
static void setLimits (DayBar& bar, int limitPercent)
{
    const int usualUpper = limitOf (bar.previousClose, limitPercent), usualLower = limitOf (bar.previousClose, -limitPercent);

    // Prices far outside the usual limits show that these didn't hold, as in a share's first days or on an ex-rights day.
    // Prices may lie a little outside because limits are rounded to a cent, which is much if old prices were adjusted.
    const int leeway = bar.previousClose / 100;
    const bool isFarOutside = bar.high > usualUpper + leeway || bar.low < usualLower - leeway;
    bar.upperLimit = isFarOutside ? DayBar::noLimit : std::max (usualUpper, bar.high);
    bar.lowerLimit = isFarOutside ? 0 : std::min (usualLower, bar.low);
}

// Turns a row of a file into a bar, with prices in whole steps.
static DayBar barOfRow (const FixedBar& row, const Units& units, int previousClose)
{
    return { .day = tradingDayNumber (row.time), .traded = true, .units = units, .previousClose = previousClose,
             .open = units.yuanToSteps (row.open), .high = units.yuanToSteps (row.high),
             .low = units.yuanToSteps (row.low), .close = units.yuanToSteps (row.close),
             .lots = static_cast<int64_t> (row.volume + 0.5), .amount = static_cast<int64_t> (row.amount * units.stepsPerYuan + 0.5) };
}

// Turns the rows of a price file into days, and returns those from day number `first` to `last`.
// `limitPercent` is how far the exchange lets the price move in a day.
std::vector<DayBar> barsOfFile (const std::vector<FixedBar>& rows, int limitPercent, int first, int last)
{
    const auto units = unitsOf (rows);
    std::vector<DayBar> bars;

    // Each day needs the last price (close) of the day before. The file has none for its first day, so that day's own
    // first price (open) takes its place.
    int previousClose = units.yuanToSteps (rows.front().open);
    for (const auto& row : rows)
    {
        auto bar = barOfRow (row, units, previousClose);
        previousClose = bar.close;
        setLimits (bar, limitPercent);
        if (bar.day >= first && bar.day <= last)
            bars.push_back (bar);
    }
    return bars;
}

} // namespace market
