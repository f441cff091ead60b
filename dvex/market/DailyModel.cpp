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

constexpr double bonusLogs[] = { 0, 0, 0.1823215568, 0.2623642645, 0.3364722366, 0.4054651081 };   // ln (1 + tenths / 10); 1 doesn't occur
// How far the price falls on an ex-rights day, as a logarithm.
double priceFallOf (const ExRights& event) { return event.yield * (1 + event.yield / 2) + bonusLogs[event.newSharesPerTen]; }

// The day on which the pictures in the program's manual were taken.
int dayOfPictures() { static const int day = tradingDayNumber (timeOfDate (2024, 5, 10)); return day; }

size_t at (int place) { return static_cast<size_t> (place); }
int roundHalfUp (double price) { return static_cast<int> (price + 0.5); }   // prices are positive
int withinLimits (double price, const DayBar& bar) { return std::clamp (roundHalfUp (price), bar.lowerLimit, bar.upperLimit); }
bool isNearlyWhole (double number) { return std::abs (number - std::floor (number + 0.5)) <= 1e-4; }
int stepsPerYuanOf (const Share& share) { return share.info->decimals == 3 ? 1000 : 100; }

// A few shares have a scenario: something happens to them whenever the program starts, so that users can look at it.
bool hasScenario (const Share& share) { return share.scenario != Scenario::none; }

// Something happens to all shares whose luck, a number from 0 to 1, lies between two numbers.
struct LuckRange
{
    double from, end;
    bool   has (double luck) const { return luck >= from && luck < end; }
    int    chooseDay (double luck, int firstDay) const { return firstDay + static_cast<int> ((luck - from) / (end - from) * daysPerPeriod); }
};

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
    enum class Kind { none, up, down, touch };
    Kind kind = Kind::none;
    int  firstDay = 0, days = 0;

    bool touchesLimitOn (int day) const { return kind == Kind::touch && day == firstDay; }

    // How far the price moves on a day, as a logarithm: by `usualMove`, or during the jump by about `limit`.
    double moveOn (int day, double usualMove, double limit) const
    {
        const int dayAfter = firstDay + days;
        if (kind == Kind::none || day < firstDay || day > dayAfter)
            return usualMove;
        if (kind == Kind::touch)
            return day == firstDay ? 0.55 * limit : usualMove;
        const int direction = kind == Kind::up ? 1 : -1;
        const double overshoot = direction * 0.04;
        if (day == firstDay)
            return direction * limit + overshoot;
        return day < dayAfter ? direction * limit : usualMove - overshoot;
    }
};

// What happens to a share in a period of 64 days. Prices are logarithms that say how far they are from the share's usual price.
struct DailyModel::Period
{
    Jump jump, earlierJump;
    Stretch suspension, earlierSuspension;
    std::vector<ExRights> dividends;
    double priceAtStart, priceAtEnd;
    std::array<double, daysPerPeriod + 1> randomWalk;
    std::array<double, daysPerPeriod> closesWithoutLimits;     // in price steps

    bool   touchesLimitOn (int day) const { return jump.touchesLimitOn (day) || earlierJump.touchesLimitOn (day); }
    bool   isSuspendedOn (int day) const { return suspension.has (day) || earlierSuspension.has (day); }
    double closeWithoutLimitsOn (int day) const { return closesWithoutLimits[at (day % daysPerPeriod)]; }

    // The price on a random way from the start of the period to its end.
    double priceOn (int day) const
    {
        const int daysSinceStart = day % daysPerPeriod;
        const double elapsed = static_cast<double> (daysSinceStart) / daysPerPeriod;
        const double priceOnStraightWay = priceAtStart + (priceAtEnd - priceAtStart) * elapsed;
        const double driftOfWalk = elapsed * randomWalk.back();
        return priceOnStraightWay + randomWalk[at (daysSinceStart)] - driftOfWalk;
    }
};

// How the prices of a market move together: by how much on a usual day, and which part of their distance from normal remains a day later.
struct CommonMoves { double dailyMove, remainingPart; };
constexpr CommonMoves movesOfMarket { 0.0125, 0.9975 }, movesOfIndustry { 0.0075, 0.996 };

// Makes up how far the prices of a market are from normal on each day, as logarithms.
static std::vector<float> makeCommonPath (uint64_t key, const CommonMoves& moves)
{
    std::vector<float> path (allTradingDays().size());
    Random random (key);
    double distance = moves.dailyMove * 8 * random.normal(), nervousness = 1;
    for (size_t day = 0; day < path.size(); ++day)
    {
        if (day % 32 == 0)
            nervousness = 0.55 + 0.9 * random.fraction() * random.fraction() + (random.below (9) == 0 ? 0.7 : 0);
        distance = distance * moves.remainingPart + moves.dailyMove * nervousness * random.normal();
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
        firstPaymentDays.push_back (tradingDayNumber (timeOfDate (year, 5, 20)) + 1);
}

// How far the prices of an industry are from normal on each day, as logarithms.
const float* DailyModel::industryPath (int industry) const
{
    auto& found = industryPaths[at (industry)];
    const auto key = randomBits (seed, industryMoves, static_cast<uint64_t> (industry));
    std::call_once (found.isDrawn, [&] { found.path = makeCommonPath (key, movesOfIndustry); });
    return found.path.data();
}

// The first day on which a simulated share was traded.
int DailyModel::listedDay (const Share& share) const
{
    constexpr int ageOfNewcomer = 15, leastAge = 120;
    if (share.scenario == Scenario::newcomer)
        return std::max (0, programStartDay - ageOfNewcomer);
    const int age = leastAge + static_cast<int> (share.key % 400);
    const int latestDay = std::min (programStartDay, dayOfPictures()) - age;
    return std::max (0, std::min (share.listedDay, latestDay));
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

// Picks the day on which a company pays its dividend, but never the first of a period of 64 days.
static int choosePaymentDay (int startOfSeason, Random& random)
{
    const int day = startOfSeason + random.below (paymentSeason);
    return day % daysPerPeriod == 0 ? day + 1 : day;
}

// Makes up the dividend of a simulated company in a year, if it pays one: money, and sometimes new shares.
std::optional<ExRights> DailyModel::dividendIn (const Share& share, int year, int startOfSeason) const
{
    constexpr int percentWithDividend = 65, percentWithNewShares = 9;
    Random random (randomBits (seedOf (share), payments, static_cast<uint64_t> (year)));
    const int luck = random.below (100);
    if (luck >= percentWithDividend || share.hasRiskWarning || share.isBShare() || losesMoneyIn (share, year - 1))
        return {};
    ExRights dividend { .day = choosePaymentDay (startOfSeason, random) };
    dividend.yield = dividendYield (share, year, random);
    if (luck < percentWithNewShares)
        dividend.newSharesPerTen = 2 + random.below (4);
    return dividend;
}

// Makes up the dividends of an example company: money every 240 trading days, but every eighth time new shares.
static std::vector<ExRights> dividendsOfExample (int lastDay)
{
    constexpr int interval = 240;
    const int dayOfMoney = dayOfPictures() - 60, dayOfNewShares = dayOfMoney - interval;
    std::vector<ExRights> dividends;
    for (int day = dayOfMoney % interval; day <= lastDay; day += interval)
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
    for (int year = firstYear; year <= lastYear; ++year)
    {
        const int startOfSeason = firstPaymentDays[at (year - firstYear)], endOfSeason = startOfSeason + paymentSeason;
        if (startOfSeason > lastDay || endOfSeason < firstDay)
            continue;
        if (const auto dividend = dividendIn (share, year, startOfSeason))
            dividends.push_back (*dividend);
    }
    return dividends;
}

// The dividends of a simulated company from `firstDay` to `lastDay`, in money or new shares.
std::vector<ExRights> DailyModel::exRights (const Share& share, int firstDay, int lastDay) const
{
    if (isFromFile (share))
        return {};
    auto dividends = share.scenario == Scenario::dividends ? dividendsOfExample (lastDay) : makeDividends (share, firstDay, lastDay);
    const int firstPossible = std::max (firstDay, listedDay (share) + 21);
    std::erase_if (dividends, [&] (const ExRights& dividend) { return dividend.day < firstPossible || dividend.day > lastDay; });
    return dividends;
}

// How dividends and new shares have changed a company's capital since the beginning of 2024.
DailyModel::CapitalChange DailyModel::capitalChange (const Share& share, int day) const
{
    static const int startOf2024 = tradingDayNumber (timeOfDate (2024, 1, 1));
    const bool isEarlier = day < startOf2024;
    CapitalChange change;
    for (const auto& dividend : isEarlier ? exRights (share, day + 1, startOf2024) : exRights (share, startOf2024 + 1, day))
    {
        change.shareFactor *= 1 + dividend.newSharesPerTen / 10.0;
        change.dividends += dividend.yield;
    }
    return isEarlier ? CapitalChange { 1 / change.shareFactor, -change.dividends } : change;
}

// Makes up how far a share is from its usual price at the start of a period, as a logarithm.
double DailyModel::priceAtStart (const Share& share, int period) const
{
    constexpr int numberOfFirstPeriod = 64, periodsThatCount = 6;
    const auto key = randomBits (seedOf (share), starts);
    double price = 0, weight = hasScenario (share) ? 0.05 : 0.16;
    for (int ago = 0; ago < periodsThatCount; ++ago)
    {
        price += weight * randomNormal (key, static_cast<uint64_t> (numberOfFirstPeriod + period - ago));
        weight *= 0.8;
    }
    return price;
}

// Makes up a share's luck in a period: a number from 0 to 1, spread evenly over all shares.
double DailyModel::evenLuckOf (const Share& share, uint64_t subject, int period) const
{
    constexpr double fractionOfGoldenRatio = 0.6180339887498949, fractionOfRoot2 = 0.4142135623730950;
    const double distance = subject == jumps ? fractionOfGoldenRatio : fractionOfRoot2;
    const double luck = share.number * distance + randomFraction (seed, subject, static_cast<uint64_t> (period));
    return luck - std::floor (luck);
}

// Makes up whether a share's price suddenly rises or falls in a period.
DailyModel::Jump DailyModel::jumpOf (const Share& share, int period) const
{
    if (period < 0 || hasScenario (share) || share.isBShare())
        return {};
    const double luck = evenLuckOf (share, jumps, period);
    using enum Jump::Kind;
    constexpr std::pair<Jump::Kind, LuckRange> chances[] = { { up, { 0, 0.25 } }, { down, { 0.25, 0.285 } }, { touch, { 0.285, 0.395 } } };
    for (const auto& [kind, range] : chances)
        if (range.has (luck))
            return { .kind = kind, .firstDay = range.chooseDay (luck, period * daysPerPeriod + 1),
                     .days = kind == up ? daysAtUpperLimit (seedOf (share), period) : 1 };
    return {};
}

// How much the price of a share moves compared with others: less if it may only move by 5 percent a day, or if the share is very dear.
static double restlessnessOf (const Share& share)
{
    if (share.limitPercent == 10)
        return share.usualPrice > 1000 ? 0.7 : 1;
    return share.limitPercent == 5 ? 0.5 : 1.25;
}

// Makes up how a share's price moves by itself in a period: at random, and much further on a day with news.
void DailyModel::makeWalk (const Share& share, int periodNumber, Period& period) const
{
    const auto key = randomBits (seedOf (share), ownMoves, static_cast<uint64_t> (periodNumber));
    const double usualMove = (0.011 + 0.012 * traitOf (share, moveAlone)) * restlessnessOf (share);
    constexpr double logsOfLimits[] = { 0, 0.0488, 0.0953, 0.1398, 0.1823 };     // of 0, 5, 10, 15 and 20 percent
    const double limit = logsOfLimits[share.limitPercent / 5];
    period.randomWalk[0] = 0;
    for (int i = 1; i <= daysPerPeriod; ++i)
    {
        const auto random = randomBits (key, static_cast<uint64_t> (i));
        const bool mayHaveNews = i > 2 && i < daysPerPeriod - 8, hasNews = mayHaveNews && random % 61 == 0;
        const double move = usualMove * (hasNews ? 3.6 : 1) * randomNormal (randomBits (random));
        const int day = periodNumber * daysPerPeriod + i;
        period.randomWalk[at (i)] = period.randomWalk[at (i - 1)] + period.jump.moveOn (day, move, limit);
    }
}

// How an ex-rights day changes the prices of its period, as a logarithm: they fall on that day, and regain this by rising a little on all 64 days.
static double effectOf (const ExRights& event, int day)
{
    const double partRegained = static_cast<double> (day % daysPerPeriod) / daysPerPeriod, partLost = day >= event.day ? 1 : 0;
    return priceFallOf (event) * (partRegained - partLost);
}

// How far buyers push up the price of an example share, as a logarithm: three days up to its limit, then it slowly comes back.
static double pushToUpperLimit (int daysSinceProgramStart)
{
    const int dayOfRise = daysSinceProgramStart + 3;
    if (dayOfRise < 1)
        return 0;
    if (dayOfRise <= 3)
        return 0.16 * dayOfRise + 0.2;
    return 0.30 / (1 + 0.1 * daysSinceProgramStart);
}

// Makes up what happens to a share in a period, whatever its market does.
void DailyModel::makeEvents (const Share& share, int periodNumber, Period& period) const
{
    const int firstDay = periodNumber * daysPerPeriod;
    period.jump = jumpOf (share, periodNumber);
    period.earlierJump = jumpOf (share, periodNumber - 1);
    period.suspension = suspensionOf (share, periodNumber);
    period.earlierSuspension = suspensionOf (share, periodNumber - 1);
    period.dividends = exRights (share, firstDay, firstDay + daysPerPeriod - 1);
    period.priceAtStart = priceAtStart (share, periodNumber);
    period.priceAtEnd = priceAtStart (share, periodNumber + 1);
    makeWalk (share, periodNumber, period);
}

// Makes up where a share would close on the days of a period if prices had no daily limits.
void DailyModel::fillPeriod (const Share& share, int periodNumber, int from, int to, Period& period) const
{
    makeEvents (share, periodNumber, period);
    const double partOfMarketMove = (0.7 + 0.6 * traitOf (share, moveWithMarket)) * restlessnessOf (share);
    const double partOfIndustryMove = (0.6 + 0.8 * traitOf (share, moveWithIndustry)) * restlessnessOf (share);
    const auto* industry = share.industry >= 0 ? industryPath (share.industry) : nullptr;
    const double usualPrice = share.usualPrice * stepsPerYuanOf (share);
    const int firstDay = periodNumber * daysPerPeriod, lastDay = firstDay + daysPerPeriod - 1;
    for (int day = std::max (from, firstDay); day <= std::min (to, lastDay); ++day)
    {
        double logarithm = period.priceOn (day) + partOfMarketMove * marketPath[at (day)];
        if (industry != nullptr)
            logarithm += partOfIndustryMove * industry[day];
        for (const auto& dividend : period.dividends)
            logarithm += effectOf (dividend, day);
        if (share.scenario == Scenario::limitRun)
            logarithm += pushToUpperLimit (day - programStartDay);
        period.closesWithoutLimits[at (day - firstDay)] = usualPrice * exponential (logarithm);
    }
}

// Makes up on which days of a period trade in a share is suspended. This happens to one share in 32.
DailyModel::Stretch DailyModel::suspensionOf (const Share& share, int period) const
{
    if (share.scenario == Scenario::suspended)
        return { .first = programStartDay - 9, .end = programStartDay + 6 };
    const double luck = evenLuckOf (share, suspensions, period);
    constexpr LuckRange suspended { 0, 1 / 32.0 };
    if (hasScenario (share) || ! suspended.has (luck))
        return {};
    const int first = suspended.chooseDay (luck, period * daysPerPeriod);
    const int days = 2 + static_cast<int> (randomBits (seedOf (share), suspensions, static_cast<uint64_t> (period)) % 9);
    return { .first = first, .end = first + days };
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

// Makes up the last price of a simulated day.
int DailyModel::closeOf (const Share& share, const DayBar& bar, double closeWithoutLimits) const
{
    constexpr double partOfLimit = 0.6 / 100;
    if (fallsBackFromLimitOn (bar.day, share))
        return roundHalfUp (bar.previousClose * (1 + share.limitPercent * partOfLimit));
    const int close = withinLimits (closeWithoutLimits, bar);
    const bool isRisingExample = share.scenario == Scenario::limitRun && bar.day >= programStartDay - 2;
    const bool mayCloseAtLimit = ! hasScenario (share) || isRisingExample;
    if (mayCloseAtLimit || (close != bar.upperLimit && close != bar.lowerLimit))
        return close;
    const int distanceFromLimit = std::max (1, bar.previousClose / 200);
    return close == bar.upperLimit ? close - distanceFromLimit : close + distanceFromLimit;
}

// Which part of a simulated company's circulating shares changes hands on a usual day. The larger a company is, the smaller is this part.
double DailyModel::usualTurnover (const Share& share)
{
    const double liking = traitOf (share, popularity);
    const double partInSmallCompany = (share.isBShare() ? 0.007 : 0.055) * (0.5 + 1.5 * liking * liking);
    constexpr double valueOfLargeCompany = 5e9;          // yuan
    return partInSmallCompany / (1 + std::sqrt (share.usualValue() / valueOfLargeCompany));
}

// Most shares with a scenario trade at many prices, so that there is something to be seen.
static bool isLively (const Share& s) { return hasScenario (s) && s.scenario != Scenario::suspended && s.scenario != Scenario::limitRun; }

// Widens the range of a simulated day's prices, as far as its price limits allow, so that users see trades at many prices.
static void makeRoomForManyPrices (DayBar& bar)
{
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const int room = std::max (24, bar.previousClose / 120);             // price steps above the open and the close, and as many below
    bar.high = std::min (bar.upperLimit, std::max (bar.high, top + room));
    bar.low = std::max (bar.lowerLimit, std::min (bar.low, bottom - room));
}

// Makes up the first, the highest and the lowest price of a simulated day from its last one.
void DailyModel::addPrices (const Share& share, bool touchesLimit, Random& random, DayBar& bar) const
{
    const double change = bar.change(), restlessness = share.limitPercent == 5 ? 0.6 : 1;
    const double surpriseAtOpening = 0.005 * restlessness * random.normal();
    bar.open = withinLimits (bar.previousClose * (1 + 0.3 * change + surpriseAtOpening), bar);
    const double range = restlessness * (0.002 + 0.011 * random.fraction()) + 0.15 * std::abs (change);
    bar.high = withinLimits (std::max (bar.open, bar.close) * (1 + range * random.fraction() * 1.4), bar);
    bar.low = withinLimits (std::min (bar.open, bar.close) * (1 - range * random.fraction() * 1.4), bar);
    if (isLively (share))
        makeRoomForManyPrices (bar);
    if (touchesLimit || fallsBackFromLimitOn (bar.day, share))
        bar.high = bar.upperLimit;
}

// Makes up how many people trade a share on a day: 1 is usual. The further its price moves, the more they are.
double DailyModel::interestIn (const Share& share, const DayBar& bar, Random& random) const
{
    const double change = std::abs (bar.change()), range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    constexpr int daysOfMood = 12;
    const double moodOfWeeks = randomNormal (seedOf (share), moods, static_cast<uint64_t> (bar.day / daysOfMood)), moodOfDay = random.normal();
    return (0.45 + 9 * change + 8 * range) * exponential (0.35 * moodOfWeeks + 0.22 * moodOfDay);
}

// Makes up how many lots of a share are traded on a day, and for how much money.
void DailyModel::addVolume (const Share& share, double usualTurnover, bool isSealed, Random& random, DayBar& bar) const
{
    const double interest = interestIn (share, bar, random), circulatingLots = share.circulatingShares / 100;
    const double wantedLots = circulatingLots * usualTurnover * interest * (isSealed ? 0.2 : 1), mostLots = 0.35 * circulatingLots;
    const double fewestLots = (isLively (share) ? 30000 : 6500) + 5000 * interest, extraLots = isLively (share) ? 22000 : 0;
    bar.lots = static_cast<int64_t> (std::max (fewestLots, std::min (mostLots, wantedLots) + extraLots));
    const double averagePrice = (bar.open + bar.high + bar.low + bar.close) / 4.0 + 0.05 * (bar.high - bar.low) * random.normal();
    bar.amount = static_cast<int64_t> (std::clamp<double> (averagePrice, bar.low, bar.high) * static_cast<double> (bar.lots));
}

// Makes up the prices and the volume of a simulated day from its last price.
void DailyModel::completeDay (const Share& share, double usualTurnover, bool touchesLimit, DayBar& bar) const
{
    const bool closesAtLimit = ! hasScenario (share) && bar.close == bar.upperLimit;
    const auto luck = closesAtLimit ? randomBits (seedOf (share), sealedDays, static_cast<uint64_t> (bar.day)) % 16 : 15;
    const bool isAtLimitAllDay = luck == 0, opensAtLimit = luck == 1 || luck == 2;
    const bool isExampleAtLimit = share.scenario == Scenario::limitRun && bar.day == programStartDay;
    Random random (randomBits (seedOf (share), shapes, static_cast<uint64_t> (bar.day)));
    if (isAtLimitAllDay || isExampleAtLimit)
        bar.open = bar.high = bar.low = bar.close;
    else
        addPrices (share, touchesLimit, random, bar);
    if (opensAtLimit)
        bar.open = bar.high = bar.upperLimit;
    addVolume (share, usualTurnover, isAtLimitAllDay, random, bar);
}

// The days of a share, from `first` on, that come from a file or were changed by a user's trade.
DailyModel::GivenDays DailyModel::givenDaysOf (const Share& share, int first) const
{
    if (! isAnyDayGiven)
        return {};
    std::shared_lock lock (mutex);
    const auto begin = givenDays.lower_bound ({ share.number, first }), end = givenDays.lower_bound ({ share.number + 1, 0 });
    return GivenDays (begin, end);
}

// What a share is worth after its company has paid a dividend or given new shares to its owners.
static int priceAfter (const ExRights& dividend, int priceBefore)
{
    const double valueOfTenShares = 10.0 * (priceBefore - dividend.cash (priceBefore));
    return std::max (1, roundHalfUp (valueOfTenShares / (10 + dividend.newSharesPerTen)));
}

// A simulated day before its first trade.
static DayBar beginDay (const Share& share, int day, int closeBefore, const std::vector<ExRights>& dividends)
{
    DayBar bar { .day = day, .scale = { .stepsPerYuan = stepsPerYuanOf (share) }, .previousClose = closeBefore };
    const auto dividend = std::ranges::find (dividends, day, &ExRights::day);
    if (dividend != dividends.end())
    {
        bar.previousClose = priceAfter (*dividend, closeBefore);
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
    return makeDays (share, std::max (first, listedDay (share)), std::min (last, latestKnownDay), content);
}

// What a simulated share costs before its first made-up day. A new share is issued for less than it is worth.
static int firstPrice (double worth, bool isNew) { return std::max (1, roundHalfUp (worth * (isNew ? 0.9 : 1))); }

// Makes up a day of a share, or only its last price.
DayBar DailyModel::makeDay (const Share& share, int day, int closeBefore, const Period& period, double usualTurnover, bool onlyClose) const
{
    auto bar = beginDay (share, day, closeBefore, period.dividends);
    if (period.isSuspendedOn (day))
        return bar;
    bar.traded = true;
    bar.close = closeOf (share, bar, period.closeWithoutLimitsOn (day));
    if (! onlyClose)
        completeDay (share, usualTurnover, period.touchesLimitOn (day), bar);
    return bar;
}

std::vector<DayBar> DailyModel::makeDays (const Share& share, int firstWanted, int lastWanted, Content content) const
{
    std::vector<DayBar> bars;
    if (firstWanted > lastWanted)
        return bars;
    bars.reserve (static_cast<size_t> (lastWanted - firstWanted + 1));
    const int listed = listedDay (share), start = std::max (listed, firstWanted - settlingDays);
    const auto knownDays = givenDaysOf (share, start);
    const double turnover = usualTurnover (share);
    Period period;
    fillPeriod (share, start / daysPerPeriod, start, lastWanted, period);
    int latestClose = firstPrice (period.closeWithoutLimitsOn (start), start == listed);
    for (int day = start; day <= lastWanted; ++day)
    {
        const bool isNextPeriod = day % daysPerPeriod == 0 && day > start;
        if (isNextPeriod)
            fillPeriod (share, day / daysPerPeriod, start, lastWanted, period);
        const bool isWanted = day >= firstWanted, onlyClose = ! isWanted || content == Content::closesOnly;
        const auto knownDay = knownDays.find ({ share.number, day });
        const auto bar = knownDay != knownDays.end() ? knownDay->second->bar : makeDay (share, day, latestClose, period, turnover, onlyClose);
        latestClose = bar.lastPrice();
        if (isWanted)
            bars.push_back (bar);
    }
    return bars;
}

// Divides a day's money among orders of four sizes, and the money of each size into purchases and sales.
static Flows divideAmount (int64_t amount, const double (&weights)[4], const double (&surplusOfPurchases)[4])
{
    const double sumOfWeights = std::accumulate (std::begin (weights), std::end (weights), 0.0);
    Flows flows;
    for (size_t size = 0; size < 4; ++size)
    {
        const double amountOfSize = weights[size] / sumOfWeights * static_cast<double> (amount);
        const size_t purchases = 2 * size, sales = purchases + 1;
        flows[purchases] = static_cast<int64_t> (amountOfSize * (0.5 + surplusOfPurchases[size]));
        flows[sales] = static_cast<int64_t> (amountOfSize * (0.5 - surplusOfPurchases[size]));
    }
    flows.back() += amount - std::accumulate (flows.begin(), flows.end(), int64_t { 0 });
    return flows;
}

// Makes up how much was bought and sold on a day by orders of four sizes, the largest first.
Flows DailyModel::flowsOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return {};
    if (const auto givenDay = findGivenDay (share, bar.day))
        return givenDay->flows;
    Random random (randomBits (seedOf (share), flowSizes, static_cast<uint64_t> (bar.day)));
    double surplus = std::clamp (2.2 * bar.change(), -0.16, 0.16) + 0.03 * random.normal();
    if (fallsBackFromLimitOn (bar.day, share))
        surplus = 0.26;
    const double weightOfLargest = (0.12 + 0.1 * traitOf (share, largeOrders)) * (0.6 + 0.8 * random.fraction());
    const double weights[] = { weightOfLargest, 0.2 + 0.08 * random.fraction(), 0.27 + 0.05 * random.fraction(), 0.3 };
    const double surpluses[] = { surplus * 1.3, surplus * 0.8 + 0.02 * random.normal(), -0.25 * surplus + 0.02 * random.normal(), -0.7 * surplus };
    return divideAmount (bar.amount, weights, surpluses);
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

// Gives a day from a file the usual price limits, a little wider if its prices need it. If they lie far outside, it has none.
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
        DayBar bar { .day = tradingDayNumber (row.time), .traded = true, .scale = scale, .previousClose = previousClose,
            .open = scale.inSteps (row.open), .high = scale.inSteps (row.high), .low = scale.inSteps (row.low), .close = scale.inSteps (row.close),
            .lots = static_cast<int64_t> (row.volume + 0.5), .amount = static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5) };
        setLimits (bar, limitPercent);
        previousClose = bar.close;
        if (bar.day >= first && bar.day <= last)
            bars.push_back (bar);
    }
    return bars;
}

} // namespace market
