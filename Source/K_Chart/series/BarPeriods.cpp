#include "K_Chart/series/BarPeriods.h"

#include "QZ_Common/BeijingTime.h"

// A bar of the chart stands for a day, a week or another period. This function numbers the periods, so that all times
// that belong to the same bar have the same number. Bars of minutes or hours have the time itself as their number.
int64_t getPeriodNumber (int period, int64_t time)
{
    if (period < dayBars)
        return time;
    if (period == dayBars)
        return getBeijingDayNumber (time);

    // Day 0 is 1 January 1970, a Thursday, but weeks begin on Sunday.
    constexpr int daysFromSundayToDayZero = 4;
    if (period == weekBars)
        return (getBeijingDayNumber (time) + daysFromSundayToDayZero) / 7;

    // The date is a number such as 20240105.
    const int date = getBeijingDate (time);
    const int year = date / 10000, month = date / 100 % 100;
    const int quarter = (month - 1) / 3;
    return period == monthBars ? year * 12 + month : year * 4 + quarter;
}
