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
    float getWidth() const { return width; }

    // In the colour that is set; changes the font.
    void draw (juce::Graphics&, juce::Rectangle<float> area, juce::Justification) const;

private:
    struct Glyph { int number; float x; };

    juce::String text;
    juce::Font font;
    int endWithDots (const juce::Array<float>& starts);

    std::vector<Glyph> glyphs;
    float width = 0, fullWidth = 0, limit = 0;           // full: without being cut
};

// One part of a line whose parts have different colours or fonts: takes its room from the left of the area.
void drawTextAndAdvance (juce::Graphics&, const juce::String& text, const juce::Font&, juce::Colour, juce::Rectangle<float>& area);
