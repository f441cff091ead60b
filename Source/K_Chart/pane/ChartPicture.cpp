#include "K_Chart/pane/ChartPicture.h"

namespace
{
using Pixel = juce::PixelRGB;

class PictureRenderer final : public juce::LowLevelGraphicsSoftwareRenderer
{
public:
    explicit PictureRenderer (const juce::Image& target) : LowLevelGraphicsSoftwareRenderer (target), pixels (target, juce::Image::BitmapData::readWrite) {}

    void fillRect (const juce::Rectangle<int>& area, bool replace) override
    {
        const auto* parts = getParts();
        if (parts == nullptr || getColour().getAlpha() != 255)
            return LowLevelGraphicsSoftwareRenderer::fillRect (area, replace);
        const auto colour = getPixel();
        for (const auto& part : *parts)
        {
            const auto filled = (area + stack->transform.offset).getIntersection (part);
            if (filled.isEmpty())
                continue;
            auto* first = pixelAt (filled.getX(), filled.getY());
            std::fill_n (first, filled.getWidth(), colour);
            for (int y = filled.getY() + 1; y < filled.getBottom(); ++y)
                std::copy_n (first, filled.getWidth(), pixelAt (filled.getX(), y));
        }
    }
    using LowLevelGraphicsSoftwareRenderer::fillRect;

    bool strokeThinLine (const juce::Path& path, float thickness)
    {
        const auto* parts = getParts();
        if (parts == nullptr)
            return false;
        for (juce::Path::Iterator i (path); i.next();)
            if (i.elementType != juce::Path::Iterator::startNewSubPath && i.elementType != juce::Path::Iterator::lineTo)
                return false;

        for (const auto& part : *parts)
        {
            juce::Point<float> end;
            for (juce::Path::Iterator i (path); i.next();)
            {
                const auto start = std::exchange (end, juce::Point<float> (i.x1, i.y1) + stack->transform.offset.toFloat());
                if (i.elementType == juce::Path::Iterator::lineTo)
                    drawSegment (start, end, thickness, part);
            }
        }
        return true;
    }

private:
    // Null: a part of the picture that isn't made of rectangles, another picture in between, or another scale.
    const juce::RectangleList<int>* getParts()
    {
        static const juce::RectangleList<int> none;
        if (stack->clip == nullptr)
            return &none;
        const auto* region = dynamic_cast<const Region*> (stack->clip.get());
        const bool isPlain = region != nullptr && stack->transform.isOnlyTranslated && stack->fillType.isColour() && stack->image.getPixelData() == picture.getPixelData();
        return isPlain ? &region->clip : nullptr;
    }

    juce::Colour getColour() const { return stack->fillType.colour; }
    Pixel getPixel() const
    {
        Pixel pixel;
        pixel.set (getColour().getPixelARGB());
        return pixel;
    }
    Pixel* pixelAt (int x, int y) const { return reinterpret_cast<Pixel*> (pixels.getPixelPointer (x, y)); }

    // Each column of a flat line, or row of a steep one, gets as much as the line covers of it. Neighbours share no column.
    void drawSegment (juce::Point<float> from, juce::Point<float> to, float thickness, juce::Rectangle<int> part) const
    {
        if (! std::isfinite (from.x + from.y + to.x + to.y))
            return;
        const auto colour = getColour().getPixelARGB();
        const bool isFlat = std::abs (to.x - from.x) >= std::abs (to.y - from.y);
        const auto turned = [isFlat] (juce::Point<float> place) { return isFlat ? place : juce::Point<float> (place.y, place.x); };
        auto start = turned (from), end = turned (to);
        if (start.x > end.x)
            std::swap (start, end);
        if (start.x == end.x)                            // NOLINT: nothing between them
            return;

        const auto steps = isFlat ? part.getHorizontalRange() : part.getVerticalRange(), across = isFlat ? part.getVerticalRange() : part.getHorizontalRange();
        const float slope = (end.y - start.y) / (end.x - start.x), half = thickness * std::sqrt (1 + slope * slope) / 2;
        const int first = (int) std::max ((float) steps.getStart(), std::ceil (start.x - 0.5f));
        const int last = (int) std::min ((float) steps.getEnd(), std::ceil (end.x - 0.5f));
        for (int step = first; step < last; ++step)
        {
            const float middle = start.y + slope * ((float) step + 0.5f - start.x), top = middle - half, bottom = middle + half;
            if (bottom <= (float) across.getStart() || top >= (float) across.getEnd())
                continue;
            const int lowest = std::max (across.getStart(), (int) std::floor (top)), highest = std::min (across.getEnd(), (int) std::ceil (bottom));
            for (int place = lowest; place < highest; ++place)
            {
                const float covered = std::min ((float) place + 1, bottom) - std::max ((float) place, top);
                pixelAt (isFlat ? step : place, isFlat ? place : step)->blend (colour, (juce::uint32) (covered * 256.0f));
            }
        }
    }

    using Region = juce::RenderingHelpers::ClipRegions<juce::RenderingHelpers::SoftwareRendererSavedState>::RectangleListRegion;

    juce::Image::BitmapData pixels;
    const juce::Image picture { stack->image };
};

class ChartPicture final : public juce::CachedComponentImage
{
public:
    explicit ChartPicture (juce::Component& pane) : owner (pane) {}

    void paint (juce::Graphics& g) override
    {
        const float scale = g.getInternalContext().getPhysicalPixelScaleFactor();
        const auto area = owner.getLocalBounds(), pictureArea = area * scale;
        if (image.isNull() || image.getBounds() != pictureArea || (image.getFormat() == juce::Image::RGB) != owner.isOpaque())
        {
            image = juce::Image (owner.isOpaque() ? juce::Image::RGB : juce::Image::ARGB, std::max (1, pictureArea.getWidth()), std::max (1, pictureArea.getHeight()),
                                 ! owner.isOpaque(), juce::SoftwareImageType());
            valid.clear();
        }
        if (! valid.containsRectangle (area))
        {
            if (owner.isOpaque())
            {
                PictureRenderer renderer (image);
                paintOwner (renderer, area, scale);
            }
            else
            {
                juce::LowLevelGraphicsSoftwareRenderer renderer (image);
                paintOwner (renderer, area, scale);
            }
        }
        valid = area;
        g.setColour (juce::Colours::black.withAlpha (owner.getAlpha()));
        g.drawImageTransformed (image, juce::AffineTransform::scale ((float) area.getWidth() / (float) pictureArea.getWidth(), (float) area.getHeight() / (float) pictureArea.getHeight()), false);
    }

    bool invalidateAll() override { valid.clear(); return true; }
    bool invalidate (const juce::Rectangle<int>& area) override { valid.subtract (area); return true; }
    void releaseResources() override { image = {}; }

private:
    void paintOwner (juce::LowLevelGraphicsContext& renderer, juce::Rectangle<int> area, float scale)
    {
        juce::Graphics g (renderer);
        if (scale != 1.0f)                               // NOLINT: as told by the screen
            renderer.addTransform (juce::AffineTransform::scale (scale));
        for (const auto& part : valid)
            renderer.excludeClipRectangle (part);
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
    juce::RectangleList<int> valid;
};
}

void keepPicture (juce::Component& pane) { pane.setCachedComponentImage (new ChartPicture (pane)); }         // owned by the component

bool strokeThinLine (juce::Graphics& g, const juce::Path& path, float thickness)
{
    constexpr float widest = 1.5f;                       // beyond, corners would show
    auto* renderer = thickness <= widest ? dynamic_cast<PictureRenderer*> (&g.getInternalContext()) : nullptr;
    return renderer != nullptr && renderer->strokeThinLine (path, thickness);
}
