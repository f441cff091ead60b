#include "K_Chart/drawing/Figure.h"

#include "widgets/Dashes.h"
#include "widgets/Fonts.h"
#include "widgets/QuickRenderer.h"

namespace
{
bool isFinite (Point point) { return std::isfinite (point.x) && std::isfinite (point.y); }
bool isFinite (const Line& line) { return isFinite (line.getStart()) && isFinite (line.getEnd()); }

// Finds which part of a line lies between two parallel edges. In the result, 0 is the start of the line, and 1 its end.
// For a left and a right edge, pass only x values, and for an upper and a lower edge, only y values. For example, a
// line from x = -100 to x = 100 lies between the edges x = 0 and x = 300 with its second half, from 0.5 to 1.
juce::Range<float> findPartBetween (float firstEdge, float lastEdge, float lineStart, float lineEnd)
{
    const juce::Range<float> wholeLine (0, 1), nothing;
    const float length = lineEnd - lineStart;

    // A line that is parallel to the edges never crosses them: either all of it lies between them, or nothing.
    const bool isParallelToEdges = std::abs (length) < 1.0e-6f;
    if (isParallelToEdges)
        return lineStart >= firstEdge && lineStart <= lastEdge ? wholeLine : nothing;

    // The line may cross the edges before its start or after its end, at less than 0 or more than 1.
    const float atFirstEdge = (firstEdge - lineStart) / length, atLastEdge = (lastEdge - lineStart) / length;
    return wholeLine.getIntersectionWith (juce::Range<float>::between (atFirstEdge, atLastEdge));
}

// The part of a line inside the area, or nothing if the line misses the area. Ranges run from 0, the start of the line, to 1, its end.
std::optional<Line> clip (const Line& line, juce::Rectangle<float> area)
{
    const auto betweenSides = findPartBetween (area.getX(), area.getRight(), line.getStartX(), line.getEndX());
    const auto betweenTopAndBottom = findPartBetween (area.getY(), area.getBottom(), line.getStartY(), line.getEndY());
    const auto inside = betweenSides.getIntersectionWith (betweenTopAndBottom);
    if (inside.isEmpty())
        return std::nullopt;
    return Line (line.getPointAlongLineProportionally (inside.getStart()), line.getPointAlongLineProportionally (inside.getEnd()));
}

// Continues the path along a line. The toolkit paints a long flat line much faster in short pieces.
void continueAlong (juce::Path& path, const Line& line)
{
    constexpr float pieceLength = 50;
    const int pieces = juce::jmax (1, static_cast<int> (line.getLength() / pieceLength));
    for (int piece = 1; piece <= pieces; ++piece)
        path.lineTo (line.getStart() + (line.getEnd() - line.getStart()) * (static_cast<float> (piece) / static_cast<float> (pieces)));
}

void addSeparateLine (juce::Path& path, const Line& line) { path.startNewSubPath (line.getStart()); continueAlong (path, line); }

// Joins the visible parts of a drawing's lines to a path, which can be painted with dashes. `patternLength` is the
// length after which the dashes repeat, or 0 if the lines are solid.
class VisiblePath
{
public:
    VisiblePath (juce::Path& pathToFill, juce::Rectangle<float> area, float lengthOfPattern)
        : path (pathToFill), visibleArea (area), patternLength (lengthOfPattern) {}

    // Adds the next line of the drawing.
    void add (const Line& line)
    {
        if (const auto visiblePart = clip (line, visibleArea))
            addVisiblePart (*visiblePart, line);
        lengthBeforeLine += line.getLength();
    }

private:
    // Continues the path if this part of the line begins where the path ends, and otherwise begins anew.
    void addVisiblePart (const Line& visiblePart, const Line& line)
    {
        if (endOfPath == visiblePart.getStart())
            continueAlong (path, visiblePart);
        else
            addSeparateLine (path, extendToStartOfPattern (visiblePart, line));
        endOfPath = visiblePart.getEnd();
    }

    // Painting begins with a new dash. So that the dashes don't move along the line when the chart scrolls, this
    // extends the visible part of a line back to where the pattern of dashes last began.
    Line extendToStartOfPattern (const Line& visiblePart, const Line& line) const
    {
        const bool isSolid = patternLength <= 0;
        if (isSolid)
            return visiblePart;

        // How much of `line` is hidden before its visible part begins.
        const float hiddenLength = line.getStart().getDistanceFrom (visiblePart.getStart());

        // The pattern runs on from line to line, so the length of the earlier lines (lengthBeforeLine) counts, too.
        const float lengthSincePatternBegan = std::fmod (lengthBeforeLine + hiddenLength, patternLength);

        // Go back by this length to where the pattern began, but not beyond the start of `line`.
        const float lengthBeforeNewStart = std::max (hiddenLength - lengthSincePatternBegan, 0.0f);
        return { line.getPointAlongLine (lengthBeforeNewStart), visiblePart.getEnd() };
    }

    juce::Path& path;
    const juce::Rectangle<float> visibleArea;
    const float patternLength;
    float lengthBeforeLine = 0;                          // of the drawing's earlier lines, also out of view
    std::optional<Point> endOfPath;                      // none while the path is empty
};

// Joins the points of a drawing by straight lines, and adds the visible parts of these to the path to be painted.
// `patternLength` is the length after which the dashes of the lines repeat, or 0 if the lines are solid.
void addVisibleParts (juce::Path& path, const std::vector<Point>& points, juce::Rectangle<float> visibleArea, float patternLength)
{
    VisiblePath visiblePath (path, visibleArea, patternLength);
    for (size_t i = 1; i < points.size(); ++i)
    {
        // Calculated points can be infinitely far away.
        const Line line (points[i - 1], points[i]);
        if (isFinite (line))
            visiblePath.add (line);
    }
}

// The lengths of the dashes and of the gaps behind them, in turn. A solid line has none.
std::initializer_list<float> getDashes (Figure::Stroke stroke, LineMode chosenByUser)
{
    static constexpr std::initializer_list<float> solid {}, dashed { 2, 4 }, dashDot { 2, 4, 8, 4 };
    const bool followsUser = stroke == Figure::Stroke::userStyle;
    if (stroke == Figure::Stroke::dashed || (followsUser && chosenByUser == LineMode::dashed))
        return dashed;
    if (followsUser && chosenByUser == LineMode::dashDot)
        return dashDot;
    return solid;
}

juce::Path outlineOf (const Figure::Piece& piece)
{
    juce::Path path;
    path.startNewSubPath (piece.points[0]);
    for (const auto& point : piece.points)
        path.lineTo (point);
    path.closeSubPath();
    return path;
}

void fillShape (juce::Graphics& g, const Figure::Piece& shape, juce::Colour colour) { g.setColour (colour); g.fillPath (outlineOf (shape)); }

// Paints the visible part of a line that the user has drawn on the chart. The line can have several corners, and can be
// solid or dashed.
void paintLine (juce::Graphics& g, const Figure::Piece& line, const LineOption& style, juce::Colour colour, juce::Rectangle<float> visible)
{
    // `dashes` holds the lengths of the dashes and gaps in a pattern, which then repeats. A solid line has none.
    const auto dashes = getDashes (line.stroke, style.lineMode);
    const float patternLength = std::accumulate (dashes.begin(), dashes.end(), 0.0f);

    // A thick line that runs just outside the visible area still reaches into it.
    const auto areaWithMargin = visible.expanded (style.thick + 2);

    // Parts out of view are cut off. `patternLength` is needed to keep the dashes in place on what remains.
    juce::Path path;
    addVisibleParts (path, line.points, areaWithMargin, patternLength);

    g.setColour (colour);
    if (path.isEmpty())
        return;
    if (dashes.size() > 0)
        strokeDashes (g, path, juce::PathStrokeType (style.thick), dashes);
    else
        strokeLine (g, path, juce::PathStrokeType (style.thick));
}

// Paints a line, a filled shape, or a shape with an outline.
void paintPiece (juce::Graphics& g, const Figure::Piece& piece, const LineOption& style, juce::Colour colour, juce::Rectangle<float> visible)
{
    if (piece.fill == Figure::Fill::lineColour)
        return fillShape (g, piece, colour);
    if (piece.fill == Figure::Fill::backgroundColour)
        fillShape (g, piece, juce::Colour (style.backgroundColour));
    paintLine (g, piece, style, colour, visible);
}
}

// Makes each label as wide as its text. The text stays at the left, in the middle or at the right of the label's former area.
void Figure::fitLabels (const juce::Font& font)
{
    for (auto& label : labels)
    {
        const auto fittedArea = label.area.withWidth (std::ceil (getExactTextWidth (font, label.text)) + 1);
        label.area = label.justification.appliedToRectangle (fittedArea, label.area);
    }
}

juce::Rectangle<float> Figure::getBounds() const
{
    juce::Rectangle<float> bounds;
    for (const auto& piece : pieces)
        for (const auto& point : piece.points)
            if (isFinite (point))
                bounds = bounds.getUnion (juce::Rectangle<float> (1, 1).withCentre (point));
    for (const auto& label : labels)
        bounds = bounds.getUnion (label.area);
    return bounds;
}

// Whether a place is inside a filled shape of the figure, or no farther from one of its lines than the tolerance.
bool Figure::contains (Point place, float tolerance) const
{
    for (const auto& piece : pieces)
    {
        if (piece.fill != Fill::none && outlineOf (piece).contains (place))
            return true;
        for (size_t i = 1; i < piece.points.size(); ++i)
        {
            const Line line (piece.points[i - 1], piece.points[i]);
            Point unusedNearestPoint;
            if (isFinite (line) && line.getDistanceFromPoint (place, unusedNearestPoint) <= tolerance)
                return true;
        }
    }
    return false;
}

void Figure::paint (juce::Graphics& g, const LineOption& style, juce::Colour colour, juce::Rectangle<float> visible) const
{
    for (const auto& piece : pieces)
        paintPiece (g, piece, style, colour, visible);

    g.setColour (colour);
    g.setFont (style.font);
    for (const auto& label : labels)
        if (label.area.intersects (visible))
            drawText (g, label.text, label.area, label.justification);
}

// The endless line, as far as the chart reaches: a steep line from the upper edge to the lower, a flat line from the left edge to the right.
Line extendToBounds (const Line& line, const FigureChart& chart)
{
    const auto start = line.getStart();
    auto end = line.getEnd();
    if (end == start)                                    // a single point gives a diagonal line
        end += Point (1, 1);

    const auto way = end - start;
    const bool isSteep = std::abs (way.x) <= std::abs (way.y);
    if (isSteep)
    {
        const auto xAt = [&] (float y) { return start.x + way.x * (y - start.y) / way.y; };
        return { xAt (0), 0, xAt (chart.height), chart.height };
    }
    const auto yAt = [&] (float x) { return start.y + way.y * (x - start.x) / way.x; };
    return { 0, yAt (0), chart.width, yAt (chart.width) };
}

// Extends a line to the edge of the chart: a steep line to the upper or lower edge, a flat line to the left or right edge.
Line extendRay (const Line& line, const FigureChart& chart)
{
    const auto start = line.getStart(), way = line.getEnd() - start;
    if (way.isOrigin())
        return line;

    const float edgeX = way.x > 0 ? chart.width : 0.0f, edgeY = way.y > 0 ? chart.height : 0.0f;
    const bool isSteep = std::abs (way.x) <= std::abs (way.y);
    const float wayToEdge = isSteep ? (edgeY - start.y) / way.y : (edgeX - start.x) / way.x;
    return wayToEdge > 0 ? Line (start, start + way * wayToEdge) : line;
}

// The point of the endless line that is nearest to the place: the foot of the perpendicular.
static Point nearestOn (const Line& line, Point place)
{
    const auto start = line.getStart(), way = line.getEnd() - start;
    const float squaredLength = way.getDotProduct (way);
    return squaredLength > 0 ? start + way * ((place - start).getDotProduct (way) / squaredLength) : start;
}

// The line moved so that its endless continuation meets the place.
Line parallelThrough (const Line& line, Point place)
{
    const auto distance = place - nearestOn (line, place);
    return { line.getStart() + distance, line.getEnd() + distance };
}

Line verticalAt (float x, const FigureChart& chart) { return { x, 0, x, chart.height }; }
Line horizontalAt (float y, const FigureChart& chart) { return { 0, y, chart.width, y }; }
Point mirror (Point place, const Line& line) { return nearestOn (line, place) * 2.0f - place; }

// The bars between the left and the right end of the line, oldest first.
std::vector<_KLINEDATA> barsAlong (const Line& line, const FigureChart& chart)
{
    const auto [left, right] = std::minmax ({ line.getStartX(), line.getEndX() });
    return chart.barsBetween ({ left, 0 }, { right, 0 });
}
