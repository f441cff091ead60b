#include "widgets/TextRun.h"

#include "constants/Literals.h"
#include "widgets/Toolkit.h"

// Measures a line of text, so that it can be drawn many times. If the text is too wide, dots (…) replace its end.
TextRun::TextRun (const juce::String& textToShow, const juce::Font& fontToUse, float maxWidth)
    : text (textToShow), font (fontToUse), allowedWidth (maxWidth)
{
    // Find the shape of each character, which is a number in the font, and the place where each character begins. The
    // last of the places is the end of the text.
    juce::Array<int> shapes;
    juce::Array<float> places;
    getGlyphs (font, text, shapes, places);
    uncutWidth = neededWidth = places.getLast();

    // If the text is too wide, replaceEndByDots() finds out how many characters stay before the dots. The function also
    // adds the dots to what is drawn, and sets neededWidth to the width of the shorter text.
    const bool isTooWide = uncutWidth > allowedWidth;
    const int numShown = isTooWide ? replaceEndByDots (places) : shapes.size();
    addCharacters (numShown, shapes, places);
}

// Adds dots after as many characters as there is room for. Returns the number of these characters.
int TextRun::replaceEndByDots (const juce::Array<float>& places)
{
    constexpr float anyWidth = std::numeric_limits<float>::max();
    const TextRun dots ("…"_s, font, anyWidth);
    const int numShown = countCharactersBefore (dots, places);
    const float startOfDots = places[numShown];
    neededWidth = startOfDots + dots.getWidth();

    // In a very narrow place, even the dots are left out.
    if (neededWidth <= allowedWidth)
        glyphs.push_back ({ dots.glyphs.front().number, startOfDots });
    return numShown;
}

// Adds the first characters of the text. Blanks needn't be drawn.
void TextRun::addCharacters (int count, const juce::Array<int>& shapes, const juce::Array<float>& places)
{
    auto character = text.getCharPointer();
    for (int i = 0; i < count; ++i, ++character)
        if (! character.isWhitespace())
            glyphs.push_back ({ shapes[i], places[i] });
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
