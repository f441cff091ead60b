#include "widgets/GlyphShapes.h"

#include "widgets/Toolkit.h"

namespace
{
class KnownFonts : private juce::DeletedAtShutdown
{
public:
    ~KnownFonts() override { clearSingletonInstance(); }

    using Key = std::tuple<const juce::Typeface*, bool, float, float, float>;
    std::map<Key, std::shared_ptr<GlyphShapes>> fonts;

    JUCE_DECLARE_SINGLETON (KnownFonts, false)
};
JUCE_IMPLEMENT_SINGLETON (KnownFonts)
}

// A bold character is drawn twice, a little to the left and to the right. With a shift up or down, close strokes would run together.
static std::vector<float> getShiftsOfCopies (const juce::Font& font)
{
    return font.isBold() ? std::vector { -0.02f, 0.02f } : std::vector { 0.0f };
}

// The outline of a character. A bold character is outlined twice, by two copies that stand a little apart.
juce::Path getGlyphOutline (const juce::Font& font, int glyph)
{
    const auto outline = getUnitHeightOutline (font, glyph);
    juce::Path copies;
    for (const auto shift : getShiftsOfCopies (font))
        copies.addPath (outline, juce::AffineTransform::translation (shift, 0));
    return copies;
}

// What fonts with the same shapes have in common. The size is in points: fonts of the same height may have letters of different sizes.
static KnownFonts::Key makeKey (const juce::Font& font, float scaleX, float scaleY)
{
    return { font.getTypefacePtr().get(), font.isBold(), font.getHeightInPoints(), font.getHorizontalScale() * scaleX, scaleY };
}

// The shapes of a font's characters on a screen with this scale.
std::shared_ptr<GlyphShapes> GlyphShapes::of (const juce::Font& font, float scaleX, float scaleY)
{
    constexpr size_t mostFonts = 200;
    auto& knownFonts = KnownFonts::getInstance()->fonts;
    const auto key = makeKey (font, scaleX, scaleY);
    if (const auto known = knownFonts.find (key); known != knownFonts.end())
        return known->second;

    if (knownFonts.size() >= mostFonts)
        knownFonts.clear();
    const float width = font.getHeight() * font.getHorizontalScale() * scaleX, height = font.getHeight() * scaleY;
    const auto shapes = std::make_shared<GlyphShapes> (font, juce::AffineTransform::scale (width, height));
    knownFonts.emplace (key, shapes);
    return shapes;
}

// The shape of a character, which is measured when the character is drawn for the first time.
const GlyphShapes::Shape& GlyphShapes::get (int glyph)
{
    constexpr size_t mostShapes = 2000;
    if (shapes.size() > mostShapes)
        shapes.clear();
    const auto [entry, isNew] = shapes.try_emplace (glyph);
    if (isNew)
        entry->second = measure (glyph);
    return entry->second;
}

// Paints a character into a picture that is eight times as wide as on the screen: eight subpixels, side by side, stand
// for each pixel. The picture tells how the character covers the pixels, even if it begins at 3/8 of a pixel.
static juce::Image paintSubpixels (const juce::Path& outline, const juce::AffineTransform& toPixels, juce::Rectangle<int> area)
{
    constexpr int subpixels = GlyphShapes::subpixelsPerPixel;

    // The picture has no colours. Its single channel tells how much of a subpixel is covered: nothing at first.
    constexpr bool isClearedFirst = true;
    juce::Image picture (juce::Image::SingleChannel, area.getWidth() * subpixels, area.getHeight(), isClearedFirst, juce::SoftwareImageType());

    // `area` is where the character stands. Its upper left corner becomes that of the picture.
    const auto toSubpixels = toPixels.translated (-area.getPosition()).scaled (subpixels, 1);
    juce::Graphics (picture).fillPath (outline, toSubpixels);
    return picture;
}

// Raises each level to that of the same pixel in the picture, if that is higher.
static void raiseLevels (std::vector<juce::uint8>& levels, const juce::Image& picture)
{
    const juce::Image::BitmapData pixels (picture, juce::Image::BitmapData::readOnly);
    auto level = levels.begin();
    for (int y = 0; y < pixels.height; ++y)
        for (int x = 0; x < pixels.width; ++x, ++level)
            *level = std::max (*level, pixels.getLinePointer (y)[x]);
}

// A level for each subpixel of an area, row by row: 0, as nothing is covered yet.
static std::vector<juce::uint8> makeEmptyLevels (juce::Rectangle<int> area)
{
    return std::vector<juce::uint8> (static_cast<size_t> (area.getWidth() * GlyphShapes::subpixelsPerPixel * area.getHeight()));
}

// Moves an outline sideways before it is enlarged to its size on the screen.
static juce::AffineTransform moveThenEnlarge (float shift, const juce::AffineTransform& toPixels)
{
    return juce::AffineTransform::translation (shift, 0).followedBy (toPixels);
}

// The pixels on which a character stands.
static juce::Rectangle<int> findArea (const juce::Font& font, int glyph, const juce::AffineTransform& toPixels)
{
    return getGlyphOutline (font, glyph).getBoundsTransformed (toPixels).getSmallestIntegerContainer();
}

// Measures which parts of the pixels a character covers, so that it can be drawn quickly from then on. Each pixel is
// divided into eight subpixels, side by side. Each subpixel gets a level, from 0 (free) to 255 (covered).
GlyphShapes::Shape GlyphShapes::measure (int glyph) const
{
    // A space has no outline, nor has an emoji, which is a picture.
    const auto outline = getUnitHeightOutline (shownFont, glyph);
    if (outline.isEmpty())
        return {};

    // Find the pixels on which the character stands. `toPixels` enlarges its outline to the size on the screen.
    const auto area = findArea (shownFont, glyph, toPixels);
    auto levels = makeEmptyLevels (area);

    // A bold character is painted as two copies, a little to the left and to the right. Others are painted once.
    for (const auto shift : getShiftsOfCopies (shownFont))
        raiseLevels (levels, paintSubpixels (outline, moveThenEnlarge (shift, toPixels), area));
    return { area, std::move (levels) };
}
