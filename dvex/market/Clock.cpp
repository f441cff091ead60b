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

// Sets the clock of the simulated exchange to `start` or, if this is 0, to 10:30 on the latest trading day. The
// exchange only knows the trading days of some years, so the clock starts well within them.
Clock::Clock (int64_t start, double newSpeed) : speed (withinLimits (newSpeed))
{
    // A trading day is known by its number in the list of all trading days.
    constexpr int daysOfPast = 300, daysOfFuture = 300;
    const int firstDay = daysOfPast, lastDay = static_cast<int> (allTradingDays().size()) - daysOfFuture;

    // The exchange begins to show a new day at 9:00. Before that, it would still show the day before `firstDay`.
    const auto earliest = midnightOf (firstDay) + clock_times::dayChange;
    const auto latest = midnightOf (lastDay);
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

// Moves the simulated exchange's clock forward, and may change its speed.
void Clock::move (int64_t newTime, std::optional<double> newSpeed)
{
    std::lock_guard lock (mutex);
    timeWhenSet = std::max (newTime, nowLocked());
    computerTimeWhenSet = std::chrono::steady_clock::now();
    if (newSpeed)
        speed = withinLimits (*newSpeed);
}

// Tells which trading day the simulated exchange shows at a time, and how far trade has come on that day.
Present presentAt (int64_t time)
{
    Present present { .time = time };

    // A new day begins at 9:00. Until then, the exchange still shows the trading day before.
    present.day = std::max (0, tradingDayNumber (time - clock_times::dayChange));
    present.midnight = midnightOf (present.day);
    present.progress = progressAt (present.midnight, time);

    // Some shares are traded for some more minutes after the close. The running one counts, too.
    const auto secondsAfterHours = time - (present.midnight + clock_times::afterHoursStart);
    const auto minutesBegun = secondsAfterHours < 0 ? 0 : secondsAfterHours / 60 + 1;
    present.afterHoursMinutes = static_cast<int> (std::min<int64_t> (minutesBegun, afterHoursMinutesPerDay));
    return present;
}
} // namespace market
