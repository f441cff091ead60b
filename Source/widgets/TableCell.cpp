#include "widgets/TableCell.h"

#include "widgets/TextRun.h"

namespace
{
constexpr int padding = 4, gapBetweenCells = 4;
constexpr int dotSize = 6, tickSize = 14, tagHeight = 18;
constexpr float tagCorner = 3.0f;

// The room that a decoration needs beside the cell's text. A dot stands before the text, and a tag surrounds the text.
constexpr int getDecorationWidth (CCellBase::Decoration decoration)
{
    if (decoration == CCellBase::dot)
        return dotSize + padding;
    return decoration == CCellBase::tag ? 2 * padding : 0;
}

void drawTick (juce::Graphics& g, juce::Rectangle<float> area, juce::Colour colour)
{
    g.setColour (colour);
    juce::Path path;
    path.startNewSubPath (area.getRelativePoint (0.12f, 0.52f));
    path.lineTo (area.getRelativePoint (0.4f, 0.8f));
    path.lineTo (area.getRelativePoint (0.9f, 0.22f));
    g.strokePath (path, juce::PathStrokeType (2.0f, juce::PathStrokeType::curved, juce::PathStrokeType::rounded));
}
}

// The text, cut to this width. It is measured only if the text, the font or the room isn't the same as the last time.
const TextRun& CCellBase::getMeasuredText (const juce::Font& font, int maxWidth) const
{
    if (measuredText == nullptr || ! measuredText->matches (text, font, (float) maxWidth))
        measuredText = std::make_shared<const TextRun> (text, font, (float) maxWidth);
    return *measuredText;
}

// This cell takes the place of a former one. If both have the same text, the text needn't be measured again.
void CCellBase::reuseMeasuredText (const CCellBase& former)
{
    if (measuredText == nullptr && text == former.text)
        measuredText = former.measuredText;
}

int CCellBase::getPreferredWidth (const juce::Font& font) const
{
    if (decoration == tick)
        return tickSize;
    constexpr int unlimited = 10000;
    return (int) std::ceil (getMeasuredText (font, unlimited).getWidth()) + getDecorationWidth (decoration);
}

bool CCellBase::fits (const juce::Font& font, int width) const { return text.isEmpty() || getPreferredWidth (font) <= width - padding; }

// Paints a table's cell: its background and border, if it has any, and in it a text or a tick.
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

    // A text that stands at the right of its cell, such as a number, needs no padding at the left. So it has more room.
    const bool standsAtRight = justification.testFlags (juce::Justification::right);
    const int leftPadding = standsAtRight ? 0 : padding;
    const auto inner = area.withTrimmedRight (padding).withTrimmedLeft (leftPadding);

    if (decoration == tick)
        drawTick (g, justification.appliedToRectangle (juce::Rectangle<int> (tickSize, tickSize), inner).toFloat(), getDecorationColour());
    else if (text.isNotEmpty())
        paintText (g, inner, font, justification);
}

// Paints as much of the cell's text as fits, with its dot or tag.
void CCellBase::paintText (juce::Graphics& g, juce::Rectangle<int> area, const juce::Font& font, juce::Justification justification) const
{
    const int decorationWidth = getDecorationWidth (decoration);
    const auto& shownText = getMeasuredText (font, juce::jmax (0, area.getWidth() - decorationWidth));
    g.setColour (textColour);
    if (decoration == none)
        return shownText.draw (g, area.toFloat(), justification);
    const juce::Rectangle<float> neededRoom (shownText.getWidth() + (float) decorationWidth, (float) area.getHeight());
    paintDecoratedText (g, justification.appliedToRectangle (neededRoom, area.toFloat()), shownText);
}

// Paints a dot with the text to the right of it, or a tag with the text on it.
void CCellBase::paintDecoratedText (juce::Graphics& g, juce::Rectangle<float> area, const TextRun& shownText) const
{
    g.setColour (getDecorationColour());
    if (decoration == dot)
    {
        const auto areaOfDot = area.removeFromLeft (dotSize + padding).withWidth (dotSize);
        g.fillEllipse (areaOfDot.withSizeKeepingCentre (dotSize, dotSize));
    }
    else
        g.fillRoundedRectangle (area.withSizeKeepingCentre (area.getWidth(), tagHeight), tagCorner);
    g.setColour (textColour);
    shownText.draw (g, area, decoration == dot ? juce::Justification::centredLeft : juce::Justification::centred);
}

// Paints a table's cell that holds several texts side by side, such as coloured tags. Each text is a small cell of its
// own. Those for which there is no room are left out.
void CCellMultiText::paint (juce::Graphics& g, juce::Rectangle<int> area, const juce::Font& font, juce::Justification justification) const
{
    // Paints the background and the border around all texts.
    CCellBase::paint (g, area, font, justification);

    // `justification` tells whether the small cells stand at the left of the area, in its middle or at its right.
    const auto [shownCells, width] = getCellsThatFit (font, area.getWidth() - 2 * padding);
    const juce::Rectangle<int> neededRoom (width, area.getHeight());
    auto rest = justification.appliedToRectangle (neededRoom, area.reduced (padding, 0));
    for (const auto& cell : shownCells)
    {
        // getPreferredWidth() is the width of the text alone, without padding.
        const auto textArea = rest.removeFromLeft (cell.getPreferredWidth (font));

        // When a cell is painted, some padding at both sides of its area stays free of text. So the cell gets an area
        // that is wider than the text, and reaches into the gaps between the texts.
        const auto cellArea = textArea.expanded (padding, 0);
        cell.paint (g, cellArea, font, juce::Justification::centredLeft);
        rest.removeFromLeft (gapBetweenCells);
    }
}

// The first of the cells, as many as fit side by side, and the width that they take. At least one is shown.
std::pair<std::span<const CCellBase>, int> CCellMultiText::getCellsThatFit (const juce::Font& font, int available) const
{
    size_t count = 0;
    int width = 0;
    for (const auto& cell : cells)
    {
        const int widthWithCell = width + (count > 0 ? gapBetweenCells : 0) + cell.getPreferredWidth (font);
        if (widthWithCell > available && count > 0)
            break;
        width = widthWithCell;
        ++count;
    }
    return { std::span (cells).first (count), juce::jmin (width, available) };
}

const CCellBase* TableRow::findCell (int columnId) const { return columnId <= (int) cells.size() ? cells[(size_t) columnId - 1].get() : nullptr; }
