#include "K_Chart/series/BarPeriods.h"

#include <chrono>

int64_t getPeriodNumber (int period, int64_t time)
{
    if (period < dayBars)
        return time;

    using namespace std::chrono;
    const auto day = floor<days> (sys_seconds (seconds (time) + hours (8)));
    if (period == dayBars)
        return day.time_since_epoch().count();
    if (period == weekBars)
        return (day.time_since_epoch().count() + 4) / 7;                         // 1970 began on a Thursday

    const year_month_day date (day);
    const int64_t month = static_cast<int> (date.year()) * 12 + static_cast<int> (static_cast<unsigned> (date.month())) - 1;
    return period == monthBars ? month : month / 3;
}
