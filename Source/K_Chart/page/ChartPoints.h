// Places on the chart as bars and prices, and back: for drawn lines, the selection of a range and the cross-hair.
#pragma once

#include "K_Chart/drawing/KeyPoint.h"
#include "K_Chart/pane/ChartView.h"
#include "K_Chart/series/BarSeries.h"

class ChartPoints
{
public:
    ChartPoints (CK_Data& barsOfChart, const CK_View<CK_Data>& candles) : bars (barsOfChart), view (candles) {}

    void screenToKeyPoint (KeyPoint& point, bool snapsToPrice) const;
    void keyPointToScreen (KeyPoint& point) const;
    void snapPointToBar (KeyPoint& point) const;
    std::vector<_KLINEDATA> collectBarRects (juce::Point<float> from, juce::Point<float> to) const;              // also those out of view

private:
    int getBarAt (float x) const;                        // also before the first or after the last
    float getCentreOf (int bar) const;
    void snapPointToPrice (KeyPoint& point) const;

    CK_Data& bars;
    const CK_View<CK_Data>& view;
};
