#include "widgets/Toolkit.h"

#include <numeric>

namespace
{
void addThickened (juce::Path& path, const juce::Path& outline)
{
    constexpr float shift = 0.013f;                      // of the font's height
    for (auto x : { -shift, shift })
        for (auto y : { -shift / 3.0f, shift / 3.0f })
            path.addPath (outline, juce::AffineTransform::translation (x, y));
}
}

#if JUCE_MAJOR_VERSION >= 8

void getGlyphs (const juce::Font& font, const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& places)
{
    if (const auto face = font.getTypefacePtr())         // null: no font has this name, and no skin is there to choose another one
        face->getGlyphPositions (font.getMetricsKind(), text, glyphs, places, font.getHeight(), font.getHorizontalScale());
}

void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place)
{
    const auto number = static_cast<uint16_t> (glyph);
    g.getInternalContext().drawGlyphs ({ &number, 1 }, { &place, 1 }, {});
}

juce::Typeface::Ptr makeBoldFace (const juce::Typeface::Ptr& face) { return face; }      // TextRenderer sees to it

namespace
{
using Metrics = juce::TypefaceMetricsKind;

juce::Path getOutline (const juce::Typeface& face, Metrics metrics, int glyph, bool isBold)
{
    juce::Path outline, thickened;
    face.getOutlineForGlyph (metrics, glyph, outline);
    if (! isBold)
        return outline;
    addThickened (thickened, outline);
    return thickened;
}

// Bold letters are sharp: the line they stand on and their upper ends move to whole pixels.
class LetterEdges
{
public:
    LetterEdges (const juce::Typeface& face, Metrics metrics)
        : top (find (face, metrics, "BDEFPRTZOQ", true)), middle (find (face, metrics, "acegmnopqrsuvwxy", true)), bottom (find (face, metrics, "BDELZOC", false)) {}

    juce::Path sharpen (const juce::Path& outline, float height) const
    {
        constexpr float tallest = 25, mostStretched = 1.1f, mostPressed = 0.9f;
        if (height >= tallest || bottom < top + 3 / height)
            return outline;
        const auto toPixel = [height] (float y, float rounding) { return std::floor (height * y + rounding) / height; };
        const float newMiddle = toPixel (middle, 0.3f), newBottom = toPixel (bottom, 0.5f);      // small letters rather grow than shrink
        const float upper = std::clamp ((newMiddle - toPixel (top, 0.5f)) / (middle - top), mostPressed, mostStretched);
        const float lower = std::clamp ((newBottom - newMiddle) / (bottom - middle), mostPressed, mostStretched);
        const auto move = [&] (float y) { return y < middle ? newMiddle + (y - middle) * upper : newBottom + (y - bottom) * lower; };

        juce::Path result;
        for (juce::Path::Iterator i (outline); i.next();)
            switch (i.elementType)
            {
                case juce::Path::Iterator::startNewSubPath: result.startNewSubPath (i.x1, move (i.y1)); break;
                case juce::Path::Iterator::lineTo:          result.lineTo (i.x1, move (i.y1)); break;
                case juce::Path::Iterator::quadraticTo:     result.quadraticTo (i.x1, move (i.y1), i.x2, move (i.y2)); break;
                case juce::Path::Iterator::cubicTo:         result.cubicTo (i.x1, move (i.y1), i.x2, move (i.y2), i.x3, move (i.y3)); break;
                case juce::Path::Iterator::closePath:       result.closeSubPath(); break;
            }
        return result;
    }

private:
    // The mean of the letters' edges without those far off, in heights of the font.
    static float find (const juce::Typeface& face, Metrics metrics, const char* letters, bool isUpper)
    {
        std::vector<float> edges;
        for (; *letters != 0; ++letters)
        {
            const auto glyph = face.getNominalGlyphForCodepoint (static_cast<juce::juce_wchar> (*letters));
            const auto bounds = getOutline (face, metrics, static_cast<int> (glyph.value_or (0)), true).getBounds();
            edges.push_back (isUpper ? bounds.getY() : bounds.getBottom());
        }
        std::sort (edges.begin(), edges.end());
        std::erase_if (edges, [usual = edges[edges.size() / 2]] (float edge) { return std::abs (edge - usual) >= 0.05f; });
        return std::accumulate (edges.begin(), edges.end(), 0.0f) / static_cast<float> (edges.size());
    }

    float top, middle, bottom;
};

// What glyphs cover in the sizes in which they were drawn.
class GlyphShapes : private juce::DeletedAtShutdown
{
public:
    using Shape = std::shared_ptr<const juce::EdgeTable>;
    struct Key
    {
        juce::Typeface::Ptr face;
        Metrics metrics;
        float height, scale;                             // scale: of the width
        bool isBold;
        int glyph;

        auto getParts() const { return std::tuple (glyph, height, scale, isBold, metrics, face.get()); }
        bool operator< (const Key& other) const { return getParts() < other.getParts(); }
    };

    ~GlyphShapes() override { clearSingletonInstance(); }

    Shape find (const Key& key)                          // null: a blank, or a picture
    {
        const juce::ScopedLock lock (access);
        if (const auto known = shapes.find (key); known != shapes.end())
            return known->second;
        if (shapes.size() >= mostShapes)
        {
            shapes.clear();
            edges.clear();                               // a face may be gone now
        }
        return shapes[key] = make (key);
    }

    JUCE_DECLARE_SINGLETON_INLINE (GlyphShapes, false)

private:
    Shape make (const Key& key)
    {
        auto outline = getOutline (*key.face, key.metrics, key.glyph, key.isBold);
        if (outline.isEmpty())
            return nullptr;
        if (key.isBold)
            outline = edges.try_emplace (key.face.get(), *key.face, key.metrics).first->second.sharpen (outline, key.height);
        const auto toPixels = juce::AffineTransform::scale (key.height * key.scale, key.height);
        return std::make_shared<juce::EdgeTable> (outline.getBoundsTransformed (toPixels).getSmallestIntegerContainer().expanded (1, 0), outline, toPixels);
    }

    static constexpr size_t mostShapes = 4000;
    juce::CriticalSection access;
    std::map<Key, Shape> shapes;
    std::map<const juce::Typeface*, LetterEdges> edges;
};
}

// EdgeTable::multiplyLevels of release 8.0.6 changes the first row of pixels only. This does it for all.
namespace { struct Strengthening { float factor; }; }
template <> void juce::EdgeTable::iterate (Strengthening& wanted) const noexcept
{
    auto* row = const_cast<int*> (table.data());         // the number of edges, then the place and level of each
    for (int y = 0; y < bounds.getHeight(); ++y, row += lineStrideElements)
        for (int i = 0; i < row[0]; ++i)
            row[2 * i + 2] = std::min (255, static_cast<int> (static_cast<float> (row[2 * i + 2]) * wanted.factor));
}

void TextRenderer::drawGlyphs (juce::Span<const uint16_t> glyphs, juce::Span<const juce::Point<float>> places, const juce::AffineTransform& toText)
{
    const auto& font = stack->font;
    const auto face = font.getTypefacePtr();
    if (stack->clip == nullptr || face == nullptr)
        return;
    if (! toText.isOnlyTranslation() || stack->transform.isRotated)
        return LowLevelGraphicsSoftwareRenderer::drawGlyphs (glyphs, places, toText);

    const auto toPicture = stack->transform.getTransform();
    const float height = font.getHeight() * toPicture.mat11, scale = font.getHorizontalScale() * toPicture.mat00 / toPicture.mat11;
    const float light = stack->fillType.isColour() ? stack->fillType.colour.getBrightness() - 0.5f : 0;
    Strengthening strengthening { 1 + 1.6f * light };
    GlyphShapes::Key key { face, font.getMetricsKind(), height, scale, font.isBold(), 0 };
    for (size_t i = 0; i < glyphs.size(); ++i)
    {
        key.glyph = glyphs[i];
        const auto shape = GlyphShapes::getInstance()->find (key);
        if (shape == nullptr)
        {
            drawGlyph (glyphs[i], juce::AffineTransform::translation (places[i]).followedBy (toText));
            continue;
        }
        const auto place = places[i].transformedBy (toText).transformedBy (toPicture);
        const int row = juce::roundToInt (place.y);
        if (! stack->clip->clipRegionIntersects (shape->getMaximumBounds().translated ((int) place.x, row).expanded (1, 0)))
            continue;                                    // most of a window when a small part is painted anew
        const juce::ReferenceCountedObjectPtr region = new juce::RenderingHelpers::SoftwareRendererSavedState::EdgeTableRegionType (*shape);
        region->edgeTable.translate (place.x, row);
        if (light > 0)
            region->edgeTable.iterate (strengthening);
        stack->fillShape (region, false);
    }
}

#else

void getGlyphs (const juce::Font& font, const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& places)
{
    font.getGlyphPositions (text, glyphs, places);
}

void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place)
{
    g.getInternalContext().drawGlyph (glyph, juce::AffineTransform::translation (place));
}

namespace
{
class BoldTypeface : public juce::Typeface
{
public:
    explicit BoldTypeface (Ptr face) : Typeface (face->getName(), "Bold"), regular (std::move (face)) {}

    float getAscent() const override { return regular->getAscent(); }
    float getDescent() const override { return regular->getDescent(); }
    float getHeightToPointsFactor() const override { return regular->getHeightToPointsFactor(); }
    float getStringWidth (const juce::String& text) override { return regular->getStringWidth (text); }

    void getGlyphPositions (const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& offsets) override
    {
        regular->getGlyphPositions (text, glyphs, offsets);
    }

    bool getOutlineForGlyph (int glyph, juce::Path& path) override
    {
        juce::Path outline;
        if (! regular->getOutlineForGlyph (glyph, outline))
            return false;
        addThickened (path, outline);
        return true;
    }

private:
    Ptr regular;
};
}

juce::Typeface::Ptr makeBoldFace (const juce::Typeface::Ptr& face) { return new BoldTypeface (face); }

#endif
