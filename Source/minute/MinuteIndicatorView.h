// Base of what draws lines between the axes of a minute chart: the grid at their marks, then the lines.
#pragma once

#include "minute/MinuteAxes.h"
#include "minute/MinuteIndicators.h"

class MinuteIndicatorBaseView : public juce::Component
{
public:
    MinuteIndicatorBaseView (const BasicXCoordinate& timeAxis, const BasicYCoodinate& valueAxis);

    void paint (juce::Graphics&) override;

protected:
    virtual void drawGrid (juce::Graphics& g);
    virtual void drawContent (juce::Graphics& g) = 0;
    virtual bool skipsUnflaggedTimeMarks() const { return false; }               // true: no line at marks without drawLine

    const BasicXCoordinate& timeAxis;
    const BasicYCoodinate& valueAxis;
};

// Points without a value or off the time axis have no y and are skipped: the line goes on behind them.
constexpr double noPoint = -DBL_MAX;

void drawCurve (juce::Graphics& g, const ScreenPoints& points, juce::Colour colour);
void drawSticks (juce::Graphics& g, const QZFormulaLine& line, double zero, juce::Colour above, juce::Colour below);

// From the bottom, each in the colour that colourIdOf (index) names.
void drawVolumeBars (juce::Graphics& g, const QZFormulaLine& line, int bottom, const std::function<int (size_t index)>& colourIdOf,
                     const juce::Component& colours);
int getVolumeColourId (const QZFormulaLine& line, size_t index);                // skin::minute::fall when the price fell in that minute
