#include "Clock.h"

#include <algorithm>

#include "Calendar.h"

namespace market
{
Clock::Clock (int64_t start, double newSpeed) : base (start), speed (std::clamp (newSpeed, 0.0, 100000.0))
{
    const auto& days = allTradingDays();
    if (base == 0)
    {
        const auto computer = std::chrono::duration_cast<std::chrono::seconds> (std::chrono::system_clock::now().time_since_epoch()).count();
        base = midnightOf (std::max (0, dayNumber (computer))) + 10 * 3600 + 1800;
    }
    // The exchange needs some history before the present day, and days to come.
    base = std::clamp (base, days[300] + clock_times::dayChange, days[days.size() - 300]);
}

int64_t Clock::nowLocked() const
{
    const auto& days = allTradingDays();
    const auto passed = std::chrono::duration<double> (std::chrono::steady_clock::now() - since).count();
    return std::min (base + static_cast<int64_t> (passed * speed), days.back() + clock_times::close);
}

int64_t Clock::now() const
{
    std::lock_guard lock (mutex);
    return nowLocked();
}

void Clock::move (int64_t time, std::optional<double> newSpeed)
{
    std::lock_guard lock (mutex);
    base = std::max (time, nowLocked());
    since = std::chrono::steady_clock::now();
    if (newSpeed)
        speed = std::clamp (*newSpeed, 0.0, 100000.0);
}

Present presentAt (int64_t time)
{
    Present present;
    present.time = time;
    present.day = std::max (0, dayNumber (present.time - clock_times::dayChange));
    present.midnight = midnightOf (present.day);
    present.progress = progressAt (present.midnight, present.time);
    const auto after = present.time - present.midnight - clock_times::afterHours;
    present.afterHoursMinutes = after < 0 ? 0 : static_cast<int> (std::min<int64_t> (afterHoursMinutes, after / 60 + 1));
    return present;
}

} // namespace market
