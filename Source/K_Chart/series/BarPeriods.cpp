#include "K_Chart/series/BarPeriods.h"

#include "QZ_Common/BeijingTime.h"

int64_t getPeriodNumber (int period, int64_t time)
{
    if (period < dayBars)
        return time;

    if (period == dayBars)
        return getBeijingDay (time);
    if (period == weekBars)
        return (getBeijingDay (time) + 4) / 7;                                   // 1970 began on a Thursday

    const int date = getBeijingDate (time), month = date / 10000 * 12 + date / 100 % 100 - 1;
    return period == monthBars ? month : month / 3;
}
