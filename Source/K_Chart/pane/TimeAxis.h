// The time axis under the panes.
#pragma once

#include "K_Chart/pane/ValueAxis.h"

class CX_Coordinate : public juce::Component
{
public:
    explicit CX_Coordinate (const CGraphBasicData& series);

    int64_t timeAtX (float x) const;                     // seconds; 0: no bar there
    void showCursorTimeAt (float x);
    void hideCursorTime();

    int reservedRight = 0;                               // width of the value axes
    ColourProvider colourProvider;

    void paint (juce::Graphics& g) override;
    void paintOverChildren (juce::Graphics& g) override;

private:
    BarSlots getSlots() const;

    const CGraphBasicData& series;
    CVernier cursorLabel { CVernier::Axis::time };
};

std::vector<AxisTick> makeTimeTicks (const CGraphBasicData& series, const BarSlots& slots);
juce::String formatBarTime (int64_t time, int period);
