#include "K_Chart/series/HistoryBars.h"

#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"
#include "constants/Labels.h"

#include <dvex/lookups.h>
#include <dvex/objects.h>

JUCE_IMPLEMENT_SINGLETON (CK_HistoryDataMgr)

namespace
{
constexpr int64_t afterAllBars = 0x7fffffff;             // a time, to ask for the newest bars
constexpr juce::uint32 keepsFor = 60'000;                // then the last bars are asked for again
constexpr juce::uint32 triesFor = 600'000;               // a failed request is repeated until nobody has read the bars for so long
constexpr unsigned barsAhead = 500;                      // as many as a subscription begins with
}

// The bars of one code, period, length and adjustment. Several askers share them.
struct CK_HistoryDataMgr::History
{
    History (CallbackList<>& listeners, LabelExK barLabel, int barCount, int mode)
        : arrived (listeners), label (std::move (barLabel)), count (barCount), adjustMode (mode)
    {
    }

    // What is held so far. Bars that are missing or older than a minute are asked for again; `arrived` tells when they come.
    const HeldBars::Bars& read()
    {
        readAt = juce::Time::getMillisecondCounter();
        const bool isOutdated = std::abs (dvex::marketTime() - answeredAt) > keepsFor / 1000;
        if (! requestRuns && isOutdated)
            request();
        return bars.get();
    }

    void request()
    {
        retry.cancel();
        requestRuns = true;
        auto answer = toMessageThread (*this, [] (History& self, const norvek::GluedK& message, dvex::getter_indicator status)
        {
            self.accept (message, status);
        });
        if (count > 0)
            IKStock::GetKline (label, static_cast<unsigned> (count), afterAllBars, std::move (answer));
        else
            IKStock::GetAllKline (label, std::move (answer));
    }

    void accept (const norvek::GluedK& message, dvex::getter_indicator status)
    {
        requestRuns = false;
        if (status == dvex::getter_indicator::failed)
            return retry.schedule();
        retry.resetPause();
        answeredAt = dvex::marketTime();
        bars.clear();
        bars.addNewest (readBars (message, adjustMode), label.period);
        if (! bars.isEmpty())
            arrived.call();
    }

    CallbackList<>& arrived;
    const LabelExK label;
    const int count;                                     // 0: all
    const int adjustMode;
    HeldBars bars;
    int64_t answeredAt = 0;                              // by the exchange's clock: another day may move all prices
    juce::uint32 readAt = 0;
    bool requestRuns = false;
    Renewal retry { [this]
    {
        if (juce::Time::getMillisecondCounter() - readAt < triesFor)
            request();
    } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (History)
};

// Stepping through a list leaves bars of many securities behind, some megabytes of each. When new ones arrive, every listener
// reads again what it still needs; what none has read for a minute then is dropped.
CK_HistoryDataMgr::CK_HistoryDataMgr()
{
    arrived.add ([this]
    {
        callLater (*this, [this]
        {
            const auto now = juce::Time::getMillisecondCounter();
            std::erase_if (histories, [now] (const auto& entry) { return now - entry.second->readAt > keepsFor; });
        });
    });
}

CK_HistoryDataMgr::~CK_HistoryDataMgr() { clearSingletonInstance(); }

// The newest bars of a security that are held, or all with a count of 0. Missing ones are asked for, and a callback tells when they come.
std::vector<v1::HisQuote> CK_HistoryDataMgr::find (const LabelExK& label, int barCount, int adjustMode)
{
    auto& history = histories[{ label.code, label.period, barCount, adjustMode }];
    if (history == nullptr)
        history = std::make_unique<History> (arrived, label, barCount, adjustMode);
    return history->read();
}

// The newest daily bars of a security, for web pages.
std::vector<v1::HisQuote> CK_HistoryDataMgr::requestHistory (const juce::String& code, int barCount)
{
    return barCount > 0 ? find ({ code.toStdString(), dayBars }, barCount, notAdjusted) : std::vector<v1::HisQuote>();
}

// All bars of a security, for formulas that read another security or period than the chart's.
std::vector<v1::HisQuote> CK_HistoryDataMgr::loadHistory (const HistoryRequest& request)
{
    constexpr int allBars = 0;
    return find ({ request.code.toStdString(), request.period }, allBars, request.adjustMode);
}

// The user steps through a list of securities: asks for the bars of the neighbours that he may see next.
void CK_HistoryDataMgr::askAhead (const juce::StringArray& codes, int period)
{
    const auto now = juce::Time::getMillisecondCounter();
    std::erase_if (ahead, [&] (const auto& entry)        // answers for former neighbours would pile up
    {
        const auto& [code, askedPeriod] = entry.first;
        return now - entry.second.askedAt > keepsFor || askedPeriod != period || ! codes.contains (juce::String (code));
    });
    for (const auto& code : codes)
    {
        const LabelExK label { code.toStdString(), period };
        const auto [entry, isNew] = ahead.try_emplace ({ label.code, label.period });
        if (! isNew || code.isEmpty())
            continue;
        entry->second.askedAt = now;
        IKStock::GetKline (label, barsAhead, afterAllBars, toMessageThread (*this,
            [label] (CK_HistoryDataMgr& self, const norvek::GluedK& answer, dvex::getter_indicator status)
            {
                if (const auto asked = self.ahead.find ({ label.code, label.period });
                    asked != self.ahead.end() && status != dvex::getter_indicator::failed)
                    asked->second.answer = answer;
            }));
    }
}

// The bars that askAhead() asked for have come.
bool CK_HistoryDataMgr::isAhead (const LabelExK& label) const
{
    const auto asked = ahead.find ({ label.code, label.period });
    return asked != ahead.end() && asked->second.answer.message != nullptr;
}

// Hands out what askAhead() was answered for a chart that opens now. An answer without a message: there is none, or it is too old.
norvek::GluedK CK_HistoryDataMgr::takeAhead (const LabelExK& label)
{
    const auto taken = ahead.extract ({ label.code, label.period });
    if (taken.empty())
        return {};
    const bool isOutdated = juce::Time::getMillisecondCounter() - taken.mapped().askedAt > keepsFor;
    return isOutdated ? norvek::GluedK() : taken.mapped().answer;
}

// Bars as JSON, for web pages.
juce::String klineToVar (const std::vector<v1::HisQuote>& bars)
{
    if (bars.empty())
        return {};

    juce::Array<juce::var> list;
    for (const auto& bar : bars)
        list.add (makeObject ({ { "time", static_cast<juce::int64> (bar.time) },
                                { "open", bar.open }, { "high", bar.high }, { "low", bar.low }, { "close", bar.close },
                                { "vol", static_cast<juce::int64> (bar.volume) }, { "amount", bar.amount } }));
    return juce::JSON::toString (makeObject ({ { "stock", juce::String (std::string (bars.back().code)) }, { "data", list } }));
}
