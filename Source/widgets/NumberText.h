// Numbers, times and other plain ASCII texts in one font. The font's characters are measured once, so that a screen full of
// changing values costs no text layout.
#pragma once

#include <array>

#include <juce_graphics/juce_graphics.h>

class NumberText
{
public:
    explicit NumberText (const juce::Font& font);

    float getWidth (const char* text) const;

    // In the colour that is set; changes the font. Cut with "..." when it is too long, vertically centred.
    void draw (juce::Graphics&, const char* text, juce::Rectangle<float> area, juce::Justification) const;

private:
    static constexpr int first = ' ', last = '~';
    struct Character { int glyph = 0; float width = 0; };

    const Character& getCharacter (char c) const;

    juce::Font font;
    std::array<Character, last - first + 1> characters;
};
