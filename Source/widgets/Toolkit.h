// Where releases 7, 8 and 9 of the toolkit differ: the rest of the program is written for all of them.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#if JUCE_MAJOR_VERSION >= 8
 #define CONST_SINCE_JUCE_8 const
#else
 #define CONST_SINCE_JUCE_8
#endif

constexpr bool isToolkitRelease9 = JUCE_MAJOR_VERSION >= 9;

// The glyphs of a line of text, one for each character, and where each begins; the last place is the line's end. Appended to what is
// there. A glyph is 0 where the font lacks the character.
void getGlyphs (const juce::Font& font, const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& places);

// In heights of the font, also that of a bold one: the faces have no bold style.
juce::Path getUnitHeightOutline (const juce::Font& font, int glyph);

// In the font and colour that are set; the place is the left end of the base line.
void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place);

#if JUCE_MAJOR_VERSION >= 8
// Texts come glyph by glyph, as in release 7.
class GlyphRenderer : public juce::LowLevelGraphicsSoftwareRenderer
{
public:
    using LowLevelGraphicsSoftwareRenderer::LowLevelGraphicsSoftwareRenderer;

    virtual void drawGlyph (int glyph, const juce::AffineTransform& transform);
    void drawGlyphs (juce::Span<const uint16_t> glyphs, juce::Span<const juce::Point<float>> places, const juce::AffineTransform&) override;
};
#else
using GlyphRenderer = juce::LowLevelGraphicsSoftwareRenderer;
#endif
