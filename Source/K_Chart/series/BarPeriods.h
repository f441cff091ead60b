// Which times belong to the same bar. A week runs from Sunday to Saturday, in Beijing.
#pragma once

#include <cstdint>

#include "constants/Labels.h"

constexpr bool isBarPeriod (int period) { return period >= minuteBars && period <= quarterBars; }

// The number of the day, week, month or quarter; the time itself for shorter bars.
int64_t getPeriodNumber (int period, int64_t time);
