// Minutes of a day and bars of all periods. Longer periods are made of shorter ones, so they always agree.
#pragma once

#include "Quotes.h"

namespace market
{
// What somebody wants to see: `count` bars that end before a time. Only the newest ones of an index or a sector have true highest and lowest points.
struct BarRequest
{
    int        period = dayPeriod;
    size_t     count = 0;
    int64_t    before = 0;
    Adjustment adjustment {};
    size_t     barsWithHighAndLow = 0;
};

inline bool hasKnownFlows (const BlockDay& day) { return day.hasFlows && day.flows != Flows(); }

class Charts
{
public:
    Charts (const Directory& directory, const DailyModel& model, const ShareDays& shares, const BlockDays& blocks, const Quotes& quotes);

    MinuteDay minutes (const v1::ObjInfo& info, const Present& present, int day) const;
    std::vector<int> minuteDays (const v1::ObjInfo& info, const Present& present) const;       // newest first
    std::vector<v1::HisQuote> barsAndSomeEarlier (const v1::ObjInfo& info, const Present& present, const BarRequest& request) const;

private:
    struct Question;
    struct Day { DayBar bar; Flows flows {}; bool hasFlows = false; AfterHours afterHours; };   // flows in yuan
    std::vector<Day> days (const v1::ObjInfo& info, const Present& now, int first, bool withToday, DaySpan exactDays = {}) const;
    Day dayUntilNow (const Share& share, const DayBar& barOfWholeDay, const Present& present) const;
    Day pastDay (const Share& share, const DayBar& bar, bool withFlows) const;
    bool isDayOver (const Share& share, int day, const Present& present) const { return day < present.day || model.isFromFile (share); }
    // Whether it is known who bought and sold a share on a day. Of B shares, which are traded in foreign money, it never is.
    static bool areFlowsKnown (const Share& share, int day, const Present& now) { return ! share.isBShare() && day > now.day - flowDays; }
    std::vector<Day> daysOfShare (const Share& share, const Present& present, int first) const;
    std::vector<Day> daysOfBlock (int indexOrSector, const Present& present, int first, bool withToday, DaySpan exactDays) const;
    std::vector<v1::HisQuote> dayBars (const Question& question, int firstDay) const;
    std::vector<v1::HisQuote> barsWithinDay (const Question& question, int day) const;
    std::vector<v1::HisQuote> intradayBars (const Question& question) const;
    std::vector<v1::HisQuote> longBarsFrom (int firstDay, const Question& question) const;
    int estimateFirstDay (const Question& question) const;
    std::vector<v1::HisQuote> longBars (const Question& question) const;
    void fillShareFlows (const Share& share, const DayBar& bar, const DayPath& day, Progress now, std::vector<v1::HisQuote>& chart) const;
    MinuteDay shareMinutes (const Share& share, const Present& present, int day) const;
    MinuteDay blockMinutes (const v1::ObjInfo& info, const Present& present, int day) const;
    MinuteDay makeUpBlockMinutes (const v1::ObjInfo& info, const BlockDay& day) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
    const BlockDays& blocks;
    const Quotes& quotes;
};
} // namespace market
