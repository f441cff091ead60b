#include "K_Chart/drawing/Figure.h"

#include "K_Chart/pane/Dashes.h"
#include "widgets/Fonts.h"
#include "widgets/QuickRenderer.h"

namespace
{
bool isFinite (Point point) { return std::isfinite (point.x) && std::isfinite (point.y); }

// The part of a line inside the area, or nothing if the line misses it.
std::optional<Line> clip (const Line& line, juce::Rectangle<float> area)
{
    const auto start = line.getStart(), way = line.getEnd() - start;
    float from = 0, to = 1;                              // of the part, as fractions of the way along the line
    // Shortens the part to what lies between two opposite edges.
    const auto keepBetween = [&] (float firstEdge, float secondEdge, float begin, float distance)
    {
        const bool isParallelToEdges = std::abs (distance) < 1.0e-6f, beginsOutside = begin < firstEdge || begin > secondEdge;
        if (isParallelToEdges)
        {
            to = beginsOutside ? from : to;              // nothing is left, or all of it
            return;
        }
        const auto [enters, leaves] = std::minmax ({ (firstEdge - begin) / distance, (secondEdge - begin) / distance });
        from = std::max (from, enters);
        to = std::min (to, leaves);
    };
    keepBetween (area.getX(), area.getRight(), start.x, way.x);
    keepBetween (area.getY(), area.getBottom(), start.y, way.y);
    return from < to ? std::optional (Line (start + way * from, start + way * to)) : std::nullopt;
}

// The toolkit paints a long flat line much faster in short pieces.
void addInPieces (juce::Path& path, const Line& line)
{
    constexpr float pieceLength = 50;
    const int pieces = juce::jmax (1, static_cast<int> (line.getLength() / pieceLength));
    for (int piece = 1; piece <= pieces; ++piece)
        path.lineTo (line.getStart() + (line.getEnd() - line.getStart()) * (static_cast<float> (piece) / static_cast<float> (pieces)));
}

// Adds the visible parts of a polyline to the path. patternLength: of the dashes that it will be painted with, 0 for a solid line.
// Dashes must not wander along the line while the chart scrolls. So each part begins with a whole pattern, counted from the
// polyline's first point.
void addVisibleParts (juce::Path& path, const std::vector<Point>& points, juce::Rectangle<float> area, float patternLength)
{
    std::optional<Point> endOfPath;
    float lengthBefore = 0;                              // of the polyline, up to the present segment
    for (size_t i = 1; i < points.size(); ++i)
    {
        if (! isFinite (points[i - 1]) || ! isFinite (points[i]))
            continue;
        const Line segment (points[i - 1], points[i]);
        if (auto visible = clip (segment, area))
        {
            const bool continuesPath = endOfPath == visible->getStart();
            if (! continuesPath)
            {
                if (patternLength > 0)
                {
                    const float hidden = segment.getStart().getDistanceFrom (visible->getStart());
                    const float begunPattern = std::fmod (lengthBefore + hidden, patternLength);
                    visible->setStart (segment.getPointAlongLine (std::max (hidden - begunPattern, 0.0f)));
                }
                path.startNewSubPath (visible->getStart());
            }
            addInPieces (path, *visible);
            endOfPath = visible->getEnd();
        }
        lengthBefore += segment.getLength();
    }
}

// Lengths of the dashes and of the gaps behind them, in turn. A solid line has none.
std::initializer_list<float> getDashes (const Figure::Piece& piece, LineMode chosenByUser)
{
    static constexpr std::initializer_list<float> solid {}, dashed { 2, 4 }, dashDot { 2, 4, 8, 4 };
    if (piece.stroke == Figure::Stroke::solid)
        return solid;
    if (piece.stroke == Figure::Stroke::dashed || chosenByUser == LineMode::dashed)
        return dashed;
    return chosenByUser == LineMode::solid ? solid : dashDot;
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
}

// Makes each label as wide as its text. The text stays at the left, in the middle or at the right of the label's former area.
void Figure::fitLabels (const juce::Font& font)
{
    for (auto& label : labels)
    {
        const auto fitted = label.area.withWidth (std::ceil (getExactTextWidth (font, label.text)) + 1);
        label.area = juce::Justification (label.justification).appliedToRectangle (fitted, label.area);
    }
}

juce::Rectangle<float> Figure::getBounds() const
{
    juce::Rectangle<float> bounds;
    for (const auto& piece : pieces)
        for (const auto& point : piece.points)
            if (isFinite (point))
                bounds = bounds.getUnion (juce::Rectangle<float> (1, 1).withCentre (point));     // an empty rectangle wouldn't count
    for (const auto& label : labels)
        bounds = bounds.getUnion (label.area);
    return bounds;
}

// Whether the mouse at this place means the figure: it is inside a filled piece, or near a line.
bool Figure::contains (Point place, float tolerance) const
{
    for (const auto& piece : pieces)
    {
        if (piece.fill != Fill::none && outlineOf (piece).contains (place))
            return true;
        for (size_t i = 1; i < piece.points.size(); ++i)
        {
            const auto start = piece.points[i - 1], end = piece.points[i];
            Point nearestOnLine;                         // the toolkit gives it, too
            if (isFinite (start) && isFinite (end) && Line (start, end).getDistanceFromPoint (place, nearestOnLine) <= tolerance)
                return true;
        }
    }
    return false;
}

void Figure::paint (juce::Graphics& g, const LineOption& style, juce::Colour colour, juce::Rectangle<float> visible) const
{
    const auto reached = visible.expanded (style.thick + 2);                     // lines outside may be thick enough to be seen
    const juce::PathStrokeType stroke (style.thick);
    for (const auto& piece : pieces)                     // each alone: one path of a thousand lines takes several times as long
    {
        if (piece.fill == Fill::lineColour)
        {
            g.setColour (colour);
            g.fillPath (outlineOf (piece));
            continue;                                    // an outline of the same colour would only make it thicker
        }
        if (piece.fill == Fill::backgroundColour)
        {
            g.setColour (juce::Colour (style.backgroundColour));
            g.fillPath (outlineOf (piece));
        }
        const auto dashes = getDashes (piece, style.lineMode);
        juce::Path path;
        addVisibleParts (path, piece.points, reached, std::accumulate (dashes.begin(), dashes.end(), 0.0f));
        g.setColour (colour);
        if (dashes.size() > 0)
            strokeDashes (g, path, stroke, dashes);
        else if (! path.isEmpty())
            strokeLine (g, path, stroke);
    }

    g.setColour (colour);
    g.setFont (style.font);
    for (const auto& label : labels)
        if (label.area.intersects (visible))
            drawText (g, label.text, label.area, juce::Justification (label.justification));
}

//======================================================================================================================
// The endless line, as far as the chart reaches: a steep one from the upper edge to the lower, a flat one from the left edge to the right.
Line extendToBounds (const Line& line, const FigureChart& chart)
{
    const auto start = line.getStart();
    auto end = line.getEnd();
    if (end == start)
        end += Point (1, 1);                             // any direction will do for two equal points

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

// The ray that begins at the line's start, passes its end, and goes on to the edge of the chart: to the upper or lower one if it is
// steep, else to the left or right one. A ray that begins beyond that edge isn't extended.
Line extendRay (const Line& line, const FigureChart& chart)
{
    const auto start = line.getStart(), way = line.getEnd() - start;
    if (way.isOrigin())
        return line;

    float timesAsLong = 0;                               // as the line: the way from its start to the edge
    const bool isSteep = std::abs (way.x) <= std::abs (way.y);
    if (isSteep)
    {
        const float edge = way.y > 0 ? chart.height : 0.0f;
        timesAsLong = (edge - start.y) / way.y;
    }
    else
    {
        const float edge = way.x > 0 ? chart.width : 0.0f;
        timesAsLong = (edge - start.x) / way.x;
    }
    return timesAsLong > 0 ? Line (start, start + way * timesAsLong) : line;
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
std::vector<_KLINEDATA> barsUnder (const Line& line, const FigureChart& chart)
{
    const auto [left, right] = std::minmax ({ line.getStartX(), line.getEndX() });
    return chart.barsBetween ? chart.barsBetween ({ left, 0 }, { right, 0 }) : std::vector<_KLINEDATA>();
}
