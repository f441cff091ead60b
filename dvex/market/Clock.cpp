#include "Clock.h"

#include <algorithm>

#include "Calendar.h"

namespace market
{
static double withinLimits (double speed) { return std::clamp (speed, 0.0, 100000.0); }

// The exchange's clock begins at `start`. 0 stands for 10:30 of the latest trading day.
Clock::Clock (int64_t start, double newSpeed) : timeWhenSet (start), speed (withinLimits (newSpeed))
{
    if (start == 0)
    {
        const auto computerTime = std::chrono::duration_cast<std::chrono::seconds> (std::chrono::system_clock::now().time_since_epoch()).count();
        const int latestTradingDay = std::max (0, tradingDayNumber (computerTime));
        timeWhenSet = midnightOf (latestTradingDay) + 10 * 3600 + 30 * 60;
    }
    constexpr size_t daysNeeded = 300;                   // of history before the present day, and of days to come
    const auto& days = allTradingDays();
    timeWhenSet = std::clamp (timeWhenSet, days[daysNeeded] + clock_times::dayChange, days[days.size() - daysNeeded]);
}

// The time at the exchange, for a caller that has locked the clock. It stands still after the close of the last trading day that is known.
int64_t Clock::nowLocked() const
{
    const auto secondsSinceSet = std::chrono::duration<double> (std::chrono::steady_clock::now() - computerTimeWhenSet).count();
    return std::min (timeWhenSet + static_cast<int64_t> (secondsSinceSet * speed), allTradingDays().back() + clock_times::close);
}

int64_t Clock::now() const
{
    std::lock_guard lock (mutex);
    return nowLocked();
}

// Sets the exchange's clock to a later time, and may change its speed. An earlier time is ignored: the clock never goes back.
void Clock::move (int64_t time, std::optional<double> newSpeed)
{
    std::lock_guard lock (mutex);
    timeWhenSet = std::max (time, nowLocked());
    computerTimeWhenSet = std::chrono::steady_clock::now();
    if (newSpeed)
        speed = withinLimits (*newSpeed);
}

// Which trading day the quotes speak of at a time, and how far trade has come on that day.
Present presentAt (int64_t time)
{
    Present present;
    present.time = time;
    present.day = std::max (0, tradingDayNumber (time - clock_times::dayChange));        // in the early morning still the day before
    present.midnight = midnightOf (present.day);
    present.progress = progressAt (present.midnight, time);
    const auto secondsAfterHours = time - present.midnight - clock_times::afterHoursStart;
    if (secondsAfterHours >= 0)
        present.afterHoursMinutes = static_cast<int> (std::min<int64_t> (afterHoursMinutes, secondsAfterHours / 60 + 1));        // that have begun
    return present;
}
} // namespace market
