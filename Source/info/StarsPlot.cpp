#include "info/StarsPlot.h"

#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr double nothing = std::numeric_limits<double>::epsilon();
constexpr int tickStart = 6, tickWidth = 42, tickHeight = 18;                    // of the ticks' texts
constexpr double usualStrength = 10;                     // percent; the strength axis reaches so far while there are no values
constexpr int forceTitleWidth = 47, strengthTop = 50;    // strengthTop: room for the title
constexpr float axisFont = 16.0f, nameFont = 20.0f;

// How many figures stand under the force axis. They have two decimals, so a small span has room for few different ones.
int countForceTicks (double span)
{
    for (const auto& [limit, count] : { std::pair (0.0001, 1), std::pair (0.002, 2), std::pair (0.004, 3), std::pair (0.01, 4) })
        if (span < limit)
            return count;
    return 6;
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

void StarsAxis::paint (juce::Graphics& g)
{
    g.setColour (getSkinColour (skin::hotSpot::axis));
    g.fillRect (axisLine);
    g.setColour (getSkinColour (skin::hotSpot::axisText));
    g.setFont (makeYaHeiFont (axisFont));
    for (const auto& tick : ticks)
        drawTick (g, tick);
}

//======================================================================================================================
void CStarsXCoord::resized()
{
    axisLine = { 0, 0, juce::jmax (0, getWidth() - forceTitleWidth - 8), 2 };
    titleLabel.setBounds (getWidth() - forceTitleWidth, 6, forceTitleWidth, getHeight() - 6);
    computeTicks();
}

// Spreads the figures evenly under the axis, from the lowest value to the highest.
void CStarsXCoord::computeTicks()
{
    ticks.clear();
    const bool isWithoutValues = std::abs (maxValue) <= nothing && std::abs (minValue) <= nothing;
    if (isWithoutValues)
        return ticks.push_back ({ 0, tickStart });
    const double span = maxValue - minValue;
    const int count = countForceTicks (span);
    const int steps = juce::jmax (1, count - 1);
    const int pixelsPerStep = (axisLine.getWidth() - tickStart - tickWidth) / steps;
    for (int i = 0; i < count; ++i)
        ticks.push_back ({ minValue + i * (span / steps), i * pixelsPerStep + tickStart });
    ticks.back() = { maxValue, axisLine.getWidth() - tickWidth };
}

int CStarsXCoord::valueToX (double value) const
{
    const double span = maxValue - minValue;
    const int start = ticks.empty() ? tickStart : ticks.front().pixel;
    const bool areAllValuesEqual = std::abs (span) <= nothing;
    if (areAllValuesEqual)
        return start;
    const double pixelsPerUnit = (axisLine.getWidth() - tickStart - tickWidth) / span;
    return start + static_cast<int> (pixelsPerUnit * (value - minValue));
}

void CStarsXCoord::drawTick (juce::Graphics& g, const StarsTick& tick) const
{
    drawText (g, formatFixed (tick.value, 2), tick.pixel, 6, tickWidth, getHeight() - 6, juce::Justification::centredTop, true);
}

//======================================================================================================================
// Zero lies in the middle of the axis. So it reaches as far up as down: to the value that is furthest from zero.
void CStarsYCoord::setRange (double highest, double lowest)
{
    const bool areValuesNearlyEqual = highest - lowest < 0.01;
    const double furthest = areValuesNearlyEqual ? usualStrength : juce::jmax (std::abs (highest), std::abs (lowest));
    StarsAxis::setRange (furthest, -furthest);
}

void CStarsYCoord::resized()
{
    axisLine = { getWidth() - 1, strengthTop, 1, juce::jmax (0, getHeight() - strengthTop) };
    titleLabel.setBounds (0, 17, getWidth() - 2, 18);
    computeTicks();
}

// Spreads the figures evenly beside the axis, from the lowest value at the bottom to the highest at the top.
void CStarsYCoord::computeTicks()
{
    ticks.clear();
    if (maxValue <= nothing)                             // there are no values yet
    {
        maxValue = usualStrength;
        minValue = -usualStrength;
    }

    constexpr int bottomMargin = 7, topMargin = 12;      // so that the figures at both ends aren't cut off
    const double span = maxValue - minValue;
    const int steps = span < 1 ? 2 : 4;
    const int pixelsPerStep = (axisLine.getHeight() - tickHeight) / steps;
    for (int i = 0; i <= steps; ++i)
        ticks.push_back ({ minValue + i * (span / steps), axisLine.getBottom() - i * pixelsPerStep - bottomMargin });
    ticks.back() = { maxValue, axisLine.getY() + topMargin };
}

int CStarsYCoord::valueToY (double value) const
{
    const int lowestY = ticks.front().pixel;
    const double pixelsPerPercent = (axisLine.getHeight() - tickHeight) / (maxValue - minValue);
    return lowestY - static_cast<int> (pixelsPerPercent * (value - minValue));
}

// Where the line for a strength of zero lies; -1: the axis has no figure there.
int CStarsYCoord::getZeroY() const
{
    const auto zero = std::ranges::find_if (ticks, [] (const auto& tick) { return std::abs (tick.value) < nothing; });
    return zero != ticks.end() ? zero->pixel : -1;
}

juce::String CStarsYCoord::getTickText (const StarsTick& tick) const
{
    return std::abs (tick.value) <= nothing ? juce::String ("0") : formatFixed (tick.value, 2) + "%";
}

void CStarsYCoord::drawTick (juce::Graphics& g, const StarsTick& tick) const
{
    drawText (g, getTickText (tick), 0, tick.pixel - 15, getWidth() - 4, tickHeight, juce::Justification::centredRight, true);
}

//======================================================================================================================
// Makes a bubble for each sector. Names that the former bubbles had aren't looked up again.
void CStarsMainBlock::setData (const juce::String& code, const CStarsData::Values& values)
{
    std::map<juce::String, juce::String> names;
    for (auto& bubble : bubbles)
        names.emplace (bubble.code, bubble.name);
    bubbles.clear();
    hasFailed = false;
    for (const auto& [sector, value] : values)
    {
        const auto [codeAndName, isNew] = names.try_emplace (sector);
        if (isNew)
            codeAndName->second = findName (sector);
        bubbles.push_back ({ .code = sector, .name = codeAndName->second, .value = value });
    }
    selectedCode = code;
    layout();
}

void CStarsMainBlock::select (const juce::String& code)
{
    selectedCode = code;
    repaint();
}

void CStarsMainBlock::layout()
{
    for (auto& bubble : bubbles)
        bubble.centre = { xAxis.valueToX (bubble.value.force), yAxis.valueToY (bubble.value.strength) };

    // Another bubble may lie under the mouse now.
    setHoveredBubble (isMouseOver() ? bubbleAt (getMouseXYRelative()) : nullptr);
    repaint();
}

int CStarsMainBlock::getRadius (const Bubble& bubble) const { return bubble.code == selectedCode ? 9 : 6; }

const CStarsMainBlock::Bubble* CStarsMainBlock::findBubble (const juce::String& code) const
{
    const auto found = std::ranges::find (bubbles, code, &Bubble::code);
    return code.isNotEmpty() && found != bubbles.end() ? &*found : nullptr;
}

const CStarsMainBlock::Bubble* CStarsMainBlock::bubbleAt (juce::Point<int> position) const
{
    const auto coversPosition = [&] (const Bubble& bubble)
    {
        return bubble.centre.getDistanceSquaredFrom (position) <= getRadius (bubble) * getRadius (bubble);
    };

    // The selected bubble lies in front of all others, and later bubbles in front of earlier ones.
    const auto* selected = findBubble (selectedCode);
    if (selected != nullptr && coversPosition (*selected))
        return selected;
    const auto found = std::find_if (bubbles.rbegin(), bubbles.rend(), coversPosition);
    return found != bubbles.rend() ? &*found : nullptr;
}

// The name of the sector under the mouse is shown; a null pointer: the mouse is over none.
void CStarsMainBlock::setHoveredBubble (const Bubble* bubble)
{
    const auto code = bubble != nullptr ? bubble->code : juce::String();
    if (code == hoveredCode)
        return;
    hoveredCode = code;
    setMouseCursor (bubble != nullptr ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    repaint();
}

void CStarsMainBlock::mouseUp (const juce::MouseEvent& event)
{
    // Bubbles are small: the mouse may slip off, or new values may move the bubble away. The click still counts.
    const bool isClick = event.mouseWasClicked() || hoveredCode == pressedCode;
    if (isClick && findBubble (pressedCode) != nullptr && event.mods.isLeftButtonDown() && onBlockClicked)
        onBlockClicked (juce::String (pressedCode));
}

void CStarsMainBlock::showFailure()
{
    hasFailed = true;
    repaint();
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
    constexpr int dash = 4, distance = 2 * dash;
    const int y = yAxis.getZeroY(), width = xAxis.getAxisWidth();
    if (y < 0)
        return;
    g.setColour (getSkinColour (skin::hotSpot::axis));
    for (int x = 0; x < width; x += distance)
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
    constexpr int height = 35, distance = 46;
    const auto font = makeYaHeiFont (nameFont);
    const int width = getTextWidth (font, bubble.name) + 10;
    const int x = juce::jlimit (0, juce::jmax (0, getWidth() - width), bubble.centre.x - width / 2);
    const int y = bubble.centre.y - distance;
    const juce::Rectangle<int> area (x, y >= 0 ? y : bubble.centre.y + 12, width, height);
    g.setColour (getSkinColour (skin::hotSpot::nameFill));
    g.fillRect (area);
    g.setColour (getSkinColour (skin::hotSpot::nameText));
    g.setFont (font);
    drawText (g, bubble.name, area, juce::Justification::centred, false);
}
