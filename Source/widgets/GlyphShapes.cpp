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

// The outline of a character. That of a bold one consists of two copies, a little aside of each other.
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
    // The key has the size in points, as the same height may mean letters of different sizes.
    const KnownFonts::Key key { font.getTypefacePtr().get(), font.isBold(), font.getHeightInPoints(), font.getHorizontalScale() * scaleX, scaleY };
    if (const auto known = knownFonts.find (key); known != knownFonts.end())
        return known->second;

    if (knownFonts.size() >= mostFonts)
        knownFonts.clear();
    const auto toPixels = juce::AffineTransform::scale (font.getHeight() * font.getHorizontalScale() * scaleX, font.getHeight() * scaleY);
    return knownFonts[key] = std::make_shared<GlyphShapes> (font, toPixels);
}

// What the character covers of the pixels on which it stands. This is measured when the character is drawn for the first time.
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

// Finds out how much of each pixel the character covers, in several columns of the pixel: it is painted on a picture that is wider by their number.
GlyphShapes::Shape GlyphShapes::measure (int glyph) const
{
    const auto outline = getGlyphOutline (shownFont, glyph);
    if (outline.isEmpty())
        return {};                                       // a blank

    const auto pixels = outline.getBoundsTransformed (transform).getSmallestIntegerContainer();
    const int pictureWidth = pixels.getWidth() * columns, pictureHeight = pixels.getHeight();
    const auto toPicture = transform.translated (-pixels.getPosition()).scaled (columns, 1);
    const auto outlineOfCopy = getUnitHeightOutline (shownFont, glyph);

    std::vector<juce::uint8> levels (static_cast<size_t> (pictureWidth * pictureHeight));
    for (const auto shift : getShiftsOfCopies (shownFont))
    {
        const juce::Image picture (juce::Image::SingleChannel, pictureWidth, pictureHeight, true, juce::SoftwareImageType());
        juce::Graphics (picture).fillPath (outlineOfCopy, juce::AffineTransform::translation (shift, 0).followedBy (toPicture));

        // Where the copies of a bold character overlap, the higher level counts. Their sum would fill the gaps between horizontal strokes.
        const juce::Image::BitmapData data (picture, juce::Image::BitmapData::readOnly);
        auto level = levels.begin();
        for (int y = 0; y < data.height; ++y)
            for (int x = 0; x < data.width; ++x, ++level)
                *level = std::max (*level, data.getLinePointer (y)[x]);
    }
    return { pixels, std::move (levels) };
}
