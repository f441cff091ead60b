#include "widgets/TableCell.h"

#include "widgets/TextRun.h"

namespace
{
constexpr int padding = 4, gapBetweenCells = 4;
constexpr int dotSize = 6, tickSize = 14, tagHeight = 18;
constexpr float tagCorner = 3.0f;

// A text in the table can have a decoration: a dot before it, or a tag, which is a coloured area behind it. Tells how
// much room the decoration needs in addition to the text.
constexpr int getDecorationWidth (CCellBase::Decoration decoration)
{
    // Between the dot and the text is a gap.
    if (decoration == CCellBase::dot)
        return dotSize + padding;

    // A tag is a little wider than its text at both ends.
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

// Returns the cell's text, ready to be drawn: its letters have their places, and it is cut if it is wider than
// `maxWidth`. This takes long, and so is done again only if the text, the font or the width has changed.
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

// Paints the text of a table's cell, as much of it as fits. Some cells have a decoration: a dot before the text, or a
// coloured area (a "tag") behind it.
void CCellBase::paintText (juce::Graphics& g, juce::Rectangle<int> area, const juce::Font& font, juce::Justification justification) const
{
    const int decorationWidth = getDecorationWidth (decoration);
    const int roomForText = juce::jmax (0, area.getWidth() - decorationWidth);
    const auto& shownText = getMeasuredText (font, roomForText);
    g.setColour (textColour);
    if (decoration == none)
        return shownText.draw (g, area.toFloat(), justification);

    // Text and decoration are placed as one: at the left of the cell, in its middle or at its right.
    const juce::Rectangle<float> neededRoom (shownText.getWidth() + (float) decorationWidth, (float) area.getHeight());
    const auto place = justification.appliedToRectangle (neededRoom, area.toFloat());
    paintDecoratedText (g, place, shownText);
}

// Paints the text of a cell that has a decoration: either a dot at the left of the text, or a tag, which is a filled
// rectangle behind the text.
void CCellBase::paintDecoratedText (juce::Graphics& g, juce::Rectangle<float> area, const TextRun& shownText) const
{
    g.setColour (getDecorationColour());
    if (decoration == dot)
    {
        // The dot and the gap beside it take their room from the text's area.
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

// This cell of the table shows several texts side by side, each in a small cell of its own. Finds the first ones that
// fit into the available width, and how wide they are together.
std::pair<std::span<const CCellBase>, int> CCellMultiText::getCellsThatFit (const juce::Font& font, int available) const
{
    // The first text is shown in any case, even if it has to be cut.
    size_t count = 0;
    int width = 0;
    for (const auto& cell : cells)
    {
        const int gap = count > 0 ? gapBetweenCells : 0;
        const int widthWithCell = width + gap + cell.getPreferredWidth (font);
        if (widthWithCell > available && count > 0)
            break;
        width = widthWithCell;
        ++count;
    }
    return { std::span (cells).first (count), juce::jmin (width, available) };
}

const CCellBase* TableRow::findCell (int columnId) const { return columnId <= (int) cells.size() ? cells[(size_t) columnId - 1].get() : nullptr; }
