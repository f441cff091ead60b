// Signals that shares give: each is a rule on the day bars and flows, so that a pick can be checked by hand. A day that was not
// over at the time asked for counts as far as it had come then, its volume projected to the full day.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ShareDays.h"

namespace market
{
using SignalSet = uint32_t;                              // one bit for each signal

class Signals
{
public:
    Signals (const Directory& directory, const DailyModel& model, const ShareDays& shares);

    // The signal that a text ends with, whatever indicator is named before it; 0: unknown.
    static SignalSet named (std::string_view text);
    static std::vector<std::string> namesOf (SignalSet signals);

    // In all that follows, `text` names a signal: an unknown one picks nothing, and the order of `codes` stays. Codes that are
    // no shares are left out.

    // Shares that gave the signal on one of the last `days` trading days up to `time`. An empty text restricts nothing.
    std::vector<std::string> within (std::span<const std::string> codes, std::string_view text, int64_t time, int days = 5) const;
    // Shares that give the signal on the day of `time` and didn't in the `quiet` days before.
    std::vector<std::string> fresh (std::span<const std::string> codes, std::string_view text, int64_t time, int quiet = 10) const;

    // Days on which shares gave the signal after `quiet` days without it, from `first` to `last` (Beijing midnight), by code and
    // day. Of several signals each must have been given on one of the last `within` days.
    struct Pick { std::string code; int64_t day = 0; };
    std::vector<Pick> firstDays (std::span<const std::string> codes, const std::vector<std::string>& texts,
        int64_t first, int64_t last, int quiet = 10, int within = 1) const;

    // What became of picks: the highest gain and range within 3, 10 and 20 trading days afterwards, and the change up to the last
    // close of these days, in percent of the close of the day. Days after `newest` don't count.
    struct Outcome { double gain[3] {}, amplitude[3] {}, change[3] {}; };
    std::vector<Outcome> outcomes (const std::vector<Pick>& picks, int64_t newest) const;

    // What one share gave on each of the last `days` trading days up to `time`, the newest last.
    std::vector<SignalSet> of (const std::string& code, int64_t time, int days) const;

private:
    std::vector<SignalSet> compute (const Share& share, int64_t time, int days, SignalSet wanted) const;
    template <typename Accept>
    std::vector<std::string> choose (std::span<const std::string> codes, SignalSet wanted, int64_t time, int days,
        const Accept& accept) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
};

} // namespace market
