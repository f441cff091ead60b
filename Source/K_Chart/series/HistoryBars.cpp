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
constexpr int64_t farInFuture = 0x7fffffff;              // a time, to ask for the newest bars
constexpr int allBars = 0;                               // in place of a number of bars
constexpr juce::uint32 oneMinute = 60'000;               // in milliseconds
}

// The bars of one security, period, number and adjustment. All who need the same bars share them.
struct CK_HistoryDataMgr::History
{
    History (CallbackList<>& listeners, LabelExK barLabel, int barCount, int mode)
        : arrived (listeners), label (std::move (barLabel)), count (barCount), adjustMode (mode)
    {
    }

    // Requests new bars if those held are outdated, or if the exchange's clock was set back.
    void requestIfOutdated()
    {
        const auto secondsSinceAnswer = std::abs (dvex::marketTime() - timeOfAnswer);
        if (secondsSinceAnswer > 60 && ! isWaitingForAnswer)
            request();
    }

    void request()
    {
        retry.cancel();
        isWaitingForAnswer = true;
        auto takeAnswer = toMessageThread (*this, [] (History& self, const norvek::GluedK& answer, dvex::getter_indicator status)
        {
            self.answerArrived (answer, status);
        });
        if (count == allBars)
            IKStock::GetAllKline (label, std::move (takeAnswer));
        else
            IKStock::GetKline (label, static_cast<unsigned> (count), farInFuture, std::move (takeAnswer));
    }

    // Takes the answer to request(). After a failure, the library is asked again later.
    void answerArrived (const norvek::GluedK& answer, dvex::getter_indicator status)
    {
        isWaitingForAnswer = false;
        if (status == dvex::getter_indicator::failed)
            return retry.schedule();
        retry.resetPause();
        timeOfAnswer = dvex::marketTime();
        bars.clear();
        bars.addNewest (readBars (answer, adjustMode), label.period);
        if (! bars.isEmpty())
            arrived.call();
    }

    // A failed request is repeated, unless nobody has read the bars for ten minutes.
    void requestAgain()
    {
        const auto timeSinceRead = juce::Time::getMillisecondCounter() - lastReadTime;
        if (timeSinceRead < 10 * oneMinute)
            request();
    }

    CallbackList<>& arrived;
    const LabelExK label;
    const int count;                                     // may be allBars
    const int adjustMode;
    HeldBars bars;
    int64_t timeOfAnswer = 0;                            // by the exchange's clock: another day may move all prices
    juce::uint32 lastReadTime = 0;
    bool isWaitingForAnswer = false;
    Renewal retry { [this] { requestAgain(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (History)
};

// When bars arrive, all listeners read those that they still need. Afterwards, bars that nobody reads any more are dropped.
CK_HistoryDataMgr::CK_HistoryDataMgr()
{
    arrived.add ([this] { callLater (*this, [this] { dropUnreadHistories(); }); });
}

CK_HistoryDataMgr::~CK_HistoryDataMgr() { clearSingletonInstance(); }

// The bars of a security take some megabytes, and the user may step through a long list of securities.
void CK_HistoryDataMgr::dropUnreadHistories()
{
    const auto now = juce::Time::getMillisecondCounter();
    std::erase_if (histories, [now] (const auto& entry) { return now - entry.second->lastReadTime > oneMinute; });
}

// The newest bars of a security, as far as they have come. Missing or outdated ones are requested.
std::vector<v1::HisQuote> CK_HistoryDataMgr::readOrRequest (const LabelExK& label, int barCount, int adjustMode)
{
    auto& history = histories[{ label.code, label.period, barCount, adjustMode }];
    if (history == nullptr)
        history = std::make_unique<History> (arrived, label, barCount, adjustMode);
    history->lastReadTime = juce::Time::getMillisecondCounter();
    history->requestIfOutdated();
    return history->bars.get();
}

// The newest daily bars of a security, for web pages.
std::vector<v1::HisQuote> CK_HistoryDataMgr::requestHistory (const juce::String& code, int barCount)
{
    return barCount > 0 ? readOrRequest ({ code.toStdString(), dayBars }, barCount, notAdjusted) : std::vector<v1::HisQuote>();
}

// All bars of a security, for formulas that read another security or period than the chart's.
std::vector<v1::HisQuote> CK_HistoryDataMgr::loadHistory (const HistoryRequest& request)
{
    return readOrRequest ({ request.code.toStdString(), request.period }, allBars, request.adjustMode);
}

// The user steps through a list of securities. The bars of those that he may see next are loaded now, so that their charts open at once.
void CK_HistoryDataMgr::preload (const juce::StringArray& codes, int period)
{
    const auto now = juce::Time::getMillisecondCounter();
    std::erase_if (preloadedCharts, [&] (const auto& entry)
    {
        const auto& [code, periodOfChart] = entry.first;
        const bool isOutdated = now - entry.second.requestTime > oneMinute;
        return isOutdated || periodOfChart != period || ! codes.contains (juce::String (code));
    });
    for (const auto& code : codes)
    {
        const ChartKey chart { code.toStdString(), period };
        if (! code.isEmpty() && ! preloadedCharts.contains (chart))
            requestPreloaded (chart);
    }
}

// Loads the newest bars for a chart that the user may open soon, so that it can show them at once.
// A bar holds the prices of a day, for instance.
void CK_HistoryDataMgr::requestPreloaded (const ChartKey& chart)
{
    preloadedCharts[chart].requestTime = juce::Time::getMillisecondCounter();
    auto keepAnswer = [chart] (CK_HistoryDataMgr& self, const norvek::GluedK& answer, dvex::getter_indicator status)
    {
        // By the time of the answer, the chart may be open already, or no longer likely to be opened.
        const auto preloaded = self.preloadedCharts.find (chart);
        const bool isStillWanted = preloaded != self.preloadedCharts.end();
        if (isStillWanted && status != dvex::getter_indicator::failed)
            preloaded->second.answer = answer;
    };

    // Asks for the last bars before a time in the far future, which are the newest ones.
    constexpr unsigned barCount = 500;
    const auto& [code, period] = chart;
    IKStock::GetKline ({ code, period }, barCount, farInFuture, toMessageThread (*this, keepAnswer));
}

bool CK_HistoryDataMgr::isPreloaded (const LabelExK& label) const
{
    const auto found = preloadedCharts.find ({ label.code, label.period });
    return found != preloadedCharts.end() && found->second.answer.message != nullptr;
}

// Hands out the bars that were loaded ahead for a chart. The answer is empty if there are none, or if they are older than a minute.
norvek::GluedK CK_HistoryDataMgr::takePreloaded (const LabelExK& label)
{
    const auto taken = preloadedCharts.extract ({ label.code, label.period });
    if (taken.empty())
        return {};
    const bool isOutdated = juce::Time::getMillisecondCounter() - taken.mapped().requestTime > oneMinute;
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
