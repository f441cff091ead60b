#include "minute/MinuteData.h"

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Securities.h"

namespace
{
constexpr std::array mainIndices { "SH000001", "SZ399001", "SZ399006", "SH000688" };
constexpr int afterHoursStart = 1505;

// The trading after hours counts, too.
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

void Min_Data::setCode (const juce::String& code) { show ({ code, 0, choice.days }); }
void Min_Data::setCodeForDate (const juce::String& code, int yyyymmdd)
{
    const bool today = yyyymmdd == getBeijingDate (dvex::marketTime());
    show ({ code, today ? 0 : yyyymmdd, 1 });
}

void Min_Data::setDays (int count)
{
    if (count >= 1 && count <= maxDays)
        show ({ choice.code, 0, count });
}

void Min_Data::show (const Choice& newChoice)
{
    if (newChoice == choice)
        return;

    const bool sameLiveDay = newChoice.code == choice.code && newChoice.date == 0 && choice.date == 0;
    choice = newChoice;
    if (sameLiveDay)
        loadMissing();
    else
        startAgain();
    changed();
}

void Min_Data::startAgain()
{
    live = nullptr;
    forget();
    if (std::exchange (noticeShown, false) && listener != nullptr)
        listener->minDataEmpty (true);

    info = findSecurity (choice.code);
    if (info.code.empty())
        return;
    if (choice.date != 0)
        request (choice.date);
    else
        subscribe();
}

void Min_Data::subscribe()
{
    if (active && choice.date == 0 && ! info.code.empty())
        live = std::make_unique<LiveObject<IMinStock>> (info.code, [this] (const auto& chart) { liveArrived (chart); }, [this] { fail(); });
}

void Min_Data::setActive (bool isActive)
{
    if (std::exchange (active, isActive) == isActive)
        return;
    live = nullptr;
    subscribe();
}

void Min_Data::forget()
{
    requestNumber = requests.startNew();
    retry.cancel();
    days.clear();
    calendar.clear();
    calendarAsked = isFailing = false;
    asked.clear();
    liveDate = firstShown = 0;
    previousClose = 0;
}

void Min_Data::fail()
{
    if (! std::exchange (isFailing, true) && listener != nullptr)
        listener->minDataChanged();
}

void Min_Data::reload()
{
    if (live != nullptr && ! live->isKnownToLibrary())
        startAgain();
    loadMissing();
}

void Min_Data::liveArrived (const norvek::GluedMinChart& chart)
{
    const auto head = IMinStock::to_minhead (chart);
    if (head.code.empty())
        return;

    const int date = getBeijingDate (head.time);
    if (date != liveDate)                                                        // the first answer, or a new day
        forget();
    liveDate = date;
    if (head.previousClose > 0)
        previousClose = head.previousClose;

    auto& minutes = days[date];
    const auto arrived = readMinutes (chart);
    if (! arrived.empty())
        minutes.erase (std::ranges::lower_bound (minutes, arrived.front().time, {}, &v1::HisQuote::time), minutes.end());
    minutes.insert (minutes.end(), arrived.begin(), arrived.end());
    loadMissing();
    changed();
}

// Asks for what is wanted, not there and not on its way.
void Min_Data::loadMissing()
{
    if (choice.date != 0)
    {
        if (! days.contains (choice.date) && ! asked.contains (choice.date) && ! info.code.empty())
            request (choice.date);
        return;
    }
    if (choice.days == 1 || liveDate == 0)
        return;

    if (calendar.empty())
    {
        if (! std::exchange (calendarAsked, true))
            IMinStock::tradeCalendar (info.code, toMessageThread (*this, [number = requestNumber] (auto& self, const std::string&, const auto& dates)
            {
                if (! self.requests.isLatest (number))
                    return;
                self.calendarAsked = false;
                for (const auto& date : dates)
                    self.calendar.push_back (juce::String (date).getIntValue());
                if (dates.empty())
                    self.retry.schedule();
                else
                    self.loadMissing();
            }));
        return;
    }
    for (const int date : getEarlierDates())
        if (! days.contains (date) && ! asked.contains (date))
            request (date);
}

void Min_Data::request (int date)
{
    asked.insert (date);
    auto arrived = toMessageThread (*this, [number = requestNumber, date] (auto& self, const auto& chart, auto status)
    {
        if (self.requests.isLatest (number))
            self.pastArrived (date, chart, status);
    });
    IMinStock::getHisMin (info.code, std::to_string (date), std::move (arrived));
}

void Min_Data::pastArrived (int date, const norvek::GluedMinChart& chart, dvex::getter_indicator status)
{
    asked.erase (date);
    if (status == dvex::getter_indicator::failed)
    {
        retry.schedule();
        return fail();
    }
    retry.resetPause();
    const auto head = IMinStock::to_minhead (chart);
    const auto& minutes = days[date] = readMinutes (chart);
    if (choice.date != 0)
    {
        previousClose = head.previousClose;
        if (minutes.empty() && ! std::exchange (noticeShown, true) && listener != nullptr)
            listener->minDataEmpty (false);
    }
    changed();
}

std::vector<int> Min_Data::getEarlierDates() const
{
    std::vector<int> dates;
    for (const int date : calendar)
        if (date < liveDate && (int) dates.size() < choice.days - 1)
            dates.push_back (date);
    return dates;
}

int Min_Data::getAvailableDays() const { return calendar.empty() ? choice.days : (int) getEarlierDates().size() + 1; }

void Min_Data::changed()
{
    // No gap between days: one that is missing hides those before it until it comes.
    firstShown = choice.date != 0 ? choice.date : liveDate;
    for (const int date : getEarlierDates())
        if (days.contains (date))
            firstShown = date;
        else
            break;

    updateRange();
    if (listener != nullptr)
        listener->minDataChanged();
}

void Min_Data::updateRange()
{
    range = {};
    if (previousClose <= 0)
        return;
    for (const auto& [date, minutes] : getShownDays())
        for (const auto& minute : minutes)
            range.include (minute.price);
    if (range.isSet())
        range = range.evenAround (previousClose);
    else                                                 // no prices yet: all that the day allows
        range = { previousClose * (1 + info.changeLimit()), previousClose * (1 - info.changeLimit()) };
}

bool Min_Data::isMainIndex() const { return std::ranges::find (mainIndices, info.code) != mainIndices.end(); }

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
    return time == -1 ? latest : nullptr;
}

std::vector<std::pair<int, int>> Min_Data::getTradingPeriods() const
{
    std::vector<std::pair<int, int>> periods { { 930, 1130 }, { 1300, 1500 } };
    if (info.isSciTechInno() && getNumShownDays() == 1)
        periods.emplace_back (afterHoursStart, 1530);
    return periods;
}
