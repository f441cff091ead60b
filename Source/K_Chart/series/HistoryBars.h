// Bars for web pages and for formulas that read another security or period than the chart's.
#pragma once

#include <map>
#include <memory>
#include <tuple>

#include <dvex/objects.h>
#include <juce_events/juce_events.h>

#include "QZ_Common/CallbackList.h"

struct HistoryRequest { juce::String code {}; int period = 5, adjustMode = 0; };

class CK_HistoryDataMgr
{
public:
    CK_HistoryDataMgr();
    ~CK_HistoryDataMgr();

    // Both answer at once with what is held. Empty: the bars are on their way, a callback follows.
    std::vector<v1::HisQuote> requestHistory (const juce::String& code, int barCount);           // the newest daily bars
    std::vector<v1::HisQuote> loadHistory (const HistoryRequest& request);                       // all bars, for indicators

    // Loads the bars of charts that the user will probably open next.
    void preload (const juce::StringArray& codes, int period);
    bool isPreloaded (const LabelExK& label) const;
    norvek::GluedK takePreloaded (const LabelExK& label);

    int addCallback (std::function<void()> onBarsArrived) { return arrived.add (std::move (onBarsArrived)); }
    [[nodiscard]] CallbackHandle subscribeToNewBars (std::function<void()> onBarsArrived) { return arrived.subscribe (std::move (onBarsArrived)); }
    void removeCallback (int id) { arrived.remove (id); }

    JUCE_DECLARE_SINGLETON (CK_HistoryDataMgr, true)

private:
    struct History;
    struct Preloaded { norvek::GluedK answer {}; juce::uint32 requestTime = 0; };
    using ChartKey = std::pair<std::string, int>;        // code and period

    std::vector<v1::HisQuote> readOrRequest (const LabelExK& label, int barCount, int adjustMode);
    void dropUnreadHistories();
    void requestPreloaded (const ChartKey& chart);

    std::map<std::tuple<std::string, int, int, int>, std::unique_ptr<History>> histories;    // by code, period, number of bars and adjustment
    std::map<ChartKey, Preloaded> preloadedCharts;
    CallbackList<> arrived;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CK_HistoryDataMgr)
    JUCE_DECLARE_NON_COPYABLE (CK_HistoryDataMgr)
};

juce::String klineToVar (const std::vector<v1::HisQuote>& bars);                 // JSON for web pages
