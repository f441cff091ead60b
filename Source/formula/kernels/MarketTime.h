// Beijing time, whatever the time zone of the process.
#pragma once

#include <chrono>
#include <cmath>
#include <cstdint>

constexpr int64_t beijingOffset = 28800;
constexpr int64_t secondsPerDay = 86400;

inline int64_t divideDown (int64_t value, int64_t divisor)
{
    return value / divisor - (value % divisor < 0 ? 1 : 0);
}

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
    int getDate() const { return (year - 1900) * 10000 + month * 100 + day; }
    int getTime() const { return second / 3600 * 10000 + second / 60 % 60 * 100 + second % 60; }

    int64_t days = 0;                                 // since 1970
    int year = 0, month = 0, day = 0;
    int second = 0;                                   // of the day
};

// A number as a whole one that fits: nonsense is 0.
inline int64_t toWhole (double value)
{
    return std::isfinite (value) ? static_cast<int64_t> (std::min (std::max (value, -1e13), 1e13)) : 0;
}

// Days since 1970 of a date in the form (year - 1900) * 10000 + month * 100 + day.
inline int64_t getDaysOfDate (double date)
{
    const int64_t whole = std::min<int64_t> (std::max<int64_t> (toWhole (date), 0), 99999999);
    const std::chrono::year_month_day day { std::chrono::year (static_cast<int> (whole / 10000) + 1900),
        std::chrono::month (1), std::chrono::day (1) };
    const auto months = std::chrono::months (std::max<int64_t> (whole / 100 % 100, 1) - 1);
    const std::chrono::sys_days start { day + months };
    return start.time_since_epoch().count() + std::max<int64_t> (whole % 100, 1) - 1;
}

// Conversions that numbers and series share.
inline double dayToDate (double day)
{
    return MarketTime (std::max<int64_t> (toWhole (day + 0.3), 1) * secondsPerDay - beijingOffset).getDate();
}
inline double dateToDay (double date) { return static_cast<double> (getDaysOfDate (date + 0.3)); }
inline double secondToTime (double value)
{
    const int64_t second = toWhole (value + 0.3);
    return static_cast<double> (second / 3600 * 10000 + second / 60 % 60 * 100 + second % 60);
}
inline double timeToSecond (double value)
{
    const int64_t time = toWhole (value + 0.3);
    return static_cast<double> (time / 10000 * 3600 + time / 100 % 100 * 60 + time % 100);
}
inline double getDaysBetween (double from, double to)
{
    return static_cast<double> (getDaysOfDate (to + 0.2) - getDaysOfDate (from + 0.2));
}
