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

// The Chinese fonts have no bold style: a bold character is drawn twice, once a little to the left and once to the right. Not higher as well: in
// characters such as 停, strokes that lie close above each other would run together.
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

// The shapes of a font's characters on a screen with this scale. They are kept, so that each character is measured only once.
std::shared_ptr<GlyphShapes> GlyphShapes::of (const juce::Font& font, float scaleX, float scaleY)
{
    constexpr size_t mostFonts = 200;
    auto& knownFonts = KnownFonts::getInstance()->fonts;
    // The size is compared in points: two fonts of the same height may have letters of different sizes.
    const KnownFonts::Key key { font.getTypefacePtr().get(), font.isBold(), font.getHeightInPoints(), font.getHorizontalScale() * scaleX, scaleY };
    if (const auto known = knownFonts.find (key); known != knownFonts.end())
        return known->second;

    if (knownFonts.size() >= mostFonts)
        knownFonts.clear();
    const auto toPixels = juce::AffineTransform::scale (font.getHeight() * font.getHorizontalScale() * scaleX, font.getHeight() * scaleY);
    const auto shapes = std::make_shared<GlyphShapes> (font, toPixels);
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

// Finds out how much of each pixel a character covers. A character may begin between two pixels, so each pixel is divided into columns. The character
// is painted on a wide picture, which has a pixel for each column.
GlyphShapes::Shape GlyphShapes::measure (int glyph) const
{
    const auto thinOutline = getUnitHeightOutline (shownFont, glyph);
    const bool isBlank = thinOutline.isEmpty();
    if (isBlank)
        return {};

    const auto shownOutline = getGlyphOutline (shownFont, glyph);        // of a bold character: two copies of the thin outline, a little apart
    const auto pixels = shownOutline.getBoundsTransformed (toPixels).getSmallestIntegerContainer();
    const int pictureWidth = pixels.getWidth() * columnsPerPixel, pictureHeight = pixels.getHeight();
    const auto toPicture = toPixels.translated (-pixels.getPosition()).scaled (columnsPerPixel, 1);

    // The copies are painted one by one. Where they overlap, the higher level counts.
    std::vector<juce::uint8> levels (static_cast<size_t> (pictureWidth * pictureHeight));
    for (const auto shift : getShiftsOfCopies (shownFont))
    {
        const juce::Image picture (juce::Image::SingleChannel, pictureWidth, pictureHeight, true, juce::SoftwareImageType());
        juce::Graphics (picture).fillPath (thinOutline, juce::AffineTransform::translation (shift, 0).followedBy (toPicture));

        const juce::Image::BitmapData data (picture, juce::Image::BitmapData::readOnly);
        auto level = levels.begin();
        for (int y = 0; y < data.height; ++y)
        {
            for (int x = 0; x < data.width; ++x, ++level)
                *level = std::max (*level, data.getLinePointer (y)[x]);
        }
    }
    return { pixels, std::move (levels) };
}
