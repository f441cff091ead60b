#include "widgets/QuickRenderer.h"

#include "widgets/LargePictures.h"
#include "widgets/Toolkit.h"

namespace
{
using Pixel = juce::PixelARGB;

class QuickRenderer final : public TextRenderer
{
public:
    QuickRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip)
        : TextRenderer (target, origin, clip), pixels (target, juce::Image::BitmapData::readWrite) {}

    bool clipToRectangle (const juce::Rectangle<int>& area) override
    {
        if (stack->clip == nullptr || stack->transform.isRotated)
            return LowLevelGraphicsSoftwareRenderer::clipToRectangle (area);
        stack->cloneClipIfMultiplyReferenced();
        stack->clip = stack->clip->clipToRectangle (toPixels (area));
        return stack->clip != nullptr;
    }

    void fillRect (const juce::Rectangle<int>& area, bool replace) override
    {
        if (stack->clip == nullptr || stack->transform.isRotated)
            return LowLevelGraphicsSoftwareRenderer::fillRect (area, replace);
        const auto* parts = getParts();
        const auto colour = getColour();
        if (parts == nullptr || colour.getAlpha() != 255)
            return stack->fillTargetRect (toPixels (area), replace);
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
    using LowLevelGraphicsSoftwareRenderer::fillRect;

    void drawImage (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        if (const auto large = getPhysicalPixelScaleFactor() > 1 ? getLargePicture (image) : juce::Image(); large.isValid())
            LowLevelGraphicsSoftwareRenderer::drawImage (large, juce::AffineTransform::scale (0.5f).followedBy (transform));
        else
            LowLevelGraphicsSoftwareRenderer::drawImage (image, transform);
    }

    juce::AffineTransform getTransform() const { return stack->transform.getTransform(); }

    void drawPicture (const juce::Image& source, juce::Point<int> place, bool isOpaque)      // pixel by pixel
    {
        const auto* parts = isOpaque && getColour().getAlpha() == 255 ? getParts() : nullptr;
        if (parts == nullptr)
        {
            saveState();
            stack->transform = { place };
            drawImage (source, {});
            restoreState();
            return;
        }
        const juce::Image::BitmapData from (source, juce::Image::BitmapData::readOnly);
        for (const auto& part : *parts)
        {
            const auto copied = (source.getBounds() + place).getIntersection (part);
            for (int y = copied.getY(); y < copied.getBottom(); ++y)
                std::copy_n (reinterpret_cast<const Pixel*> (from.getPixelPointer (copied.getX() - place.x, y - place.y)), copied.getWidth(), pixelAt (copied.getX(), y));
        }
    }

    bool strokeThinLine (const juce::Path& path, float thickness)
    {
        const auto* parts = getParts();
        if (parts == nullptr)
            return false;
        const auto toPicture = stack->transform.getTransform();
        thickness *= stack->transform.getPhysicalPixelScaleFactor();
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
    // The rectangles to paint in. Null: only the toolkit can paint here, as in a region of another shape or a transparency layer.
    const juce::RectangleList<int>* getParts()
    {
        static const juce::RectangleList<int> none;
        if (stack->clip == nullptr)
            return &none;
        const auto* region = dynamic_cast<const Region*> (stack->clip.get());
        const bool isPlain = region != nullptr && ! stack->transform.isRotated && stack->fillType.isColour() && stack->image.getPixelData() == picture.getPixelData();
        return isPlain ? &region->clip : nullptr;
    }

    // Edges move to the nearest whole pixel. With a scale an edge may lie within a pixel, which both neighbours would paint otherwise:
    // the later would cover a thin line of the earlier. Thin lines are equally thick wherever they stand, and never leave the pixels
    // that they touch, as only those are painted anew when the lines change.
    juce::Rectangle<int> toPixels (juce::Rectangle<int> area) const
    {
        const auto& transform = stack->transform;
        if (transform.isOnlyTranslated)
            return transform.translated (area);
        const auto exact = transform.transformed (area.toFloat());
        const auto nearest = [] (float place) { return (int) std::ceil (place - 0.5f); };
        // Windows have whole pixels, so their scale may be 1.4997 in place of 1.5: that must be rounded up, too.
        const auto thicknessOf = [] (float line) { return (int) std::lround (line + 0.1f); };
        const int left = nearest (exact.getX()), top = nearest (exact.getY());
        return { left, top, area.getWidth() == 1 ? thicknessOf (exact.getWidth()) : nearest (exact.getRight()) - left,
                 area.getHeight() == 1 ? thicknessOf (exact.getHeight()) : nearest (exact.getBottom()) - top };
    }
    Pixel getColour() const { return stack->fillType.colour.getPixelARGB(); }
    Pixel* pixelAt (int x, int y) const { return reinterpret_cast<Pixel*> (pixels.getPixelPointer (x, y)); }

    // The four parts of a pixel with room for a product each: all are multiplied at once. The results are those of Pixel::blend,
    // but the sums need no limit: no part of a colour exceeds its alpha, so none can become too large.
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
        int thickness, slope;                            // how much of a step is covered, and how far the next one is shifted; onePixel is a whole pixel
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
        return { isFlat, first, findStep (end.x), (int) (across * onePixel), (int) (slope * onePixel), (juce::int64) (std::clamp (top, -farthest, farthest) * onePixel) };
    }

    void draw (const Segment& segment, juce::uint64 colour, juce::Rectangle<int> part) const
    {
        const bool isFlat = segment.isFlat;
        const auto steps = isFlat ? part.getHorizontalRange() : part.getVerticalRange(), places = isFlat ? part.getVerticalRange() : part.getHorizontalRange();
        const int end = std::min (segment.end, steps.getEnd());
        for (int step = std::max (segment.first, steps.getStart()); step < end; ++step)
        {
            const auto top = segment.top + (juce::int64) (step - segment.first) * segment.slope;
            int room = onePixel - (int) (top & (onePixel - 1)), rest = segment.thickness;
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

    using Region = juce::RenderingHelpers::SoftwareRendererSavedState::RectangleListRegionType;

    juce::Image::BitmapData pixels;
    const juce::Image picture { stack->image };
};

// Its pixels are those that the component covers in the window, even if the component begins between two of them. With others,
// texts would be soft, and what changes would leave traces beside the area that the window paints anew.
class KeptPicture final : public juce::CachedComponentImage
{
public:
    explicit KeptPicture (juce::Component& component) : owner (component) {}

    void paint (juce::Graphics& g) override
    {
        auto* renderer = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
        const auto toWindow = renderer != nullptr ? renderer->getTransform() : juce::AffineTransform::scale (g.getInternalContext().getPhysicalPixelScaleFactor());
        const auto area = owner.getLocalBounds();
        const auto isMostOfIt = [area] (juce::Rectangle<int> part) { return 2 * part.getWidth() * part.getHeight() > area.getWidth() * area.getHeight(); };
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
    juce::Point<float> getPlace (const juce::AffineTransform& toWindow) const { return { toWindow.mat02 - toPicture.mat02, toWindow.mat12 - toPicture.mat12 }; }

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
    if (target.getFormat() == juce::Image::ARGB)
        return std::make_unique<QuickRenderer> (target, origin, clip);
    return std::make_unique<TextRenderer> (target, origin, clip);
}

void keepPicture (juce::Component& component) { component.setCachedComponentImage (new KeptPicture (component)); }     // owned by the component

void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke)
{
    constexpr float widest = 1.5f;                       // beyond, corners would show
    auto* renderer = stroke.getStrokeThickness() <= widest ? dynamic_cast<QuickRenderer*> (&g.getInternalContext()) : nullptr;
    if (renderer == nullptr || ! renderer->strokeThinLine (path, stroke.getStrokeThickness()))
        g.strokePath (path, stroke);
}
