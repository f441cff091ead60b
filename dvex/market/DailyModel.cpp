#include "DailyModel.h"

#include <numeric>

#include "Calendar.h"
#include "Company.h"
#include "Listings.h"

namespace market
{
namespace
{
// Prices are made in segments of 64 days. The start of each can be computed directly, and a random walk leads to the next. So all days cost the same.
constexpr int segmentDays = 64;
constexpr int settlingDays = 24;      // days computed before the asked ones, so that older price limits no longer matter
constexpr int firstYear = 2010, lastYear = 2039;        // of dividends
constexpr int paymentSeason = 42;     // trading days of a year on which companies pay dividends

enum Subject : uint64_t { marketMoves = 1, industryMoves = 2, flowSizes = 0x90, starts = 0xa0, ownMoves = 0xb0, shapes = 0xc0, suspensions = 0xd0,
                          payments = 0xe0, losses = 0xe1, rushes = 0xe7, rushLengths = 0xe8, sealedDays = 0xe9, moods = 0xf0, dailyModel = 0x5eed };

// In what a share differs from others, all its life: a number from 0 to 1.
enum Trait : uint64_t { moveWithMarket = 3, moveWithIndustry = 4, moveAlone = 5, popularity = 7, largeOrders = 8 };
double traitOf (const Share& share, Trait trait) { return randomFraction (share.key, trait); }

constexpr double bonusLogs[] = { 0, 0, 0.1823215568, 0.2623642645, 0.3364722366, 0.4054651081 };   // ln (1 + tenths / 10); 1 doesn't occur
// How far the price falls on an ex-rights day, as a logarithm.
double priceFallOf (const ExRights& event) { return event.yield * (1 + event.yield / 2) + bonusLogs[event.newSharesPerTen]; }

int dayShownInManual()                    // 10 May 2024: the pictures in the program's manual show the exchange on this day
{
    static const int day = tradingDayNumber (timeOfDate (2024, 5, 10));
    return day;
}

size_t at (int place) { return static_cast<size_t> (place); }
int roundHalfUp (double price) { return static_cast<int> (price + 0.5); }   // prices are positive
int stepsPerYuanOf (const Share& share) { return share.info->decimals == 3 ? 1000 : 100; }

// A few shares have a scenario: something happens to them whenever the program starts, so that users can look at it.
bool hasScenario (const Share& share) { return share.scenario != Scenario::none; }

// Something happens to all shares whose luck, a number from 0 to 1, lies between two numbers.
struct LuckRange
{
    double from, end;
    bool   has (double luck) const { return luck >= from && luck < end; }
    // The day on which it happens to a share, one of 64. The higher the share's luck, the later is the day, so each day has some of the shares.
    int dayFor (double luck, int firstDay) const { return firstDay + static_cast<int> ((luck - from) / (end - from) * segmentDays); }
};

// Makes up for how many days running buyers push a simulated share to its upper limit: mostly one, now and then up to five.
int daysAtUpperLimit (uint64_t shareSeed, int segment)
{
    const auto luck = randomBits (shareSeed, rushLengths, static_cast<uint64_t> (segment)) % 100;
    return 1 + (luck >= 78) + (luck >= 91) + (luck >= 96) + (luck >= 99);
}
} // namespace

// Now and then simulated buyers (or sellers) rush into a share: it closes at its price limit, on one day or several, or touches it and falls back.
struct DailyModel::Rush
{
    enum class Kind { none, up, down, touch };
    Kind kind = Kind::none;
    int  firstDay = 0, days = 0;

    bool touchesLimitOn (int day) const { return kind == Kind::touch && day == firstDay; }

    // How far the simulated price would move on a day, as a logarithm: by `usualMove`, or, in a rush, to its daily limit, which is `limit` away.
    double moveOn (int day, double usualMove, double limit) const
    {
        const int dayAfterRush = firstDay + days;
        if (kind == Kind::none || day < firstDay || day > dayAfterRush)
            return usualMove;
        if (kind == Kind::touch)
            return day == firstDay ? 0.55 * limit : usualMove;           // it touches the limit during the day, but closes half-way
        const int direction = kind == Kind::up ? 1 : -1;
        constexpr double surplus = 0.04;                 // so that the share closes at the limit even if its market goes the other way
        if (day == firstDay)
            return direction * (limit + surplus);
        return day < dayAfterRush ? direction * limit : usualMove - direction * surplus;         // after the rush, the surplus is lost again
    }
};

// What happens to a share in a segment of 64 days. What began in the segment before may reach into this one.
struct DailyModel::Segment
{
    Rush rush, earlierRush;
    Stretch suspension, earlierSuspension;
    std::vector<ExRights> exRights;
    double deviationAtStart, deviationAtEnd;                 // how far the share is from its usual price, as logarithms
    std::array<double, segmentDays + 1> walk;                // how far a random walk has led it by each day, as logarithms
    std::array<double, segmentDays> closesWithoutLimits;     // where the share would close if its days had no price limits, in price steps

    bool   touchesLimitOn (int day) const { return rush.touchesLimitOn (day) || earlierRush.touchesLimitOn (day); }
    bool   isSuspendedOn (int day) const { return suspension.has (day) || earlierSuspension.has (day); }
    double closeWithoutLimitsOn (int day) const { return closesWithoutLimits[at (day % segmentDays)]; }

    // How far the simulated share is from its usual price without its market, as a logarithm: a line through 64 days, and a random walk around it.
    double ownDeviationOn (int day) const
    {
        const int daysSinceStart = day % segmentDays;
        const double partOfSegment = static_cast<double> (daysSinceStart) / segmentDays;
        const double line = deviationAtStart + (deviationAtEnd - deviationAtStart) * partOfSegment;
        return line + walk[at (daysSinceStart)] - partOfSegment * walk.back();           // the walk is turned so that it ends on the line, too
    }
};

// Makes up how far a simulated market or industry is from its usual prices, as a logarithm for each day. It strays at random, but always comes back.
static std::vector<float> makeCommonPath (uint64_t key, double dailyMove, double persistence)
{
    std::vector<float> path (allTradingDays().size());
    Random random (key);
    double distance = dailyMove * 8 * random.normal(), restlessness = 1;         // as if it had strayed before the first day, too
    for (size_t day = 0; day < path.size(); ++day)
    {
        if (day % 32 == 0)                               // the next weeks are mostly calm, but one time in nine they are restless
            restlessness = 0.55 + 0.9 * random.fraction() * random.fraction() + (random.below (9) == 0 ? 0.7 : 0);
        distance = distance * persistence + dailyMove * restlessness * random.normal();          // persistence below 1 leads it back
        path[day] = static_cast<float> (distance);
    }
    return path;
}

// Makes up what all shares of the simulated exchange have in common: how the market moves, and when companies begin to pay each year's dividends.
DailyModel::DailyModel (const FixedHistory& fixedHistory, uint64_t seedOfExchange, int startDay)
    : programStartDay (startDay), files (fixedHistory), seed (randomBits (seedOfExchange, dailyModel))
{
    constexpr double dailyMove = 0.0125, persistence = 0.9975;
    marketPath = makeCommonPath (randomBits (seed, marketMoves), dailyMove, persistence);
    industryPaths = std::make_unique<IndustryPath[]> (industryTable().size());
    for (int year = firstYear; year <= lastYear; ++year)
        firstPaymentDays.push_back (tradingDayNumber (timeOfDate (year, 5, 20)) + 1);    // owners decide on dividends in May
}

// How far the shares of an industry are from their usual prices together: a logarithm for each trading day, made up when somebody first asks.
const float* DailyModel::industryPath (int industry) const
{
    constexpr double dailyMove = 0.0075, persistence = 0.996;
    auto& place = industryPaths[static_cast<size_t> (industry)];
    const auto key = randomBits (seed, industryMoves, static_cast<uint64_t> (industry));
    std::call_once (place.isDrawn, [&] { place.path = makeCommonPath (key, dailyMove, persistence); });
    return place.path.data();
}

// The first day on which a simulated share was traded. All but one newcomer have a past of 120 days or more, also in the manual's pictures.
int DailyModel::listedDay (const Share& share) const
{
    if (share.scenario == Scenario::newcomer)
        return std::max (0, programStartDay - 15);
    const int shortestPast = 120 + static_cast<int> (share.key % 400);
    const int latestPossible = std::min (programStartDay, dayShownInManual()) - shortestPast;
    return std::max (0, std::min (share.listedDay, latestPossible));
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

// Makes up the dividend of a simulated company in a year: a part of its profit, and sometimes new shares. Its day is -1 if the company pays none.
ExRights DailyModel::dividendIn (const Share& share, int year) const
{
    Random random (randomBits (seedOf (share), payments, static_cast<uint64_t> (year)));
    const int luck = random.below (100);
    const bool paysNothing = luck >= 65, givesNewShares = luck < 9;      // 35 and 9 percent of all companies
    if (paysNothing || share.hasRiskWarning || share.isBShare() || losesMoneyIn (share, year - 1))
        return {};

    ExRights dividend { .day = firstPaymentDays[at (year - firstYear)] + random.below (paymentSeason) };
    if (dividend.day % segmentDays == 0)                 // prices are made up for 64 days at a time, and the first of these has no dividend
        ++dividend.day;
    dividend.yield = dividendYield (share, year, random);
    if (givesNewShares)
        dividend.newSharesPerTen = 2 + random.below (4);
    return dividend;
}

// Makes up the dividends of a company that shows users such events, up to `lastDay`: money every 240 trading days, but every eighth time new shares.
static std::vector<ExRights> dividendsOfExample (int lastDay)
{
    constexpr int interval = 240;
    const int latestMoney = dayShownInManual() - 60, latestNewShares = latestMoney - interval;           // so that the manual shows both
    std::vector<ExRights> dividends;
    for (int day = latestMoney % interval; day <= lastDay; day += interval)
    {
        const bool givesNewShares = (day - latestNewShares) % (8 * interval) == 0;
        dividends.push_back (givesNewShares ? ExRights { .day = day, .newSharesPerTen = 3 } : ExRights { .day = day, .yield = 0.018 });
    }
    return dividends;
}

// The days from `firstDay` to `lastDay` on which a simulated company pays a dividend or gives its owners new shares.
std::vector<ExRights> DailyModel::exRights (const Share& share, int firstDay, int lastDay) const
{
    if (isFromFile (share))                              // a file tells nothing of dividends
        return {};
    std::vector<ExRights> events;
    if (share.scenario == Scenario::dividends)
        events = dividendsOfExample (lastDay);
    else
        for (int year = firstYear; year <= lastYear; ++year)
        {
            const int seasonStart = firstPaymentDays[at (year - firstYear)], seasonEnd = seasonStart + paymentSeason;
            if (seasonStart <= lastDay && seasonEnd >= firstDay)
                events.push_back (dividendIn (share, year));
        }
    const int earliest = std::max (firstDay, listedDay (share) + 21);    // a company pays nothing in its first month on the exchange
    std::erase_if (events, [&] (const ExRights& event) { return event.day < earliest || event.day > lastDay; });
    return events;
}

// How dividends and new shares changed a simulated company's capital from the beginning of 2024 to `day`. For an earlier day, they are taken back.
DailyModel::CapitalChange DailyModel::capitalChange (const Share& share, int day) const
{
    static const int beginningOf2024 = tradingDayNumber (timeOfDate (2024, 1, 1));
    const int earlierDay = std::min (day, beginningOf2024), laterDay = std::max (day, beginningOf2024);
    CapitalChange change;
    for (const auto& event : exRights (share, earlierDay + 1, laterDay))
    {
        change.shareFactor *= 1 + event.newSharesPerTen / 10.0;
        change.dividends += event.yield;
    }
    if (day < beginningOf2024)
        return { 1 / change.shareFactor, -change.dividends };
    return change;
}

// Makes up how far a simulated share is from its usual price when a segment of 64 days begins, as a logarithm: a sum of six random moves.
double DailyModel::deviationAtStart (const Share& share, int segment) const
{
    const auto key = randomBits (seedOf (share), starts);
    double deviation = 0, weight = hasScenario (share) ? 0.05 : 0.16;    // a share with a scenario stays near its usual price
    for (int ago = 0; ago < 6; ++ago)
    {
        deviation += weight * randomNormal (key, static_cast<uint64_t> (64 + segment - ago));    // 64 keeps the number above 0
        weight *= 0.8;                                   // earlier moves count less
    }
    return deviation;
}

// Makes up a simulated share's luck in a segment of 64 days, from 0 to 1. It is spread evenly: a quarter of all shares has less than 0.25.
double DailyModel::evenLuckOf (const Share& share, uint64_t subject, int segment) const
{
    // Multiples of an irrational number are spread evenly. Rushes and suspensions have different numbers, so that they come to different shares.
    const double irrational = subject == rushes ? 0.6180339887498949 : 0.4142135623730950;
    const double luck = share.number * irrational + randomFraction (seed, subject, static_cast<uint64_t> (segment));
    return luck - std::floor (luck);
}

// Makes up whether buyers or sellers rush into a simulated share in a segment of 64 days. The range of its luck, from 0 to 1, tells the kind of rush.
DailyModel::Rush DailyModel::rushOf (const Share& share, int segment) const
{
    if (segment < 0 || hasScenario (share) || share.isBShare())          // the exchange's first day is in segment 0
        return {};
    const double luck = evenLuckOf (share, rushes, segment);
    constexpr LuckRange upwards { 0, 0.25 }, downwards { 0.25, 0.285 }, touching { 0.285, 0.395 };
    const int earliest = segment * segmentDays + 1;      // the further up its luck is in the range, the later the rush begins
    if (upwards.has (luck))
        return { .kind = Rush::Kind::up, .firstDay = upwards.dayFor (luck, earliest), .days = daysAtUpperLimit (seedOf (share), segment) };
    if (downwards.has (luck))
        return { .kind = Rush::Kind::down, .firstDay = downwards.dayFor (luck, earliest), .days = 1 };
    if (touching.has (luck))
        return { .kind = Rush::Kind::touch, .firstDay = touching.dayFor (luck, earliest), .days = 1 };
    return {};
}

// How much the price of a share moves compared with others: less if it may only move by 5 percent a day, or if the share is very dear.
static double restlessnessOf (const Share& share)
{
    if (share.limitPercent == 10)
        return share.usualPrice > 1000 ? 0.7 : 1;
    return share.limitPercent == 5 ? 0.5 : 1.25;
}

// Makes up how a simulated share moves without its market on 64 days: at random, more with news, and to its price limit if buyers rush into it.
void DailyModel::makeWalk (const Share& share, int segmentNumber, Segment& segment) const
{
    const auto key = randomBits (seedOf (share), ownMoves, static_cast<uint64_t> (segmentNumber));
    const double moveWithoutNews = (0.011 + 0.012 * traitOf (share, moveAlone)) * restlessnessOf (share);        // 1 to 2 percent a day
    constexpr double logsOfLimits[] = { 0, 0.0488, 0.0953, 0.1398, 0.1823 };     // ln 1.05, ln 1.1 and so on, one for each 5 percent
    const double limit = logsOfLimits[share.limitPercent / 5];
    segment.walk[0] = 0;
    for (int i = 1; i <= segmentDays; ++i)
    {
        const auto bits = randomBits (key, static_cast<uint64_t> (i));
        const bool mayHaveNews = i > 2 && i < segmentDays - 8;           // price limits may spread its effect over some of the 64 days
        const bool hasNews = mayHaveNews && bits % 61 == 0;
        const double usualMove = moveWithoutNews * (hasNews ? 3.6 : 1) * randomNormal (randomBits (bits));
        const int day = segmentNumber * segmentDays + i;
        segment.walk[at (i)] = segment.walk[at (i - 1)] + segment.rush.moveOn (day, usualMove, limit);
    }
}

// How an ex-rights day changes the prices of its segment, as a logarithm: they fall on that day, and regain this by rising a little on all 64 days.
static double effectOf (const ExRights& event, int day)
{
    const double partRegained = static_cast<double> (day % segmentDays) / segmentDays, partLost = day >= event.day ? 1 : 0;
    return priceFallOf (event) * (partRegained - partLost);
}

// How far simulated buyers push up a share that shows users a run of limit-ups, as a logarithm. The last of its three days is that of program start.
static double pushToUpperLimit (int daysSinceProgramStart)
{
    const int dayOfRun = daysSinceProgramStart + 3;
    if (dayOfRun < 1)
        return 0;
    if (dayOfRun <= 3)                                   // each day further than the limit of 10 percent allows, so that it closes there
        return 0.16 * dayOfRun + 0.2;
    return 0.30 / (1 + 0.1 * daysSinceProgramStart);     // the price comes back
}

// Makes up what happens to a simulated share in a segment of 64 days: rushes of buyers or sellers, suspensions, dividends, and its own moves.
void DailyModel::drawEvents (const Share& share, int segmentNumber, Segment& segment) const
{
    const int firstDay = segmentNumber * segmentDays, lastDay = firstDay + segmentDays - 1;
    segment.rush = rushOf (share, segmentNumber);
    segment.earlierRush = rushOf (share, segmentNumber - 1);         // which may last into this segment
    segment.suspension = suspensionOf (share, segmentNumber);
    segment.earlierSuspension = suspensionOf (share, segmentNumber - 1);
    segment.exRights = exRights (share, firstDay, lastDay);
    segment.deviationAtStart = deviationAtStart (share, segmentNumber);
    segment.deviationAtEnd = deviationAtStart (share, segmentNumber + 1);
    makeWalk (share, segmentNumber, segment);
}

// Makes up what happens to a simulated share in 64 days, and where it would close on those between `from` and `to` if there were no price limits.
void DailyModel::fillSegment (const Share& share, int segmentNumber, int from, int to, Segment& segment) const
{
    const int firstDay = segmentNumber * segmentDays, lastDay = firstDay + segmentDays - 1;
    drawEvents (share, segmentNumber, segment);
    const double marketBeta = (0.7 + 0.6 * traitOf (share, moveWithMarket)) * restlessnessOf (share);        // how much it moves with its market
    const double industryBeta = (0.6 + 0.8 * traitOf (share, moveWithIndustry)) * restlessnessOf (share);    // how much it moves with its industry
    const auto* industry = share.industry >= 0 ? industryPath (share.industry) : nullptr;
    const double usualPrice = share.usualPrice * stepsPerYuanOf (share);
    for (int day = std::max (from, firstDay); day <= std::min (to, lastDay); ++day)
    {
        double deviation = segment.ownDeviationOn (day) + marketBeta * marketPath[at (day)];     // from the usual price, as a logarithm
        if (industry != nullptr)
            deviation += industryBeta * industry[day];
        for (const auto& event : segment.exRights)
            deviation += effectOf (event, day);
        if (share.scenario == Scenario::limitRun)
            deviation += pushToUpperLimit (day - programStartDay);
        segment.closesWithoutLimits[at (day - firstDay)] = usualPrice * exponential (deviation);
    }
}

// Makes up when a simulated share isn't traded for some days. In each segment of 64 days, this happens to the one in 32 with the lowest luck.
DailyModel::Stretch DailyModel::suspensionOf (const Share& share, int segment) const
{
    if (share.scenario == Scenario::suspended)
        return { .first = programStartDay - 9, .end = programStartDay + 6 };     // shows users a suspended share
    const double luck = evenLuckOf (share, suspensions, segment);
    constexpr LuckRange suspended { 0, 1 / 32.0 };
    if (hasScenario (share) || ! suspended.has (luck))
        return {};
    const int first = suspended.dayFor (luck, segment * segmentDays);    // the lower its luck, the earlier
    const int days = 2 + static_cast<int> (randomBits (seedOf (share), suspensions, static_cast<uint64_t> (segment)) % 9);
    return { .first = first, .end = first + days };
}

// `day`, or, if the share was suspended then, the latest day before that suspension.
int DailyModel::latestTradingDay (const Share& share, int day) const
{
    const auto isInSuspensionOf = [&] (int segment) { return suspensionOf (share, segment).has (day); };
    while (day > 0 && (isInSuspensionOf (day / segmentDays) || isInSuspensionOf (day / segmentDays - 1)))        // it may begin a segment earlier
        --day;
    return day;
}

// Makes up the close of a simulated day, as far as its price limits allow. A share with a scenario shows users a rare event when the program starts.
int DailyModel::closeOf (const Share& share, const DayBar& bar, double closeWithoutLimits) const
{
    if (fallsBackFromLimitOn (bar.day, share))           // it closes 6 percent up, if its limit is 10 percent
        return roundHalfUp (bar.previousClose * (1 + share.limitPercent * 0.006));
    const int close = std::clamp (roundHalfUp (closeWithoutLimits), bar.lowerLimit, bar.upperLimit);
    const bool showsLimitUps = share.scenario == Scenario::limitRun && bar.day >= programStartDay - 2;
    if (! hasScenario (share) || showsLimitUps)
        return close;
    // Whatever else a scenario shows, a close at the price limit would distract from it. So the close stays half a percent away.
    const int distanceFromLimit = std::max (1, bar.previousClose / 200);
    if (close == bar.upperLimit)
        return close - distanceFromLimit;
    return close == bar.lowerLimit ? close + distanceFromLimit : close;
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

// Makes up the open, the highest and the lowest price of a simulated day around its close, which is given.
void DailyModel::addPrices (const Share& share, bool touchesLimit, Random& random, DayBar& bar) const
{
    const auto withinLimits = [&] (double price) { return std::clamp (roundHalfUp (price), bar.lowerLimit, bar.upperLimit); };
    const double change = static_cast<double> (bar.close) / bar.previousClose - 1;
    const double restlessness = share.limitPercent == 5 ? 0.6 : 1;       // a share that may only move by 5 percent is calmer
    const double luckOfOpening = 0.005 * restlessness * random.normal();
    bar.open = withinLimits (bar.previousClose * (1 + 0.3 * change + luckOfOpening));    // the day opens after about a third of its change
    const int top = std::max (bar.open, bar.close), bottom = std::min (bar.open, bar.close);
    const double usualReach = restlessness * (0.002 + 0.011 * random.fraction()) + 0.15 * std::abs (change);     // beyond top and bottom
    bar.high = withinLimits (top * (1 + usualReach * random.fraction() * 1.4));          // at most 1.4 times the usual reach
    bar.low = withinLimits (bottom * (1 - usualReach * random.fraction() * 1.4));
    if (isLively (share))
        makeRoomForManyPrices (bar);
    if (touchesLimit || fallsBackFromLimitOn (bar.day, share))
        bar.high = bar.upperLimit;
}

// Makes up how many people trade a simulated share on a day: about 1 on an ordinary day, more if the price moves far, and more in some weeks.
double DailyModel::interestIn (const Share& share, const DayBar& bar, Random& random) const
{
    const double change = std::abs (static_cast<double> (bar.close) / bar.previousClose - 1);
    const double range = static_cast<double> (bar.high - bar.low) / bar.previousClose;
    constexpr int daysOfMood = 12;
    const double moodOfWeeks = randomNormal (seedOf (share), moods, static_cast<uint64_t> (bar.day / daysOfMood)), moodOfDay = random.normal();
    return (0.45 + 9 * change + 8 * range) * exponential (0.35 * moodOfWeeks + 0.22 * moodOfDay);
}

// Makes up the volume and turnover of a simulated day. Hardly anybody sells a sealed share, which is at its upper limit all day.
void DailyModel::addVolume (const Share& share, double usualTurnover, bool isSealed, Random& random, DayBar& bar) const
{
    const double interest = interestIn (share, bar, random), circulatingLots = share.circulatingShares / 100;
    const double wantedLots = circulatingLots * usualTurnover * interest * (isSealed ? 0.2 : 1), mostLots = 0.35 * circulatingLots;
    const int moreLotsOfLivelyShare = isLively (share) ? 22000 : 0;      // users are to see many trades
    const int lotsToReachAllPrices = isLively (share) ? 30000 : 6500;    // with fewer, no minute might reach the day's highest or lowest price
    const double fewestLots = lotsToReachAllPrices + 5000 * interest;    // quiet days differ, too
    bar.lots = static_cast<int64_t> (std::max (fewestLots, std::min (mostLots, wantedLots) + moreLotsOfLivelyShare));

    const double averagePrice = (bar.open + bar.high + bar.low + bar.close) / 4.0 + 0.05 * (bar.high - bar.low) * random.normal();
    const double amount = std::clamp<double> (averagePrice, bar.low, bar.high) * static_cast<double> (bar.lots);         // in price steps times lots
    bar.amount = std::clamp (static_cast<int64_t> (amount), bar.low * bar.lots, bar.high * bar.lots);
}

// Makes up a simulated day around its close. Of 16 shares that close at their upper limit, one is sealed: it is there all day. Two more open there.
void DailyModel::completeDay (const Share& share, double usualTurnover, bool touchesLimit, DayBar& bar) const
{
    bool isSealed = false, opensAtLimit = false;
    if (! hasScenario (share) && bar.close == bar.upperLimit)
    {
        const auto luck = randomBits (seedOf (share), sealedDays, static_cast<uint64_t> (bar.day)) % 16;
        isSealed = luck == 0;
        opensAtLimit = luck == 1 || luck == 2;
    }
    Random random (randomBits (seedOf (share), shapes, static_cast<uint64_t> (bar.day)));
    const bool isLastDayOfLimitRun = share.scenario == Scenario::limitRun && bar.day == programStartDay;
    if (isSealed || isLastDayOfLimitRun)
        bar.open = bar.high = bar.low = bar.close;
    else
        addPrices (share, touchesLimit, random, bar);
    if (opensAtLimit)
        bar.open = bar.high = bar.upperLimit;
    addVolume (share, usualTurnover, isSealed, random, bar);
}

// The days of a simulated share, from `first` on, that aren't made up: their minutes come from a file, or a user's trade has changed them.
DailyModel::GivenDays DailyModel::givenDaysOf (const Share& share, int first) const
{
    if (! isAnyDayGiven)
        return {};
    std::shared_lock lock (mutex);
    return { givenDays.lower_bound ({ share.number, first }), givenDays.lower_bound ({ share.number + 1, 0 }) };
}

// A simulated day before its first trade, with its price limits. If the company pays a dividend or gives new shares, its shares become cheaper.
static DayBar beginDay (const Share& share, int day, int closeBefore, const std::vector<ExRights>& events)
{
    DayBar bar { .day = day, .scale = { .stepsPerYuan = stepsPerYuanOf (share) }, .previousClose = closeBefore };
    const auto event = std::ranges::find (events, day, &ExRights::day);
    if (event != events.end())
    {
        const double valueOfTenShares = 10.0 * (closeBefore - event->cash (closeBefore));
        bar.previousClose = std::max (1, roundHalfUp (valueOfTenShares / (10 + event->newSharesPerTen)));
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

// Makes up how a simulated share is traded on a day, whose price limits `bar` already has. If the close is enough, the rest of the day is left out.
void DailyModel::tradeOn (const Share& share, const Segment& segment, double usualTurnover, bool isCloseEnough, DayBar& bar) const
{
    bar.traded = true;
    bar.close = closeOf (share, bar, segment.closeWithoutLimitsOn (bar.day));
    if (! isCloseEnough)
        completeDay (share, usualTurnover, segment.touchesLimitOn (bar.day), bar);
}

// Makes up the days of a simulated share. Each close sets the price limits of the next day, so it begins some days before the first wanted one.
std::vector<DayBar> DailyModel::makeDays (const Share& share, int firstWanted, int lastWanted, Content content) const
{
    std::vector<DayBar> bars;
    if (firstWanted > lastWanted)
        return bars;
    bars.reserve (static_cast<size_t> (lastWanted - firstWanted + 1));
    const int firstMadeUp = std::max (listedDay (share), firstWanted - settlingDays);
    const auto knownDays = givenDaysOf (share, firstMadeUp);             // from a file, or changed by a user's trade
    const double turnover = usualTurnover (share);
    Segment segment;                                     // what happens to the share in 64 days, which are made up together
    fillSegment (share, firstMadeUp / segmentDays, firstMadeUp, lastWanted, segment);
    const bool isNew = firstMadeUp == listedDay (share);
    int latestClose = firstPrice (segment.closeWithoutLimitsOn (firstMadeUp), isNew);
    for (int day = firstMadeUp; day <= lastWanted; ++day)
    {
        if (day % segmentDays == 0 && day > firstMadeUp) // the next 64 days begin
            fillSegment (share, day / segmentDays, firstMadeUp, lastWanted, segment);
        auto bar = beginDay (share, day, latestClose, segment.exRights);
        const auto knownDay = knownDays.find ({ share.number, day });
        if (knownDay != knownDays.end())
            bar = knownDay->second->bar;
        else if (! segment.isSuspendedOn (day))
            tradeOn (share, segment, turnover, day < firstWanted || content == Content::closesOnly, bar);
        latestClose = bar.lastPrice();
        if (day >= firstWanted)
            bars.push_back (bar);
    }
    return bars;
}

// Divides a simulated day's money among orders of four sizes, by weights, and each part into purchases and sales. A lean of 0.1: 60 percent bought.
static Flows divideAmount (int64_t amount, const double (&weights)[4], const double (&leans)[4])
{
    Flows flows {};
    const double sumOfWeights = std::accumulate (std::begin (weights), std::end (weights), 0.0);
    int64_t lostByRounding = amount;
    for (size_t size = 0; size < 4; ++size)
    {
        const double amountOfSize = weights[size] / sumOfWeights * static_cast<double> (amount);
        auto &bought = flows[2 * size], &sold = flows[2 * size + 1];
        bought = static_cast<int64_t> (amountOfSize * (0.5 + leans[size]));
        sold = static_cast<int64_t> (amountOfSize * (0.5 - leans[size]));
        lostByRounding -= bought + sold;
    }
    flows.back() += lostByRounding;
    return flows;
}

// Makes up a simulated day's purchases and sales by orders of four sizes, the largest first. While large orders buy, small ones mostly sell.
Flows DailyModel::flowsOf (const Share& share, const DayBar& bar) const
{
    if (! bar.traded)
        return {};
    if (const auto givenDay = findGivenDay (share, bar.day))
        return givenDay->flows;                          // given by a file, or changed by a user's trade
    Random random (randomBits (seedOf (share), flowSizes, static_cast<uint64_t> (bar.day)));
    double lean = std::clamp (2.2 * bar.change(), -0.16, 0.16) + 0.03 * random.normal();         // of large orders: above 0 they buy more
    if (fallsBackFromLimitOn (bar.day, share))           // this share shows users large orders that buy much more than they sell
        lean = 0.26;
    const double weightOfLargest = (0.12 + 0.1 * traitOf (share, largeOrders)) * (0.6 + 0.8 * random.fraction());
    const double weights[4] = { weightOfLargest, 0.2 + 0.08 * random.fraction(), 0.27 + 0.05 * random.fraction(), 0.3 };
    const double leans[4] = { lean * 1.3, lean * 0.8 + 0.02 * random.normal(), -0.25 * lean + 0.02 * random.normal(), -0.7 * lean };
    return divideAmount (bar.amount, weights, leans);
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
    Scale scale { .stepsPerYuan = 100, .sharesPerLot = 1 };
    const auto isWhole = [] (double number) { return std::abs (number - std::floor (number + 0.5)) <= 1e-4; };
    for (const auto& row : rows)
        for (const double price : { row.open, row.high, row.low, row.close })
            while (scale.stepsPerYuan < 10000 && ! isWhole (price * scale.stepsPerYuan))
                scale.stepsPerYuan *= 10;
    return scale;
}

// Gives a day from a file its price limits. Its prices may be adjusted, and so lie a little beyond them. If they lie further, there were no limits.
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
                     .open = scale.inSteps (row.open), .high = scale.inSteps (row.high),
                     .low = scale.inSteps (row.low), .close = scale.inSteps (row.close),
                     .lots = static_cast<int64_t> (row.volume + 0.5), .amount = static_cast<int64_t> (row.amount * scale.stepsPerYuan + 0.5) };
        setLimits (bar, limitPercent);
        previousClose = bar.close;
        if (bar.day >= first && bar.day <= last)
            bars.push_back (bar);
    }
    return bars;
}

} // namespace market
