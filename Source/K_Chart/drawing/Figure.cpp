#include "K_Chart/drawing/Figure.h"

#include "K_Chart/pane/Dashes.h"
#include "widgets/Fonts.h"
#include "widgets/QuickRenderer.h"

namespace
{
constexpr float longestStep = 50.0f;                     // long flat lines cost much less in pieces

bool isFinite (Point point) { return std::isfinite (point.x) && std::isfinite (point.y); }

// The part of a line inside the area; none: it is outside.
std::optional<Line> clip (const Line& line, juce::Rectangle<float> area)
{
    float first = 0, last = 1;
    const auto start = line.getStart(), by = line.getEnd() - start;
    for (const auto& [move, before, behind] : { std::tuple { by.x, area.getX() - start.x, area.getRight() - start.x },
                                                std::tuple { by.y, area.getY() - start.y, area.getBottom() - start.y } })
    {
        if (std::abs (move) < 1.0e-6f)
        {
            if (before > 0 || behind < 0)
                return std::nullopt;
            continue;
        }
        const auto [from, to] = std::minmax ({ before / move, behind / move });
        first = std::max (first, from);
        last = std::min (last, to);
    }
    return first < last ? std::optional (Line (start + by * first, start + by * last)) : std::nullopt;
}

// pattern: length of the dashes that the path gets. They stand still, whatever part of the line is painted.
void addClipped (juce::Path& path, const std::vector<Point>& points, juce::Rectangle<float> area, float pattern)
{
    Point end (-FLT_MAX, -FLT_MAX);
    float travelled = 0;
    for (size_t i = 1; i < points.size(); ++i)
    {
        if (! isFinite (points[i - 1]) || ! isFinite (points[i]))
            continue;
        const Line whole (points[i - 1], points[i]);
        const float begun = std::exchange (travelled, travelled + whole.getLength());
        auto part = clip (whole, area);
        if (! part)
            continue;
        if (part->getStart() != end)
        {
            if (pattern > 0)
            {
                const float skipped = whole.getStart().getDistanceFrom (part->getStart()), intoPattern = std::fmod (begun + skipped, pattern);
                part->setStart (whole.getPointAlongLine (std::max (skipped - intoPattern, 0.0f)));
            }
            path.startNewSubPath (part->getStart());
        }
        const int steps = juce::jmax (1, static_cast<int> (part->getLength() / longestStep));
        for (int step = 1; step <= steps; ++step)
            path.lineTo (part->getStart() + (part->getEnd() - part->getStart()) * (static_cast<float> (step) / static_cast<float> (steps)));
        end = part->getEnd();
    }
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

void Figure::fitLabels (const juce::Font& font)
{
    for (auto& label : labels)
        label.area = juce::Justification (label.justification).appliedToRectangle (
            label.area.withWidth (std::ceil (getExactTextWidth (font, label.text)) + 1), label.area);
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

bool Figure::contains (Point place, float tolerance) const
{
    for (const auto& piece : pieces)
    {
        if (piece.fill != Fill::none)
        {
            if (outlineOf (piece).contains (place))
                return true;
        }
        Point nearest;
        for (size_t i = 1; i < piece.points.size(); ++i)
            if (isFinite (piece.points[i - 1]) && isFinite (piece.points[i])
                && Line (piece.points[i - 1], piece.points[i]).getDistanceFromPoint (place, nearest) <= tolerance)
                return true;
    }
    return false;
}

void Figure::paint (juce::Graphics& g, const LineOption& style, juce::Colour colour, juce::Rectangle<float> visible) const
{
    const auto area = visible.expanded (style.thick + 2);
    const juce::PathStrokeType stroke (style.thick);
    for (const auto& piece : pieces)                     // each alone: one path of a thousand lines takes several times as long
    {
        if (piece.fill != Fill::none)
        {
            g.setColour (piece.fill == Fill::line ? colour : juce::Colour (style.backgroundColour));
            g.fillPath (outlineOf (piece));
            if (piece.fill == Fill::line)
                continue;
        }
        const auto mode = piece.stroke == Stroke::solid ? LineMode::solid : piece.stroke == Stroke::dashed ? LineMode::dashed : style.lineMode;
        static constexpr std::initializer_list<float> none {}, dashed { 2, 4 }, dashDot { 2, 4, 8, 4 };
        const auto dashes = mode == LineMode::solid ? none : mode == LineMode::dashed ? dashed : dashDot;
        juce::Path path;
        addClipped (path, piece.points, area, std::accumulate (dashes.begin(), dashes.end(), 0.0f));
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
Line extendToBounds (const Line& line, const FigureChart& chart)
{
    auto end = line.getEnd();
    if (end == line.getStart())
        end += Point (1, 1);
    const auto start = line.getStart(), by = end - start;
    if (std::abs (by.x) <= std::abs (by.y))
    {
        const auto xAt = [&] (float y) { return start.x + by.x * (y - start.y) / by.y; };
        return { xAt (0), 0, xAt (chart.height), chart.height };
    }
    const auto yAt = [&] (float x) { return start.y + by.y * (x - start.x) / by.x; };
    return { 0, yAt (0), chart.width, yAt (chart.width) };
}

Line extendRay (const Line& line, const FigureChart& chart)
{
    const auto start = line.getStart(), by = line.getEnd() - start;
    if (by.isOrigin())
        return line;
    const auto far = std::abs (by.x) <= std::abs (by.y) ? ((by.y > 0 ? chart.height : 0.0f) - start.y) / by.y
                                                        : ((by.x > 0 ? chart.width : 0.0f) - start.x) / by.x;
    return far > 0 ? Line (start, start + by * far) : line;                      // unchanged: it begins beyond that edge
}

// On the endless line.
static Point nearestOn (const Line& line, Point place)
{
    const auto by = line.getEnd() - line.getStart();
    const float length = by.getDotProduct (by);
    return length > 0 ? line.getStart() + by * ((place - line.getStart()).getDotProduct (by) / length) : line.getStart();
}

Line parallelThrough (const Line& line, Point place)
{
    const auto by = place - nearestOn (line, place);
    return { line.getStart() + by, line.getEnd() + by };
}

Line verticalAt (float x, const FigureChart& chart) { return { x, 0, x, chart.height }; }
Line horizontalAt (float y, const FigureChart& chart) { return { 0, y, chart.width, y }; }
Point mirror (Point place, const Line& line) { return nearestOn (line, place) * 2.0f - place; }

std::vector<_KLINEDATA> barsUnder (const Line& line, const FigureChart& chart)
{
    const auto [left, right] = std::minmax ({ line.getStartX(), line.getEndX() });
    return chart.barsBetween ? chart.barsBetween ({ left, 0 }, { right, 0 }) : std::vector<_KLINEDATA>();
}
