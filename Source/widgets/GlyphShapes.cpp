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

// A bold character is drawn twice, a little aside. Not higher as well: in 停, the level lines would run together.
static std::vector<float> getShifts (const juce::Font& font) { return font.isBold() ? std::vector { -0.02f, 0.02f } : std::vector { 0.0f }; }

juce::Path getGlyphOutline (const juce::Font& font, int glyph)
{
    const auto outline = getUnitHeightOutline (font, glyph);
    juce::Path copies;
    for (const auto shift : getShifts (font))
        copies.addPath (outline, juce::AffineTransform::translation (shift, 0));
    return copies;
}

std::shared_ptr<GlyphShapes> GlyphShapes::of (const juce::Font& font, float scaleX, float scaleY)
{
    constexpr size_t mostFonts = 200;
    auto& fonts = KnownFonts::getInstance()->fonts;
    // The size in points, as the same height may mean letters of different sizes.
    auto& known = fonts[{ font.getTypefacePtr().get(), font.isBold(), font.getHeightInPoints(), font.getHorizontalScale() * scaleX, scaleY }];
    if (known != nullptr)
        return known;
    const auto made = known = std::make_shared<GlyphShapes> (
        font, juce::AffineTransform::scale (font.getHeight() * font.getHorizontalScale() * scaleX, font.getHeight() * scaleY));
    if (fonts.size() > mostFonts)
        fonts.clear();                                   // and known with them
    return made;
}

const GlyphShapes::Shape& GlyphShapes::get (int glyph)
{
    constexpr size_t mostShapes = 2000;
    if (shapes.size() > mostShapes)
        shapes.clear();
    const auto [known, isNew] = shapes.try_emplace (glyph);
    auto& [pixels, levels] = known->second;
    const auto outline = isNew ? getGlyphOutline (shownFont, glyph) : juce::Path();
    if (outline.isEmpty())
        return known->second;

    pixels = outline.getBoundsTransformed (transform).getSmallestIntegerContainer();
    levels.resize (static_cast<size_t> (pixels.getWidth() * columns * pixels.getHeight()));
    const auto regular = getUnitHeightOutline (shownFont, glyph);
    for (const auto shift : getShifts (shownFont))
    {
        const juce::Image picture (juce::Image::SingleChannel, pixels.getWidth() * columns, pixels.getHeight(), true, juce::SoftwareImageType());
        juce::Graphics (picture).fillPath (
            regular, juce::AffineTransform::translation (shift, 0)
                         .followedBy (transform.translated (-pixels.getPosition()).scaled (columns, 1)));
        const juce::Image::BitmapData data (picture, juce::Image::BitmapData::readOnly);
        auto level = levels.begin();
        for (int y = 0; y < data.height; ++y)
            for (int x = 0; x < data.width; ++x, ++level)
                *level = std::max (*level, data.getLinePointer (y)[x]);          // their sum would fill the gaps between level lines
    }
    return known->second;
}
