// Bars for web pages and for formulas that read another security or period than the chart's.
#pragma once

#include <map>
#include <memory>
#include <tuple>

#include <dvex/objects.h>
#include <juce_events/juce_events.h>

#include "QZ_Common/CallbackList.h"

struct HistoryRequest { juce::String requester {}, code {}; int period = 5, adjustMode = 0; };

class CK_HistoryDataMgr
{
public:
    CK_HistoryDataMgr();
    ~CK_HistoryDataMgr();

    // Both answer at once with what is held. Empty: the bars are on their way, a callback follows.
    std::vector<v1::HisQuote> requestHistory (const juce::String& code, int barCount);           // the newest daily bars
    std::vector<v1::HisQuote> loadHistory (const HistoryRequest& request);                       // all bars, for indicators

    // While the user steps through a list, the next charts are asked for ahead: (codes, period) of the neighbours.
    void askAhead (const juce::StringArray& codes, int period);
    bool isAhead (const LabelExK& label) const;          // the answer is there
    norvek::GluedK takeAhead (const LabelExK& label);    // without a message when there is none, or an old one

    int addCallback (std::function<void()> onBarsArrived) { return arrived.add (std::move (onBarsArrived)); }
    [[nodiscard]] CallbackHandle subscribeToNewBars (std::function<void()> onBarsArrived) { return arrived.subscribe (std::move (onBarsArrived)); }
    void removeCallback (int id) { arrived.remove (id); }

    JUCE_DECLARE_SINGLETON (CK_HistoryDataMgr, true)

private:
    struct History;
    using Key = std::tuple<std::string, int, int, int>;  // code, period, bar count (0: all), adjustment
    std::vector<v1::HisQuote> find (const LabelExK& label, int barCount, int adjustMode);

    struct Ahead { norvek::GluedK answer {}; juce::uint32 askedAt = 0; };

    std::map<Key, std::unique_ptr<History>> histories;
    std::map<std::pair<std::string, int>, Ahead> ahead;
    CallbackList<> arrived;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CK_HistoryDataMgr)
    JUCE_DECLARE_NON_COPYABLE (CK_HistoryDataMgr)
};

juce::String klineToVar (const std::vector<v1::HisQuote>& bars);                 // JSON for web pages
