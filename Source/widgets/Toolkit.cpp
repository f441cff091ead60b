#include "widgets/Toolkit.h"

#if JUCE_MAJOR_VERSION >= 8

void getGlyphs (const juce::Font& font, const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& places)
{
    if (const auto face = font.getTypefacePtr())         // null: no font has this name, and no skin is there to choose another one
        face->getGlyphPositions (font.getMetricsKind(), text, glyphs, places, font.getHeight(), font.getHorizontalScale());
}

juce::Path getRegularOutline (const juce::Font& font, int glyph)
{
    juce::Path outline;
    if (const auto face = font.getTypefacePtr())
        face->getOutlineForGlyph (font.getMetricsKind(), glyph, outline);
    return outline;
}

void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place)
{
    const auto number = static_cast<uint16_t> (glyph);
    g.getInternalContext().drawGlyphs ({ &number, 1 }, { &place, 1 }, {});
}

void GlyphRenderer::drawGlyph (int glyph, const juce::AffineTransform& transform)
{
    const auto number = static_cast<uint16_t> (glyph);
    const juce::Point<float> place;
    LowLevelGraphicsSoftwareRenderer::drawGlyphs ({ &number, 1 }, { &place, 1 }, transform);
}

void GlyphRenderer::drawGlyphs (juce::Span<const uint16_t> glyphs, juce::Span<const juce::Point<float>> places, const juce::AffineTransform& transform)
{
    for (size_t i = 0; i < glyphs.size(); ++i)
        drawGlyph (glyphs[i], juce::AffineTransform::translation (places[i]).followedBy (transform));
}

#else

void getGlyphs (const juce::Font& font, const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& places)
{
    font.getGlyphPositions (text, glyphs, places);
}

juce::Path getRegularOutline (const juce::Font& font, int glyph)
{
    juce::Path outline;
    font.getTypefacePtr()->getOutlineForGlyph (glyph, outline);
    return outline;
}

void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place)
{
    g.getInternalContext().drawGlyph (glyph, juce::AffineTransform::translation (place));
}

#endif
