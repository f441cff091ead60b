#include "info/StarsPlot.h"

#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int firstTickX = 6, tickWidth = 42, tickHeight = 18;                   // of the values that are written beside the axes
constexpr float axisFont = 16.0f, nameFont = 20.0f;

bool isZero (double value) { return std::abs (value) <= std::numeric_limits<double>::epsilon(); }

// How many values are written under the horizontal axis besides the highest. The closer the highest is to the lowest, the fewer there are.
int countTicksBelowHighest (double highestMinusLowest)
{
    for (const auto& [limit, count] : { std::pair (0.0001, 0), std::pair (0.002, 1), std::pair (0.004, 2), std::pair (0.01, 3) })
        if (highestMinusLowest < limit)
            return count;
    return 5;
}
}

StarsAxis::StarsAxis (const juce::String& title, juce::Justification justification)
{
    titleLabel.setText (title, juce::dontSendNotification);
    titleLabel.setFont (makeYaHeiFont (axisFont));
    titleLabel.setJustificationType (justification);
    titleLabel.setBorderSize ({});
    titleLabel.setInterceptsMouseClicks (false, false);
    addAndMakeVisible (titleLabel);
    StarsAxis::lookAndFeelChanged();
}

void StarsAxis::lookAndFeelChanged() { titleLabel.setColour (juce::Label::textColourId, getSkinColour (skin::hotSpot::axisText)); }

void StarsAxis::setRange (double highest, double lowest)
{
    maxValue = highest;
    minValue = lowest;
    computeTicks();
    repaint();
}

// How many pixels a value lies away from the lowest value on the axis.
int StarsAxis::getDistanceFromLowest (double value) const
{
    const double span = maxValue - minValue;
    if (isZero (span))
        return 0;
    const double pixelsPerUnit = pixelsFromLowestToHighest / span;
    return static_cast<int> (pixelsPerUnit * (value - minValue));
}

void StarsAxis::paint (juce::Graphics& g)
{
    g.setColour (getSkinColour (skin::hotSpot::axis));
    g.fillRect (axisLine);
    g.setColour (getSkinColour (skin::hotSpot::axisText));
    g.setFont (makeYaHeiFont (axisFont));
    for (const auto& tick : ticks)
        drawTick (g, tick);
}

void CStarsXCoord::resized()
{
    constexpr int lineHeight = 2, titleWidth = 47, titleY = 6, gapBeforeTitle = 8;
    axisLine = { 0, 0, juce::jmax (0, getWidth() - titleWidth - gapBeforeTitle), lineHeight };
    pixelsFromLowestToHighest = axisLine.getWidth() - tickWidth - firstTickX;
    titleLabel.setBounds (getWidth() - titleWidth, titleY, titleWidth, getHeight() - titleY);
    computeTicks();
}

// Chooses the ticks of the horizontal axis: the values that are written under it, and their places. They are spread
// evenly from the lowest value to the highest.
void CStarsXCoord::computeTicks()
{
    ticks.clear();

    // As long as there are no values, the axis has nothing but a 0.
    const bool isZeroOnly = isZero (maxValue) && isZero (minValue);
    if (isZeroOnly)
        return ticks.push_back ({ 0, firstTickX });

    // The closer the values are together, the fewer ticks there are. The highest value always has one.
    const double span = maxValue - minValue;
    const int ticksBelowHighest = countTicksBelowHighest (span);
    for (int i = 0; i < ticksBelowHighest; ++i)
    {
        const double value = minValue + i * (span / ticksBelowHighest);
        const int x = firstTickX + i * (pixelsFromLowestToHighest / ticksBelowHighest);
        ticks.push_back ({ value, x });
    }
    ticks.push_back ({ maxValue, firstTickX + pixelsFromLowestToHighest });
}

int CStarsXCoord::valueToX (double value) const { return ticks.front().pixel + getDistanceFromLowest (value); }

void CStarsXCoord::drawTick (juce::Graphics& g, const StarsTick& tick) const
{
    drawText (g, formatFixed (tick.value, 2), tick.pixel, 6, tickWidth, getHeight() - 6, juce::Justification::centredTop, true);
}

// Sets how far the vertical axis of a chart reaches. The values are changes of prices in percent. Zero is always in the
// middle: if the values lie between -2 and 5, the axis reaches from -5 to 5.
void CStarsYCoord::setRange (double highest, double lowest)
{
    // If all values are nearly equal, the axis reaches from -10 to 10.
    constexpr double usualLimit = 10;
    const bool areValuesNearlyEqual = highest - lowest < 0.01;
    const double furthest = areValuesNearlyEqual ? usualLimit : juce::jmax (std::abs (highest), std::abs (lowest));
    StarsAxis::setRange (furthest, -furthest);
}

// Places the vertical axis of a chart: a line at the right edge, with values written beside it, and a title above.
void CStarsYCoord::resized()
{
    constexpr int spaceForTitle = 50, titleY = 17, titleHeight = 18;
    titleLabel.setBounds (0, titleY, getWidth() - 2, titleHeight);
    axisLine = { getWidth() - 1, spaceForTitle, 1, juce::jmax (0, getHeight() - spaceForTitle) };

    // The texts of the values are tickHeight high. To leave space for the texts, the lowest and the highest value stand
    // a little inside the ends of the line.
    pixelsFromLowestToHighest = axisLine.getHeight() - tickHeight;
    computeTicks();
}

// Chooses the ticks of the vertical axis: the values that are written beside it, and their places. They are spread
// evenly from the lowest value at the bottom to the highest at the top.
void CStarsYCoord::computeTicks()
{
    // If the values are close together, there are fewer ticks.
    const int steps = maxValue - minValue < 1 ? 2 : 4;
    const int pixelsPerStep = pixelsFromLowestToHighest / steps;
    const double valuePerStep = (maxValue - minValue) / steps;

    // The lowest and the highest value stand a little inside the ends of the axis.
    constexpr int marginBelow = 7, marginAbove = 12;
    ticks.clear();
    for (int i = 0; i < steps; ++i)
        ticks.push_back ({ minValue + i * valuePerStep, axisLine.getBottom() - marginBelow - i * pixelsPerStep });
    ticks.push_back ({ maxValue, axisLine.getY() + marginAbove });
}

int CStarsYCoord::valueToY (double value) const { return ticks.front().pixel - getDistanceFromLowest (value); }

juce::String CStarsYCoord::getTickText (const StarsTick& tick) const
{
    return isZero (tick.value) ? juce::String ("0") : formatFixed (tick.value, 2) + "%";
}

void CStarsYCoord::drawTick (juce::Graphics& g, const StarsTick& tick) const
{
    drawText (g, getTickText (tick), 0, tick.pixel - 15, getWidth() - 4, tickHeight, juce::Justification::centredRight, true);
}

// Makes a bubble for each sector.
void CStarsMainBlock::setData (const CStarsData::Values& values)
{
    hasFailed = false;
    bubbles.clear();
    for (const auto& [sector, value] : values)
        bubbles.push_back ({ .code = sector, .value = value });
    layout();
}

// Places all bubbles. Another one may lie under the mouse afterwards.
void CStarsMainBlock::layout()
{
    for (auto& bubble : bubbles)
        bubble.centre = { xAxis.valueToX (bubble.value.force), yAxis.valueToY (bubble.value.strength) };
    setHoveredBubble (isMouseOver() ? bubbleAt (getMouseXYRelative()) : nullptr);
    repaint();
}

const CStarsMainBlock::Bubble* CStarsMainBlock::findBubble (const juce::String& code) const
{
    const auto found = std::ranges::find (bubbles, code, &Bubble::code);
    return code.isNotEmpty() && found != bubbles.end() ? &*found : nullptr;
}

// Finds the bubble at a position. The selected bubble lies in front of all others, and later bubbles in front of earlier ones.
const CStarsMainBlock::Bubble* CStarsMainBlock::bubbleAt (juce::Point<int> position) const
{
    const auto coversPosition = [&] (const Bubble& bubble)
    {
        return bubble.centre.getDistanceSquaredFrom (position) <= juce::square (getRadius (bubble));
    };
    const auto* selected = findBubble (selectedCode);
    if (selected != nullptr && coversPosition (*selected))
        return selected;
    const auto found = std::find_if (bubbles.rbegin(), bubbles.rend(), coversPosition);
    return found != bubbles.rend() ? &*found : nullptr;
}

// Shows the name of the sector whose bubble is under the mouse. A null pointer says that no bubble is there.
void CStarsMainBlock::setHoveredBubble (const Bubble* bubble)
{
    const auto code = bubble != nullptr ? bubble->code : juce::String();
    if (code == hoveredCode)
        return;
    hoveredCode = code;
    setMouseCursor (bubble != nullptr ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    repaint();
}

// Chooses the sector whose bubble was clicked.
void CStarsMainBlock::mouseUp (const juce::MouseEvent& event)
{
    const bool wasBubblePressed = findBubble (pressedCode) != nullptr;
    const bool wasDraggedAway = event.mouseWasDraggedSinceMouseDown() && hoveredCode != pressedCode;
    if (event.mods.isLeftButtonDown() && wasBubblePressed && ! wasDraggedAway)
        runCallback (onBlockClicked, pressedCode);
}

void CStarsMainBlock::paint (juce::Graphics& g)
{
    if (bubbles.empty() && hasFailed)
        drawFailure (g, getLocalBounds());
    drawZeroLine (g);

    const auto* selected = findBubble (selectedCode);
    for (const auto& bubble : bubbles)
        if (&bubble != selected)
            drawBubble (g, bubble);
    if (selected != nullptr)
        drawBubble (g, *selected);
    if (const auto* hovered = findBubble (hoveredCode))
        drawName (g, *hovered);
}

// A dashed line parts the rising sectors from the falling ones.
void CStarsMainBlock::drawZeroLine (juce::Graphics& g) const
{
    constexpr int dash = 4, gap = 4;
    const int y = yAxis.getZeroY(), width = xAxis.getAxisWidth();
    g.setColour (getSkinColour (skin::hotSpot::axis));
    for (int x = 0; x < width; x += dash + gap)
        g.fillRect (x, y, juce::jmin (dash, width - x), 1);
}

void CStarsMainBlock::drawBubble (juce::Graphics& g, const Bubble& bubble) const
{
    g.setColour (getSkinColour (bubble.value.strength > 0 ? skin::hotSpot::risingBubble : skin::hotSpot::fallingBubble));
    g.fillEllipse (juce::Rectangle<int> (2 * getRadius (bubble), 2 * getRadius (bubble)).withCentre (bubble.centre).toFloat());
}

// Draws the name of a sector above its bubble, or below it where there is no room above.
void CStarsMainBlock::drawName (juce::Graphics& g, const Bubble& bubble) const
{
    constexpr int height = 35, margins = 10, gapAbove = 11, gapBelow = 12;
    const auto name = findName (bubble.code);
    const auto font = makeYaHeiFont (nameFont);
    const int width = getTextWidth (font, name) + margins;
    const int x = juce::jlimit (0, juce::jmax (0, getWidth() - width), bubble.centre.x - width / 2);
    const int yAbove = bubble.centre.y - gapAbove - height, yBelow = bubble.centre.y + gapBelow;
    const juce::Rectangle<int> area (x, yAbove >= 0 ? yAbove : yBelow, width, height);
    g.setColour (getSkinColour (skin::hotSpot::nameFill));
    g.fillRect (area);
    g.setColour (getSkinColour (skin::hotSpot::nameText));
    g.setFont (font);
    drawText (g, name, area, juce::Justification::centred, false);
}
