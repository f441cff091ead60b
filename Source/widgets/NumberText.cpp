#include "widgets/NumberText.h"

#include <cstring>

#include "widgets/Toolkit.h"

NumberText::NumberText (const juce::Font& fontToUse) : font (fontToUse)
{
    for (int i = 0; i < static_cast<int> (characters.size()); ++i)
    {
        juce::Array<int> glyphs;
        juce::Array<float> positions;                    // one more than glyphs: the end
        getGlyphs (font, juce::String::charToString (static_cast<juce::juce_wchar> (first + i)), glyphs, positions);
        if (! glyphs.isEmpty())
            characters[static_cast<size_t> (i)] = { glyphs[0], positions.getLast() };
    }
}

const NumberText::Character& NumberText::getCharacter (char c) const
{
    return characters[static_cast<size_t> (c >= first && c <= last ? c - first : 0)];
}

float NumberText::getWidth (const char* text) const
{
    float width = 0;
    for (; *text != 0; ++text)
        width += getCharacter (*text).width;
    return width;
}

void NumberText::draw (juce::Graphics& g, const char* text, juce::Rectangle<float> area, juce::Justification justification) const
{
    auto length = std::strlen (text);
    auto width = getWidth (text);
    int dots = 0;
    if (width > area.getWidth())
    {
        dots = 3;
        width += 3 * getCharacter ('.').width;
        while (length > 0 && width > area.getWidth())
            width -= getCharacter (text[--length]).width;
    }

    const auto place = justification.appliedToRectangle (juce::Rectangle<float> (width, font.getHeight()), area);
    const auto baseline = place.getY() + font.getAscent();
    auto x = place.getX();

    g.setFont (font);
    const auto drawCharacter = [&] (char c)
    {
        const auto& character = getCharacter (c);
        if (c != ' ')
            drawGlyph (g, character.glyph, { x, baseline });
        x += character.width;
    };
    for (size_t i = 0; i < length; ++i)
        drawCharacter (text[i]);
    for (int i = 0; i < dots; ++i)
        drawCharacter ('.');
}
