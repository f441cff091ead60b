#include "TradeAt.h"

#include <algorithm>
#include <ranges>

#include "ChartRecords.h"
#include "LimitUps.h"

namespace market
{
// At which price limit of the day a share stands: 1 for the upper one, -1 for the lower one, 0 for none.
static int findLimitReached (const v1::HisQuote& bar, const v1::ObjInfo& about)
{
    if (about.isIndex() || bar.previousClose <= 0)
        return 0;
    if (isLimitUp (bar, about))
        return 1;
    return isLimitDown (bar, about) ? -1 : 0;
}

// The latest minute of a share at a time, but with the money for which it was traded since the day began. An empty record if there is none.
static v1::HisQuote tradeOfDayUntil (int64_t time, const std::vector<v1::HisQuote>& minutes)
{
    v1::HisQuote latest;
    double amountOfDay = 0;
    for (const auto& minute : minutes)
        if (minute.time <= time)
        {
            latest = minute;
            amountOfDay += minute.amount;
        }
    latest.amount = amountOfDay;
    return latest;
}

// Whether an article was written before, during or after trade. If prices by the minute aren't kept, its text only relies on the opening price.
static TradeAt::State stateAt (int64_t time, int64_t latestOpenedDay, const v1::ObjInfo& about)
{
    if (latestOpenedDay < beijingMidnight (time))        // at `time`, trade hadn't begun on the day of the article
        return TradeAt::State::beforeOpening;
    if (time >= latestOpenedDay + clock_times::close)
        return TradeAt::State::closed;
    const bool areMinutesKept = about.type == securityTypes::share;                      // the minutes of other securities are soon deleted
    return areMinutesKept ? TradeAt::State::duringTrade : TradeAt::State::onlyOpeningKnown;
}

static int64_t findLatestOpenedDay (int64_t time) { return midnightOf (tradingDayNumber (time - clock_times::open)); }

// The prices and the trade of a security on a day, or on the latest day before on which it was traded. An empty record if there is none.
static v1::HisQuote latestDayBar (const Exchange& exchange, const std::string& code, int64_t day)
{
    const auto bars = exchange.dayBars (code, 1, day + secondsPerDay);
    return bars.empty() ? v1::HisQuote() : bars[0];
}

static int directionOf (double change) { return change > 0 ? 1 : change < 0 ? -1 : 0; }

// Finds how a security or a sector had been traded when an article about it was written.
TradeAt::TradeAt (const Exchange& exchange, const v1::ObjInfo& about, int64_t time)
{
    day = findLatestOpenedDay (time);
    state = stateAt (time, day, about);
    const auto bar = state == State::duringTrade ? tradeOfDayUntil (time, exchange.minutes (about.code, day).minutes)
                                                 : latestDayBar (exchange, about.code, day);
    hasTrade = beijingMidnight (bar.time) == day && bar.previousClose > 0;
    if (! hasTrade)
        return;
    const bool isPriceOfOpening = state == State::onlyOpeningKnown;      // all else in the day's record may be newer than the article
    setPrice (isPriceOfOpening ? bar.open : bar.close, bar.previousClose);
    if (isPriceOfOpening)
        return;
    amount = bar.amount;
    mainForceNet = mainForceNetOf (bar);
    limitReached = findLimitReached (bar, about);
}

// Finds how the price of a security had moved in the weeks before an article about it was written.
Trend::Trend (const Exchange& exchange, const v1::ObjInfo& about, const TradeAt& latestTrade)
{
    if (! latestTrade.hasTrade)
        return;
    const auto finishedDays = exchange.dayBars (about.code, mostDays, latestTrade.endOfLastFinishedDay());
    findCloses (finishedDays, latestTrade);
    findStreak (latestTrade.change);
    countDaysAtLimit (finishedDays, about, latestTrade);
    if (! latestTrade.isDayOver())                       // the closing price and the amount of the day aren't known yet
        return;
    compareLatestCloseWithOthers();
    compareAmountOfDay (finishedDays);
}

// The close before a day, found from that of the day itself: comparable with it in spite of dividends.
static double closeBefore (const v1::HisQuote& day, double close) { return close * day.previousClose / day.close; }

// Collects up to 60 closing prices. As long as a day isn't over, its latest price is the last of them. A dividend lowers the price of a share.
// Earlier closes are lowered by as much, so that they can be compared with later ones.
void Trend::findCloses (const std::vector<v1::HisQuote>& finishedDays, const TradeAt& trade)
{
    if (! trade.isDayOver())
        closes.push_back (trade.price);
    firstDay = trade.day;
    double closeOfDay = trade.closeOfLastFinishedDay();
    for (const auto& day : finishedDays | std::views::reverse | std::views::take (mostDays - closes.size()))
    {
        closes.push_back (closeOfDay);                   // the close of `day`
        firstDay = day.time;
        closeOfDay = closeBefore (day, closeOfDay);      // the close of the day before, with which the loop goes on
    }
    if (closes.size() < mostDays)                        // the close before the first day is known, too
        closes.push_back (closeOfDay);
    std::ranges::reverse (closes);
}

// Counts for how many days in a row the price has risen, up to the latest of `closes`. Days of falls are counted below 0, days without change as 0.
void Trend::findStreak (double latestChange)
{
    const int direction = directionOf (latestChange);    // exact; earlier changes are only known from `closes`, with rounding errors
    for (size_t day = closes.size() - 1; day > 0 && directionOf (closes[day] - closes[day - 1]) == direction; --day)
        streak += direction;
}

// Counts for how many days in a row a share has been at its upper price limit. Days at the lower limit are counted below 0.
void Trend::countDaysAtLimit (const std::vector<v1::HisQuote>& finishedDays, const v1::ObjInfo& about, const TradeAt& trade)
{
    if (trade.limitReached == 0)                         // 1: at the upper limit, -1: at the lower one
        return;
    if (! trade.isDayOver())                             // the latest day isn't among `finishedDays` yet
        daysAtLimit += trade.limitReached;
    for (const auto& day : finishedDays | std::views::reverse)
    {
        if (findLimitReached (day, about) != trade.limitReached)
            break;
        daysAtLimit += trade.limitReached;
    }
}

// Finds out whether the latest of 60 closes is the highest or the lowest.
void Trend::compareLatestCloseWithOthers()
{
    if (closes.size() < mostDays)
        return;
    const auto [lowest, highest] = std::ranges::minmax (closes);
    isHighest = closes.back() == highest;
    isLowest = closes.back() == lowest;
}

// Compares the money traded on the latest day with the five days before, and adds up what large investors bought in the latest five.
void Trend::compareAmountOfDay (std::span<const v1::HisQuote> days)
{
    if (days.size() < 6)
        return;
    const auto daysBefore = days.first (days.size() - 1);
    double averageAmount = 0;
    for (const auto& day : daysBefore.last (5))
        averageAmount += day.amount / 5;
    amountRatio = days.back().amount / averageAmount;
    amountBefore = daysBefore.back().amount;
    for (const auto& day : days.last (5))
        mainForceNet5Days += mainForceNetOf (day);
}

double Trend::since (int count) const { return 100 * (closes.back() / closes[closes.size() - 1 - static_cast<size_t> (count)] - 1); }
} // namespace market
