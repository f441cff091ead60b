#include "QZ_Common/BeijingTime.h"

#include <chrono>

// Beijing has no summer time.
static constexpr int64_t beijingOffset = 8 * 3600, secondsPerDay = 86400;

int64_t getBeijingDayNumber (int64_t time) { return (time + beijingOffset) / secondsPerDay; }

// As yyyymmdd.
int getBeijingDate (int64_t time)
{
    const std::chrono::year_month_day day { std::chrono::sys_days (std::chrono::days (getBeijingDayNumber (time))) };
    return (int) day.year() * 10000 + (int) (unsigned) day.month() * 100 + (int) (unsigned) day.day();
}

// As hhmm.
int getBeijingTimeOfDay (int64_t time)
{
    const int minutes = getBeijingSecondOfDay (time) / 60;
    return minutes / 60 * 100 + minutes % 60;
}

int getBeijingSecondOfDay (int64_t time) { return (int) ((time + beijingOffset) % secondsPerDay); }

// In seconds since 1970. 0: there is no such day.
int64_t makeBeijingTime (int yyyymmdd, int hhmm)
{
    const std::chrono::year_month_day day { std::chrono::year (yyyymmdd / 10000), std::chrono::month ((unsigned) yyyymmdd / 100 % 100),
                                            std::chrono::day ((unsigned) yyyymmdd % 100) };
    if (! day.ok())
        return 0;
    const int hour = hhmm / 100, minute = hhmm % 100;
    const auto midnight = std::chrono::sys_days (day).time_since_epoch().count() * secondsPerDay - beijingOffset;
    return midnight + hour * 3600 + minute * 60;
}
