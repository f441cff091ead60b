// Where releases 7 and 8 of the toolkit differ: the rest of the program is written for both.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#if JUCE_MAJOR_VERSION >= 8
 #define CONST_SINCE_JUCE_8 const
#else
 #define CONST_SINCE_JUCE_8
#endif

// The glyphs of a line of text and where each begins; the last place is the line's end. Appended to what is there.
void getGlyphs (const juce::Font& font, const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& places);

// In the font and colour that are set; the place is the left end of the base line.
void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place);

// The Chinese faces have no bold style. Each glyph is drawn several times, a little aside, which thickens its lines.
juce::Typeface::Ptr makeBoldFace (const juce::Typeface::Ptr& face);

#if JUCE_MAJOR_VERSION >= 8
// Draws texts as release 7 did: bold ones as above, light ones on dark ground a little stronger, all on whole rows of pixels.
class TextRenderer : public juce::LowLevelGraphicsSoftwareRenderer
{
public:
    using LowLevelGraphicsSoftwareRenderer::LowLevelGraphicsSoftwareRenderer;

    void drawGlyphs (juce::Span<const uint16_t> glyphs, juce::Span<const juce::Point<float>> places, const juce::AffineTransform&) override;
};
#else
using TextRenderer = juce::LowLevelGraphicsSoftwareRenderer;
#endif
