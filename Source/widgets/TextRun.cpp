#include "widgets/TextRun.h"

#include "constants/Literals.h"
#include "widgets/Toolkit.h"

// Measures a line of text. If it is wider than allowed, dots take the place of its end.
TextRun::TextRun (const juce::String& textToShow, const juce::Font& fontToUse, float maxWidth)
    : text (textToShow), font (fontToUse), limit (maxWidth)
{
    juce::Array<int> numbers;
    juce::Array<float> starts;                           // of the glyphs; the last one is the text's end
    getGlyphs (font, text, numbers, starts);

    fullWidth = width = starts.getLast();
    const int numShown = fullWidth > maxWidth ? endWithDots (starts) : numbers.size();

    auto letter = text.getCharPointer();
    for (int i = 0; i < numShown; ++i, ++letter)
        if (! letter.isWhitespace())
            glyphs.push_back ({ numbers[i], starts[i] });
}

// Adds dots for a text that is too wide, and gives how many of its characters fit before them. A very narrow place has no room for dots either.
int TextRun::endWithDots (const juce::Array<float>& starts)
{
    juce::Array<int> dots;
    juce::Array<float> dotStarts;
    getGlyphs (font, "…"_s, dots, dotStarts);
    const float dotsWidth = dotStarts.getLast();

    int numShown = starts.size() - 1;
    while (numShown > 0 && starts[numShown] + dotsWidth > limit)
        --numShown;

    const float dotsStart = starts[numShown];
    if (dotsWidth <= limit)
        for (int i = 0; i < dots.size(); ++i)
            glyphs.push_back ({ dots[i], dotsStart + dotStarts[i] });
    width = dotsStart + dotsWidth;
    return numShown;
}

// Whether this text would look the same as it was measured: a text that fits does so in any wider place, but a cut one only in one as wide.
bool TextRun::matches (const juce::String& otherText, const juce::Font& otherFont, float maxWidth) const
{
    const bool wasCut = fullWidth > limit;
    const bool isCutAlike = wasCut ? limit == maxWidth : fullWidth <= maxWidth;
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

// Draws a part of a line whose parts have different colours or fonts. The area then begins where the text ends: there the next part stands.
void drawTextAndAdvance (juce::Graphics& g, const juce::String& text, const juce::Font& font, juce::Colour colour, juce::Rectangle<float>& area)
{
    const TextRun run (text, font, std::numeric_limits<float>::max());
    g.setColour (colour);
    run.draw (g, area, juce::Justification::centredLeft);
    area.removeFromLeft (run.getWidth());
}
