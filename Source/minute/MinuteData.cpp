#include "minute/MinuteData.h"

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Securities.h"

namespace
{
constexpr std::array mainIndices { "SH000001", "SZ399001", "SZ399006", "SH000688" };
constexpr int afterHoursStart = 1505;

// The volume and amount of a minute take in its trading after hours, which the exchange gives apart. Unknown figures are below 0.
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
}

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

void Min_Data::show (const Choice& newChoice)
{
    if (newChoice == choice)
        return;

    const bool onlyNumberOfDaysChanges = newChoice.code == choice.code && newChoice.isLiveDay() && choice.isLiveDay();
    choice = newChoice;
    if (onlyNumberOfDaysChanges)
        requestMissingDays();
    else
        startAgain();
    daysChanged();
}

// Drops all minutes and asks for those of the chosen security and day.
void Min_Data::startAgain()
{
    liveMinutes = nullptr;
    forgetDays();
    showNoMinutesNotice (false);

    info = findSecurity (choice.code);
    if (! isKnownSecurity())
        return;
    if (choice.isLiveDay())
        subscribeIfActive();
    else
        requestDay (choice.pastDate);
}

void Min_Data::subscribeIfActive()
{
    if (active && choice.isLiveDay() && isKnownSecurity())
        liveMinutes = std::make_unique<LiveObject<IMinStock>> (info.code, [this] (const auto& chart) { liveArrived (chart); },
                                                               [this] { reportFailure(); });
}

// A chart that is out of sight isn't active: it gets no live minutes.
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

// The listener hears of the first failure only. Minutes that couldn't be had are asked for again meanwhile.
void Min_Data::reportFailure()
{
    if (isFailing)
        return;
    isFailing = true;
    if (listener != nullptr)
        listener->minDataChanged();
}

// The listener tells the user that the chosen past day has no minutes, until something else is chosen.
void Min_Data::showNoMinutesNotice (bool isShown)
{
    if (isNoMinutesNoticeShown == isShown)
        return;
    isNoMinutesNoticeShown = isShown;
    if (listener != nullptr)
        listener->minDataEmpty (! isShown);              // true takes the notice away
}

// The connection is back. Without it, the library may not have known the security, which is asked for anew then.
void Min_Data::reload()
{
    if (liveMinutes != nullptr && ! liveMinutes->isKnownToLibrary())
        startAgain();
    requestMissingDays();
}

// The first message holds all minutes of the day so far. Later ones hold the newest minutes, which replace those that are there.
void Min_Data::liveArrived (const norvek::GluedMinChart& chart)
{
    const auto head = IMinStock::to_minhead (chart);
    if (head.code.empty())
        return;

    const int date = getBeijingDate (head.time);
    if (date != liveDate)                                // the first message, or a new day has begun
        forgetDays();
    liveDate = date;
    if (head.previousClose > 0)
        previousClose = head.previousClose;

    auto& minutes = days[date];
    const auto arrived = readMinutes (chart);
    if (! arrived.empty())
        minutes.erase (std::ranges::lower_bound (minutes, arrived.front().time, {}, &v1::HisQuote::time), minutes.end());
    minutes.insert (minutes.end(), arrived.begin(), arrived.end());
    requestMissingDays();
    daysChanged();
}

// Asks for the days that are wanted, but neither there nor on their way.
void Min_Data::requestMissingDays()
{
    if (! choice.isLiveDay())
    {
        if (isMissing (choice.pastDate) && isKnownSecurity())
            requestDay (choice.pastDate);
        return;
    }

    if (choice.numDays == 1 || liveDate == 0)            // no other day is wanted, or the live one hasn't come yet
        return;
    if (datesWithMinutes.empty())
        return requestDatesWithMinutes();                // its answer leads back here
    for (const int date : getEarlierDates())
        if (isMissing (date))
            requestDay (date);
}

// Asks on which days the security was traded.
void Min_Data::requestDatesWithMinutes()
{
    if (areDatesRequested)
        return;
    areDatesRequested = true;

    IMinStock::tradeCalendar (info.code, toMessageThread (*this, [number = requestNumber] (auto& self, const std::string&, const auto& dates)
    {
        if (! self.requests.isLatest (number))           // something else was chosen meanwhile
            return;
        self.areDatesRequested = false;
        for (const auto& date : dates)
            self.datesWithMinutes.push_back (juce::String (date).getIntValue());
        if (dates.empty())
            self.retry.schedule();
        else
            self.requestMissingDays();
    }));
}

void Min_Data::requestDay (int date)
{
    requestedDates.insert (date);
    auto whenArrived = toMessageThread (*this, [number = requestNumber, date] (auto& self, const auto& chart, auto status)
    {
        if (self.requests.isLatest (number))
            self.pastArrived (date, chart, status);
    });
    IMinStock::getHisMin (info.code, std::to_string (date), std::move (whenArrived));
}

// The minutes of a past day have come, or the exchange has refused them.
void Min_Data::pastArrived (int date, const norvek::GluedMinChart& chart, dvex::getter_indicator status)
{
    requestedDates.erase (date);
    if (status == dvex::getter_indicator::failed)
    {
        retry.schedule();
        return reportFailure();
    }

    retry.resetPause();
    days[date] = readMinutes (chart);
    if (! choice.isLiveDay())                            // this day stands alone
    {
        previousClose = IMinStock::to_minhead (chart).previousClose;
        if (days[date].empty())
            showNoMinutesNotice (true);
    }
    daysChanged();
}

// The latest trading days before the live one, as many as the chart is to show beside it. The newest comes first.
std::vector<int> Min_Data::getEarlierDates() const
{
    std::vector<int> earlierDates;
    for (const int date : datesWithMinutes)              // the newest first
        if (date < liveDate && (int) earlierDates.size() < choice.numDays - 1)
            earlierDates.push_back (date);
    return earlierDates;
}

// How many of the wanted days the exchange has. Until it has said so, all of them count.
int Min_Data::getAvailableDays() const { return datesWithMinutes.empty() ? choice.numDays : (int) getEarlierDates().size() + 1; }

// The days on show have no gap: when the minutes of one day are missing, the days before it aren't shown either until they come.
void Min_Data::daysChanged()
{
    firstShownDate = choice.isLiveDay() ? liveDate : choice.pastDate;
    for (const int date : getEarlierDates())             // the newest first
    {
        if (! days.contains (date))
            break;
        firstShownDate = date;
    }

    updateRange();
    if (listener != nullptr)
        listener->minDataChanged();
}

// The range of the price axis, with the previous close in its middle.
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
    else                                                 // no prices yet: all that the day allows
        range = { previousClose * (1 + info.changeLimit()), previousClose * (1 - info.changeLimit()) };
}

bool Min_Data::isMainIndex() const { return std::ranges::find (mainIndices, info.code) != mainIndices.end(); }

// The minute at that time, or the one before it on the same day. Null: no day on show has that time.
const v1::HisQuote* Min_Data::getRecordAt (int64_t time) const
{
    const v1::HisQuote* latest = nullptr;
    for (const auto& [date, minutes] : getShownDays())
    {
        if (minutes.empty())
            continue;
        latest = &minutes.back();
        if (time >= minutes.front().time && time <= minutes.back().time)
            return &*std::prev (std::ranges::upper_bound (minutes, time, {}, &v1::HisQuote::time));
    }
    return time == latestMinute ? latest : nullptr;
}

const v1::HisQuote* Min_Data::getRecordAtOrLatest (int64_t time) const
{
    const auto* record = getRecordAt (time);
    return record != nullptr ? record : getRecordAt (latestMinute);
}

// Beginning and end of each period, such as 930 for 09:30. Only the STAR market trades after hours; several days side by side omit that.
std::vector<std::pair<int, int>> Min_Data::getTradingPeriods() const
{
    std::vector<std::pair<int, int>> periods { { 930, 1130 }, { 1300, 1500 } };
    if (info.isSciTechInno() && getNumShownDays() == 1)
        periods.emplace_back (afterHoursStart, 1530);
    return periods;
}
