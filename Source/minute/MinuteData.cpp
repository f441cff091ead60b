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

// Adds the newest minutes of a day, in place of older versions of the same minutes.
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

// Drops all minutes and asks for those of the chosen security and day.
void Min_Data::startAgain()
{
    liveMinutes = nullptr;
    forgetDays();
    reportWhetherEmpty (false);                          // the chart may still say that the former day has no minutes
    info = findSecurity (choice.code);
    subscribeIfActive();
    requestMissingDays();
}

// Subscribes to the minutes of the live day. A chart that is out of sight isn't active.
void Min_Data::subscribeIfActive()
{
    if (active && choice.isLiveDay() && isKnownSecurity())
        liveMinutes = std::make_unique<LiveObject<IMinStock>> (info.code, [this] (const auto& chart) { liveArrived (chart); },
                                                               [this] { reportFailure(); });
}

// A chart that is out of sight isn't active: its subscription to the live day ends.
void Min_Data::setActive (bool isActive)
{
    if (active == isActive)
        return;
    active = isActive;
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

// Tells the listener that minutes couldn't be loaded. Only the first failure is reported.
void Min_Data::reportFailure()
{
    if (isFailing)
        return;
    isFailing = true;
    if (listener != nullptr)
        listener->minDataChanged();                      // the listener learns the reason from hasFailed()
}

// Tells the listener whether the chart is empty. Despite its name, minDataEmpty gets false for an empty chart.
void Min_Data::reportWhetherEmpty (bool isEmpty)
{
    if (listener != nullptr)
        listener->minDataEmpty (! isEmpty);
}

// The connection is back. While there was none, the library may not have known the security: its minutes are asked for anew.
void Min_Data::reload()
{
    const bool wasUnknown = liveMinutes != nullptr && ! liveMinutes->isKnownToLibrary();
    if (wasUnknown)
        startAgain();
    else
        requestMissingDays();
}

// Adds new minutes of the current day to the chart.
void Min_Data::liveArrived (const norvek::GluedMinChart& chart)
{
    const auto head = IMinStock::to_minhead (chart);
    if (head.code.empty())
        return;
    const int date = getBeijingDate (head.time);
    const bool isNewDay = date != liveDate;
    if (isNewDay)
        forgetDays();
    liveDate = date;
    if (head.previousClose > 0)
        previousClose = head.previousClose;
    updateMinutes (days[date], readMinutes (chart));
    requestMissingDays();
    refreshShownDays();
}

// Asks for the minutes of the chosen past day, or of the days that are to stand beside the live day.
void Min_Data::requestMissingDays()
{
    if (! choice.isLiveDay())
        requestIfMissing (choice.pastDate);
    else if (datesWithMinutes.empty())
        requestDatesWithMinutes();
    else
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

// The trading days that the chart is to show beside the live day. The newest day comes first.
std::vector<int> Min_Data::getEarlierDates() const
{
    std::vector<int> earlierDates;
    for (const int date : datesWithMinutes)              // the newest first
        if (date < liveDate && (int) earlierDates.size() < choice.numDays - 1)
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

// The range of the price axis, with the previous close in its middle. Before the first price, it takes in all prices that the day allows.
void Min_Data::updateRange()
{
    range = {};
    if (previousClose <= 0)
        return;
    for (const auto& [date, minutes] : getShownDays())
        for (const auto& minute : minutes)
            range.include (minute.price);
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

// Beginning and end of each period, such as 930 for 09:30. Only the STAR market trades after hours, which charts of several days leave out.
std::vector<std::pair<int, int>> Min_Data::getTradingPeriods() const
{
    std::vector<std::pair<int, int>> periods { { 930, 1130 }, { 1300, 1500 } };
    if (info.isSciTechInno() && getNumShownDays() == 1)
        periods.emplace_back (afterHoursStart, 1530);
    return periods;
}
