#include "K_Chart/series/BarPeriods.h"

#include "QZ_Common/BeijingTime.h"

// Times with the same number belong to the same bar: the number of the day, week, month or quarter. Shorter bars have their time.
int64_t getPeriodNumber (int period, int64_t time)
{
    if (period < dayBars)
        return time;
    if (period == dayBars)
        return getBeijingDayNumber (time);
    if (period == weekBars)                              // from Sunday on. Days are counted from 1970, which began on a Thursday
        return (getBeijingDayNumber (time) + 4) / 7;

    const int date = getBeijingDate (time);              // 20240105
    const int year = date / 10000, monthOfYear = date / 100 % 100;
    const int month = year * 12 + monthOfYear - 1;
    return period == monthBars ? month : month / 3;
}
