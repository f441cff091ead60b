// The hot-spot chart: a bubble for each sector. The further right it lies, the greater is the sector's force (the volume ratio), and
// the higher, the greater is its strength (the change in percent). The plot touches both axes, and shares their coordinates.
#pragma once

#include "constants/Literals.h"
#include "info/StarsData.h"

struct StarsTick { double value = 0; int pixel = 0; };   // a value that is written beside an axis, and its place there

// What both axes have: a line, ticks with their texts, and a title.
class StarsAxis : public juce::Component
{
public:
    virtual void setRange (double highest, double lowest);
    const std::vector<StarsTick>& getTicks() const { return ticks; }

    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

protected:
    StarsAxis (const juce::String& title, juce::Justification justification);

    virtual void computeTicks() = 0;
    int  getDistanceFromLowest (double value) const;
    virtual void drawTick (juce::Graphics& g, const StarsTick& tick) const = 0;

    double maxValue = 0, minValue = 0;
    juce::Rectangle<int> axisLine;
    int pixelsFromLowestToHighest = 0;                   // between these two values on the axis
    std::vector<StarsTick> ticks;
    juce::Label titleLabel;
};

class CStarsXCoord final : public StarsAxis
{
public:
    CStarsXCoord() : StarsAxis ("力度"_s, juce::Justification::topLeft) { setRange (0, 0); }

    int  valueToX (double value) const;
    int  getAxisWidth() const { return axisLine.getWidth(); }

    void resized() override;

private:
    void computeTicks() override;
    void drawTick (juce::Graphics& g, const StarsTick& tick) const override;
};

class CStarsYCoord final : public StarsAxis              // symmetric about zero
{
public:
    CStarsYCoord() : StarsAxis ("强度"_s, juce::Justification::centredRight) { setRange (0, 0); }

    void setRange (double highest, double lowest) override;
    int  valueToY (double value) const;
    int  getZeroY() const { return ticks[ticks.size() / 2].pixel; }              // zero is the middle tick
    juce::String getTickText (const StarsTick& tick) const;

    void resized() override;

private:
    void computeTicks() override;
    void drawTick (juce::Graphics& g, const StarsTick& tick) const override;
};

// Draws all bubbles itself: some hundreds of buttons would cost far more than their circles.
class CStarsMainBlock final : public juce::Component
{
public:
    CStarsMainBlock (const CStarsXCoord& itsXAxis, const CStarsYCoord& itsYAxis) : xAxis (itsXAxis), yAxis (itsYAxis) {}

    void setData (const CStarsData::Values& values);
    void showFailure() { hasFailed = true; repaint(); }  // in place of the bubbles, while there are none
    void select (const juce::String& code) { selectedCode = code; repaint(); }   // its bubble is larger and in front; empty: none
    void layout();                                       // after a change of the axes

    std::function<void (const juce::String& code)> onBlockClicked;

    struct Bubble { juce::String code {}; CStarsData::stValue value {}; juce::Point<int> centre {}; };
    const Bubble* findBubble (const juce::String& code) const;                   // null: none
    const Bubble* bubbleAt (juce::Point<int> position) const;                    // the one in front

    void paint (juce::Graphics& g) override;
    void resized() override { layout(); }
    void mouseMove (const juce::MouseEvent& event) override { setHoveredBubble (bubbleAt (event.getPosition())); }
    void mouseDown (const juce::MouseEvent& event) override { mouseMove (event); pressedCode = hoveredCode; }
    void mouseDrag (const juce::MouseEvent& event) override { mouseMove (event); }
    void mouseExit (const juce::MouseEvent&) override { setHoveredBubble (nullptr); }
    void mouseUp (const juce::MouseEvent& event) override;

private:
    int  getRadius (const Bubble& bubble) const { return bubble.code == selectedCode ? 9 : 6; }
    void setHoveredBubble (const Bubble* bubble);
    void drawZeroLine (juce::Graphics& g) const;
    void drawBubble (juce::Graphics& g, const Bubble& bubble) const;
    void drawName (juce::Graphics& g, const Bubble& bubble) const;

    const CStarsXCoord& xAxis;
    const CStarsYCoord& yAxis;
    std::vector<Bubble> bubbles;                         // by code; later ones lie in front
    juce::String selectedCode, hoveredCode, pressedCode;
    bool hasFailed = false;
};
