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

    juce::AffineTransform getTransformToPicture() const { return state().toPicture; }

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
    // The toolkit paints a layer into a picture of its own and mixes that in at the end: until then nothing may be written past it.
    void beginTransparencyLayer (float opacity) override
    {
        Toolkit::beginTransparencyLayer (opacity);
        states.push_back (state());
        state().allowsDirectWriting = false;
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
        state().glyphShapes = nullptr;                   // they are of the former size
        const bool isGradientOrPicture = ! state().fill.isColour();
        if (isGradientOrPicture)                         // it moves with the transform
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
        state().glyphShapes = nullptr;                   // they are of the former font
        Toolkit::setFont (font);
    }

    // From now on, only the area is painted on. The toolkit doesn't tell its own clip region: what is written without it needs another one.
    bool clipToRectangle (const juce::Rectangle<int>& area) override
    {
        if (isRotated())
            return clipToRectangleList (area);
        state().clipForDirectWriting.clipTo (toPixels (area));
        return Toolkit::clipToRectangle (toPixels (area));
    }
    // From now on, only the areas are painted on. If they are rotated, they aren't rectangles of pixels any more, but a path.
    bool clipToRectangleList (const juce::RectangleList<int>& areas) override
    {
        if (isRotated())
        {
            clipToPath (areas.toPath(), {});
            return ! isClipEmpty();
        }
        juce::RectangleList<int> rectangles;
        for (const auto& area : areas)
            rectangles.add (toPixels (area));
        state().clipForDirectWriting.clipTo (rectangles);
        return Toolkit::clipToRectangleList (rectangles);
    }
    // Spares the painting of an area that something else will cover. It may be painted nonetheless, as where it is rotated: that only
    // takes longer. Pixels that the area covers in part are painted, too.
    void excludeClipRectangle (const juce::Rectangle<int>& area) override
    {
        if (isRotated())
            return;
        const auto exact = area.toFloat().transformedBy (state().toPicture);
        const auto wholePixels = juce::Rectangle<int>::leftTopRightBottom ((int) std::ceil (exact.getX()), (int) std::ceil (exact.getY()),
                                                                           (int) std::floor (exact.getRight()), (int) std::floor (exact.getBottom()));
        state().clipForDirectWriting.subtract (wholePixels);
        Toolkit::excludeClipRectangle (wholePixels);
    }
    void clipToPath (const juce::Path& path, const juce::AffineTransform& transform) override
    {
        state().allowsDirectWriting = false;             // only the toolkit can keep to a region that isn't made of rectangles
        Toolkit::clipToPath (path, transform.followedBy (state().toPicture));
    }
    void clipToImageAlpha (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        state().allowsDirectWriting = false;             // only the toolkit can keep to a region that isn't made of rectangles
        Toolkit::clipToImageAlpha (image, transform.followedBy (state().toPicture));
    }
    bool clipRegionIntersects (const juce::Rectangle<int>& area) override
    {
        return Toolkit::clipRegionIntersects (area.transformedBy (state().toPicture));
    }
    juce::Rectangle<int> getClipBounds() const override { return Toolkit::getClipBounds().transformedBy (state().toPicture.inverted()); }

    // An opaque colour is written straight into the picture: a first row, and copies of it below. The toolkit paints the others.
    void fillRect (const juce::Rectangle<int>& area, bool replace) override
    {
        if (isRotated())
            return fillRect (area.toFloat());
        const auto areaInPixels = toPixels (area);
        const auto colour = getColour();
        if (! canWritePixels() || colour.getAlpha() != 255)
            return Toolkit::fillRect (areaInPixels, replace);
        for (const auto& clipRectangle : state().clipForDirectWriting)
        {
            const auto filled = areaInPixels.getIntersection (clipRectangle);
            if (filled.isEmpty())
                continue;
            auto* firstRow = pixelAt (filled.getX(), filled.getY());
            std::fill_n (firstRow, filled.getWidth(), colour);
            for (int y = filled.getY() + 1; y < filled.getBottom(); ++y)
                std::copy_n (firstRow, filled.getWidth(), pixelAt (filled.getX(), y));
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

    // On a screen with a scale, a picture looks sharper when it is painted from its copy of twice the size. Not every picture has one.
    void drawImage (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        const auto toPicture = transform.followedBy (state().toPicture);
        const auto doubleSize = getPhysicalPixelScaleFactor() > 1 ? getDoubleSizeCopy (image) : juce::Image();
        if (doubleSize.isValid())
            Toolkit::drawImage (doubleSize, juce::AffineTransform::scale (0.5f).followedBy (toPicture));
        else
            Toolkit::drawImage (image, toPicture);
    }

    // Puts a picture of the same kind and scale at a place that is given in pixels. One without transparent parts is just copied.
    void drawPixelByPixel (const juce::Image& source, juce::Point<int> place, bool isSourceOpaque)
    {
        const bool isOpaque = isSourceOpaque && getColour().getAlpha() == 255;
        if (! isOpaque || ! canWritePixels())
            return Toolkit::drawImage (source, juce::AffineTransform::translation (place));
        const juce::Image::BitmapData from (source, juce::Image::BitmapData::readOnly);
        for (const auto& clipRectangle : state().clipForDirectWriting)
        {
            const auto copied = (source.getBounds() + place).getIntersection (clipRectangle);
            for (int y = copied.getY(); y < copied.getBottom(); ++y)
                std::copy_n (reinterpret_cast<const Pixel*> (from.getPixelPointer (copied.getX() - place.x, y - place.y)),
                             copied.getWidth(), pixelAt (copied.getX(), y));
        }
    }

    // Writes a character straight into the picture, from its shape, which is computed once for each font and size.
    void drawGlyph (int glyph, const juce::AffineTransform& transform) override
    {
        if (! transform.isOnlyTranslation() || ! canWriteTexts())
            return fillGlyphOutline (glyph, transform);

        const auto& toPicture = state().toPicture;
        auto& glyphShapes = state().glyphShapes;
        if (glyphShapes == nullptr)
            glyphShapes = GlyphShapes::of (getFont(), toPicture.mat00, toPicture.mat11);
        const auto& shape = glyphShapes->get (glyph);
        if (shape.levels.empty())                        // a blank, or a coloured picture
            return GlyphRenderer::drawGlyph (glyph, transform.followedBy (toPicture));

        // Each pixel is divided into columns, and the character begins at the nearest of them.
        constexpr float halfColumn = 0.5f / GlyphShapes::columnsPerPixel;
        const auto place = juce::Point<float> (transform.mat02, transform.mat12).transformedBy (toPicture).translated (halfColumn, 0);
        const float firstPixel = std::floor (place.x);
        const int firstColumn = (int) ((place.x - firstPixel) * GlyphShapes::columnsPerPixel);
        for (const auto& clipRectangle : state().clipForDirectWriting)
            writeShape (shape, { (int) firstPixel, juce::roundToInt (place.y) }, firstColumn, clipRectangle);
    }

    // Draws a line that consists of straight pieces. False, with nothing drawn: it has curves, or only the toolkit can paint here.
    bool strokeThinLine (const juce::Path& path, float thickness)
    {
        if (! canWritePixels())
            return false;
        const auto toPicture = state().toPicture;
        const float thicknessInPixels = thickness * getPhysicalPixelScaleFactor();

        // All pieces are measured before the first one is drawn: otherwise drawing would wait for each square root and division.
        std::vector<LinePiece> pieces;
        juce::Point<float> end;
        for (juce::Path::Iterator element (path); element.next();)
        {
            const auto start = end;
            end = juce::Point<float> (element.x1, element.y1).transformedBy (toPicture);
            if (element.elementType == juce::Path::Iterator::lineTo)
                pieces.push_back (measure (start, end, thicknessInPixels));
            else if (element.elementType != juce::Path::Iterator::startNewSubPath)
                return false;
        }

        const auto colour = spreadChannels (getColour());
        for (const auto& clipRectangle : state().clipForDirectWriting)
            for (const auto& piece : pieces)
                writePiece (piece, colour, clipRectangle);
        return true;
    }

private:
    struct State
    {
        juce::AffineTransform toPicture;                 // from the coordinates of whoever paints
        juce::RectangleList<int> clipForDirectWriting;   // the same as the toolkit's clip region, while that consists of rectangles
        bool allowsDirectWriting;                        // else only the toolkit may change the picture
        juce::FillType fill;
        std::shared_ptr<GlyphShapes> glyphShapes;        // of the font, once a character was drawn with it
    };
    State& state() { return states.back(); }
    const State& state() const { return states.back(); }

    // Whether texts can be written straight into the picture. Otherwise the toolkit has to paint them.
    bool canWriteTexts() const { return state().allowsDirectWriting && state().fill.isColour() && ! isRotated(); }

    // The same for all else, which is written only into pictures with transparency: they have 32 bits for each pixel.
    bool canWritePixels() const { return pixels.pixelFormat == juce::Image::ARGB && canWriteTexts(); }

    // Also when mirrored. Then the sides of a rectangle aren't those of a rectangle of pixels.
    bool isRotated() const
    {
        const auto& transform = state().toPicture;
        return transform.mat01 != 0 || transform.mat10 != 0 || transform.mat00 < 0 || transform.mat11 < 0;       // NOLINT: never computed
    }

    // The whole pixels that are painted for an area. With a scale such as 1.25 its edges may lie within a pixel: each moves to the nearest
    // one, the same for both neighbours, so that the later one never covers a thin line of the earlier.
    juce::Rectangle<int> toPixels (juce::Rectangle<int> area) const
    {
        const auto exact = area.toFloat().transformedBy (state().toPicture);
        const auto nearest = [] (float edge) { return (int) std::ceil (edge - 0.5f); };
        const int left = nearest (exact.getX()), top = nearest (exact.getY());
        const bool isVerticalLine = area.getWidth() == 1, isHorizontalLine = area.getHeight() == 1;
        const int right = isVerticalLine ? left + getLineThickness (exact.getWidth()) : nearest (exact.getRight());
        const int bottom = isHorizontalLine ? top + getLineThickness (exact.getHeight()) : nearest (exact.getBottom());
        return juce::Rectangle<int>::leftTopRightBottom (left, top, right, bottom);
    }

    // Thin lines are equally thick wherever they stand, and never leave the pixels that they touch, as only those are painted anew when the
    // lines change. Windows have whole pixels, so their scale may be 1.4997 in place of 1.5: that must be rounded up, too.
    static int getLineThickness (float exact) { return (int) std::lround (exact + 0.1f); }

    Pixel getColour() const { return state().fill.colour.getPixelARGB(); }
    Pixel* pixelAt (int x, int y) const { return reinterpret_cast<Pixel*> (pixels.getPixelPointer (x, y)); }

    void fillGlyphOutline (int glyph, const juce::AffineTransform& transform)
    {
        const auto& font = getFont();
        const auto toSize = juce::AffineTransform::scale (font.getHeight() * font.getHorizontalScale(), font.getHeight());
        fillPath (getGlyphOutline (font, glyph), toSize.followedBy (transform));
    }

    // The channels of a pixel with 16 bits for each, so that all are multiplied at once. From the top: alpha, green, red, blue.
    static juce::uint64 spreadChannels (Pixel pixel) { return pixel.getEvenBytes() | (juce::uint64) pixel.getOddBytes() << 32; }

    // Paints a colour over a pixel, of which it covers 0 to 256 parts. The colour's channels are spread, with 16 bits for each: from the top
    // alpha, green, red, blue. The results are those of Pixel::blend, but the sums need no limit: no channel exceeds its colour's alpha.
    static void mixIn (juce::uint64 colour, juce::uint32 covered, Pixel& pixel)
    {
        constexpr juce::uint64 eightBitsOfEach = 0xff00ff00ff00ff;
        const auto added = colour * covered >> 8 & eightBitsOfEach;
        const auto addedAlpha = added >> 48;
        const auto sum = added + (spreadChannels (pixel) * (256 - addedAlpha) >> 8 & eightBitsOfEach);
        pixel = std::bit_cast<Pixel> ((juce::uint32) (sum | sum >> 24)); // alpha and green go back between red and blue
    }

    // A straight piece of a line, drawn step by step: a step is a column of pixels where the piece is flat, and a row where it is steep.
    // Each step gets as much colour as the piece covers of it. Pieces that meet share no step.
    struct LinePiece
    {
        bool isFlat;
        int firstStep, endStep;
        // Across the step, in parts of a pixel, of which it has onePixel:
        int thickness, shiftOfEachStep;
        juce::int64 firstEdge;                           // where the first step begins to be covered
    };
    static constexpr int partBits = 24, onePixel = 1 << partBits;        // whole numbers are quicker here than floats

    // Prepares a straight piece of a line to be drawn step by step: a step is a column of pixels where the piece is flat, and a row where it is
    // steep. In the first step the line covers a stretch that begins at firstEdge. Further on, the stretch is shifted with each step. These lengths
    // are whole numbers, of which a pixel has onePixel.
    static LinePiece measure (juce::Point<float> start, juce::Point<float> end, float thickness)
    {
        const bool isFlat = std::abs (end.x - start.x) >= std::abs (end.y - start.y);
        if (! isFlat)                                    // from here on, x runs along the piece, and y across it
        {
            std::swap (start.x, start.y);
            std::swap (end.x, end.y);
        }
        if (start.x > end.x)
            std::swap (start, end);
        const bool hasLength = start.x != end.x;         // NOLINT: however short
        if (! hasLength || ! std::isfinite (start.x + start.y + end.x + end.y))
            return {};

        // A pixel belongs to the piece that covers its middle.
        constexpr float beyondEveryPicture = 1e6f;
        const auto findStep = [beyondEveryPicture] (float place) { return (int) std::ceil (std::clamp (place - 0.5f, 0.0f, beyondEveryPicture)); };
        const int firstStep = findStep (start.x);
        const float slope = (end.y - start.y) / (end.x - start.x);
        const float thicknessAcross = thickness * std::sqrt (1 + slope * slope); // a slanted line covers more of a column or row
        const float firstEdge = start.y + slope * ((float) firstStep + 0.5f - start.x) - thicknessAcross / 2;
        return { .isFlat = isFlat, .firstStep = firstStep, .endStep = findStep (end.x),
                 .thickness = (int) (thicknessAcross * onePixel), .shiftOfEachStep = (int) (slope * onePixel),
                 .firstEdge = (juce::int64) (std::clamp (firstEdge, -beyondEveryPicture, beyondEveryPicture) * onePixel) };
    }

    // Draws a straight piece of a line within a rectangle, step by step: a step is a column of pixels where the piece is flat, and a row where
    // it is steep. Lengths across the step are whole numbers: onePixel stands for a pixel, and the bits above partBits are its place.
    void writePiece (const LinePiece& piece, juce::uint64 colour, juce::Rectangle<int> clipRectangle) const
    {
        const bool isFlat = piece.isFlat;
        const auto steps = isFlat ? clipRectangle.getHorizontalRange() : clipRectangle.getVerticalRange(),
                   places = isFlat ? clipRectangle.getVerticalRange() : clipRectangle.getHorizontalRange();
        const int end = std::min (piece.endStep, steps.getEnd());
        for (int step = std::max (piece.firstStep, steps.getStart()); step < end; ++step)
        {
            const auto edge = piece.firstEdge + (juce::int64) (step - piece.firstStep) * piece.shiftOfEachStep;
            int room = onePixel - (int) (edge & (onePixel - 1));         // in the pixel where the line begins; the next ones are free
            int rest = piece.thickness;                                  // not yet drawn in this step
            for (int place = (int) (edge >> partBits); rest > 0; ++place)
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
    // which are thick enough, as much would fill the gaps between the lines. 256 means edges as they are.
    int getStrengthOfEdges() const
    {
        const float moreForWhite = state().glyphShapes->isBold ? 0.4f : 0.8f;
        return juce::roundToInt (256 * (1 + moreForWhite * std::max (0.0f, 2 * state().fill.colour.getBrightness() - 1)));
    }

    // Writes a character into the pixels of a rectangle. Its shape tells how much is covered of each column, of which a pixel has several. The
    // character begins at firstColumn of its first pixel, so that it may reach into one pixel more than its shape has.
    void writeShape (const GlyphShapes::Shape& shape, juce::Point<int> place, int firstColumn, juce::Rectangle<int> clipRectangle) const
    {
        constexpr int columns = GlyphShapes::columnsPerPixel;
        const auto area = shape.pixels + place, drawn = area.withWidth (area.getWidth() + 1).getIntersection (clipRectangle);
        const auto colour = spreadChannels (getColour());
        const int strength = getStrengthOfEdges();       // 256: the levels stay as they are
        const int columnsOfRow = area.getWidth() * columns;
        for (int y = drawn.getY(); y < drawn.getBottom(); ++y)
        {
            const auto* levels = shape.levels.data() + (y - area.getY()) * columnsOfRow;
            for (int x = drawn.getX(); x < drawn.getRight(); ++x)
            {
                // The pixel is covered as its columns are on average.
                const int first = (x - area.getX()) * columns - firstColumn;
                int sum = 0;
                for (int i = std::max (0, first); i < std::min (columnsOfRow, first + columns); ++i)
                    sum += std::min (255, levels[i] * strength >> 8);
                const auto covered = (juce::uint32) (sum / columns);     // 255: all of it
                if (pixels.pixelFormat == juce::Image::RGB)
                    reinterpret_cast<juce::PixelRGB*> (pixels.getPixelPointer (x, y))->blend (getColour(), covered);
                else if (covered > 0)
                    mixIn (colour, covered + 1, *pixelAt (x, y));        // which counts to 256
            }
        }
    }

    juce::Image::BitmapData pixels;
    std::vector<State> states;
};

// A component's picture of itself. Its pixels are those that the component covers in the window, even if the component begins between
// two of them. With others, texts would be soft, and what changes would leave traces beside the area that the window paints anew.
class PaintedContentCache final : public juce::CachedComponentImage
{
public:
    explicit PaintedContentCache (juce::Component& component) : owner (component) {}

    // Shows the component in its window, from the picture that was kept of it. Only what has changed is painted anew.
    void paint (juce::Graphics& g) override
    {
        auto* renderer = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
        const bool isMostlyNew = hasMostlyChanged (g.getClipBounds());
        upToDateAreas.subtract (changedAreas);
        changedAreas.clear();

        // A picture would be out of date at once while everything keeps changing, as when a chart is scrolled.
        const bool hidesWhatIsBelow = owner.isOpaque() && owner.getAlpha() >= 1;
        if (isMostlyNew && renderer != nullptr && hidesWhatIsBelow)
            return owner.paintEntireComponent (g, true);

        const auto toWindow = renderer != nullptr
                            ? renderer->getTransformToPicture()
                            : juce::AffineTransform::scale (g.getInternalContext().getPhysicalPixelScaleFactor());
        updatePicture (toWindow);
        g.setColour (juce::Colours::black.withAlpha (owner.getAlpha())); // only its opacity counts for a picture
        if (renderer != nullptr)
            renderer->drawPixelByPixel (picture, getPlaceInWindow (toWindow).roundToInt(), owner.isOpaque());
        else
            g.drawImageTransformed (picture, toPicture.inverted());
    }

    bool invalidateAll() override { changedAreas = owner.getLocalBounds(); return true; }
    bool invalidate (const juce::Rectangle<int>& area) override { changedAreas.add (area); return true; }
    void releaseResources() override { picture = {}; }

private:
    // Whether all that is to be painted has changed, or more than half of the component in one piece.
    bool hasMostlyChanged (juce::Rectangle<int> areaToPaint) const
    {
        const auto isMoreThanHalf = [whole = owner.getLocalBounds()] (juce::Rectangle<int> area)
        {
            return 2 * area.getWidth() * area.getHeight() > whole.getWidth() * whole.getHeight();
        };
        return changedAreas.containsRectangle (areaToPaint) || std::any_of (changedAreas.begin(), changedAreas.end(), isMoreThanHalf);
    }

    // Paints what is missing in the picture, or all of it where the component has another size or covers other pixels of the window.
    void updatePicture (const juce::AffineTransform& toWindow)
    {
        const auto whole = owner.getLocalBounds();
        if (! hasPixelsOfWindow (toWindow) || picture.getBounds() != whole.transformedBy (toPicture))
        {
            const float firstColumn = std::floor (toWindow.mat02), firstRow = std::floor (toWindow.mat12);       // of the window's pixels
            toPicture = toWindow.translated (-firstColumn, -firstRow);
            const auto size = whole.transformedBy (toPicture);
            picture = juce::Image (juce::Image::ARGB, size.getWidth(), size.getHeight(), true, juce::SoftwareImageType());
            upToDateAreas.clear();
        }
        if (! upToDateAreas.containsRectangle (whole))
            paintOutdatedAreas();
        upToDateAreas = whole;
    }

    // Where the picture's corner lies in the window, in pixels.
    juce::Point<float> getPlaceInWindow (const juce::AffineTransform& toWindow) const
    {
        return { toWindow.mat02 - toPicture.mat02, toWindow.mat12 - toPicture.mat12 };
    }

    // Whether the kept picture can be copied into the window pixel by pixel: it has the same scale, and begins where a pixel begins.
    bool hasPixelsOfWindow (const juce::AffineTransform& toWindow) const
    {
        constexpr float rounding = 0.01f;                // more than what computed places differ by
        const auto place = getPlaceInWindow (toWindow);
        const bool hasSameScale = toWindow.mat00 == toPicture.mat00 && toWindow.mat11 == toPicture.mat11;        // NOLINT: copied, not computed
        return hasSameScale && place.getDistanceFrom (place.roundToInt().toFloat()) < rounding;
    }

    // Paints the component into its picture, except where that is still up to date.
    void paintOutdatedAreas()
    {
        QuickRenderer renderer (picture, {}, picture.getBounds());
        juce::Graphics g (renderer);
        g.addTransform (toPicture);
        for (const auto& area : upToDateAreas)
            g.excludeClipRegion (area);
        if (! owner.isOpaque())                          // else the former content would shine through
        {
            renderer.setFill (juce::Colours::transparentBlack);
            renderer.fillRect (owner.getLocalBounds(), true);
            renderer.setFill (juce::Colours::black);
        }
        owner.paintEntireComponent (g, true);
    }

    juce::Component& owner;
    juce::Image picture;
    juce::AffineTransform toPicture;                             // from the component's coordinates
    juce::RectangleList<int> upToDateAreas, changedAreas;        // the latter since the window was painted
};
}

std::unique_ptr<juce::LowLevelGraphicsContext> makeRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip)
{
    return std::make_unique<QuickRenderer> (target, origin, clip);
}

void cachePaintedContent (juce::Component& component)
{
    component.setCachedComponentImage (new PaintedContentCache (component));     // which the component deletes
}

// Strokes a path as the toolkit does. Thin lines without curves take a fraction of its time, as in a chart.
void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke)
{
    constexpr float widestThinLine = 1.5f;               // a wider one would show at its corners that it is made of pieces
    auto* renderer = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
    const bool isThin = stroke.getStrokeThickness() <= widestThinLine;
    const bool isDrawn = isThin && renderer != nullptr && renderer->strokeThinLine (path, stroke.getStrokeThickness());
    if (! isDrawn)
        g.strokePath (path, stroke);
}
