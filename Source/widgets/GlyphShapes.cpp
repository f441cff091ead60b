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

juce::Path getGlyphOutline (const juce::Font& font, int glyph)
{
    const auto outline = getRegularOutline (font, glyph);
    if (! font.isBold())
        return outline;
    constexpr float shift = 0.02f;                       // sideways only: in 停, the level lines would run together
    juce::Path thickened;
    for (auto x : { -shift, shift })
        thickened.addPath (outline, juce::AffineTransform::translation (x, 0));
    return thickened;
}

std::shared_ptr<GlyphShapes> GlyphShapes::of (const juce::Font& font, float scaleX, float scaleY)
{
    constexpr size_t mostFonts = 200;
    auto& fonts = KnownFonts::getInstance()->fonts;
    // The size in points, as the same height may mean letters of different sizes.
    auto& known = fonts[{ font.getTypefacePtr().get(), font.isBold(), font.getHeightInPoints(), font.getHorizontalScale() * scaleX, scaleY }];
    if (known != nullptr)
        return known;
    const auto made = known = std::make_shared<GlyphShapes> (font, juce::AffineTransform::scale (font.getHeight() * font.getHorizontalScale() * scaleX, font.getHeight() * scaleY));
    if (fonts.size() > mostFonts)
        fonts.clear();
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
    const juce::Image picture (juce::Image::SingleChannel, pixels.getWidth() * columns, pixels.getHeight(), true, juce::SoftwareImageType());
    juce::Graphics (picture).fillPath (outline, transform.translated (-pixels.getPosition()).scaled (columns, 1));
    const juce::Image::BitmapData data (picture, juce::Image::BitmapData::readOnly);
    for (int y = 0; y < data.height; ++y)
        levels.insert (levels.end(), data.getLinePointer (y), data.getLinePointer (y) + data.width);
    return known->second;
}
