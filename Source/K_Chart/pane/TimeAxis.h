// The time axis under the panes.
#pragma once

#include "K_Chart/pane/ValueAxis.h"
#include "K_Chart/series/BarSeries.h"

class CX_Coordinate : public juce::Component
{
public:
    explicit CX_Coordinate (const CK_Data& shownBars);

    int64_t timeAtX (float x) const;                     // of the bar there, in seconds; 0: there is none
    void showCursorTimeAt (float x);
    void hideCursorTime();

    int widthOfValueAxes = 0;                            // stays free at the right
    ColourProvider colourProvider;

    void paint (juce::Graphics& g) override;
    void paintOverChildren (juce::Graphics& g) override;

private:
    BarSlots getSlots() const;
    int64_t getCursorTime (float x) const;

    const CK_Data& bars;
    CVernier cursorLabel { CVernier::Axis::time };
};

std::vector<AxisTick> makeTimeTicks (const CK_Data& bars, const BarSlots& slots);
juce::String formatBarTime (int64_t time, int period);
