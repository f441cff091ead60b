// Minutes of a day and bars of all periods. Longer periods are made of shorter ones, so they always agree.
#pragma once

#include "Quotes.h"

namespace market
{
class Charts
{
public:
    Charts (const Directory& directory, const DailyModel& model, const ShareDays& shares, const BlockDays& blocks,
        const Quotes& quotes);

    MinuteDay minutes (const v1::ObjInfo& info, const Present& present, int day) const;
    std::vector<int> minuteDays (const v1::ObjInfo& info, const Present& present) const;       // newest first
    std::vector<v1::HisQuote> bars (const v1::ObjInfo& info, const Present& present, int period, size_t count, int64_t before,
                                    Adjustment adjustment, bool& earlier, size_t ranges) const;

private:
    class Adjuster;
    struct Day { DayBar bar; Flows flows {}; bool hasFlows = false; AfterHours after; };   // flows in yuan
    // The present day is given as far as it has come.
    std::vector<Day> days (const v1::ObjInfo& info, const Present& present, int first, int last, DaySpan shown) const;
    std::vector<Day> daysOfShare (const Share& share, const Present& present, int first) const;
    std::vector<Day> daysOfBlock (int block, const Present& present, int first, int last, DaySpan shown) const;
    bool takePresentDay (Day& day, const Share& share, const Present& present) const;
    std::vector<v1::HisQuote> dayBars (const v1::ObjInfo& info, const Present& present, int first, int last,
        DaySpan shown, const Adjuster& adjuster) const;
    std::vector<v1::HisQuote> barsWithinDay (const v1::ObjInfo& info, const Present& present, int day, int minutesEach,
        const Adjuster& adjuster) const;
    std::vector<v1::HisQuote> intradayBars (const v1::ObjInfo& info, const Present& present, int minutesEach, int daysKept,
        size_t count, int64_t before, const Adjuster& adjuster) const;
    std::vector<v1::HisQuote> longBars (const v1::ObjInfo& info, const Present& present, int period, int oldest,
        size_t count, int64_t before, Adjustment adjustment, const Adjuster& adjuster, size_t ranges) const;
    void fillShareMinutes (const Share& share, const DayBar& bar, const DayPath& path, const Present& present,
        std::vector<v1::HisQuote>& out) const;
    void fillAfterHours (const Share& share, const DayBar& bar, int minutes, std::vector<v1::HisQuote>& out) const;
    MinuteDay shareMinutes (const Share& share, const Present& present, int day) const;
    MinuteDay blockMinutes (const v1::ObjInfo& info, const Present& present, int day) const;
    FullDay presentMinutes (int block, const Present& present) const;
    void fillBlockMinutes (const v1::ObjInfo& info, const FullDay& day, int64_t midnight, std::vector<v1::HisQuote>& out) const;
    void fillPastBlockMinutes (const v1::ObjInfo& info, const BlockDay& day, std::vector<v1::HisQuote>& out) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
    const BlockDays& blocks;
    const Quotes& quotes;
};
} // namespace market
