// The strip of the drawing palette, squares of 24: each tool's own figure, small, then the other buttons.
#include "Canvas.h"

#include "K_Chart/drawing/Figures.h"
#include "K_Chart/drawing/ToolTable.h"

namespace
{
constexpr int side = 24, riseMark = 35, fallMark = 36, firstButton = 58;
constexpr float air = 4, tightest = 2.5f;                // lines closer to one that is there would run together

// Key points in the square: x y x y ... The figure is drawn in a chart `scale` times as large, and then made smaller. Arrow heads and
// other parts of a fixed size need a smaller scale, to stay large enough.
struct Icon { int tool; const char* keyPoints; float scale = 10; };

constexpr Icon icons[]
{
    { 2, "8 16 16 8" }, { 1, "6 18 18 6" }, { 3, "5 19 19 5", 2 }, { 4, "6 18 13 11" }, { 7, "12 12" }, { 8, "12 12" },
    { 5, "5 15 15 5 15 14" }, { 6, "6 18 18 6 16 14" }, { 52, "6 18 17 8" }, { 53, "5 19 19 5" }, { 54, "5 19 13 11" },
    { 55, "5 19 19 5" }, { 56, "4 20 18 11", 3 }, { 57, "4 4 18 13", 3 }, { 58, "4 19 9 6" }, { 59, "4 20 7 15" },
    { 60, "4 20 6 16" }, { 61, "4 5 7 13" }, { 62, "4 19 8 6" }, { 9, "19 17 12 8" }, { 10, "12 18 20 12" }, { 11, "12 8 16 12" },
    { 12, "12 18 12 9" }, { 13, "5 19 18 6" }, { 14, "5 18 12 6 19 16" }, { 15, "4 12 8 6" }, { 16, "12 12 14 12" },
    { 18, "12 5 12 19" }, { 19, "5 14 19 14" }, { 20, "5 19 19 5" }, { 21, "8 5 8 19" }, { 23, "6 5 18 19" },
    { 17, "5 19 9 9 13 14" }, { 25, "6 18 16 13" }, { 26, "4 6 12 12" }, { 37, "5 12 9 12" }, { 38, "5 12 7 12" },
    { 39, "5 12 8 12 13 12" }, { 40, "5 17 9 6" }, { 41, "5 12", 5 }, { 42, "6 12 18 12" }, { 43, "5 12 11 7 18 10" },
    { 44, "7 12 13 12" }, { 45, "12 18 18 6" }, { 29, "5 7 19 17" }, { 30, "5 7 19 17" }, { 31, "8 17 16 7" },
    { 32, "5 18 12 5 19 18" }, { 33, "8 6 19 6 15 18" }, { 63, "5 19 19 5" }, { 64, "5 19 19 5" }, { 65, "5 19 19 5" },
    { 66, "4 12 11 5 11 19" }, { 67, "5 14 19 5 19 14" }, { 68, "5 14 14 5 18 12" }, { 69, "9 12 13 8" },
};

struct Glyph { const char* lines; const char* thin = ""; };

// Buttons that draw nothing themselves, behind the tools.
constexpr Glyph buttons[]
{
    { "M5 7.5 V5.25 H19 V7.5 M12 5.25 V19 M9.25 19 H14.75" },                                                // text
    { "M10 18.75 L4.75 13.5 L13.25 5 L19.25 11 L11.5 18.75 Z M8.5 9.75 L14.5 15.75 M14 18.75 H20" },          // eraser
    { "M4.5 7.25 H19.5 M9 7 V4.75 H15 V7 M6.25 7.5 L7 19.25 H17 L17.75 7.5", "M10.5 10.5 V16 M13.5 10.5 V16" }, // bin
    { "M3.75 12 Q12 1.5 20.25 12 Q12 22.5 3.75 12 Z M9.5 12 A2.5 2.5 0 1 0 14.5 12 A2.5 2.5 0 1 0 9.5 12 Z" },  // eye
    { "M5.25 4.75 V18.75 H19.25 M2.75 7.25 L5.25 4.75 L7.75 7.25 M16.75 16.25 L19.25 18.75 L16.75 21.25" },     // two directions
    { "M4 6.75 H9 M14 6.75 H20 M4 12.25 H13 M18 12.25 H20 M4 17.75 H6 M11 17.75 H20 M11.5 5 V8.5 M15.5 10.5 V14 M8.5 16 V19.5" }, // sliders
    { "M4 16 C6 5 11 4 10.5 10 C10 16 6.5 19.5 9.5 19.5 C13 19.5 14 9 17 9 C19.5 9 15.5 17 20 16" },          // free stroke
};

// A market that swings around its way from corner to corner.
std::vector<_KLINEDATA> barsBetween (float size, float step, float from, float to, bool falls)
{
    std::vector<_KLINEDATA> bars;
    for (float x = step / 2; x < size; x += step)
        if (x >= from - step && x <= to + step)
        {
            const float y = (falls ? x : size - x) + size * 0.25f * std::sin (x / size * 17), reach = size * 0.05f;
            bars.push_back ({ .open = size - y, .high = size - y + reach, .low = size - y - reach, .close = size - y,
                              .time = static_cast<int64_t> (x),
                              .openPoint = { x, y }, .highPoint = { x, y - reach },
                              .lowPoint = { x, y + reach }, .closePoint = { x, y } });
        }
    return bars;
}

Figure figureOf (const Icon& icon, std::vector<KeyPoint>& points)
{
    const float size = (side - 2 * air) * icon.scale, step = size / 20;
    const FigureChart chart { .width = size, .height = size, .barStep = step,
                              .yOfPrice = [size] (const KeyPoint&, double price) { return size - static_cast<float> (price); },
                              .priceAt = [size] (Point place) { return size - place.y; },
                              .barsBetween = [&] (Point from, Point to)
                              { return barsBetween (size, step, from.x, to.x, points.front().y < points.back().y); } };
    const auto places = juce::StringArray::fromTokens (icon.keyPoints, false);
    for (int i = 0; i + 1 < places.size(); i += 2)
    {
        const float x = (places[i].getFloatValue() - air) * icon.scale, y = (places[i + 1].getFloatValue() - air) * icon.scale;
        points.push_back ({ .x = x, .y = y, .price = size - y, .time = static_cast<int64_t> (x) });
    }
    const auto& tool = *findTool (icon.tool);
    Line_Data data;
    data.id = icon.tool;
    moveOtherPoints (tool, points, points.back(), chart);
    if (tool.completePoints != nullptr)
        points = tool.completePoints ({ points, data, chart, true });
    return tool.draw ({ points, data, chart, false });
}

void draw (Canvas& c, const Icon& icon)
{
    const auto colour = c.state == PictureState::over ? c.accent() : c.choose (0xffa0a7b9, 0xff505050);
    std::vector<KeyPoint> points;
    const auto figure = figureOf (icon, points);
    const juce::Rectangle<float> inside (air, air, side - 2 * air, side - 2 * air);
    std::vector<Point> drawn;

    for (const auto& piece : figure.pieces)
    {
        std::vector<Point> own;                          // every half pixel
        juce::Path path;
        for (size_t i = 1; i < piece.points.size(); ++i)
        {
            const auto start = piece.points[i - 1] / icon.scale + inside.getPosition(), by = (piece.points[i] - piece.points[i - 1]) / icon.scale;
            const int steps = std::max (1, static_cast<int> (by.getDistanceFromOrigin() * 2));
            bool isOpen = false;
            for (int step = 0; step <= steps; ++step)
            {
                const auto place = start + by * (static_cast<float> (step) / static_cast<float> (steps));
                if (! inside.expanded (0.1f).contains (place))
                {
                    isOpen = false;
                    continue;
                }
                own.push_back (place);
                isOpen ? path.lineTo (place) : path.startNewSubPath (place);
                isOpen = true;
            }
        }
        const auto crowded = std::ranges::count_if (own, [&] (Point place)
        {
            return std::ranges::any_of (drawn, [&] (Point other) { return place.getDistanceFrom (other) < tightest; });
        });
        if (own.empty() || (piece.fill == Figure::Fill::none && crowded * 2 > static_cast<std::ptrdiff_t> (own.size())))
            continue;
        c.graphics().setColour (colour);
        if (piece.fill != Figure::Fill::none)
            c.graphics().fillPath (path);
        else
            c.graphics().strokePath (path, juce::PathStrokeType (piece.stroke == Figure::Stroke::dashed ? 1.0f : 1.3f));
        drawn.insert (drawn.end(), own.begin(), own.end());
    }
    if (figure.pieces.size() == 1 && figure.pieces[0].points.size() == 2)        // a lone line says by its points what it is
        for (const auto& point : points)
            c.disc (point.x / icon.scale + air, point.y / icon.scale + air, 1.8f, colour);
}

void toolStrip (Canvas& c)
{
    const auto& entries = getPaletteEntries();
    const auto colour = c.state == PictureState::over ? c.accent() : c.choose (0xffa0a7b9, 0xff505050);
    for (const auto& entry : entries)
        c.transformed (juce::AffineTransform::translation (static_cast<float> (entry.iconNumber * side), 0),
                       [&, number = static_cast<size_t> (entry.iconNumber)]
        {
            const auto* tool = findTool (entry.id);
            if (entry.id == riseMark)
                c.fill ("M12 4 L19 12 H15 V20 H9 V12 H5 Z", c.rise());
            else if (entry.id == fallMark)
                c.fill ("M12 20 L19 12 H15 V4 H9 V12 H5 Z", c.fall());
            else if (tool != nullptr && entry.id != textNote)
                draw (c, *std::ranges::find (icons, entry.id, &Icon::tool));
            else
            {
                const auto& glyph = buttons[number - firstButton];
                c.line (glyph.lines, colour);
                c.line (glyph.thin, colour, 1);
            }
        });
}
}

Drawings toolDrawings()
{
    return { { "tool strip", toolStrip } };
}
