// Signals that shares give: each is a rule on the day bars and flows, so that a pick can be checked by hand. A day that was not
// over at the time asked for counts as far as it had come then, its volume projected to the full day.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ShareDays.h"

namespace market
{
using SignalSet = uint32_t;                              // one bit for each signal
struct TradedDay; struct ShareHistory;                   // Signals.cpp

class Signals
{
public:
    Signals (const Directory& directory, const DailyModel& model, const ShareDays& shares);

    static SignalSet named (std::string_view text);                      // 0: unknown
    static std::vector<std::string> namesOf (SignalSet signals);

    // In all that follows, a name that no signal has picks nothing. The order of `codes` stays, and codes of no share are left out.
    std::vector<std::string> codesWithSignal (std::span<const std::string> codes, std::string_view signal, int64_t time) const;
    std::vector<std::string> codesWithNewSignal (std::span<const std::string> codes, std::string_view signal, int64_t time, int quietDays = 10) const;

    struct Pick { std::string code; int64_t day = 0; };
    std::vector<Pick> firstDays (std::span<const std::string> codes, const std::vector<std::string>& signals,
        int64_t first, int64_t last, int quietDays = 10, int withinDays = 1) const;              // by code and day

    // What became of picks: the highest gain and range within 3, 10 and 20 trading days afterwards, and the change up to the last
    // close of these days, in percent of the close of the day. Days after `newest` don't count.
    struct Outcome { double gain[3] {}, amplitude[3] {}, change[3] {}; };
    std::vector<Outcome> outcomes (const std::vector<Pick>& picks, int64_t newest) const;

    std::vector<SignalSet> signalsByDay (const std::string& code, int64_t time, int days) const;     // one for each day up to `time`, the newest last

private:
    std::vector<SignalSet> findSignals (const Share& share, int64_t time, int days, SignalSet wanted) const;
    std::optional<TradedDay> dayUntil (Progress moment, const Share& share, const DayBar& bar, double yuanPerStep, bool withFlows) const;
    ShareHistory historyOf (const Share& share, int firstDay, int64_t time, bool withFlows) const;
    std::vector<Pick> findPicks (std::span<const std::string> codes, SignalSet wanted, int firstDay, int64_t time,
        int quietDays, int withinDays) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
};

} // namespace market
