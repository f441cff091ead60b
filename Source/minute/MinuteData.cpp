#include "minute/MinuteData.h"

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Securities.h"

namespace
{
constexpr std::array mainIndices { "SH000001", "SZ399001", "SZ399006", "SH000688" };
constexpr int afterHoursStart = 1505;

// Reads minutes of trading. The exchange sends separate figures for trading after hours, which are added here. Unknown figures are below 0.
Min_Data::Minutes readMinutes (const norvek::GluedMinChart& chart)
{
    auto minutes = IMinStock::to_min (chart);
    for (auto& minute : minutes)
    {
        minute.volume += std::max<int64_t> (minute.afterHoursVolume, 0);
        minute.amount += std::max (minute.afterHoursAmount, 0.0);
    }
    return minutes;
}

// Adds the newest minutes of a day to those that are here. Each minute holds a price and what was traded. Some may be
// here already with older figures, and are replaced.
void updateMinutes (Min_Data::Minutes& minutes, const Min_Data::Minutes& newMinutes)
{
    if (newMinutes.empty())
        return;
    const auto firstReplaced = std::ranges::lower_bound (minutes, newMinutes.front().time, {}, &v1::HisQuote::time);
    minutes.erase (firstReplaced, minutes.end());
    minutes.insert (minutes.end(), newMinutes.begin(), newMinutes.end());
}
}

static bool isWithin (const Min_Data::Minutes& day, int64_t time) { return ! day.empty() && time >= day.front().time && time <= day.back().time; }
bool isAfterHours (int64_t time) { return getBeijingTimeOfDay (time) >= afterHoursStart; }

void Min_Data::setCode (const juce::String& code) { show ({ .code = code, .numDays = choice.numDays }); }

// Shows that day alone. Today is the live day, which gets new minutes.
void Min_Data::setCodeForDate (const juce::String& code, int yyyymmdd)
{
    const bool isToday = yyyymmdd == getBeijingDate (dvex::marketTime());
    show (isToday ? Choice { .code = code } : Choice { .code = code, .pastDate = yyyymmdd });
}

void Min_Data::setDays (int count)
{
    if (count >= 1 && count <= maxDays)
        show ({ .code = choice.code, .numDays = count });
}

// Shows another security, another day or another number of days.
void Min_Data::show (const Choice& newChoice)
{
    if (newChoice == choice)
        return;
    const bool onlyNumberOfDaysChanges = newChoice.code == choice.code && newChoice.pastDate == choice.pastDate;
    choice = newChoice;
    if (onlyNumberOfDaysChanges)
        requestMissingDays();
    else
        startAgain();
    refreshShownDays();
}

// The minute chart shows the prices of a share on a day, minute by minute. This drops all that is loaded, and
// asks for the minutes of the chosen share and day.
void Min_Data::startAgain()
{
    // From now on, no more new minutes come for the former choice.
    liveMinutes = nullptr;
    forgetDays();

    // If the chart says that the former day has no minutes, this notice disappears.
    reportWhetherEmpty (false);

    // The minutes of the present day come by a subscription, those of past days by requests.
    info = findSecurity (choice.code);
    subscribeIfActive();
    requestMissingDays();
}

// The minute chart shows the prices of a share on a day, minute by minute. If it is the present day, this subscribes to
// its minutes: new ones come as long as `liveMinutes` exists.
void Min_Data::subscribeIfActive()
{
    // A chart that is out of sight isn't active.
    if (active && choice.isLiveDay() && isKnownSecurity())
        liveMinutes = std::make_unique<LiveObject<IMinStock>> (info.code, [this] (const auto& newMinutes) { liveArrived (newMinutes); },
                                                               [this] { reportFailure(); });
}

// The chart that shows these data has come into sight, and so is active, or it is out of sight now. Then it needs no
// new prices from the exchange.
void Min_Data::setActive (bool isActive)
{
    if (active == isActive)
        return;
    active = isActive;

    // `liveMinutes` is the subscription to new prices. Deleting it ends the subscription.
    liveMinutes = nullptr;
    subscribeIfActive();
}

void Min_Data::forgetDays()
{
    requestNumber = requests.startNew();                 // answers to earlier requests are ignored from now on
    retry.cancel();
    days.clear();
    datesWithMinutes.clear();
    requestedDates.clear();
    areDatesRequested = isFailing = false;
    liveDate = firstShownDate = 0;
    previousClose = 0;
}

// The minute chart shows the prices of a day, minute by minute. These couldn't be loaded. The program asks for them
// again and again, but only the first failure is reported.
void Min_Data::reportFailure()
{
    if (isFailing)
        return;
    isFailing = true;

    // The listener finds out by hasFailed() what has changed.
    if (listener != nullptr)
        listener->minDataChanged();
}

// Tells the listener whether the chart is empty. Despite its name, minDataEmpty gets false for an empty chart.
void Min_Data::reportWhetherEmpty (bool isEmpty)
{
    if (listener != nullptr)
        listener->minDataEmpty (! isEmpty);
}

// The connection to the exchange is back. The minute chart, which shows the prices of a day
// minute by minute, asks for all that is missing.
void Min_Data::reload()
{
    // Without a connection, the share may have been unknown. Then its minutes are asked for from the beginning.
    const bool wasUnknown = liveMinutes != nullptr && ! liveMinutes->isKnownToLibrary();
    if (wasUnknown)
        startAgain();
    else
        requestMissingDays();
}

// Takes over new minutes of the current day, each with its price and what was traded. The exchange sends them while the
// day goes on.
void Min_Data::liveArrived (const norvek::GluedMinChart& chart)
{
    // Without a code, the message has no data.
    const auto head = IMinStock::to_minhead (chart);
    if (head.code.empty())
        return;

    // When another day has begun, the chart starts anew.
    const int date = getBeijingDate (head.time);
    const bool isNewDay = date != liveDate;
    if (isNewDay)
        forgetDays();
    liveDate = date;

    // This is the last price of the day before, with which the chart compares all others. It may not be known yet.
    if (head.previousClose > 0)
        previousClose = head.previousClose;
    updateMinutes (days[date], readMinutes (chart));

    // The chart may show some days before the current one, too.
    requestMissingDays();
    refreshShownDays();
}

// Asks the exchange for prices that the chart still needs. It shows either a past day alone, or the live day (the
// current one) with some days before it. The prices of the live day come without asking.
void Min_Data::requestMissingDays()
{
    if (! choice.isLiveDay())
        return requestIfMissing (choice.pastDate);

    // A security isn't traded on every day. So ask for the dates first: when they have come, this function runs again.
    if (datesWithMinutes.empty())
        return requestDatesWithMinutes();
    for (const int date : getEarlierDates())
        requestIfMissing (date);
}

// Asks the exchange on which days a security was traded, as a chart can show several of these days side by side.
void Min_Data::requestDatesWithMinutes()
{
    // The chart shows the live day, whose trades are still coming in, and the days before it. Until the exchange has
    // sent the date of the live day, the program can't tell which days these are.
    const bool showsSeveralDays = choice.numDays > 1, isLiveDayKnown = liveDate != 0;
    if (! showsSeveralDays || ! isLiveDayKnown || areDatesRequested)
        return;
    areDatesRequested = true;

    // datesArrived() gets the answer. `requestNumber` changes when the user chooses another security or day, and when a
    // new trading day begins: an answer to a request with an older number is ignored.
    auto whenArrived = toMessageThread (*this, [number = requestNumber] (auto& self, const std::string&, const auto& dates)
    {
        if (self.requests.isLatest (number))
            self.datesArrived (dates);
    });
    IMinStock::tradeCalendar (info.code, std::move (whenArrived));
}

// The exchange has told on which days the security of the chart was traded. Now the chart can ask for the prices of the
// days that it shows.
void Min_Data::datesArrived (const std::vector<std::string>& dates)
{
    // An empty answer means that the exchange couldn't tell.
    if (dates.empty())
        return requestDatesLater();

    // The dates are texts such as "20240510", and are kept as numbers.
    for (const auto& date : dates)
        datesWithMinutes.push_back (juce::String (date).getIntValue());
    requestMissingDays();
}

// Asks the exchange for the minutes of a past day: the price and the volume of each minute. Does nothing if they are
// here or on their way already.
void Min_Data::requestIfMissing (int date)
{
    if (days.contains (date) || requestedDates.contains (date) || ! isKnownSecurity())
        return;
    requestedDates.insert (date);

    // pastArrived() gets the answer. `requestNumber` changes when the user chooses another security or day, and when a
    // new trading day begins: an answer to a request with an older number is ignored.
    auto whenArrived = toMessageThread (*this, [number = requestNumber, date] (auto& self, const auto& chart, auto status)
    {
        if (self.requests.isLatest (number))
            self.pastArrived (date, chart, status);
    });
    IMinStock::getHisMin (info.code, std::to_string (date), std::move (whenArrived));
}

// The exchange has answered a request for the minutes of a past day: the price and the volume of each minute. The chart
// shows the day alone, or beside the live day, whose trades are still coming in.
void Min_Data::pastArrived (int date, const norvek::GluedMinChart& chart, dvex::getter_indicator status)
{
    // No answer is awaited any more for this day, so it may be requested again.
    requestedDates.erase (date);
    if (status == dvex::getter_indicator::failed)
    {
        // After a pause, `retry` requests all days that are still missing. The pause gets longer with each failure.
        retry.schedule();
        return reportFailure();
    }
    retry.resetPause();
    days[date] = readMinutes (chart);

    // The chart compares all prices with `previousClose`, the last price before the live day. Without a live day, this
    // is the last price before the day that has arrived.
    const bool isShownAlone = ! isShowingLiveDay();
    if (isShownAlone)
    {
        previousClose = IMinStock::to_minhead (chart).previousClose;
        reportWhetherEmpty (days[date].empty());
    }
    refreshShownDays();
}

// Finds the days that the chart is to show beside the live day, which is the current one. The newest comes first. Dates
// are numbers such as 20240105.
std::vector<int> Min_Data::getEarlierDates() const
{
    // The live day is one of the wanted days.
    const int mostEarlierDates = choice.numDays - 1;

    // `datesWithMinutes` also begins with the newest day, so the latest ones are taken.
    std::vector<int> earlierDates;
    for (const int date : datesWithMinutes)
        if (date < liveDate && (int) earlierDates.size() < mostEarlierDates)
            earlierDates.push_back (date);
    return earlierDates;
}

// How many of the wanted days the exchange has. Until it has said so, all of them count.
int Min_Data::countDaysToShow() const { return datesWithMinutes.empty() ? choice.numDays : (int) getEarlierDates().size() + 1; }

// Updates the chart after a change of its days or their minutes.
void Min_Data::refreshShownDays()
{
    firstShownDate = findFirstShownDate();
    updateRange();
    if (listener != nullptr)
        listener->minDataChanged();
}

// The earliest day that the chart can show without a gap between its days.
int Min_Data::findFirstShownDate() const
{
    int firstDate = isShowingLiveDay() ? liveDate : choice.pastDate;
    for (const int earlierDate : getEarlierDates())
    {
        if (! days.contains (earlierDate))
            return firstDate;
        firstDate = earlierDate;
    }
    return firstDate;
}

// Finds the range of prices for the axis of the minute chart, which shows the prices of a day minute by minute. In its
// middle stands the previous close: the last price of the day before.
void Min_Data::updateRange()
{
    range = {};

    // Until the previous close is known, there is no range.
    if (previousClose <= 0)
        return;

    for (const auto& [date, minutes] : getShownDays())
        for (const auto& minute : minutes)
            range.include (minute.price);

    // Before the first price of the day, the axis has room for all that the exchange allows, such as 10% up and down.
    if (range.isSet())
        range = range.symmetricAround (previousClose);
    else
        range = { .max = previousClose * (1 + info.changeLimit()), .min = previousClose * (1 - info.changeLimit()) };
}

bool Min_Data::isMainIndex() const { return std::ranges::find (mainIndices, info.code) != mainIndices.end(); }

// Finds the minute to which a time belongs, with its price and volume. The time may also be `latestMinute`.
// Returns null if no day on show has this time.
const v1::HisQuote* Min_Data::getRecordAt (int64_t time) const
{
    if (isLatestWanted (time))
        return getLatestRecord();
    for (const auto& [date, minutes] : getShownDays())
        if (isWithin (minutes, time))
        {
            const auto firstLaterMinute = std::ranges::upper_bound (minutes, time, {}, &v1::HisQuote::time);
            return &*std::prev (firstLaterMinute);
        }
    return nullptr;
}

const v1::HisQuote* Min_Data::getLatestRecord() const
{
    for (const auto& [date, minutes] : std::views::reverse (getShownDays()))
        if (! minutes.empty())
            return &minutes.back();
    return nullptr;
}

const v1::HisQuote* Min_Data::getRecordAtOrLatest (int64_t time) const
{
    const auto* record = getRecordAt (time);
    return record != nullptr ? record : getLatestRecord();
}

// Tells when shares are traded at the exchange: before and after a lunch break. Each period has a beginning
// and an end, written as numbers such as 930 for 9:30.
std::vector<std::pair<int, int>> Min_Data::getTradingPeriods() const
{
    std::vector<std::pair<int, int>> periods { { 930, 1130 }, { 1300, 1500 } };

    // Some shares (isSciTechInno) are also traded after the close. Charts of several days leave this out.
    if (info.isSciTechInno() && getNumShownDays() == 1)
        periods.emplace_back (afterHoursStart, 1530);
    return periods;
}
