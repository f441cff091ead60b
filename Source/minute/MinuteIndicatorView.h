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
    virtual bool skipsUnflaggedTimeMarks() const { return false; }               // true: marks of the time axis without drawLine get no line
    bool hasGridLine (const AxisMark& time) const { return time.drawLine || ! skipsUnflaggedTimeMarks(); }

    const BasicXCoordinate& timeAxis;
    const BasicYCoodinate& valueAxis;
};

void drawCurve (juce::Graphics& g, const ScreenPoints& points, juce::Colour colour);
void drawSticks (juce::Graphics& g, const QZFormulaLine& line, double yOfZero, juce::Colour above, juce::Colour below);

// From the bottom, each in the colour that colourIdOf (minute) names.
void drawVolumeBars (juce::Graphics& g, const QZFormulaLine& line, const std::function<int (size_t minute)>& colourIdOf, const juce::Component& pane);
int getVolumeColourId (const QZFormulaLine& volumes, size_t minute);             // skin::minute::fall when the price fell in that minute
