#include "Calendar.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace market
{
namespace
{
constexpr int64_t beijingOffset = 8 * 3600;

// Holidays that change from year to year, with their first and last day: 501 is 1 May. From 2027 on, they are only expected.
struct Holiday { int year, first, last; };
constexpr Holiday holidays[] = {
    { 2010, 215, 219 }, { 2010, 405, 405 }, { 2010, 503, 503 }, { 2010, 614, 616 }, { 2010, 922, 924 }, { 2011, 103, 103 }, { 2011, 202, 208 },
    { 2011, 404, 405 }, { 2011, 502, 502 }, { 2011, 606, 606 }, { 2011, 912, 912 }, { 2012, 102, 103 }, { 2012, 123, 127 }, { 2012, 402, 404 },
    { 2012, 430, 501 }, { 2012, 622, 622 }, { 2013, 101, 103 }, { 2013, 211, 215 }, { 2013, 404, 405 }, { 2013, 429, 501 }, { 2013, 610, 612 },
    { 2013, 919, 920 }, { 2014, 131, 206 }, { 2014, 407, 407 }, { 2014, 501, 502 }, { 2014, 602, 602 }, { 2014, 908, 908 }, { 2015, 101, 102 },
    { 2015, 218, 224 }, { 2015, 406, 406 }, { 2015, 622, 622 }, { 2015, 903, 904 }, { 2016, 208, 212 }, { 2016, 404, 404 }, { 2016, 502, 502 },
    { 2016, 609, 610 }, { 2016, 915, 916 }, { 2017, 102, 102 }, { 2017, 127, 202 }, { 2017, 403, 404 }, { 2017, 529, 530 }, { 2018, 215, 221 },
    { 2018, 405, 406 }, { 2018, 430, 501 }, { 2018, 618, 618 }, { 2018, 924, 924 }, { 2018, 1231, 1231 }, { 2019, 204, 208 }, { 2019, 405, 405 },
    { 2019, 501, 503 }, { 2019, 607, 607 }, { 2019, 913, 913 }, { 2020, 124, 131 }, { 2020, 406, 406 }, { 2020, 501, 505 }, { 2020, 625, 626 },
    { 2020, 1001, 1008 }, { 2021, 211, 217 }, { 2021, 405, 405 }, { 2021, 501, 505 }, { 2021, 614, 614 }, { 2021, 920, 921 }, { 2022, 103, 103 },
    { 2022, 131, 204 }, { 2022, 404, 405 }, { 2022, 502, 504 }, { 2022, 603, 603 }, { 2022, 912, 912 }, { 2023, 102, 102 }, { 2023, 123, 127 },
    { 2023, 405, 405 }, { 2023, 501, 503 }, { 2023, 622, 623 }, { 2023, 929, 1006 }, { 2024, 209, 216 }, { 2024, 404, 405 }, { 2024, 501, 503 },
    { 2024, 610, 610 }, { 2024, 916, 917 }, { 2025, 128, 204 }, { 2025, 404, 404 }, { 2025, 501, 505 }, { 2025, 602, 602 }, { 2025, 1001, 1008 },
    { 2026, 101, 102 }, { 2026, 216, 223 }, { 2026, 406, 406 }, { 2026, 501, 505 }, { 2026, 619, 619 }, { 2026, 925, 925 }, { 2027, 205, 212 },
    { 2027, 405, 405 }, { 2027, 502, 505 }, { 2027, 609, 609 }, { 2027, 915, 915 }, { 2028, 103, 103 }, { 2028, 125, 201 }, { 2028, 404, 404 },
    { 2028, 502, 505 }, { 2028, 529, 529 }, { 2029, 212, 219 }, { 2029, 404, 404 }, { 2029, 502, 505 }, { 2029, 618, 618 }, { 2029, 924, 924 },
    { 2030, 202, 208 }, { 2030, 405, 405 }, { 2030, 502, 505 }, { 2030, 605, 605 }, { 2030, 912, 912 }, { 2031, 122, 129 }, { 2031, 407, 407 },
    { 2031, 502, 505 }, { 2031, 624, 624 }, { 2031, 1008, 1008 }, { 2032, 210, 217 }, { 2032, 405, 405 }, { 2032, 502, 505 }, { 2032, 614, 614 },
    { 2032, 920, 920 }, { 2033, 103, 103 }, { 2033, 131, 204 }, { 2033, 404, 404 }, { 2033, 502, 505 }, { 2033, 601, 601 }, { 2033, 908, 908 },
    { 2034, 102, 102 }, { 2034, 220, 224 }, { 2034, 405, 405 }, { 2034, 502, 505 }, { 2034, 620, 620 }, { 2034, 927, 927 }, { 2035, 207, 214 },
    { 2035, 405, 405 }, { 2035, 502, 505 }, { 2035, 611, 611 }, { 2035, 917, 917 }, { 2036, 128, 201 }, { 2036, 404, 404 }, { 2036, 502, 505 },
    { 2036, 530, 530 }, { 2036, 1008, 1008 }, { 2037, 216, 220 }, { 2037, 406, 406 }, { 2037, 502, 505 }, { 2037, 618, 618 }, { 2037, 924, 924 },
    { 2038, 203, 210 }, { 2038, 405, 405 }, { 2038, 502, 505 }, { 2038, 607, 607 }, { 2038, 913, 913 }, { 2039, 103, 103 }, { 2039, 124, 128 },
    { 2039, 405, 405 }, { 2039, 502, 505 }, { 2039, 527, 527 }, { 2040, 102, 102 }, { 2040, 213, 217 }, { 2040, 404, 404 }, { 2040, 502, 505 },
    { 2040, 614, 614 }, { 2040, 920, 920 },
};
constexpr int firstYear = 2010, lastYear = 2040;

// Whether the exchange stays closed on a day because of a holiday.
bool isHoliday (std::chrono::year_month_day date)
{
    const auto year = static_cast<int> (date.year());
    const auto day = static_cast<int> (static_cast<unsigned> (date.month()) * 100 + static_cast<unsigned> (date.day()));
    const bool isNewYear = day == 101;
    const bool isLabourDay = day == 501;
    const bool isNationalDay = day >= 1001 && day <= 1007;
    const auto includesDay = [&] (const Holiday& holiday) { return holiday.year == year && day >= holiday.first && day <= holiday.last; };
    return isNewYear || isLabourDay || isNationalDay || std::ranges::any_of (holidays, includesDay);
}

std::chrono::year_month_day dateFrom (int year, int month, int day)
{
    return { std::chrono::year { year }, std::chrono::month { static_cast<unsigned> (month) }, std::chrono::day { static_cast<unsigned> (day) } };
}

// The day that it is in Beijing at a time.
std::chrono::sys_days dayOf (int64_t time)
{
    return std::chrono::floor<std::chrono::days> (std::chrono::sys_seconds (std::chrono::seconds (time + beijingOffset)));
}
std::chrono::year_month_day dateOf (int64_t time) { return dayOf (time); }
int64_t timeOf (std::chrono::sys_days date) { return date.time_since_epoch().count() * secondsPerDay - beijingOffset; }
} // namespace

int64_t beijingMidnight (int64_t time) { return timeOf (dayOf (time)); }
int64_t timeOfDate (int year, int month, int day) { return timeOf (dateFrom (year, month, day)); }

int64_t monthsBefore (int64_t time, int months)
{
    const auto date = dateOf (time) - std::chrono::months (months);
    return timeOf (date.ok() ? date : date.year() / date.month() / std::chrono::last);           // a shorter month ends earlier
}

int yearOf (int64_t time) { return static_cast<int> (dateOf (time).year()); }
int monthOfYear (int64_t time) { return static_cast<int> (static_cast<unsigned> (dateOf (time).month())); }
int monthNumber (int64_t time) { return yearOf (time) * 12 + monthOfYear (time) - 1; }
int64_t firstDayOfMonth (int monthNumber) { return timeOfDate (monthNumber / 12, monthNumber % 12 + 1, 1); }

std::string dateText (int64_t time)
{
    const auto date = dateOf (time);
    char text[40];
    std::snprintf (text, sizeof text, "%04d-%02u-%02u", static_cast<int> (date.year()), static_cast<unsigned> (date.month()),
                   static_cast<unsigned> (date.day()));
    return text;
}

std::string dayText (int64_t time)
{
    const auto date = dateOf (time);
    return std::to_string (static_cast<unsigned> (date.month())) + "月" + std::to_string (static_cast<unsigned> (date.day())) + "日";
}

// The date and time in Beijing, such as "2024-05-10 10:30:00".
std::string timeText (int64_t time)
{
    const auto seconds = static_cast<int> (time - beijingMidnight (time));
    char timeOfDay[40];
    std::snprintf (timeOfDay, sizeof timeOfDay, "%02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return dateText (time) + " " + timeOfDay;
}

std::string clockText (int64_t time) { return timeText (time).substr (11, 5); }

std::string compactDateText (int64_t time)
{
    auto date = dateText (time);
    std::erase (date, '-');
    return date;
}

// Reads a Beijing time such as "20240510", "2024-05-10" or "2024-05-10 10:30:00". Returns 0 if the text isn't one of these, or is before 1970.
int64_t parseTime (const std::string& text)
{
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
    int charactersRead = 0;
    if (text.size() == 8)
        std::sscanf (text.c_str(), "%4d%2d%2d%n", &year, &month, &day, &charactersRead);
    else if (text.size() == 10)
        std::sscanf (text.c_str(), "%4d-%2d-%2d%n", &year, &month, &day, &charactersRead);
    else if (text.size() == 19)
        std::sscanf (text.c_str(), "%4d-%2d-%2d %2d:%2d:%2d%n", &year, &month, &day, &hour, &minute, &second, &charactersRead);

    const auto date = dateFrom (year, month, day);
    const bool isTimeOfDay = hour >= 0 && hour <= 23 && minute >= 0 && minute <= 59 && second >= 0 && second <= 59;
    if (charactersRead != static_cast<int> (text.size()) || year < 1970 || ! date.ok() || ! isTimeOfDay)
        return 0;
    return timeOf (date) + hour * 3600 + minute * 60 + second;
}

// The midnights of all days on which the exchange is open: neither weekends nor holidays.
const std::vector<int64_t>& allTradingDays()
{
    static const auto days = []
    {
        std::vector<int64_t> list;
        const auto end = timeOfDate (lastYear + 1, 1, 1);
        for (auto time = timeOfDate (firstYear, 1, 1); time < end; time += secondsPerDay)
        {
            const std::chrono::weekday weekday { dayOf (time) };
            const bool isWeekend = weekday == std::chrono::Saturday || weekday == std::chrono::Sunday;
            if (! isWeekend && ! isHoliday (dateOf (time)))
                list.push_back (time);
        }
        return list;
    }();
    return days;
}

int tradingDayNumber (int64_t time)
{
    const auto& days = allTradingDays();
    return static_cast<int> (std::upper_bound (days.begin(), days.end(), time) - days.begin()) - 1;
}

int firstTradingDayFrom (int64_t time) { return tradingDayNumber (time - 1) + 1; }
int64_t midnightOf (int day) { return allTradingDays()[static_cast<size_t> (day)]; }
bool isTradingDay (int64_t midnight) { return std::binary_search (allTradingDays().begin(), allTradingDays().end(), midnight); }
} // namespace market
