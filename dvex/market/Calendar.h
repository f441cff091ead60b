// Beijing time and the exchange's trading days. A day is also known by its number in the list of all trading days.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace market
{
constexpr int64_t secondsPerDay = 86400;

int64_t     beijingMidnight (int64_t time);
std::string dateText (int64_t time);                     // "2024-05-10"
std::string timeText (int64_t time);                     // "2024-05-10 10:30:00"
std::string dayText (int64_t time);                      // "5月10日"
std::string clockText (int64_t time);                    // "10:30"
std::string compactDateText (int64_t time);              // "20240510"
int64_t     parseTime (const std::string& text);         // both forms, also "20240510"; 0: none
int         yearOf (int64_t time);
int         monthOfYear (int64_t time);                  // 1 to 12
int         monthNumber (int64_t time);                  // months since the year 0
int64_t     firstDayOfMonth (int monthNumber);           // Beijing midnight
int64_t     timeOfDate (int year, int month, int day);   // Beijing midnight
int64_t     monthsBefore (int64_t time, int months);     // midnight of the same date, or of the last one of a shorter month

// Every trading day the exchange knows, Beijing midnight, ascending.
const std::vector<int64_t>& allTradingDays();

// The number of the latest trading day that is not after `time`; -1 before the first.
int tradingDayNumber (int64_t time);
int firstTradingDayFrom (int64_t time);                  // the number of the first trading day that begins at `time` or later
int64_t midnightOf (int day);                            // of the trading day with this number
bool isTradingDay (int64_t midnight);

// Seconds since Beijing midnight that matter to the exchange.
namespace clock_times
{
constexpr int dayChange           = 9 * 3600;            // quotes speak of the new day from here
constexpr int auctionStart        = 9 * 3600 + 15 * 60;
constexpr int auctionEnd          = 9 * 3600 + 25 * 60;
constexpr int open                = 9 * 3600 + 30 * 60;
constexpr int morningEnd          = 11 * 3600 + 30 * 60;
constexpr int afternoonStart      = 13 * 3600;
constexpr int closingAuctionStart = 14 * 3600 + 57 * 60;
constexpr int close               = 15 * 3600;
constexpr int afterHoursStart     = 15 * 3600 + 5 * 60;
constexpr int afterHoursEnd       = 15 * 3600 + 30 * 60;
}
} // namespace market
