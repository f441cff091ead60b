// Signals that shares give: each is a rule on their latest days. The volume of a running day is projected to its end.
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
constexpr SignalSet unknownSignal = 0, allSignals = ~0u;
struct TradedDay; struct ShareHistory; struct SignalSearch;              // Signals.cpp

class Signals
{
public:
    Signals (const Directory& directory, const DailyModel& model, const ShareDays& shares);

    static SignalSet named (std::string_view text);
    static std::vector<std::string> namesOf (SignalSet signals);

    // In all that follows, a name that no signal has picks nothing. The order of `codes` stays, and codes of no share are left out.
    std::vector<std::string> codesWithSignal (std::span<const std::string> codes, std::string_view signal, int64_t time) const;
    std::vector<std::string> codesWithNewSignal (std::span<const std::string> codes, std::string_view signal, int64_t time, int quietDays = 10) const;

    struct Pick { std::string code; int64_t day = 0; };
    std::vector<Pick> findNewPicks (std::span<const std::string> codes, const std::vector<std::string>& names,
        int64_t firstMidnight, int64_t lastMidnight, int quietDays = 10, int withinDays = 1) const;    // by code and day

    // How far the price moved within 3, 10 and 20 trading days after a pick, in percent. Days after `newest` don't count.
    struct Outcome { double gain[3] {}, amplitude[3] {}, change[3] {}; };
    std::vector<Outcome> outcomes (const std::vector<Pick>& picks, int64_t newest) const;

    std::vector<SignalSet> signalsByDay (const std::string& code, int64_t time, int days, SignalSet wanted = allSignals) const;    // the newest last

private:
    ShareSnapshot tradeUntil (Progress now, const Share& share, const DayBar& bar, bool withMoneyFlows) const;
    std::optional<TradedDay> dayUntil (int64_t time, const Share& share, const DayBar& bar, double priceFactor, bool withMoneyFlows) const;
    ShareHistory historyOf (const Share& share, int firstDay, int64_t time, bool withMoneyFlows) const;
    std::vector<Pick> findPicksOfShare (const std::string& code, const SignalSearch& search) const;
    std::vector<Pick> findPicks (std::span<const std::string> codes, const SignalSearch& search) const;

    const Directory& directory;
    const DailyModel& model;
    const ShareDays& shares;
};

} // namespace market
