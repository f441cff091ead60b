#include "K_Chart/series/BarPeriods.h"

#include "QZ_Common/BeijingTime.h"

// The number of the day, week, month or quarter in Beijing, or the time itself for shorter bars. Times with the same number belong to the same bar.
int64_t getPeriodNumber (int period, int64_t time)
{
    if (period < dayBars)
        return time;
    if (period == dayBars)
        return getBeijingDayNumber (time);
    constexpr int daysFromSundayToDayZero = 4;           // days are counted from 1 January 1970, a Thursday; weeks begin on Sunday
    if (period == weekBars)
        return (getBeijingDayNumber (time) + daysFromSundayToDayZero) / 7;

    const int date = getBeijingDate (time);              // such as 20240105
    const int year = date / 10000, month = date / 100 % 100;
    const int quarter = (month - 1) / 3;
    return period == monthBars ? year * 12 + month : year * 4 + quarter;
}
