#include "widgets/QuickRenderer.h"

#include "widgets/GlyphShapes.h"
#include "widgets/LargePictures.h"
#include "widgets/Toolkit.h"

namespace
{
using Pixel = juce::PixelARGB;

// Paints on a picture. The toolkit gets all places in pixels of the picture, and so needs no transform.
class QuickRenderer final : public GlyphRenderer
{
    using Toolkit = juce::LowLevelGraphicsSoftwareRenderer;

public:
    QuickRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip)
        : GlyphRenderer (target, {}, clip), pixels (target, juce::Image::BitmapData::readWrite)
    {
        states.push_back ({ juce::AffineTransform::translation (origin), clip, target.getFormat() != juce::Image::SingleChannel });
    }

    juce::AffineTransform getTransformToPixels() const { return state().toPixels; }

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
    // The toolkit paints a layer into a picture of its own. Until the layer has ended, nothing may be written straight into this picture.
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
        state().toPixels = transform.followedBy (state().toPixels);
        state().glyphShapes = nullptr;                   // these have the former size
        const bool movesWithTransform = ! state().fill.isColour();       // as a gradient does
        if (movesWithTransform)
            setFill (state().fill);                      // tells the toolkit the new place of the gradient
    }
    float getPhysicalPixelScaleFactor() CONST_SINCE_JUCE_8 override { return std::sqrt (std::abs (state().toPixels.getDeterminant())); }

    void setFill (const juce::FillType& fill) override
    {
        state().fill = fill;
        Toolkit::setFill (fill.isColour() ? fill : fill.transformed (state().toPixels));
    }
    void setOpacity (float opacity) override
    {
        state().fill.setOpacity (opacity);
        Toolkit::setOpacity (opacity);
    }
    void setFont (const juce::Font& font) override
    {
        state().glyphShapes = nullptr;                   // these are of the former font
        Toolkit::setFont (font);
    }

    // From now on, nothing is painted outside of the area.
    bool clipToRectangle (const juce::Rectangle<int>& area) override
    {
        if (isRotated())
            return clipToRectangleList (area);
        const auto areaInPixels = getWholePixels (area);
        state().clipForDirectWriting.clipTo (areaInPixels);
        return Toolkit::clipToRectangle (areaInPixels);
    }
    // From now on, nothing is painted outside of the areas. Rotated areas don't consist of whole pixels: the toolkit keeps to their outline.
    bool clipToRectangleList (const juce::RectangleList<int>& areas) override
    {
        if (isRotated())
        {
            clipToPath (areas.toPath(), {});
            return ! isClipEmpty();
        }
        juce::RectangleList<int> rectangles;
        for (const auto& area : areas)
            rectangles.add (getWholePixels (area));
        state().clipForDirectWriting.clipTo (rectangles);
        return Toolkit::clipToRectangleList (rectangles);
    }
    // Spares the painting of an area that something else will cover. Rotated areas, and pixels at the edge of the area, may be painted nonetheless.
    void excludeClipRectangle (const juce::Rectangle<int>& area) override
    {
        if (isRotated())
            return;
        const auto exact = area.toFloat().transformedBy (state().toPixels);
        const auto wholePixels = juce::Rectangle<int>::leftTopRightBottom ((int) std::ceil (exact.getX()), (int) std::ceil (exact.getY()),
                                                                           (int) std::floor (exact.getRight()), (int) std::floor (exact.getBottom()));
        state().clipForDirectWriting.subtract (wholePixels);
        Toolkit::excludeClipRectangle (wholePixels);
    }
    void clipToPath (const juce::Path& path, const juce::AffineTransform& transform) override
    {
        state().allowsDirectWriting = false;             // only the toolkit can keep to an outline
        Toolkit::clipToPath (path, transform.followedBy (state().toPixels));
    }
    void clipToImageAlpha (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        state().allowsDirectWriting = false;             // only the toolkit can keep to an outline
        Toolkit::clipToImageAlpha (image, transform.followedBy (state().toPixels));
    }
    bool clipRegionIntersects (const juce::Rectangle<int>& area) override
    {
        return Toolkit::clipRegionIntersects (area.transformedBy (state().toPixels));
    }
    juce::Rectangle<int> getClipBounds() const override { return Toolkit::getClipBounds().transformedBy (state().toPixels.inverted()); }

    // Fills an area. An opaque colour is written straight into the pixels. The toolkit paints everything else.
    void fillRect (const juce::Rectangle<int>& area, bool replace) override
    {
        if (isRotated())
            return fillRect (area.toFloat());
        const auto areaInPixels = getWholePixels (area);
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
            return fillRectList (area);                  // this fills a path
        Toolkit::fillRect (area.transformedBy (state().toPixels));
    }
    void fillRectList (const juce::RectangleList<float>& areas) override
    {
        if (isRotated())                                 // the toolkit can fill only upright rectangles
            return fillPath (areas.toPath(), {});
        auto transformed = areas;
        transformed.transformAll (state().toPixels);
        Toolkit::fillRectList (transformed);
    }
    void fillPath (const juce::Path& path, const juce::AffineTransform& transform) override
    {
        Toolkit::fillPath (path, transform.followedBy (state().toPixels));
    }
    void drawLine (const juce::Line<float>& line) override
    {
        juce::Path path;
        path.addLineSegment (line, 1.0f);
        fillPath (path, {});
    }

    // Draws an image. Some images have a copy of twice their size, which looks sharper on a screen with a scale.
    void drawImage (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        const auto toPixels = transform.followedBy (state().toPixels);
        const auto doubleSizeCopy = getPhysicalPixelScaleFactor() > 1 ? getDoubleSizeCopy (image) : juce::Image();
        if (doubleSizeCopy.isValid())
            Toolkit::drawImage (doubleSizeCopy, juce::AffineTransform::scale (0.5f).followedBy (toPixels));
        else
            Toolkit::drawImage (image, toPixels);
    }

    // Draws an image at a place that is given in pixels. If nothing shines through the image, its pixels are just copied.
    void drawPixelByPixel (const juce::Image& source, juce::Point<int> place, bool isSourceOpaque)
    {
        const bool shinesThrough = ! isSourceOpaque || getColour().getAlpha() < 255;
        if (shinesThrough || ! canWritePixels())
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

    // Draws a character. Its shape is computed once for each font and size, and then written straight into the picture.
    void drawGlyph (int glyph, const juce::AffineTransform& transform) override
    {
        if (! transform.isOnlyTranslation() || ! canWriteTexts())
            return fillGlyphOutline (glyph, transform);

        const auto& toPixels = state().toPixels;
        auto& glyphShapes = state().glyphShapes;
        if (glyphShapes == nullptr)
            glyphShapes = GlyphShapes::of (getFont(), toPixels.mat00, toPixels.mat11);
        const auto& shape = glyphShapes->get (glyph);
        if (shape.levels.empty())                        // a blank, or a coloured picture
            return GlyphRenderer::drawGlyph (glyph, transform.followedBy (toPixels));

        // A pixel is divided into several columns. The character begins at the column that is nearest to its place.
        constexpr int columnsPerPixel = GlyphShapes::columnsPerPixel;
        const auto place = juce::Point<float> (transform.getTranslationX(), transform.getTranslationY()).transformedBy (toPixels);
        const float nearestColumn = std::floor (place.x * columnsPerPixel + 0.5f);
        const float firstPixel = std::floor (nearestColumn / columnsPerPixel);
        const int freeColumns = (int) (nearestColumn - firstPixel * columnsPerPixel);
        for (const auto& clipRectangle : state().clipForDirectWriting)
            writeShape (shape, { (int) firstPixel, juce::roundToInt (place.y) }, freeColumns, clipRectangle);
    }

    // Draws a line of straight pieces. Returns false, without having drawn anything, if the line has curves, or if only the toolkit can paint here.
    bool strokeThinLine (const juce::Path& path, float thickness)
    {
        if (! canWritePixels())
            return false;
        const auto toPixels = state().toPixels;
        const float thicknessInPixels = thickness * getPhysicalPixelScaleFactor();

        std::vector<LinePiece> pieces;
        juce::Point<float> end;
        for (juce::Path::Iterator element (path); element.next();)
        {
            const auto start = end;
            end = juce::Point<float> (element.x1, element.y1).transformedBy (toPixels);
            if (element.elementType == juce::Path::Iterator::lineTo)
                pieces.push_back (makeLinePiece (start, end, thicknessInPixels));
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
        juce::AffineTransform toPixels;                 // from the coordinates of whoever paints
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
        const auto& transform = state().toPixels;
        return transform.mat01 != 0 || transform.mat10 != 0 || transform.mat00 < 0 || transform.mat11 < 0;       // NOLINT: never computed
    }

    // The whole pixels that are painted for an area. With a scale such as 1.25, an edge may lie within a pixel, and moves to the nearest side of that
    // pixel. Areas that touch each other still do so then. A line of one pixel keeps its thickness wherever it stands.
    juce::Rectangle<int> getWholePixels (juce::Rectangle<int> area) const
    {
        const auto exact = area.toFloat().transformedBy (state().toPixels);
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

    // The reverse of spreadChannels: alpha and green return to their places between red and blue.
    static Pixel joinChannels (juce::uint64 spread) { return std::bit_cast<Pixel> ((juce::uint32) (spread | spread >> 24)); }

    // Paints a colour over a pixel. `covered` tells how much of the pixel the colour covers, from 0 to 256 for all of it. The colour comes from
    // spreadChannels, which leaves room beside each channel, so that all channels are computed at once.
    static void mixIn (juce::uint64 colour, juce::uint32 covered, Pixel& pixel)
    {
        constexpr juce::uint64 channels = 0xff00ff00ff00ff;
        const auto added = (colour * covered >> 8) & channels;
        const auto addedAlpha = added >> 48;
        const auto kept = (spreadChannels (pixel) * (256 - addedAlpha) >> 8) & channels;
        pixel = joinChannels (added + kept);
    }

    // A straight piece of a line, which is drawn column by column. If the piece is steep, rows take the place of columns.
    struct LinePiece
    {
        bool isSteep;
        int firstColumn, endColumn;
        juce::int64 topInFirstColumn;                    // a fixed-point number, like the next two: these are quicker than floats
        int descentPerColumn, height;
    };
    static constexpr int fractionBits = 24, onePixel = 1 << fractionBits;

    // Prepares a straight piece of a line, which is drawn column by column. If the piece is steep, x and y are exchanged, so that rows take the place
    // of columns.
    static LinePiece makeLinePiece (juce::Point<float> start, juce::Point<float> end, float thickness)
    {
        const bool isSteep = std::abs (end.y - start.y) > std::abs (end.x - start.x);
        if (isSteep)
        {
            std::swap (start.x, start.y);
            std::swap (end.x, end.y);
        }
        if (start.x > end.x)
            std::swap (start, end);
        const float width = end.x - start.x;
        const bool isDrawable = width > 0 && std::isfinite (start.x + start.y + end.x + end.y);
        if (! isDrawable)
            return {};

        constexpr float farAway = 1e6f;                  // beyond every picture
        // A column belongs to the piece that covers the column's middle.
        const auto findColumnFrom = [] (float x) { return (int) std::ceil (juce::jlimit (0.0f, farAway, x - 0.5f)); };
        const int firstColumn = findColumnFrom (start.x);
        const float middleOfFirstColumn = (float) firstColumn + 0.5f;
        const float slope = (end.y - start.y) / width;
        const float height = thickness * std::sqrt (1 + slope * slope);  // of the line within a column
        const float top = start.y + slope * (middleOfFirstColumn - start.x) - height / 2;
        return { .isSteep = isSteep, .firstColumn = firstColumn, .endColumn = findColumnFrom (end.x),
                 .topInFirstColumn = (juce::int64) (juce::jlimit (-farAway, farAway, top) * onePixel),
                 .descentPerColumn = (int) (slope * onePixel), .height = (int) (height * onePixel) };
    }

    // Draws a straight piece of a line within a rectangle, column by column. If the piece is steep, rows take the place of columns. Places within a
    // column are fixed-point numbers: the upper bits tell the pixel, and the lower bits the part of the pixel that lies above the place.
    void writePiece (const LinePiece& piece, juce::uint64 colour, juce::Rectangle<int> clipRectangle) const
    {
        auto columns = clipRectangle.getHorizontalRange(), rows = clipRectangle.getVerticalRange();
        if (piece.isSteep)
            std::swap (columns, rows);
        columns = columns.getIntersectionWith ({ piece.firstColumn, piece.endColumn });
        for (int column = columns.getStart(); column < columns.getEnd(); ++column)
        {
            const auto top = piece.topInFirstColumn + (juce::int64) (column - piece.firstColumn) * piece.descentPerColumn;
            int row = (int) (top >> fractionBits);
            int partAboveLine = (int) (top & (onePixel - 1));
            for (int heightLeft = piece.height; heightLeft > 0; ++row)
            {
                const int covered = std::min (heightLeft, onePixel - partAboveLine);
                if (rows.contains (row))
                    mixIn (colour, (juce::uint32) covered / (onePixel / 256), piece.isSteep ? *pixelAt (row, column) : *pixelAt (column, row));
                heightLeft -= covered;
                partAboveLine = 0;                       // the line goes on at the upper edge of the next pixel
            }
        }
    }

    // How strong the soft edges of letters shall be: 256 leaves them as they are. Light letters on dark ground would look thinner than dark letters
    // on light ground, and so get stronger edges. Bold letters get less of that, as their gaps would be filled.
    juce::uint32 getStrengthOfEdges() const
    {
        const float moreForWhite = state().glyphShapes->isBold ? 0.4f : 0.8f;
        return (juce::uint32) juce::roundToInt (256 * (1 + moreForWhite * std::max (0.0f, 2 * state().fill.colour.getBrightness() - 1)));
    }

    // How much of a pixel a character covers, from 0 to 255 for all of it: the average of the pixel's columns. The levels tell the same for each
    // column of the character. Columns before and behind the character aren't covered.
    static juce::uint32 getLevelOfPixel (const juce::uint8* levels, int numLevels, int firstColumn, juce::uint32 strengthOfEdges)
    {
        const int endColumn = std::min (numLevels, firstColumn + GlyphShapes::columnsPerPixel);
        juce::uint32 sum = 0;
        for (int column = std::max (0, firstColumn); column < endColumn; ++column)
            sum += std::min (255u, levels[column] * strengthOfEdges / 256);      // 256 leaves soft edges as they are
        return sum / GlyphShapes::columnsPerPixel;
    }

    // Paints the present colour over a pixel. The level tells how much of the pixel is covered, from 0 to 255 for all of it.
    void writePixel (int x, int y, juce::uint64 spreadColour, juce::uint32 level) const
    {
        if (pixels.pixelFormat == juce::Image::RGB)                      // pixels without transparency have another size
            reinterpret_cast<juce::PixelRGB*> (pixels.getPixelPointer (x, y))->blend (getColour(), level);
        else if (level > 0)
            mixIn (spreadColour, level + 1, *pixelAt (x, y));            // which takes 256 for all of the pixel
    }

    // Writes a character into the pixels of a rectangle. The character may begin within a pixel, so each pixel is divided into columns. Some columns
    // of the first pixel stay free then, and as many of the character's last columns may lie in one more pixel.
    void writeShape (const GlyphShapes::Shape& shape, juce::Point<int> place, int freeColumns, juce::Rectangle<int> clipRectangle) const
    {
        const auto area = shape.pixels + place;
        const auto drawn = area.withWidth (area.getWidth() + 1).getIntersection (clipRectangle);
        const int columnsOfRow = area.getWidth() * GlyphShapes::columnsPerPixel;
        const auto strengthOfEdges = getStrengthOfEdges();
        const auto colour = spreadChannels (getColour());
        for (int y = drawn.getY(); y < drawn.getBottom(); ++y)
        {
            const auto* levelsOfRow = shape.levels.data() + (y - area.getY()) * columnsOfRow;
            for (int x = drawn.getX(); x < drawn.getRight(); ++x)
            {
                const int firstColumnInPixel = (x - area.getX()) * GlyphShapes::columnsPerPixel - freeColumns;
                writePixel (x, y, colour, getLevelOfPixel (levelsOfRow, columnsOfRow, firstColumnInPixel, strengthOfEdges));
            }
        }
    }

    juce::Image::BitmapData pixels;
    std::vector<State> states;
};

// A component keeps a picture of itself. Pixels of the picture are the same as those of the window, even if the component begins between two pixels.
// Otherwise texts would look soft, and whatever changes would leave traces.
class PaintedContentCache final : public juce::CachedComponentImage
{
public:
    explicit PaintedContentCache (juce::Component& component) : owner (component) {}

    // Shows the component in its window, from the picture that was kept of the component. Only what has changed since then is painted anew.
    void paint (juce::Graphics& g) override
    {
        auto* windowRenderer = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
        const bool isPictureUsed = windowRenderer == nullptr || needsPicture (g.getClipBounds());
        upToDateAreas.subtract (changedAreas);           // the picture lacks these changes, also when it is used again later
        changedAreas.clear();
        if (! isPictureUsed)
            return owner.paintEntireComponent (g, true);

        g.setColour (juce::Colours::black.withAlpha (owner.getAlpha())); // a picture takes only the opacity of this colour
        if (windowRenderer == nullptr)                   // a snapshot is made of the component
        {
            updatePicture (juce::AffineTransform::scale (g.getInternalContext().getPhysicalPixelScaleFactor()));
            return g.drawImageTransformed (keptPicture, toKeptPicture.inverted());
        }
        const auto toWindow = windowRenderer->getTransformToPixels();
        updatePicture (toWindow);
        windowRenderer->drawPixelByPixel (keptPicture, getPlaceInWindow (toWindow).roundToInt(), owner.isOpaque());
    }

    bool invalidateAll() override { changedAreas = owner.getLocalBounds(); return true; }
    bool invalidate (const juce::Rectangle<int>& area) override { changedAreas.add (area); return true; }
    void releaseResources() override { keptPicture = {}; }

private:
    // Whether the component is shown from its kept picture. While a chart is scrolled, most of it keeps changing, and its picture would be out of
    // date at once. But a transparent component always needs its picture, which is mixed with what lies below.
    bool needsPicture (juce::Rectangle<int> areaToPaint) const
    {
        const bool isTransparent = ! owner.isOpaque() || owner.getAlpha() < 1;
        const int half = owner.getWidth() * owner.getHeight() / 2;
        const auto isLarge = [half] (juce::Rectangle<int> area) { return area.getWidth() * area.getHeight() > half; };
        const bool isMostlyNew = changedAreas.containsRectangle (areaToPaint) || std::any_of (changedAreas.begin(), changedAreas.end(), isLarge);
        return isTransparent || ! isMostlyNew;
    }

    // Paints what is out of date in the kept picture. If its pixels no longer match those of the window, all of it is painted anew.
    void updatePicture (const juce::AffineTransform& toWindow)
    {
        const auto whole = owner.getLocalBounds();
        const bool hasSameSize = keptPicture.getBounds() == whole.transformedBy (toKeptPicture);
        if (! hasSameSize || ! canCopyPixelsToWindow (toWindow))
            beginPicture (toWindow);
        if (! upToDateAreas.containsRectangle (whole))
            paintOutdatedAreas();
        upToDateAreas = whole;
    }

    // Begins an empty picture in the scale of the window. If the component begins within a pixel of the window, it does so in the picture, too.
    void beginPicture (const juce::AffineTransform& toWindow)
    {
        const juce::Point<float> pixelInWindow (std::floor (toWindow.getTranslationX()), std::floor (toWindow.getTranslationY()));
        toKeptPicture = toWindow.translated (-pixelInWindow);
        const auto size = owner.getLocalBounds().transformedBy (toKeptPicture);
        keptPicture = juce::Image (juce::Image::ARGB, size.getWidth(), size.getHeight(), true, juce::SoftwareImageType());
        upToDateAreas.clear();
    }

    // Where the upper left corner of the kept picture lies in the window, in pixels.
    juce::Point<float> getPlaceInWindow (const juce::AffineTransform& toWindow) const
    {
        return { toWindow.getTranslationX() - toKeptPicture.getTranslationX(), toWindow.getTranslationY() - toKeptPicture.getTranslationY() };
    }

    // Whether the kept picture can be copied into the window pixel by pixel: both have the same scale, and the picture begins where a pixel begins.
    bool canCopyPixelsToWindow (const juce::AffineTransform& toWindow) const
    {
        constexpr float roundingError = 0.01f;
        const auto place = getPlaceInWindow (toWindow);
        const bool hasSameScale = toWindow.mat00 == toKeptPicture.mat00 && toWindow.mat11 == toKeptPicture.mat11;        // NOLINT
        return hasSameScale && place.getDistanceFrom (place.roundToInt().toFloat()) < roundingError;
    }

    // Paints the component into the kept picture, except for the areas that are still up to date.
    void paintOutdatedAreas()
    {
        QuickRenderer renderer (keptPicture, {}, keptPicture.getBounds());
        juce::Graphics g (renderer);
        g.addTransform (toKeptPicture);
        for (const auto& area : upToDateAreas)
            g.excludeClipRegion (area);
        if (! owner.isOpaque())                          // the former content would shine through the new one
        {
            renderer.setFill (juce::Colours::transparentBlack);
            renderer.fillRect (owner.getLocalBounds(), true);        // true: replaces the pixels, and mixes nothing
            renderer.setFill (juce::Colours::black);
        }
        owner.paintEntireComponent (g, true);
    }

    juce::Component& owner;
    juce::Image keptPicture;
    juce::AffineTransform toKeptPicture;                         // from the component's coordinates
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

// Strokes a path as the toolkit does. Thin lines without curves, such as those of charts, take only a fraction of the toolkit's time.
void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke)
{
    constexpr float widestThinLine = 1.5f;               // the pieces of a wider line could be told apart at its corners
    auto* renderer = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
    const bool isThin = stroke.getStrokeThickness() <= widestThinLine;
    const bool isDrawn = isThin && renderer != nullptr && renderer->strokeThinLine (path, stroke.getStrokeThickness());
    if (! isDrawn)
        g.strokePath (path, stroke);
}
