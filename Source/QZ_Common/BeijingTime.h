// Days and times of day of the market, whatever the time zone of the process. A time is given in seconds since 1970.
#pragma once

#include <cstdint>

int64_t getBeijingDayNumber (int64_t time);              // days since 1970
int getBeijingDate (int64_t time);                       // yyyymmdd
int getBeijingTimeOfDay (int64_t time);                  // hhmm
int getBeijingSecondOfDay (int64_t time);                // 0 at midnight
int64_t makeBeijingTime (int yyyymmdd, int hhmm);        // 0: there is no such day
