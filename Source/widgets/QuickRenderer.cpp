#include "widgets/QuickRenderer.h"

#include "widgets/GlyphShapes.h"
#include "widgets/LargePictures.h"
#include "widgets/Toolkit.h"

namespace
{
using Pixel = juce::PixelARGB;

// Everything comes to the toolkit in pixels of the picture. So it needs no transform, and what it may paint on is known here, too.
class QuickRenderer final : public GlyphRenderer
{
    using Toolkit = juce::LowLevelGraphicsSoftwareRenderer;

public:
    QuickRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip)
        : GlyphRenderer (target, {}, clip), pixels (target, juce::Image::BitmapData::readWrite)
    {
        states.push_back ({ juce::AffineTransform::translation (origin), clip, target.getFormat() != juce::Image::SingleChannel });
    }

    juce::AffineTransform getTransform() const { return state().toPicture; }

    void saveState() override
    {
        Toolkit::saveState();
        states.push_back (state());
    }
    void restoreState() override
    {
        Toolkit::restoreState();
        states.pop_back();
    }
    void beginTransparencyLayer (float opacity) override
    {
        Toolkit::beginTransparencyLayer (opacity);
        states.push_back (state());
        state().isPlain = false;
    }
    void endTransparencyLayer() override
    {
        Toolkit::endTransparencyLayer();
        states.pop_back();
    }

    void setOrigin (juce::Point<int> origin) override { addTransform (juce::AffineTransform::translation (origin)); }
    void addTransform (const juce::AffineTransform& transform) override
    {
        state().toPicture = transform.followedBy (state().toPicture);
        state().letters = nullptr;
        if (! state().fill.isColour())
            Toolkit::setFill (state().fill.transformed (state().toPicture));
    }
    float getPhysicalPixelScaleFactor() CONST_SINCE_JUCE_8 override { return std::sqrt (std::abs (state().toPicture.getDeterminant())); }

    void setFill (const juce::FillType& fill) override
    {
        state().fill = fill;
        Toolkit::setFill (fill.isColour() ? fill : fill.transformed (state().toPicture));
    }
    void setOpacity (float opacity) override
    {
        state().fill.setOpacity (opacity);
        Toolkit::setOpacity (opacity);
    }
    void setFont (const juce::Font& font) override
    {
        state().letters = nullptr;
        Toolkit::setFont (font);
    }

    bool clipToRectangle (const juce::Rectangle<int>& area) override
    {
        if (isRotated())
            return clipToRectangleList (area);
        state().parts.clipTo (toPixels (area));
        return Toolkit::clipToRectangle (toPixels (area));
    }
    bool clipToRectangleList (const juce::RectangleList<int>& areas) override
    {
        if (isRotated())
        {
            clipToPath (areas.toPath(), {});
            return ! isClipEmpty();
        }
        juce::RectangleList<int> parts;
        for (const auto& area : areas)
            parts.add (toPixels (area));
        state().parts.clipTo (parts);
        return Toolkit::clipToRectangleList (parts);
    }
    void excludeClipRectangle (const juce::Rectangle<int>& area) override
    {
        if (isRotated())
            return;                                      // whatever is painted over the area follows anyway
        const auto covered = area.toFloat().transformedBy (state().toPicture);
        const auto pixel = juce::Rectangle<int>::leftTopRightBottom ((int) std::ceil (covered.getX()), (int) std::ceil (covered.getY()),
                                                                     (int) std::floor (covered.getRight()), (int) std::floor (covered.getBottom()));
        state().parts.subtract (pixel);
        Toolkit::excludeClipRectangle (pixel);
    }
    void clipToPath (const juce::Path& path, const juce::AffineTransform& transform) override
    {
        state().isPlain = false;
        Toolkit::clipToPath (path, transform.followedBy (state().toPicture));
    }
    void clipToImageAlpha (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        state().isPlain = false;
        Toolkit::clipToImageAlpha (image, transform.followedBy (state().toPicture));
    }
    bool clipRegionIntersects (const juce::Rectangle<int>& area) override
    {
        return Toolkit::clipRegionIntersects (area.transformedBy (state().toPicture));
    }
    juce::Rectangle<int> getClipBounds() const override { return Toolkit::getClipBounds().transformedBy (state().toPicture.inverted()); }

    void fillRect (const juce::Rectangle<int>& area, bool replace) override
    {
        if (isRotated())
            return fillRect (area.toFloat());
        const auto* parts = getParts();
        const auto colour = getColour();
        if (parts == nullptr || colour.getAlpha() != 255)
            return Toolkit::fillRect (toPixels (area), replace);
        for (const auto& part : *parts)
        {
            const auto filled = toPixels (area).getIntersection (part);
            if (filled.isEmpty())
                continue;
            auto* first = pixelAt (filled.getX(), filled.getY());
            std::fill_n (first, filled.getWidth(), colour);
            for (int y = filled.getY() + 1; y < filled.getBottom(); ++y)
                std::copy_n (first, filled.getWidth(), pixelAt (filled.getX(), y));
        }
    }
    void fillRect (const juce::Rectangle<float>& area) override
    {
        if (isRotated())
            return fillRectList (area);
        Toolkit::fillRect (area.transformedBy (state().toPicture));
    }
    void fillRectList (const juce::RectangleList<float>& areas) override
    {
        if (isRotated())
            return fillPath (areas.toPath(), {});
        auto transformed = areas;
        transformed.transformAll (state().toPicture);
        Toolkit::fillRectList (transformed);
    }
    void fillPath (const juce::Path& path, const juce::AffineTransform& transform) override
    {
        Toolkit::fillPath (path, transform.followedBy (state().toPicture));
    }
    void drawLine (const juce::Line<float>& line) override
    {
        juce::Path path;
        path.addLineSegment (line, 1.0f);
        fillPath (path, {});
    }

    void drawImage (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        const auto toPicture = transform.followedBy (state().toPicture);
        if (const auto large = getPhysicalPixelScaleFactor() > 1 ? getDoubleSizeCopy (image) : juce::Image(); large.isValid())
            Toolkit::drawImage (large, juce::AffineTransform::scale (0.5f).followedBy (toPicture));
        else
            Toolkit::drawImage (image, toPicture);
    }

    void drawPicture (const juce::Image& source, juce::Point<int> place, bool isOpaque)      // pixel by pixel
    {
        const auto* parts = isOpaque && getColour().getAlpha() == 255 ? getParts() : nullptr;
        if (parts == nullptr)
            return Toolkit::drawImage (source, juce::AffineTransform::translation (place));
        const juce::Image::BitmapData from (source, juce::Image::BitmapData::readOnly);
        for (const auto& part : *parts)
        {
            const auto copied = (source.getBounds() + place).getIntersection (part);
            for (int y = copied.getY(); y < copied.getBottom(); ++y)
                std::copy_n (reinterpret_cast<const Pixel*> (from.getPixelPointer (copied.getX() - place.x, y - place.y)),
                             copied.getWidth(), pixelAt (copied.getX(), y));
        }
    }

    void drawGlyph (int glyph, const juce::AffineTransform& transform) override
    {
        const auto* parts = transform.isOnlyTranslation() ? getPartsForText() : nullptr;
        if (parts == nullptr)
        {
            const auto& font = getFont();
            return fillPath (getGlyphOutline (font, glyph),
                             juce::AffineTransform::scale (font.getHeight() * font.getHorizontalScale(), font.getHeight())
                                 .followedBy (transform));
        }
        const auto& toPicture = state().toPicture;
        auto& letters = state().letters;
        if (letters == nullptr)
            letters = GlyphShapes::of (getFont(), toPicture.mat00, toPicture.mat11);
        const auto& shape = letters->get (glyph);
        if (shape.levels.empty())                        // a blank, or a coloured picture
            return GlyphRenderer::drawGlyph (glyph, transform.followedBy (toPicture));

        const auto place = juce::Point<float> (transform.mat02, transform.mat12).transformedBy (toPicture)
                               .translated (0.5f / GlyphShapes::columns, 0);             // half a column: the nearest one is meant
        const float left = std::floor (place.x);
        for (const auto& part : *parts)
            draw (shape, { (int) left, juce::roundToInt (place.y) }, (int) ((place.x - left) * GlyphShapes::columns), part);
    }

    bool strokeThinLine (const juce::Path& path, float thickness)
    {
        const auto* parts = getParts();
        if (parts == nullptr)
            return false;
        const auto toPicture = state().toPicture;
        thickness *= getPhysicalPixelScaleFactor();
        std::vector<Segment> segments;                   // measured ahead: drawing would wait for each root and quotient
        juce::Point<float> end;
        for (juce::Path::Iterator i (path); i.next();)
        {
            const auto start = std::exchange (end, juce::Point<float> (i.x1, i.y1).transformedBy (toPicture));
            if (i.elementType == juce::Path::Iterator::lineTo)
                segments.push_back (measure (start, end, thickness));
            else if (i.elementType != juce::Path::Iterator::startNewSubPath)
                return false;
        }
        const auto colour = spread (getColour());
        for (const auto& part : *parts)
            for (const auto& segment : segments)
                draw (segment, colour, part);
        return true;
    }

private:
    struct State
    {
        juce::AffineTransform toPicture;
        juce::RectangleList<int> parts;                  // of the picture, to paint in
        bool isPlain;                                    // not in a region of another shape nor in a transparency layer
        juce::FillType fill;
        std::shared_ptr<GlyphShapes> letters;            // of the font, since it was used
    };
    State& state() { return states.back(); }
    const State& state() const { return states.back(); }

    // The rectangles to paint in. Null: the toolkit paints. In pictures without transparency, it paints all but texts.
    const juce::RectangleList<int>* getPartsForText() const
    {
        return state().isPlain && state().fill.isColour() && ! isRotated() ? &state().parts : nullptr;
    }
    const juce::RectangleList<int>* getParts() const { return pixels.pixelFormat == juce::Image::ARGB ? getPartsForText() : nullptr; }

    bool isRotated() const
    {
        const auto& transform = state().toPicture;
        return transform.mat01 != 0 || transform.mat10 != 0 || transform.mat00 < 0 || transform.mat11 < 0;       // NOLINT: never computed
    }

    // Edges move to the nearest whole pixel. With a scale an edge may lie within a pixel, which both neighbours would paint otherwise:
    // the later would cover a thin line of the earlier. Thin lines are equally thick wherever they stand, and never leave the pixels
    // that they touch, as only those are painted anew when the lines change.
    juce::Rectangle<int> toPixels (juce::Rectangle<int> area) const
    {
        const auto exact = area.toFloat().transformedBy (state().toPicture);
        const auto nearest = [] (float place) { return (int) std::ceil (place - 0.5f); };
        // Windows have whole pixels, so their scale may be 1.4997 in place of 1.5: that must be rounded up, too.
        const auto thicknessOf = [] (float line) { return (int) std::lround (line + 0.1f); };
        const int left = nearest (exact.getX()), top = nearest (exact.getY());
        return { left, top, area.getWidth() == 1 ? thicknessOf (exact.getWidth()) : nearest (exact.getRight()) - left,
                 area.getHeight() == 1 ? thicknessOf (exact.getHeight()) : nearest (exact.getBottom()) - top };
    }
    Pixel getColour() const { return state().fill.colour.getPixelARGB(); }
    Pixel* pixelAt (int x, int y) const { return reinterpret_cast<Pixel*> (pixels.getPixelPointer (x, y)); }

    // The four parts of a pixel with room for a product each: all are multiplied at once. The results are those of Pixel::blend,
    // but the sums need no limit: no part of a colour exceeds its alpha, so none can become too large. A pixel is covered by 0 to 256.
    static juce::uint64 spread (Pixel pixel) { return pixel.getEvenBytes() | (juce::uint64) pixel.getOddBytes() << 32; }
    static void mixIn (juce::uint64 colour, juce::uint32 covered, Pixel& pixel)
    {
        constexpr juce::uint64 parts = 0xff00ff00ff00ff;
        const auto added = colour * covered >> 8 & parts;
        const auto sum = added + (spread (pixel) * (256 - (added >> 48)) >> 8 & parts);
        pixel = std::bit_cast<Pixel> ((juce::uint32) (sum | sum >> 24));
    }

    // A straight piece of a line. Each step, which is a column of pixels where the piece is flat and a row where it is steep, gets as
    // much colour as the piece covers of it. Pieces that meet share no step.
    struct Segment
    {
        bool isFlat;
        int first, end;                                  // steps
        int thickness, slope;                            // how much of a step is covered, and how far the next one is shifted;
                                                         // onePixel is a whole pixel
        juce::int64 top;                                 // where the first step begins to be covered, in the same unit
    };
    static constexpr int partBits = 24, onePixel = 1 << partBits;        // whole numbers are quicker here than floats

    static Segment measure (juce::Point<float> start, juce::Point<float> end, float thickness)
    {
        const bool isFlat = std::abs (end.x - start.x) >= std::abs (end.y - start.y);
        if (! isFlat)
        {
            std::swap (start.x, start.y);
            std::swap (end.x, end.y);
        }
        if (start.x > end.x)
            std::swap (start, end);
        if (start.x == end.x || ! std::isfinite (start.x + start.y + end.x + end.y))     // NOLINT: nothing between them
            return {};

        constexpr float farthest = 1e6f;                 // beyond every picture
        const auto findStep = [farthest] (float place) { return (int) std::ceil (std::clamp (place - 0.5f, 0.0f, farthest)); };
        const int first = findStep (start.x);
        const float slope = (end.y - start.y) / (end.x - start.x), across = thickness * std::sqrt (1 + slope * slope);
        const float top = start.y + slope * ((float) first + 0.5f - start.x) - across / 2;
        return { isFlat, first, findStep (end.x), (int) (across * onePixel), (int) (slope * onePixel),
                 (juce::int64) (std::clamp (top, -farthest, farthest) * onePixel) };
    }

    void draw (const Segment& segment, juce::uint64 colour, juce::Rectangle<int> part) const
    {
        const bool isFlat = segment.isFlat;
        const auto steps = isFlat ? part.getHorizontalRange() : part.getVerticalRange(),
                   places = isFlat ? part.getVerticalRange() : part.getHorizontalRange();
        const int end = std::min (segment.end, steps.getEnd());
        for (int step = std::max (segment.first, steps.getStart()); step < end; ++step)
        {
            const auto top = segment.top + (juce::int64) (step - segment.first) * segment.slope;
            int room = onePixel - (int) (top & (onePixel - 1)), rest = segment.thickness;        // room: in the pixel where the line begins
            for (int place = (int) (top >> partBits); rest > 0; ++place)
            {
                const int covered = std::min (room, rest);
                if (places.contains (place))
                    mixIn (colour, (juce::uint32) covered >> (partBits - 8), *pixelAt (isFlat ? step : place, isFlat ? place : step));
                rest -= covered;
                room = onePixel;
            }
        }
    }

    // Light letters on dark ground would look thinner than dark ones on light ground, so that their soft edges are strengthened. In bold ones,
    // which are thick enough, as much would fill the gaps between the lines.
    // The letter begins at firstColumn of its first pixel, so that it may reach into one pixel more than its shape has.
    void draw (const GlyphShapes::Shape& shape, juce::Point<int> place, int firstColumn, juce::Rectangle<int> part) const
    {
        constexpr int columns = GlyphShapes::columns;
        const auto area = shape.pixels + place, drawn = area.withWidth (area.getWidth() + 1).getIntersection (part);
        const auto colour = spread (getColour());
        const float moreForWhite = state().letters->isBold ? 0.4f : 0.8f;
        const int strength = juce::roundToInt (256 * (1 + moreForWhite * std::max (0.0f, 2 * state().fill.colour.getBrightness() - 1)));
        const int width = area.getWidth() * columns;
        for (int y = drawn.getY(); y < drawn.getBottom(); ++y)
        {
            const auto* levels = shape.levels.data() + (y - area.getY()) * width;
            for (int x = drawn.getX(); x < drawn.getRight(); ++x)
            {
                const int first = (x - area.getX()) * columns - firstColumn;
                int covered = 0;
                for (int i = std::max (0, first); i < std::min (width, first + columns); ++i)
                    covered += std::min (255, levels[i] * strength >> 8);
                const auto share = (juce::uint32) (covered / columns);
                if (pixels.pixelFormat == juce::Image::RGB)
                    reinterpret_cast<juce::PixelRGB*> (pixels.getPixelPointer (x, y))->blend (getColour(), share);
                else if (share > 0)
                    mixIn (colour, share + 1, *pixelAt (x, y));
            }
        }
    }

    juce::Image::BitmapData pixels;
    std::vector<State> states;
};

// A component's picture of itself. Its pixels are those that the component covers in the window, even if the component begins between
// two of them. With others, texts would be soft, and what changes would leave traces beside the area that the window paints anew.
class KeptPicture final : public juce::CachedComponentImage
{
public:
    explicit KeptPicture (juce::Component& component) : owner (component) {}

    void paint (juce::Graphics& g) override
    {
        auto* renderer = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
        const auto toWindow = renderer != nullptr
                            ? renderer->getTransform()
                            : juce::AffineTransform::scale (g.getInternalContext().getPhysicalPixelScaleFactor());
        const auto area = owner.getLocalBounds();
        const auto isMostOfIt = [area] (juce::Rectangle<int> part)
        {
            return 2 * part.getWidth() * part.getHeight() > area.getWidth() * area.getHeight();
        };
        const bool isMostlyNew = changed.containsRectangle (g.getClipBounds()) || std::any_of (changed.begin(), changed.end(), isMostOfIt);
        valid.subtract (std::exchange (changed, {}));
        if (isMostlyNew && renderer != nullptr && owner.isOpaque() && owner.getAlpha() >= 1)
            return owner.paintEntireComponent (g, true);         // a kept picture might be out of date at once, as when a chart is scrolled
        if (! hasPixelsOf (toWindow) || image.getBounds() != area.transformedBy (toPicture))
        {
            toPicture = toWindow.translated (-std::floor (toWindow.mat02), -std::floor (toWindow.mat12));
            const auto size = area.transformedBy (toPicture);
            image = juce::Image (juce::Image::ARGB, size.getWidth(), size.getHeight(), true, juce::SoftwareImageType());
            valid.clear();
        }
        if (! valid.containsRectangle (area))
            paintOwner (area);
        valid = area;
        g.setColour (juce::Colours::black.withAlpha (owner.getAlpha()));
        if (renderer != nullptr)
            renderer->drawPicture (image, getPlace (toWindow).roundToInt(), owner.isOpaque());
        else
            g.drawImageTransformed (image, toPicture.inverted());
    }

    bool invalidateAll() override { changed = owner.getLocalBounds(); return true; }
    bool invalidate (const juce::Rectangle<int>& area) override { changed.add (area); return true; }
    void releaseResources() override { image = {}; }

private:
    juce::Point<float> getPlace (const juce::AffineTransform& toWindow) const
    {
        return { toWindow.mat02 - toPicture.mat02, toWindow.mat12 - toPicture.mat12 };
    }

    bool hasPixelsOf (const juce::AffineTransform& toWindow) const
    {
        constexpr float rounding = 0.01f;                // places differ by less, depending on the part of the window that is painted
        const auto place = getPlace (toWindow);
        const bool hasSameScale = toWindow.mat00 == toPicture.mat00 && toWindow.mat11 == toPicture.mat11;        // NOLINT: copied, not computed
        return hasSameScale && place.getDistanceFrom (place.roundToInt().toFloat()) < rounding;
    }

    void paintOwner (juce::Rectangle<int> area)
    {
        QuickRenderer renderer (image, {}, image.getBounds());
        juce::Graphics g (renderer);
        g.addTransform (toPicture);
        for (const auto& part : valid)
            g.excludeClipRegion (part);
        if (! owner.isOpaque())
        {
            renderer.setFill (juce::Colours::transparentBlack);
            renderer.fillRect (area, true);
            renderer.setFill (juce::Colours::black);
        }
        owner.paintEntireComponent (g, true);
    }

    juce::Component& owner;
    juce::Image image;
    juce::AffineTransform toPicture;
    juce::RectangleList<int> valid, changed;             // changed: since the window was painted
};
}

std::unique_ptr<juce::LowLevelGraphicsContext> makeRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip)
{
    return std::make_unique<QuickRenderer> (target, origin, clip);
}

void cachePaintedContent (juce::Component& component) { component.setCachedComponentImage (new KeptPicture (component)); }     // owned by the component

void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke)
{
    constexpr float widest = 1.5f;                       // beyond, corners would show
    auto* renderer = stroke.getStrokeThickness() <= widest ? dynamic_cast<QuickRenderer*> (&g.getInternalContext()) : nullptr;
    if (renderer == nullptr || ! renderer->strokeThinLine (path, stroke.getStrokeThickness()))
        g.strokePath (path, stroke);
}
