#include "widgets/TableCell.h"

#include "widgets/TextRun.h"

namespace
{
constexpr int padding = 4, gapBetweenCells = 4;
constexpr int dotSize = 6, tickSize = 14, tagHeight = 18;
constexpr float tagCorner = 3.0f;

// What the decoration takes beside the text.
constexpr int getDecorationWidth (CCellBase::Decoration decoration)
{
    return decoration == CCellBase::dot ? dotSize + padding : decoration == CCellBase::tag ? 2 * padding : 0;
}

void drawTick (juce::Graphics& g, juce::Rectangle<float> area)
{
    juce::Path path;
    path.startNewSubPath (area.getRelativePoint (0.12f, 0.52f));
    path.lineTo (area.getRelativePoint (0.4f, 0.8f));
    path.lineTo (area.getRelativePoint (0.9f, 0.22f));
    g.strokePath (path, juce::PathStrokeType (2.0f, juce::PathStrokeType::curved, juce::PathStrokeType::rounded));
}
}

const TextRun& CCellBase::getRun (const juce::Font& font, int maxWidth) const
{
    if (run == nullptr || ! run->matches (text, font, (float) maxWidth))
        run = std::make_shared<const TextRun> (text, font, (float) maxWidth);
    return *run;
}

void CCellBase::keepLayoutOf (const CCellBase& former)
{
    if (run == nullptr && text == former.text)
        run = former.run;
}

int CCellBase::getPreferredWidth (const juce::Font& font) const
{
    if (decoration == tick)
        return tickSize;
    constexpr int uncut = 10000;
    return (int) std::ceil (getRun (font, uncut).getWidth()) + getDecorationWidth (decoration);
}

bool CCellBase::fits (const juce::Font& font, int width) const { return text.isEmpty() || getPreferredWidth (font) <= width - padding; }

void CCellBase::paint (juce::Graphics& g, juce::Rectangle<int> area, const juce::Font& font, juce::Justification justification) const
{
    if (! backgroundColour.isTransparent())
    {
        g.setColour (backgroundColour);
        g.fillRect (area);
    }
    if (! borderColour.isTransparent())
    {
        g.setColour (borderColour);
        g.drawRect (area);
    }

    // A number may reach to the cell's left edge: the text before it ends with its own padding.
    const auto inner = area.withTrimmedRight (padding).withTrimmedLeft (justification.testFlags (juce::Justification::right) ? 0 : padding);
    if (decoration == tick)
    {
        g.setColour (tagColour.isTransparent() ? textColour : tagColour);
        drawTick (g, justification.appliedToRectangle (juce::Rectangle<int> (tickSize, tickSize), inner).toFloat());
        return;
    }
    if (text.isEmpty())
        return;

    const int extra = getDecorationWidth (decoration);
    const auto& shown = getRun (font, juce::jmax (0, inner.getWidth() - extra));
    if (extra == 0)
    {
        g.setColour (textColour);
        shown.draw (g, inner.toFloat(), justification);
        return;
    }

    auto block = justification.appliedToRectangle (
        juce::Rectangle<float> (shown.getWidth() + (float) extra, (float) inner.getHeight()), inner.toFloat());
    g.setColour (tagColour.isTransparent() ? textColour : tagColour);
    if (decoration == dot)
        g.fillEllipse (block.removeFromLeft ((float) extra).withWidth (dotSize).withSizeKeepingCentre (dotSize, dotSize));
    else
        g.fillRoundedRectangle (block.withSizeKeepingCentre (block.getWidth(), tagHeight), tagCorner);

    g.setColour (textColour);
    shown.draw (g, block, decoration == dot ? juce::Justification::centredLeft : juce::Justification::centred);
}

void CCellMultiText::paint (juce::Graphics& g, juce::Rectangle<int> area, const juce::Font& font, juce::Justification justification) const
{
    CCellBase::paint (g, area, font, justification);     // background and border, and a text of its own

    const int available = area.getWidth() - 2 * padding;
    int total = 0;
    size_t numShown = 0;
    for (; numShown < cells.size(); ++numShown)
    {
        const int wanted = total + (numShown > 0 ? gapBetweenCells : 0) + cells[numShown].getPreferredWidth (font);
        if (wanted > available && numShown > 0)
            break;
        total = juce::jmin (wanted, available);
    }

    auto place = justification.appliedToRectangle (juce::Rectangle<int> (total, area.getHeight()), area.reduced (padding, 0));
    for (size_t i = 0; i < numShown; ++i)
    {
        const auto part = place.removeFromLeft (cells[i].getPreferredWidth (font));
        cells[i].paint (g, part.expanded (padding, 0), font, juce::Justification::centredLeft);
        place.removeFromLeft (gapBetweenCells);
    }
}
