#include "Clock.h"

#include <algorithm>
#include <ctime>

#include "Calendar.h"

namespace market
{
static double withinLimits (double speed) { return std::clamp (speed, 0.0, 100000.0); }

// 10:30 on the latest trading day.
static int64_t latestMorning()
{
    const int latestTradingDay = std::max (0, tradingDayNumber (std::time (nullptr)));
    return midnightOf (latestTradingDay) + 10 * 3600 + 30 * 60;
}

// The simulated exchange's clock begins at `start`; 0 stands for 10:30 on the latest trading day. There must be some trading days before and after.
Clock::Clock (int64_t start, double newSpeed) : speed (withinLimits (newSpeed))
{
    constexpr size_t daysNeeded = 300;
    const auto& days = allTradingDays();
    const auto earliest = days[daysNeeded] + clock_times::dayChange;
    const auto latest = days[days.size() - daysNeeded];
    timeWhenSet = std::clamp (start == 0 ? latestMorning() : start, earliest, latest);
}

// The time at the simulated exchange, for a caller that has locked the clock. It stands still after the close of the last trading day that is known.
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

// Sets the simulated exchange's clock to a later time, and may change its speed. An earlier time is ignored: the clock never goes back.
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
    present.day = std::max (0, tradingDayNumber (time - clock_times::dayChange));        // until 9:00, it is still the day before
    present.midnight = midnightOf (present.day);
    present.progress = progressAt (present.midnight, time);
    const auto secondsAfterHours = time - present.midnight - clock_times::afterHoursStart;
    present.afterHoursMinutes = static_cast<int> (std::clamp<int64_t> ((secondsAfterHours + 60) / 60, 0, afterHoursMinutes));    // that have begun
    return present;
}
} // namespace market
