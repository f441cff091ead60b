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
constexpr int forceTitleWidth = 47, strengthTop = 50;    // strengthTop: room for the title
constexpr float axisFont = 16.0f, nameFont = 20.0f;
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

void CStarsXCoord::computeTicks()
{
    ticks.clear();
    if (std::abs (maxValue) <= nothing && std::abs (minValue) <= nothing)
    {
        ticks.push_back ({ 0, tickStart });
        return;
    }
    const double span = maxValue - minValue;
    const int count = span < 0.0001 ? 1 : span < 0.002 ? 2 : span < 0.004 ? 3 : span < 0.01 ? 4 : 6, steps = juce::jmax (1, count - 1);
    for (int i = 0; i < count; ++i)
        ticks.push_back ({ minValue + i * (span / steps), i * ((axisLine.getWidth() - tickStart - tickWidth) / steps) + tickStart });
    ticks.back() = { maxValue, axisLine.getWidth() - tickWidth };
}

int CStarsXCoord::valueToX (double value) const
{
    const double span = maxValue - minValue;
    const int offset = std::abs (span) > nothing ? static_cast<int> ((axisLine.getWidth() - tickStart - tickWidth) / span * (value - minValue)) : 0;
    return (ticks.empty() ? tickStart : ticks.front().pixel) + offset;
}

void CStarsXCoord::drawTick (juce::Graphics& g, const StarsTick& tick) const
{
    drawText (g, formatFixed (tick.value, 2), tick.pixel, 6, tickWidth, getHeight() - 6, juce::Justification::centredTop, true);
}

//======================================================================================================================
void CStarsYCoord::setRange (double highest, double lowest)
{
    const double furthest = highest - lowest < 0.01 ? 10 : juce::jmax (std::abs (highest), std::abs (lowest));
    StarsAxis::setRange (furthest, -furthest);
}

void CStarsYCoord::resized()
{
    axisLine = { getWidth() - 1, strengthTop, 1, juce::jmax (0, getHeight() - strengthTop) };
    titleLabel.setBounds (0, 17, getWidth() - 2, 18);
    computeTicks();
}

void CStarsYCoord::computeTicks()
{
    ticks.clear();
    if (maxValue <= nothing)
    {
        maxValue = 10;
        minValue = -10;
    }
    const double span = maxValue - minValue;
    const int steps = span < 1 ? 2 : 4;
    for (int i = 0; i <= steps; ++i)
        ticks.push_back ({ minValue + i * (span / steps), axisLine.getBottom() - i * ((axisLine.getHeight() - tickHeight) / steps) - 7 });
    ticks.back() = { maxValue, axisLine.getY() + 12 };
}

int CStarsYCoord::valueToY (double value) const
{
    return ticks.front().pixel - static_cast<int> ((axisLine.getHeight() - tickHeight) / (maxValue - minValue) * (value - minValue));
}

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
void CStarsMainBlock::setData (const juce::String& code, const CStarsData::Values& values)
{
    std::map<juce::String, juce::String> names;          // kept, so that only new sectors are looked up
    for (auto& bubble : bubbles)
        names.emplace (bubble.code, bubble.name);
    bubbles.clear();
    hasFailed = false;
    for (const auto& [sector, value] : values)
    {
        const auto [known, isNew] = names.try_emplace (sector);
        if (isNew)
            known->second = findName (sector);
        bubbles.push_back ({ .code = sector, .name = known->second, .value = value });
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
    hover (isMouseOver() ? bubbleAt (getMouseXYRelative()) : nullptr);           // another one may have come under the mouse
    repaint();
}

int CStarsMainBlock::radiusOf (const Bubble& bubble) const { return bubble.code == selectedCode ? 9 : 6; }

const CStarsMainBlock::Bubble* CStarsMainBlock::findBubble (const juce::String& code) const
{
    const auto found = std::ranges::find (bubbles, code, &Bubble::code);
    return code.isNotEmpty() && found != bubbles.end() ? &*found : nullptr;
}

const CStarsMainBlock::Bubble* CStarsMainBlock::bubbleAt (juce::Point<int> position) const
{
    const auto isThere = [&] (const Bubble& bubble)
    {
        return bubble.centre.getDistanceSquaredFrom (position) <= radiusOf (bubble) * radiusOf (bubble);
    };
    if (const auto* selected = findBubble (selectedCode); selected != nullptr && isThere (*selected))
        return selected;
    const auto found = std::find_if (bubbles.rbegin(), bubbles.rend(), isThere);
    return found != bubbles.rend() ? &*found : nullptr;
}

void CStarsMainBlock::hover (const Bubble* bubble)
{
    const auto code = bubble != nullptr ? bubble->code : juce::String();
    if (std::exchange (hoveredCode, code) == code)
        return;
    setMouseCursor (bubble != nullptr ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    repaint();
}

void CStarsMainBlock::mouseUp (const juce::MouseEvent& event)
{
    const bool isClick = event.mouseWasClicked() || hoveredCode == pressedCode;   // a hand slips off a small bubble, or new data move it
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
    if (const int zero = yAxis.getZeroY(); zero >= 0)
    {
        g.setColour (getSkinColour (skin::hotSpot::axis));
        for (int x = 0; x < xAxis.getAxisWidth(); x += 8)
            g.fillRect (x, zero, juce::jmin (4, xAxis.getAxisWidth() - x), 1);
    }

    const auto* selected = findBubble (selectedCode);
    for (const auto& bubble : bubbles)
        if (&bubble != selected)
            drawBubble (g, bubble);
    if (selected != nullptr)
        drawBubble (g, *selected);
    if (const auto* hovered = findBubble (hoveredCode))
        drawName (g, *hovered);
}

void CStarsMainBlock::drawBubble (juce::Graphics& g, const Bubble& bubble) const
{
    g.setColour (getSkinColour (bubble.value.strength > 0 ? skin::hotSpot::risingBubble : skin::hotSpot::fallingBubble));
    g.fillEllipse (juce::Rectangle<int> (2 * radiusOf (bubble), 2 * radiusOf (bubble)).withCentre (bubble.centre).toFloat());
}

// Above the bubble, below it where there is no room.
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
