// The value axis beside a pane: labels in prices, percent or logarithms, and the value under the cross-hair.
#pragma once

#include "K_Chart/pane/AxisTicks.h"
#include "K_Chart/pane/ChartView.h"
#include "K_Chart/pane/CursorLabel.h"

class CY_BasicCoordinate : public juce::Component
{
public:
    explicit CY_BasicCoordinate (const CGraphBasicData& series);

    void setCoordinateType (int type);
    int getCoordinateType() const { return type; }
    void updateRange();                                  // reads the series' range again
    juce::Range<double> getRange() const { return { scale.minimum, scale.maximum }; }                    // as labelled; empty: none
    const std::vector<AxisTick>& getTicks() const { return ticks; }              // y for grid lines, too

    void showCursorValueAt (juce::Point<float> position);
    void hideCursorValue();
    int getAxisLabelWidth() const;                       // room that the labels need

    bool prefersWholeNumbers = false;
    bool roundsRange = false;                            // for indicators with large numbers
    bool leavesRoomForLegend = true;
    int lotSize = 1;                                     // 100 for volumes, which are counted in lots of so many shares
    ColourProvider colourProvider;

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    AxisSettings getLabelSettings() const;
    juce::String getCursorText (double value) const;

    const CGraphBasicData& series;
    int type = valueScale;
    ValueScale scale;
    std::vector<AxisTick> ticks;
    juce::Point<float> cursorPosition;
    CVernier cursorLabel { CVernier::Axis::value };
};
