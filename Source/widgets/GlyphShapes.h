// What the characters of one font, in one size, cover of the pixels they stand on.
#pragma once

#include <unordered_map>

#include <juce_graphics/juce_graphics.h>

// In heights of the font, from the left end of the base line. The Chinese faces have no bold style: bold characters are thickened.
juce::Path getGlyphOutline (const juce::Font& font, int glyph);

class GlyphShapes
{
public:
    static constexpr int subpixelsPerPixel = 8;          // side by side: characters begin at any of them

    struct Shape
    {
        juce::Rectangle<int> pixels;                     // from the left end of the base line
        std::vector<juce::uint8> levels;                 // of each subpixel, row by row: 255 where all of it is covered
    };

    // Kept for the next time. The scales are those of the picture.
    static std::shared_ptr<GlyphShapes> of (const juce::Font& font, float scaleX, float scaleY);

    GlyphShapes (const juce::Font& font, juce::AffineTransform newToPixels) : isBold (font.isBold()), shownFont (font), toPixels (newToPixels) {}
    const Shape& get (int glyph);
    const bool isBold;

private:
    Shape measure (int glyph) const;

    const juce::Font shownFont;
    const juce::AffineTransform toPixels;
    std::unordered_map<int, Shape> shapes;
};
