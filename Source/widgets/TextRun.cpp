#include "widgets/TextRun.h"

#include "constants/Literals.h"
#include "widgets/Toolkit.h"

TextRun::TextRun (const juce::String& textToShow, const juce::Font& fontToUse, float maxWidth)
    : text (textToShow), font (fontToUse), limit (maxWidth)
{
    juce::Array<int> numbers;
    juce::Array<float> positions;                        // one more than glyphs: the end
    getGlyphs (font, text, numbers, positions);

    int numShown = numbers.size();
    fullWidth = width = positions.getLast();

    if (fullWidth > maxWidth)
    {
        juce::Array<int> dots;
        juce::Array<float> dotPositions;
        getGlyphs (font, "…"_s, dots, dotPositions);
        const float dotsWidth = dotPositions.getLast();

        while (numShown > 0 && positions[numShown] + dotsWidth > maxWidth)
            --numShown;

        width = positions[numShown];
        for (int i = 0; i < dots.size() && dotsWidth <= maxWidth; ++i)
            glyphs.push_back ({ dots[i], width + dotPositions[i] });
        width += dotsWidth;
    }

    auto letter = text.getCharPointer();
    for (int i = 0; i < numShown; ++i, ++letter)
        if (! letter.isWhitespace())
            glyphs.push_back ({ numbers[i], positions[i] });
}

bool TextRun::matches (const juce::String& otherText, const juce::Font& otherFont, float maxWidth) const
{
    const bool wasCut = fullWidth > limit, isCutAlike = wasCut ? limit == maxWidth : fullWidth <= maxWidth;
    return isCutAlike && text == otherText && font == otherFont;
}

void TextRun::draw (juce::Graphics& g, juce::Rectangle<float> area, juce::Justification justification) const
{
    if (glyphs.empty())
        return;

    const auto place = justification.appliedToRectangle (juce::Rectangle<float> (width, font.getHeight()), area);
    const float baseline = place.getY() + font.getAscent();

    g.setFont (font);
    for (const auto& glyph : glyphs)
        drawGlyph (g, glyph.number, { place.getX() + glyph.x, baseline });
}

void drawTextAndAdvance (juce::Graphics& g, const juce::String& text, const juce::Font& font, juce::Colour colour, juce::Rectangle<float>& area)
{
    const TextRun run (text, font, std::numeric_limits<float>::max());
    g.setColour (colour);
    run.draw (g, area, juce::Justification::centredLeft);
    area.removeFromLeft (run.getWidth());
}
