// Which times belong to the same bar. A week runs from Sunday to Saturday, in Beijing.
#pragma once

#include <cstdint>

enum BarPeriod { minuteBars = 0, quarterHourBars = 2, halfHourBars = 3, hourBars = 4, dayBars = 5, weekBars = 6, monthBars = 7, quarterBars = 8 };

constexpr bool isBarPeriod (int period) { return period >= minuteBars && period <= quarterBars; }

// The number of the day, week, month or quarter; the time itself for shorter bars.
int64_t getPeriodNumber (int period, int64_t time);
