// What the main force put into shares and sectors over some days.
#pragma once

#include <optional>
#include <string>

#include "ShareDays.h"

namespace market
{
class Clock;
struct Present;

struct PeriodFlow { std::string code; int64_t mainForceNet = 0; };       // yuan

class PeriodFlows
{
public:
    PeriodFlows (const Directory& directory, const DailyModel& model, const ShareDays& shares, const Clock& clock);

    // From one day to another, both included; today as far as it has come. Smallest first. What didn't trade is left out.
    std::vector<PeriodFlow> ofShares (int64_t firstMidnight, int64_t lastMidnight) const;
    std::vector<PeriodFlow> ofSectors (int64_t firstMidnight, int64_t lastMidnight) const;    // sums of their members

private:
    using Net = std::optional<int64_t>;                                               // in yuan; none: there was no trade
    std::vector<Net> netOfShares (int64_t firstMidnight, int64_t lastMidnight) const;
    Net netOfDay (const Share& share, const DayBar& day, const Present& present) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
    const Clock& clock;
};
} // namespace market
