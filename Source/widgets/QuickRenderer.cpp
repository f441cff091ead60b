#include "widgets/QuickRenderer.h"

#include <span>

#include "widgets/GlyphShapes.h"
#include "widgets/LargePictures.h"
#include "widgets/Toolkit.h"

namespace
{
using Pixel = juce::PixelARGB;
using FixedPoint = juce::int64;                          // a number of pixels. Whole numbers are quicker than floats.

// The place to which a transform moves the origin.
juce::Point<float> getOrigin (const juce::AffineTransform& transform) { return { transform.getTranslationX(), transform.getTranslationY() }; }

// Paints on a picture. The toolkit gets all places in pixels of the picture, and so needs no transform.
class QuickRenderer final : public GlyphRenderer
{
    using Toolkit = juce::LowLevelGraphicsSoftwareRenderer;

public:
    QuickRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip)
        : GlyphRenderer (target, {}, clip), pixels (target, juce::Image::BitmapData::readWrite)
    {
        states.push_back ({ juce::AffineTransform::translation (origin), clip, target.getFormat() == juce::Image::SingleChannel });
    }

    juce::AffineTransform getTransformToPixels() const { return state().toPixels; }

    void saveState() override { Toolkit::saveState(); beginState(); }
    void restoreState() override { Toolkit::restoreState(); endState(); }
    // Begins a transparent layer. The toolkit keeps the layer in a separate picture, which only the toolkit can paint.
    void beginTransparencyLayer (float opacity) override
    {
        Toolkit::beginTransparencyLayer (opacity);
        beginState();
        state().isPaintedByToolkit = true;
    }
    void endTransparencyLayer() override { Toolkit::endTransparencyLayer(); endState(); }

    void setOrigin (juce::Point<int> origin) override { addTransform (juce::AffineTransform::translation (origin)); }
    // Moves, scales or rotates all that is painted from now on.
    void addTransform (const juce::AffineTransform& transform) override
    {
        state().toPixels = transform.followedBy (state().toPixels);
        forgetSizeOfLetters();
        if (hasGradient())
            passGradientToToolkit();                     // The place of the gradient in pixels has changed.
    }
    float getPhysicalPixelScaleFactor() CONST_SINCE_JUCE_8 override { return std::sqrt (std::abs (state().toPixels.getDeterminant())); }

    // Chooses the colour or the gradient for all that is painted from now on.
    void setFill (const juce::FillType& fill) override
    {
        state().fill = fill;
        if (fill.isColour())
            Toolkit::setFill (fill);
        else
            passGradientToToolkit();
    }
    void setOpacity (float opacity) override { state().fill.setOpacity (opacity); Toolkit::setOpacity (opacity); }
    void setFont (const juce::Font& font) override { forgetSizeOfLetters(); Toolkit::setFont (font); }

    // Limits all painting to a rectangle. Returns false if nothing can be painted any more.
    bool clipToRectangle (const juce::Rectangle<int>& area) override
    {
        if (isRotated())
            return clipToRotated (area);
        return clipToPixels (getWholePixels (area));
    }
    bool clipToPixels (juce::Rectangle<int> area) { state().clipAreas.clipTo (area); return Toolkit::clipToRectangle (area); }
    // Limits all painting to some rectangles. Returns false if nothing can be painted any more.
    bool clipToRectangleList (const juce::RectangleList<int>& areas) override
    {
        if (isRotated())
            return clipToRotated (areas);
        juce::RectangleList<int> areasInPixels;
        for (const auto& area : areas)
            areasInPixels.add (getWholePixels (area));
        return clipToPixels (areasInPixels);
    }
    bool clipToRotated (const juce::RectangleList<int>& areas) { clipToPath (areas.toPath(), {}); return ! isClipEmpty(); }
    bool clipToPixels (const juce::RectangleList<int>& areas) { state().clipAreas.clipTo (areas); return Toolkit::clipToRectangleList (areas); }
    // Saves the time to paint an area that something else will cover.
    void excludeClipRectangle (const juce::Rectangle<int>& area) override
    {
        if (! isRotated())
            excludePixels (getPixelsWithin (area));
    }
    void excludePixels (juce::Rectangle<int> area) { state().clipAreas.subtract (area); Toolkit::excludeClipRectangle (area); }
    void clipToPath (const juce::Path& path, const juce::AffineTransform& transform) override
    {
        state().isPaintedByToolkit = true;
        Toolkit::clipToPath (path, transform.followedBy (state().toPixels));
    }
    void clipToImageAlpha (const juce::Image& image, const juce::AffineTransform& transform) override
    {
        state().isPaintedByToolkit = true;
        Toolkit::clipToImageAlpha (image, transform.followedBy (state().toPixels));
    }
    bool clipRegionIntersects (const juce::Rectangle<int>& area) override
    {
        return Toolkit::clipRegionIntersects (area.transformedBy (state().toPixels));
    }
    juce::Rectangle<int> getClipBounds() const override { return Toolkit::getClipBounds().transformedBy (state().toPixels.inverted()); }

    // Fills a rectangle with the present colour. With `replace`, a transparent colour takes the place of what is there,
    // instead of being mixed with it. On a screen that shows the program enlarged, the edges of the rectangle may lie
    // between two pixels, and are rounded to whole pixels.
    void fillRect (const juce::Rectangle<int>& area, bool replace) override
    {
        // An opaque colour always replaces the pixels. Writing it straight into them is quicker than the toolkit.
        // A rotated rectangle ignores `replace`, as the toolkit has no way to do this.
        if (isRotated())
            fillRotated (area.toFloat());
        else if (canWritePixels() && hasFullOpacity())
            writeRectangle (getWholePixels (area));
        else
            Toolkit::fillRect (getWholePixels (area), replace);
    }
    void fillRect (const juce::Rectangle<float>& area) override
    {
        if (isRotated())
            return fillRotated (area);
        Toolkit::fillRect (area.transformedBy (state().toPixels));
    }
    void fillRectList (const juce::RectangleList<float>& areas) override
    {
        if (isRotated())
            return fillRotated (areas);
        auto transformed = areas;
        transformed.transformAll (state().toPixels);
        Toolkit::fillRectList (transformed);
    }
    void fillRotated (const juce::RectangleList<float>& areas) { fillPath (areas.toPath(), {}); }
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

    // Draws an image in its own size. The place is given in pixels.
    void drawUnscaled (const juce::Image& image, juce::Point<int> place, bool isImageOpaque)
    {
        if (isImageOpaque && hasFullOpacity() && canWritePixels())
            copyPixels ({ image, juce::Image::BitmapData::readOnly }, place);
        else
            Toolkit::drawImage (image, juce::AffineTransform::translation (place));
    }

    // Draws a character of a text. Its shape is kept for the next time, unless the character is turned or scaled.
    void drawGlyph (int glyph, const juce::AffineTransform& transform) override
    {
        const bool isTurnedOrScaled = ! transform.isOnlyTranslation();
        if (isTurnedOrScaled || ! canDrawTextsWithoutToolkit())
            return fillGlyphOutline (glyph, transform);
        const auto& shape = getShapesOfCharacters().get (glyph);
        if (isEmoji (shape))
            drawEmoji (glyph, transform);
        else
            drawKeptShape (shape, getOrigin (transform).transformedBy (state().toPixels));
    }
    static bool isEmoji (const GlyphShapes::Shape& shape) { return shape.levels.empty(); }       // or a space
    void drawEmoji (int glyph, const juce::AffineTransform& transform) { GlyphRenderer::drawGlyph (glyph, transform.followedBy (state().toPixels)); }

    // Draws a line that consists of straight pieces. Returns false if only the toolkit can draw the line.
    bool strokeThinLine (const juce::Path& path, float thickness)
    {
        if (! canWritePixels() || ! isOpenAndWithoutCurves (path))
            return false;
        const float thicknessInPixels = thickness * getPhysicalPixelScaleFactor();
        const auto colour = getColour();
        juce::Point<float> lastPoint;
        for (juce::Path::Iterator element (path); element.next();)
        {
            const auto point = juce::Point<float> (element.x1, element.y1).transformedBy (state().toPixels);
            if (element.elementType == juce::Path::Iterator::lineTo)
                writePiece (makeLinePiece (lastPoint, point, thicknessInPixels), colour);
            lastPoint = point;
        }
        return true;
    }

private:
    struct State
    {
        juce::AffineTransform toPixels;                 // from the coordinates of whoever paints
        juce::RectangleList<int> clipAreas;              // the toolkit's clip region, while that consists of rectangles
        bool isPaintedByToolkit;                         // then no pixels are written here
        juce::FillType fill;
        std::shared_ptr<GlyphShapes> scaledGlyphs;       // of the font, once a character was drawn with it
    };
    void beginState() { states.push_back (states.back()); }
    void endState() { states.pop_back(); }
    State& state() { return states.back(); }
    const State& state() const { return states.back(); }

    // Whether texts can be written straight into the picture. Otherwise the toolkit has to paint them.
    bool canDrawTextsWithoutToolkit() const { return ! state().isPaintedByToolkit && state().fill.isColour() && ! isRotated(); }

    // The same for all else, which is written only into pictures with transparency: they have 32 bits for each pixel.
    bool canWritePixels() const { return pixels.pixelFormat == juce::Image::ARGB && canDrawTextsWithoutToolkit(); }

    // Also when mirrored. Then the sides of a rectangle aren't those of a rectangle of pixels.
    bool isRotated() const
    {
        const auto& transform = state().toPixels;
        return transform.mat01 != 0 || transform.mat10 != 0 || transform.mat00 < 0 || transform.mat11 < 0;       // NOLINT: never computed
    }

    // Converts an area to pixels of the picture. A line, which is an area of width or height 1, is equally thick wherever it lies.
    juce::Rectangle<int> getWholePixels (juce::Rectangle<int> area) const
    {
        const auto exact = area.toFloat().transformedBy (state().toPixels);
        const bool isVerticalLine = area.getWidth() == 1, isHorizontalLine = area.getHeight() == 1;
        const auto columns = roundToPixels (exact.getX(), exact.getWidth(), isVerticalLine);
        const auto rows = roundToPixels (exact.getY(), exact.getHeight(), isHorizontalLine);
        return { columns.getStart(), rows.getStart(), columns.getLength(), rows.getLength() };
    }

    // Rounds a side of a rectangle to whole pixels. Lines are equally thick wherever they begin.
    static juce::Range<int> roundToPixels (float start, float length, bool isLine)
    {
        const int firstPixel = roundEdge (start);
        return { firstPixel, isLine ? firstPixel + getLineThickness (length) : roundEdge (start + length) };
    }
    static int roundEdge (float edge) { return (int) std::ceil (edge - 0.5f); }

    juce::Rectangle<int> getPixelsWithin (juce::Rectangle<int> area) const
    {
        const auto exact = area.toFloat().transformedBy (state().toPixels);
        return juce::Rectangle<int>::leftTopRightBottom ((int) std::ceil (exact.getX()), (int) std::ceil (exact.getY()),
                                                         (int) std::floor (exact.getRight()), (int) std::floor (exact.getBottom()));
    }

    // Rounds to whole pixels. A scale may be 1.4997 in place of 1.5, which must be rounded up, too.
    static int getLineThickness (float exact) { return (int) std::lround (exact + 0.1f); }
    Pixel getColour() const { return state().fill.colour.getPixelARGB(); }
    bool hasFullOpacity() const { return getColour().getAlpha() == 255; }
    bool hasGradient() const { return ! state().fill.isColour(); }
    void forgetSizeOfLetters() { state().scaledGlyphs = nullptr; }
    void passGradientToToolkit() { Toolkit::setFill (state().fill.transformed (state().toPixels)); }
    Pixel* pixelAt (int x, int y) const { return reinterpret_cast<Pixel*> (pixels.getPixelPointer (x, y)); }
    juce::PixelRGB* opaquePixelAt (int x, int y) const { return reinterpret_cast<juce::PixelRGB*> (pixels.getPixelPointer (x, y)); }

    GlyphShapes& getShapesOfCharacters()
    {
        auto& glyphs = state().scaledGlyphs;
        if (glyphs == nullptr)
            glyphs = GlyphShapes::of (getFont(), state().toPixels.mat00, state().toPixels.mat11);
        return *glyphs;
    }

    void fillGlyphOutline (int glyph, const juce::AffineTransform& transform)
    {
        const auto& font = getFont();
        const auto toSize = juce::AffineTransform::scale (font.getHeight() * font.getHorizontalScale(), font.getHeight());
        fillPath (getGlyphOutline (font, glyph), toSize.followedBy (transform));
    }

    // Fills a rectangle with the present colour. It is quicker to copy a row than to fill it.
    void writeRectangle (juce::Rectangle<int> rectangle) const
    {
        for (const auto& clip : state().clipAreas)
        {
            const auto filled = rectangle.getIntersection (clip);
            if (filled.isEmpty())
                continue;
            auto* firstRow = pixelAt (filled.getX(), filled.getY());
            std::fill_n (firstRow, filled.getWidth(), getColour());
            for (int y = filled.getY() + 1; y < filled.getBottom(); ++y)
                std::copy_n (firstRow, filled.getWidth(), pixelAt (filled.getX(), y));
        }
    }

    void copyPixels (const juce::Image::BitmapData& image, juce::Point<int> place) const
    {
        const juce::Rectangle<int> area (place.x, place.y, image.width, image.height);
        for (const auto& clip : state().clipAreas)
        {
            const auto copied = area.getIntersection (clip);
            for (int y = copied.getY(); y < copied.getBottom(); ++y)
            {
                const auto* source = image.getPixelPointer (copied.getX() - place.x, y - place.y);
                std::copy_n (reinterpret_cast<const Pixel*> (source), copied.getWidth(), pixelAt (copied.getX(), y));
            }
        }
    }

    // Multiplies the channels of a pixel by a factor, of which 256 leaves them as they are. Returns 16 bits for each: alpha, green, red, blue.
    static juce::uint64 scaleChannels (Pixel pixel, juce::uint64 factor)
    {
        const auto channels = pixel.getEvenBytes() | (juce::uint64) pixel.getOddBytes() << 32;
        return (channels * factor >> 8) & 0xff00ff00ff00ff;
    }
    static juce::uint64 getAlpha (juce::uint64 channels) { return channels >> 48; }
    static Pixel makePixel (juce::uint64 channels) { return std::bit_cast<Pixel> ((juce::uint32) (channels | channels >> 24)); }

    // How much of the former colour shines through a new one, in 256ths.
    static juce::uint64 getTransparency (juce::uint64 channels) { return 256 - getAlpha (channels); }

    // Paints a colour over a pixel. `covered` tells how much of the pixel is covered, from 0 to 256.
    static void mixIn (Pixel colour, juce::uint32 covered, Pixel& pixel)
    {
        // Colours can simply be added up, as the red, green and blue of a Pixel are already multiplied by its alpha.
        const auto added = scaleChannels (colour, covered);
        const auto kept = scaleChannels (pixel, getTransparency (added));
        pixel = makePixel (added + kept);
    }

    // A straight piece of a line. If it is steep, x and y are exchanged, so that it always has more columns than rows.
    struct LinePiece
    {
        juce::Range<int> columns;
        FixedPoint topInFirstColumn, descentPerColumn, heightInColumn;
        bool isSteep = false;
        FixedPoint getTop (int column) const { return topInFirstColumn + (column - columns.getStart()) * descentPerColumn; }
    };
    static juce::Point<float> exchangeAxes (juce::Point<float> point) { return { point.y, point.x }; }
    static juce::Rectangle<int> exchangeAxes (juce::Rectangle<int> area) { return { area.getY(), area.getX(), area.getHeight(), area.getWidth() }; }
    static constexpr int fractionBits = 24, onePixel = 1 << fractionBits;
    static constexpr float farAway = 1e6f;               // beyond every picture
    static FixedPoint toFixedPoint (float pixels) { return (FixedPoint) (juce::jlimit (-farAway, farAway, pixels) * onePixel); }

    static bool isOpenAndWithoutCurves (const juce::Path& path)
    {
        for (juce::Path::Iterator element (path); element.next();)
            if (element.elementType != juce::Path::Iterator::lineTo && element.elementType != juce::Path::Iterator::startNewSubPath)
                return false;
        return true;
    }

    // Prepares a straight piece of a line. If it is steep, x and y are exchanged.
    static LinePiece makeLinePiece (juce::Point<float> start, juce::Point<float> end, float thickness)
    {
        const bool isDrawable = start != end && std::isfinite (start.x + start.y + end.x + end.y);
        if (! isDrawable)
            return {};
        const bool isSteep = std::abs (end.y - start.y) > std::abs (end.x - start.x);
        if (! isSteep)
            return makeFlatPiece (start, end, thickness);
        auto piece = makeFlatPiece (exchangeAxes (start), exchangeAxes (end), thickness);
        piece.isSteep = true;
        return piece;
    }

    // Finds out which part of each column of pixels a straight line covers. The line must not be steep.
    static LinePiece makeFlatPiece (juce::Point<float> start, juce::Point<float> end, float thickness)
    {
        if (start.x > end.x)
            std::swap (start, end);
        const juce::Range<int> columns (findColumn (start.x), findColumn (end.x));
        const float slope = (end.y - start.y) / (end.x - start.x);
        const float height = getHeightInColumn (thickness, slope);
        const float middle = start.y + slope * (getMiddleOfColumn (columns.getStart()) - start.x);
        return { .columns = columns, .topInFirstColumn = toFixedPoint (middle - height / 2),
                 .descentPerColumn = toFixedPoint (slope), .heightInColumn = toFixedPoint (height) };
    }
    static float getMiddleOfColumn (int column) { return (float) column + 0.5f; }

    // How much of a column a line covers, from top to bottom: the more, the steeper the line is.
    static float getHeightInColumn (float thickness, float slope) { return thickness * std::sqrt (1 + slope * slope); }

    // The first column of pixels whose middle isn't at the left of x.
    static int findColumn (float x) { return (int) std::ceil (juce::jlimit (0.0f, farAway, x - 0.5f)); }

    // Draws a straight piece of a line, one column of pixels after the other. For a steep piece, rows and columns are exchanged.
    void writePiece (const LinePiece& piece, Pixel colour) const
    {
        for (const auto& clip : state().clipAreas)
        {
            const auto area = piece.isSteep ? exchangeAxes (clip) : clip;
            const auto columns = piece.columns.getIntersectionWith (area.getHorizontalRange());
            for (int column = columns.getStart(); column < columns.getEnd(); ++column)
                writeColumn (piece, column, area.getVerticalRange(), colour);
        }
    }

    // Draws the part of a line that lies in one column of pixels, as far as it is within the given rows.
    // For a steep line, rows and columns are exchanged: `column` then is a row of the picture.
    void writeColumn (const LinePiece& line, int column, juce::Range<int> rows, Pixel colour) const
    {
        const FixedPoint top = line.getTop (column), bottom = top + line.heightInColumn;
        const int firstRow = std::max (rows.getStart(), getRow (top));
        const int lastRow = std::min (rows.getEnd() - 1, getRow (bottom));

        // The line may cover only a part of its first and last pixel. These get less colour: the line looks smooth.
        for (int row = firstRow; row <= lastRow; ++row)
            mixIn (colour, getCoveredPart (row, top, bottom), getPixel (column, row, line.isSteep));
    }
    Pixel& getPixel (int column, int row, bool isSteep) const { return isSteep ? *pixelAt (row, column) : *pixelAt (column, row); }
    static int getRow (FixedPoint y) { return (int) (y >> fractionBits); }

    // How much of a pixel lies between the top and the bottom of a line, from 0 to 256.
    static juce::uint32 getCoveredPart (int row, FixedPoint top, FixedPoint bottom)
    {
        const auto topOfPixel = (FixedPoint) row * onePixel, bottomOfPixel = topOfPixel + onePixel;
        return (juce::uint32) (std::min (bottom, bottomOfPixel) - std::max (top, topOfPixel)) / (onePixel / 256);
    }

    // Light letters look thinner than dark ones, and so are drawn more strongly: 256 is normal.
    juce::uint32 getStrengthForColour() const
    {
        const float moreForWhite = state().scaledGlyphs->isBold ? 0.4f : 0.8f;
        return (juce::uint32) juce::roundToInt (256 * (1 + moreForWhite * std::max (0.0f, 2 * state().fill.colour.getBrightness() - 1)));
    }

    // How much of a pixel a character covers, from 0 to 255: the average of the pixel's subpixels.
    static juce::uint32 getLevelOfPixel (std::span<const juce::uint8> subpixels, int firstSubpixel, juce::uint32 strength)
    {
        const int endSubpixel = std::min ((int) subpixels.size(), firstSubpixel + subpixelsPerPixel);
        juce::uint32 sum = 0;
        for (int i = std::max (0, firstSubpixel); i < endSubpixel; ++i)
            sum += std::min (255u, subpixels[(size_t) i] * strength / 256);
        return sum / subpixelsPerPixel;
    }

    // Paints a colour over a pixel. The level tells how much of the pixel is covered, from 0 to 255.
    void writePixel (int x, int y, Pixel colour, juce::uint32 level) const
    {
        if (level == 0)
            return;
        if (pixels.pixelFormat == juce::Image::ARGB)
            blend (colour, level, *pixelAt (x, y));
        else
            blend (colour, level, *opaquePixelAt (x, y));
    }
    static void blend (Pixel colour, juce::uint32 level, Pixel& pixel) { mixIn (colour, level + 1, pixel); }
    static void blend (Pixel colour, juce::uint32 level, juce::PixelRGB& pixel) { pixel.blend (colour, level); }

    // Draws a character. It may begin at any eighth of a pixel (subpixel), so that letters stand evenly.
    void drawKeptShape (const GlyphShapes::Shape& shape, juce::Point<float> place) const
    {
        const int top = juce::roundToInt (place.y) + shape.pixels.getY();
        const int leftSubpixel = roundToSubpixels (place.x) + toSubpixels (shape.pixels.getX());
        for (const auto& clip : state().clipAreas)
            writeShapeWithin (clip, shape, leftSubpixel, top);
    }
    static int roundToSubpixels (float x) { return (int) std::floor (x * subpixelsPerPixel + 0.5f); }
    static int toSubpixels (int numPixels) { return numPixels * subpixelsPerPixel; }

    // Draws the part of a character that lies within the rectangle `clip`. A character may begin within a pixel.
    // So each pixel is divided into eight subpixels, side by side. The shape tells how much of each is covered.
    void writeShapeWithin (juce::Rectangle<int> clip, const GlyphShapes::Shape& shape, int leftSubpixel, int top) const
    {
        const auto area = getTouchedPixels (shape, leftSubpixel, top).getIntersection (clip);
        const auto colour = getColour();

        // Light letters look thinner than dark ones, and so are drawn more strongly.
        const auto strength = getStrengthForColour();
        for (int y = area.getY(); y < area.getBottom(); ++y)
        {
            const auto subpixels = getRowOfShape (shape, y - top);
            for (int x = area.getX(); x < area.getRight(); ++x)
            {
                // This is the first subpixel of the pixel, counted from the left end of the character.
                const int firstSubpixel = toSubpixels (x) - leftSubpixel;
                writePixel (x, y, colour, getLevelOfPixel (subpixels, firstSubpixel, strength));
            }
        }
    }

    // The pixels that a character touches. If it begins within a pixel, it also ends within one, and so touches one more than it is wide.
    static juce::Rectangle<int> getTouchedPixels (const GlyphShapes::Shape& shape, int leftSubpixel, int top)
    {
        return { leftSubpixel / subpixelsPerPixel, top, shape.pixels.getWidth() + 1, shape.pixels.getHeight() };
    }

    static std::span<const juce::uint8> getRowOfShape (const GlyphShapes::Shape& shape, int row)
    {
        const auto rowLength = (size_t) (shape.pixels.getWidth() * subpixelsPerPixel);
        return std::span (shape.levels).subspan ((size_t) row * rowLength, rowLength);
    }

    static constexpr int subpixelsPerPixel = GlyphShapes::subpixelsPerPixel;
    juce::Image::BitmapData pixels;
    std::vector<State> states;
};

// A component keeps a picture of itself, whose pixels match those of the window. Otherwise texts would look soft.
class PaintedContentCache final : public juce::CachedComponentImage
{
public:
    explicit PaintedContentCache (juce::Component& newComponent) : component (newComponent) {}

    // A component that takes long to paint, such as a chart, keeps a picture of itself. This paints the component from
    // the picture. While most of the component keeps changing, painting it without the picture is quicker.
    void paint (juce::Graphics& g) override
    {
        // Windows are painted by a QuickRenderer. With any other renderer, somebody wants an image of the component.
        auto* rendererOfWindow = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
        if (rendererOfWindow == nullptr)
            paintPictureIntoImage (g);
        else if (shouldUsePicture (g.getClipBounds()))
        {
            useOpacityOfComponent (g);
            drawPictureIn (*rendererOfWindow);
        }
        else
            paintWithoutPicture (g);
    }

    bool invalidateAll() override { changedAreas = component.getLocalBounds(); return true; }
    bool invalidate (const juce::Rectangle<int>& area) override { changedAreas.add (area); return true; }
    void releaseResources() override { keptPicture = {}; }

private:
    // Whether the component is shown from its kept picture. That saves no time while most of the component keeps changing.
    bool shouldUsePicture (juce::Rectangle<int> areaToPaint) const
    {
        const bool isTransparent = ! component.isOpaque() || component.getAlpha() < 1;
        return isTransparent || ! (hasLargeChange() || changedAreas.containsRectangle (areaToPaint));
    }

    bool hasLargeChange() const
    {
        const int half = component.getWidth() * component.getHeight() / 2;
        const auto isLarge = [half] (const auto& area) { return area.getWidth() * area.getHeight() > half; };
        return std::any_of (changedAreas.begin(), changedAreas.end(), isLarge);
    }

    void markChangesAsOutdated() { upToDateAreas.subtract (changedAreas); changedAreas.clear(); }

    void paintWithoutPicture (juce::Graphics& g) { markChangesAsOutdated(); paintComponent (g); }
    void paintComponent (juce::Graphics& g) { constexpr bool ignoresOpacity = true; component.paintEntireComponent (g, ignoresOpacity); }
    void useOpacityOfComponent (juce::Graphics& g) const { g.setColour (juce::Colours::black.withAlpha (component.getAlpha())); }

    // Draws the picture that the component keeps of itself. Where the component has changed, the picture is renewed.
    void drawPictureIn (QuickRenderer& window)
    {
        const auto componentToWindow = window.getTransformToPixels();
        updatePicture (componentToWindow);
        const auto place = getPlaceInWindow (componentToWindow).roundToInt();
        window.drawUnscaled (keptPicture, place, component.isOpaque());
    }

    // A component that takes long to paint, such as a chart, keeps a picture of itself (keptPicture). The program is
    // making a snapshot of the component, perhaps larger than on the screen. This draws keptPicture in the snapshot.
    void paintPictureIntoImage (juce::Graphics& snapshot)
    {
        useOpacityOfComponent (snapshot);

        // If keptPicture has another scale than the snapshot, updatePicture() paints keptPicture anew in the new scale.
        const float scale = snapshot.getInternalContext().getPhysicalPixelScaleFactor();
        updatePicture (juce::AffineTransform::scale (scale));

        // The snapshot expects the coordinates of the component, not those of keptPicture's pixels.
        const auto pictureToComponent = componentToPicture.inverted();
        snapshot.drawImageTransformed (keptPicture, pictureToComponent);
    }

    // Paints all areas of the kept picture that are outdated.
    void updatePicture (const juce::AffineTransform& componentToWindow)
    {
        markChangesAsOutdated();
        if (! matchesWindow (componentToWindow))
            replaceByEmptyPicture (componentToWindow);
        const auto wholeComponent = component.getLocalBounds();
        if (! upToDateAreas.containsRectangle (wholeComponent))
            paintOutdatedAreas();
        upToDateAreas = wholeComponent;
    }

    // Makes an empty picture, as large as the component is in the window. All areas of the picture are outdated.
    void replaceByEmptyPicture (const juce::AffineTransform& componentToWindow)
    {
        componentToPicture = moveToCorner (componentToWindow);
        const auto size = component.getLocalBounds().transformedBy (componentToPicture);
        keptPicture = juce::Image (juce::Image::ARGB, size.getWidth(), size.getHeight(), true, juce::SoftwareImageType());
        upToDateAreas.clear();
    }

    // Moves a component from its place in the window to the upper left corner, by whole pixels, so that texts look the same.
    static juce::AffineTransform moveToCorner (const juce::AffineTransform& componentToWindow)
    {
        const auto place = getOrigin (componentToWindow);
        return componentToWindow.withAbsoluteTranslation (getFraction (place.x), getFraction (place.y));
    }
    static float getFraction (float number) { return number - std::floor (number); }

    // Where the upper left corner of the kept picture lies in the window, in pixels.
    juce::Point<float> getPlaceInWindow (const juce::AffineTransform& componentToWindow) const
    {
        return getOrigin (componentToWindow) - getOrigin (componentToPicture);
    }

    // Whether the pixels of the kept picture match those of the window.
    bool matchesWindow (const juce::AffineTransform& componentToWindow) const
    {
        return hasSizeOfComponent() && hasScaleOf (componentToWindow) && isWholePixel (getPlaceInWindow (componentToWindow));
    }
    bool hasSizeOfComponent() const { return keptPicture.getBounds() == component.getLocalBounds().transformedBy (componentToPicture); }
    bool hasScaleOf (const juce::AffineTransform& other) const
    {
        return other.mat00 == componentToPicture.mat00 && other.mat11 == componentToPicture.mat11;         // NOLINT: copied numbers
    }
    static bool isWholePixel (juce::Point<float> place)
    {
        constexpr float roundingError = 0.01f;
        return place.getDistanceFrom (place.roundToInt().toFloat()) < roundingError;
    }

    // A part of a window (the "component") keeps a picture of itself. This paints those areas of the picture anew that
    // are no longer up to date.
    void paintOutdatedAreas()
    {
        // Everything that is drawn through `g` is painted by `renderer`, into keptPicture.
        QuickRenderer renderer (keptPicture, {}, keptPicture.getBounds());
        juce::Graphics g (renderer);
        g.addTransform (componentToPicture);

        // From now on, `renderer` leaves out the areas that are still up to date, and changes only the outdated ones.
        for (const auto& area : upToDateAreas)
            g.excludeClipRegion (area);

        // Where the component is transparent, what was painted before would shine through.
        if (! component.isOpaque())
            eraseOutdatedAreas (renderer);
        paintComponent (g);
    }

    // Makes the outdated areas of the kept picture transparent. The renderer leaves out all others.
    void eraseOutdatedAreas (QuickRenderer& renderer) const
    {
        constexpr bool replacesPixels = true;
        renderer.setFill (juce::Colours::transparentBlack);
        renderer.fillRect (component.getLocalBounds(), replacesPixels);
        renderer.setFill (juce::Colours::black);         // the component expects to begin with this colour
    }

    juce::Component& component;
    juce::Image keptPicture;
    juce::AffineTransform componentToPicture;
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

// Draws a line along a path, such as the line of prices in a chart. If it is thin and has no curves, this takes only
// a fraction of the time that the toolkit needs.
void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke)
{
    // A QuickRenderer, which paints the windows, draws a thin line in straight pieces. If the line were wider,
    // one could tell the pieces apart at its corners.
    constexpr float widestThinLine = 1.5f;
    auto* renderer = dynamic_cast<QuickRenderer*> (&g.getInternalContext());
    const bool isThin = stroke.getStrokeThickness() <= widestThinLine;
    const bool isDrawn = isThin && renderer != nullptr && renderer->strokeThinLine (path, stroke.getStrokeThickness());

    // The toolkit draws all other lines, also those with curves, which strokeThinLine() refuses.
    if (! isDrawn)
        g.strokePath (path, stroke);
}
