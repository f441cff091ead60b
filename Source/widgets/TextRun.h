// A line of text that was measured once and can be drawn many times.
#pragma once

#include <vector>

#include <juce_graphics/juce_graphics.h>

class TextRun
{
public:
    TextRun() = default;
    TextRun (const juce::String& text, const juce::Font& font, float maxWidth);   // cut with "..." when longer

    bool  matches (const juce::String& text, const juce::Font& font, float maxWidth) const;
    float getWidth() const { return neededWidth; }

    // In the colour that is set; changes the font.
    void draw (juce::Graphics&, juce::Rectangle<float> area, juce::Justification) const;

private:
    struct Glyph { int number; float x; };

    int  replaceEndByDots (const juce::Array<float>& places);
    void addCharacters (int count, const juce::Array<int>& shapes, const juce::Array<float>& places);
    int  countCharactersBefore (const TextRun& dots, const juce::Array<float>& widthOfFirst) const;

    juce::String text;
    juce::Font font;
    std::vector<Glyph> glyphs;
    float neededWidth = 0, uncutWidth = 0, allowedWidth = 0;
};

// Draws a text at the left of the area, and takes the text's room from the area: the next text begins where this one ends.
void drawTextAndAdvance (juce::Graphics&, const juce::String& text, const juce::Font&, juce::Colour, juce::Rectangle<float>& area);
