// Beijing time, whatever the time zone of the process.
#pragma once

#include <chrono>
#include <cmath>
#include <cstdint>

constexpr int64_t beijingOffset = 28800;
constexpr int64_t secondsPerDay = 86400;

// Divides and rounds down, also below 0, where `/` rounds up.
inline int64_t divideDown (int64_t value, int64_t divisor) { return value / divisor - (value % divisor < 0 ? 1 : 0); }

// A moment as date and time at the exchange.
struct MarketTime
{
    // Times beyond some thousand years count as the limit.
    explicit MarketTime (int64_t secondsSince1970)
    {
        constexpr int64_t limit = 100'000'000'000;
        const int64_t local = std::min (std::max (secondsSince1970, -limit), limit) + beijingOffset;
        days = divideDown (local, secondsPerDay);
        second = static_cast<int> (local - days * secondsPerDay);
        const std::chrono::year_month_day date { std::chrono::sys_days (std::chrono::days (days)) };
        year = static_cast<int> (date.year());
        month = static_cast<int> (static_cast<unsigned> (date.month()));
        day = static_cast<int> (static_cast<unsigned> (date.day()));
    }

    int getWeekday() const { return static_cast<int> ((days % 7 + 11) % 7); }                       // 0 Sunday; 1970 began on a Thursday
    int getDate() const { return (year - 1900) * 10000 + month * 100 + day; }                       // 1240510: 10 May 2024
    int getTime() const { return second / 3600 * 10000 + second / 60 % 60 * 100 + second % 60; }    // 93015: 09:30:15

    int64_t days = 0;                                 // since 1970
    int year = 0, month = 0, day = 0;
    int second = 0;                                   // of the day
};

// A number without its fraction, as an integer that fits into any time or count. What isn't finite is 0.
inline int64_t toWholeNumber (double value)
{
    return std::isfinite (value) ? static_cast<int64_t> (std::min (std::max (value, -1e13), 1e13)) : 0;
}

// Formulas write a date as one number: 1240510 is 10 May 2024, made of the year less 1900, the month and the day.
// This counts the days from 1970 to the date. It also accepts month 13, which is January of the next year,
// and 32 January, which is 1 February.
inline int64_t getDaysOfDate (double date)
{
    // A formula can give any number. With these limits, the year stays within what std::chrono can handle.
    const int64_t limitedDate = std::min<int64_t> (std::max<int64_t> (toWholeNumber (date), 0), 99999999);

    // Month 0 and day 0 count as 1.
    const int64_t year = 1900 + limitedDate / 10000;
    const int64_t month = std::max<int64_t> (limitedDate / 100 % 100, 1), day = std::max<int64_t> (limitedDate % 100, 1);

    // Counting on from January, month 13 leads into the next year.
    const auto january = std::chrono::year (static_cast<int> (year)) / std::chrono::January;
    const std::chrono::sys_days firstOfMonth { (january + std::chrono::months (month - 1)) / 1 };
    return firstOfMonth.time_since_epoch().count() + day - 1;
}

// Days since 1970 to a date in the form (year - 1900) * 10000 + month * 100 + day.
inline double dayToDate (double day)
{
    const int64_t wholeDay = std::max<int64_t> (toWholeNumber (day + 0.3), 1);
    return MarketTime (wholeDay * secondsPerDay - beijingOffset).getDate();
}

// A date in the form (year - 1900) * 10000 + month * 100 + day to days since 1970. The added tenths make up for a number that is a little too small.
inline double dateToDay (double date) { return static_cast<double> (getDaysOfDate (date + 0.3)); }

// Seconds since midnight to a time of day such as 93015, which is 09:30:15. The added tenths make up for a number that is a little too small.
inline double secondToTime (double value)
{
    const int64_t second = toWholeNumber (value + 0.3);
    return static_cast<double> (second / 3600 * 10000 + second / 60 % 60 * 100 + second % 60);
}

// A time of day such as 93015, which is 09:30:15, to seconds since midnight. The added tenths make up for a number that is a little too small.
inline double timeToSecond (double value)
{
    const int64_t time = toWholeNumber (value + 0.3);
    return static_cast<double> (time / 10000 * 3600 + time / 100 % 100 * 60 + time % 100);
}

// Both dates have the form (year - 1900) * 10000 + month * 100 + day. The added tenths make up for numbers that are a little too small.
inline double getDaysBetween (double from, double to) { return static_cast<double> (getDaysOfDate (to + 0.2) - getDaysOfDate (from + 0.2)); }
