// The common value range of everything in the price pane: candles, indicators over them, other securities.
#pragma once

#include <string>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

#include "formula/Results.h"

// The range of one contributor in the bars on show.
struct ValueSeries
{
    enum Type { values = 1, changes = 2 };               // changes: of another security, against its base

    std::string name {};                                 // formulas of one type, or a code; empty: the candles
    int type = values;
    double maximum = invalidValue, minimum = invalidValue;
    double base = invalidValue;                          // close of the first bar on show
};

class CCalc_MaxMinValue : private juce::AsyncUpdater
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void onMaxMinChanged (CCalc_MaxMinValue& range) = 0;             // soon after the change, once for several
    };

    void reset (double maximum, double minimum, double base);                    // of the candles; all other series report again
    void setSeries (const ValueSeries& series);
    void removeSeries (const std::string& name);

    void applied();                                      // the pane has just used the range: nothing to tell it

    juce::Range<double> getRange() const;                                        // empty: none
    double getBase() const;                                                      // of the candles

    Listener* listener = nullptr;

private:
    void handleAsyncUpdate() override;
    void widenBy (const ValueSeries& series);
    void recompute();

    std::vector<ValueSeries> entries;
    double highest = invalidValue, lowest = invalidValue;
    bool isResetUnreported = false;
};
