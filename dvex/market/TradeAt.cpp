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

// Finds out whether an article was written before, during or after the trading hours of its day, which decides on the
// prices in the article.
static TradeAt::State stateAt (int64_t timeOfArticle, int64_t latestOpenedDay, const v1::ObjInfo& subject)
{
    // On the day of the article, trade hadn't begun, or there was none. For an article of Sunday, or of Monday at 8:00,
    // the latest day on which trade had begun is Friday.
    if (latestOpenedDay < beijingMidnight (timeOfArticle))
        return TradeAt::State::beforeOpening;
    if (timeOfArticle >= latestOpenedDay + clock_times::close)
        return TradeAt::State::closed;

    // An article must still tell the same price when it is opened days later. The prices of each minute are kept for
    // shares, so an article on a share tells the price at which it was written. For indices and sectors, the prices
    // of each minute are only kept until the next day, so an article on an index or a sector tells the opening price.
    const bool areMinutesKept = subject.type == securityTypes::share;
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

// Finds the price that an article tells of its subject (a share, an index or a sector), and how much was traded on that
// day. An article that was written before the trading hours tells the figures of the trading day before.
TradeAt::TradeAt (const Exchange& exchange, const v1::ObjInfo& subject, int64_t timeOfArticle)
{
    day = findLatestOpenedDay (timeOfArticle);
    state = stateAt (timeOfArticle, day, subject);

    // The state `duringTrade` means a share in trading hours: only what was traded up to the article counts. In all
    // other states, read the record of the whole day.
    const auto trade = state == State::duringTrade ? tradeOfDayUntil (timeOfArticle, exchange.minutes (subject.code, day).minutes)
                                                   : latestDayBar (exchange, subject.code, day);

    // If nothing was traded on this day, the record is empty or belongs to an earlier day.
    hasTrade = beijingMidnight (trade.time) == day && trade.previousClose > 0;
    if (! hasTrade)
        return;

    // The state `onlyOpeningKnown` means an index or a sector in trading hours. The record of the whole day also counts
    // what was traded after the article, so the article only tells the opening price.
    const bool tellsOnlyOpening = state == State::onlyOpeningKnown;
    setPrice (tellsOnlyOpening ? trade.open : trade.close, trade.previousClose);
    if (tellsOnlyOpening)
        return;

    // How much money was traded, and how much more did investors with large orders (the main force) buy than sell?
    amount = trade.amount;
    mainForceNet = mainForceNetOf (trade);

    // The exchange limits how far the price of a share may move in a day.
    limitReached = findLimitReached (trade, subject);
}

// Finds how the price of a share, an index or a sector had moved in the 60 trading days before an article about it was
// written, so that the article can say, for instance, that it rose for the fifth day in a row.
Trend::Trend (const Exchange& exchange, const v1::ObjInfo& subject, const TradeAt& latestTrade)
{
    if (! latestTrade.hasTrade)
        return;

    // Collect the last price of each day (its close). `finishedDays` only has the day of `latestTrade` if that day is
    // over. Otherwise, findCloses() adds the latest price of the unfinished day, as if it were a close.
    const auto finishedDays = exchange.dayBars (subject.code, mostDays, latestTrade.endOfLastFinishedDay());
    findCloses (finishedDays, latestTrade);
    findStreak (latestTrade.change);
    countDaysAtLimit (finishedDays, subject, latestTrade);

    // Until the latest day is over, its close isn't known yet, nor how much money was traded on it.
    if (! latestTrade.isDayOver())
        return;
    compareLatestCloseWithOthers();
    compareAmountOfDay (finishedDays);
}

// The close before a day, found from that of the day itself: comparable with it in spite of dividends.
static double closeBefore (const v1::HisQuote& day, double close) { return close * day.previousClose / day.close; }

// Collects the last price (the close) of up to 60 days, the oldest first.
void Trend::findCloses (const std::vector<v1::HisQuote>& finishedDays, const TradeAt& latestTrade)
{
    firstDay = latestTrade.day;

    // If the newest day isn't over, its latest price stands for its close.
    if (! latestTrade.isDayOver())
        closes.push_back (latestTrade.price);

    // A dividend lowers the price of a share. If there is one today, yesterday's close in `finishedDays` is too high to
    // be compared with today's price. closeOfLastFinishedDay() gives a close that can be compared.
    addClosesBackwards (finishedDays, latestTrade.closeOfLastFinishedDay());
    std::ranges::reverse (closes);
}

// Adds the closes of finished days, the newest first. Each is found from the close of the next day and the change on
// that day, so that dividends make no difference.
void Trend::addClosesBackwards (const std::vector<v1::HisQuote>& finishedDays, double newestClose)
{
    const size_t daysWanted = mostDays - closes.size();
    closes.push_back (newestClose);
    for (const auto& day : finishedDays | std::views::reverse | std::views::take (daysWanted))
    {
        firstDay = day.time;
        closes.push_back (closeBefore (day, closes.back()));
    }

    // The close before `firstDay` only counts if there are fewer than 60 others.
    if (closes.size() > mostDays)
        closes.pop_back();
}

// Counts for how many days in a row, up to the latest one, a price has risen or fallen. After three days of rises,
// `streak` is 3, after three days of falls -3, and after a day without change 0.
void Trend::findStreak (double latestChange)
{
    // The latest day decides whether rises or falls are counted. If the price hasn't changed on this day,
    // `latestChange` is exactly 0, while the last two `closes` may differ by a rounding error.
    const int direction = directionOf (latestChange);
    if (direction == 0)
        return;

    // Go back to the latest day on which the price didn't move in this direction, as `closes` tell.
    for (size_t day = closes.size() - 1; day > 0; --day)
    {
        const double changeOfDay = closes[day] - closes[day - 1];
        if (directionOf (changeOfDay) != direction)
            break;
        streak += direction;
    }
}

// Counts for how many days in a row the price of a share has moved as far as the exchange allows in a day, such as 10
// percent. Days at the upper limit are counted above 0, days at the lower limit below 0.
void Trend::countDaysAtLimit (const std::vector<v1::HisQuote>& finishedDays, const v1::ObjInfo& share, const TradeAt& latestTrade)
{
    // 1: at the upper limit, -1: at the lower one, 0: at neither.
    const int limit = latestTrade.limitReached;
    if (limit == 0)
        return;

    // As long as the latest day isn't over, it isn't among `finishedDays`, so it is counted here.
    if (! latestTrade.isDayOver())
        daysAtLimit += limit;

    // Go back to the latest day that didn't end at this limit.
    for (const auto& day : finishedDays | std::views::reverse)
    {
        if (findLimitReached (day, share) != limit)
            break;
        daysAtLimit += limit;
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
