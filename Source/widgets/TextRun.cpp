#include "widgets/TextRun.h"

#include "constants/Literals.h"
#include "widgets/Toolkit.h"

// Measures a line of text, so that it can be drawn many times: finds the glyph of each character (its number in the
// font) and its place. If the text is wider than allowed, dots (…) replace its end.
TextRun::TextRun (const juce::String& textToShow, const juce::Font& fontToUse, float maxWidth)
    : text (textToShow), font (fontToUse), allowedWidth (maxWidth)
{
    // startsAndEnd gets the place where each character begins, and then the place where the last one ends.
    juce::Array<int> glyphOfCharacter;
    juce::Array<float> startsAndEnd;
    getGlyphs (font, text, glyphOfCharacter, startsAndEnd);
    uncutWidth = neededWidth = startsAndEnd.getLast();
    int numShown = glyphOfCharacter.size();
    if (uncutWidth > allowedWidth)
    {
        constexpr float anyWidth = std::numeric_limits<float>::max();
        const TextRun dots ("…"_s, font, anyWidth);
        numShown = countCharactersBefore (dots, startsAndEnd);
        const float startOfDots = startsAndEnd[numShown];
        neededWidth = startOfDots + dots.getWidth();

        // If there isn't even room for the dots, they are left out, too: numShown is 0 then, and nothing is shown.
        if (neededWidth <= allowedWidth)
            glyphs.push_back ({ dots.glyphs.front().number, startOfDots });
    }

    // Blanks needn't be drawn.
    auto character = text.getCharPointer();
    for (int i = 0; i < numShown; ++i, ++character)
        if (! character.isWhitespace())
            glyphs.push_back ({ glyphOfCharacter[i], startsAndEnd[i] });
}

// How many characters of the text can be shown if dots follow them.
int TextRun::countCharactersBefore (const TextRun& dots, const juce::Array<float>& widthOfFirst) const
{
    int count = text.length();
    while (count > 0 && widthOfFirst[count] + dots.getWidth() > allowedWidth)
        --count;
    return count;
}

// Whether another text would look exactly like this one: the same text in the same font, not cut or cut at the same width.
bool TextRun::matches (const juce::String& otherText, const juce::Font& otherFont, float maxWidth) const
{
    const bool areBothUncut = uncutWidth <= allowedWidth && uncutWidth <= maxWidth;
    return (areBothUncut || maxWidth == allowedWidth) && text == otherText && font == otherFont;
}

void TextRun::draw (juce::Graphics& g, juce::Rectangle<float> area, juce::Justification justification) const
{
    if (glyphs.empty())
        return;
    const auto place = justification.appliedToRectangle (juce::Rectangle<float> (neededWidth, font.getHeight()), area);
    const float baseline = place.getY() + font.getAscent();
    g.setFont (font);
    for (const auto& glyph : glyphs)
        drawGlyph (g, glyph.number, { place.getX() + glyph.x, baseline });
}

// Draws a text at the left of the area, and takes the text's room from the area: the next text begins where this one ends.
void drawTextAndAdvance (juce::Graphics& g, const juce::String& text, const juce::Font& font, juce::Colour colour, juce::Rectangle<float>& area)
{
    const TextRun run (text, font, std::numeric_limits<float>::max());
    g.setColour (colour);
    run.draw (g, area, juce::Justification::centredLeft);
    area.removeFromLeft (run.getWidth());
}
