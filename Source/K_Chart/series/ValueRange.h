// The range of values that the price pane needs for everything in it: candles, indicators over them, other securities.
#pragma once

#include <string>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

#include "formula/Results.h"

// What the candles, an indicator or another security need in the bars on show.
struct ValueSeries
{
    enum Type { indicator = 1, otherSecurity = 2 };      // otherSecurity: its prices, compared with its first close on show

    std::string name {};                                 // the code of a security, or a name for the formulas of one type
    int type = indicator;
    double maximum = invalidValue, minimum = invalidValue;
    double firstClose = invalidValue;                    // on show
    bool hasValues() const { return maximum < DBL_MAX && minimum > invalidValue; }
};

class CCalc_MaxMinValue : private juce::AsyncUpdater
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void onMaxMinChanged (CCalc_MaxMinValue& range) = 0;             // soon after the change, once for several
    };

    void reset (double highest, double lowest, double firstClose);               // of the candles on show
    void setSeries (const ValueSeries& series);
    void removeSeries (const std::string& name);
    void markChangeAsHandled() { cancelPendingUpdate(); }        // the listener knows of the latest change

    juce::Range<double> getRange() const;                                        // empty: no candles are on show
    double getFirstClose() const { return candles.firstClose; }

    Listener* listener = nullptr;

private:
    void handleAsyncUpdate() override;
    void addOrReplace (const ValueSeries& series);
    ValueSeries scaleToCandles (ValueSeries series) const;

    ValueSeries candles;
    std::vector<ValueSeries> seriesOverCandles;
};
