// Boxes, polygons, wave patterns, marks and notes.
#include "K_Chart/drawing/Figures.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"

namespace figures
{
namespace
{
std::vector<Point> corners (Point a, Point b) { return { a, { a.x, b.y }, b, { b.x, a.y }, a }; }
}

Figure rectangle (const FigureInput& input)
{
    Figure figure;
    figure.addPath (corners (input.at (0), input.at (1)));
    return figure;
}

Figure timePriceBox (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const float height = input.data.style.font.getHeight();
    Figure figure;
    figure.add ({ a, { a.x, b.y } });
    figure.add ({ { b.x, a.y }, b });
    figure.add ({ a, { b.x, a.y } }, Figure::Stroke::dashed);
    figure.add ({ { a.x, b.y }, b }, Figure::Stroke::dashed);

    const auto bars = juce::String (static_cast<int> (std::abs (a.x - b.x) / input.chart.barStep + 0.5f)) + "(T)";
    figure.addLabel (bars, { (a.x + b.x) / 2, std::min (a.y, b.y), 0, height }, juce::Justification::centred);

    // The difference beside the first point's edge, the percentage beside the other one.
    const double first = input.points[0].price, difference = input.points[1].price - first;
    const float right = std::max (a.x, b.x);
    const bool below = b.y > a.y;
    const auto add = [&] (const juce::String& text, float y) { figure.addLabel (text, { right + 1, y, 0, height }); };
    add (input.chart.formatPrice (difference), below ? a.y : a.y - height);
    if (first != 0)
        add (formatFixed (difference / first * 100, 2) + "%", below ? b.y - height : b.y);
    return figure;
}

void fitBox (Points& points, const FigureChart& chart)
{
    const auto bars = barsUnder ({ points[0].x, points[0].y, points[1].x, points[1].y }, chart);
    if (bars.empty())
        return;
    const auto& highest = *std::ranges::min_element (bars, {}, [] (const auto& bar) { return bar.highPoint.y; });
    const auto& lowest = *std::ranges::max_element (bars, {}, [] (const auto& bar) { return bar.lowPoint.y; });
    const bool backwards = points[0].x > points[1].x;
    auto &left = points[backwards ? 1 : 0], &right = points[backwards ? 0 : 1];
    left.y = highest.highPoint.y;
    left.price = highest.high;
    right.y = lowest.lowPoint.y;
    right.price = lowest.low;
}

// A box as high as the bars that it spans.
Figure fittedBox (const FigureInput& input)
{
    auto figure = rectangle (input);
    const auto bars = barsUnder ({ input.at (0), input.at (1) }, input.chart);
    if (bars.size() < 2)
        return figure;

    const auto [low, high] = std::minmax ({ input.points[0].price, input.points[1].price });
    double sum = 0;
    for (const auto& bar : bars)
        sum += bar.close;
    const auto percent = [] (double part, double whole) { return whole != 0 ? formatFixed (part / whole * 100, 2) + "%" : juce::String ("--"); };
    const auto text = "K线:"_s + juce::String (bars.size()) + " 涨跌幅"_s + percent (bars.back().close - bars.front().close, bars.front().close)
                    + " 振幅"_s + percent (high - low, low) + " 均"_s + input.chart.formatPrice (sum / static_cast<double> (bars.size()));

    const juce::Rectangle<float> box (input.at (0), input.at (1)), chart (input.chart.width, input.chart.height);
    const auto& font = input.data.style.font;
    juce::Rectangle<float> area (box.getX(), box.getBottom(), std::ceil (getExactTextWidth (font, text)) + 1, font.getHeight());
    if (box.intersects (chart))                          // the whole text stays on the chart
    {
        if (area.getBottom() > chart.getBottom())
            area.setY (box.getY() - area.getHeight());
        area = area.constrainedWithin (chart);
    }
    figure.addLabel (text, area);
    return figure;
}

Figure triangle (const FigureInput& input)
{
    if (input.size() < 3)
        return segment (input);
    Figure figure;
    figure.addPath ({ input.at (0), input.at (1), input.at (2), input.at (0) });
    return figure;
}

Figure parallelogram (const FigureInput& input)
{
    if (input.size() < 3)
        return segment (input);
    const auto a = input.at (0), b = input.at (1), c = input.at (2);
    Figure figure;
    figure.addPath ({ a, b, c, a + c - b, a });
    return figure;
}

//======================================================================================================================
namespace
{
// Heights of the turning points that follow the first wave: 0 is its start, 1 its end.
struct WavePattern { int tool; std::vector<float> heights; };

const WavePattern& findPattern (int tool)
{
    static const WavePattern patterns[]                  // 三浪线, 五浪线, 八浪线, 头肩底, M头W底
    {
        { 58, { 0.25f, 1.5f } }, { 59, { 1 / 3.0f, 2, 5 / 3.0f, 8 / 3.0f } }, { 60, { 1 / 3.0f, 2, 5 / 3.0f, 8 / 3.0f, 1, 2, 2 / 3.0f } },
        { 61, { 0, 2, 0, 1, 0 } }, { 62, { 0, 1, 0 } },
    };
    return *std::ranges::find (patterns, tool, &WavePattern::tool);
}
}

Points addWaves (const FigureInput& input)
{
    auto points = input.points;
    if (points.size() != 2)
        return points;
    const auto start = input.at (0), by = input.at (1) - start;
    float x = input.at (1).x;
    for (const float height : findPattern (input.data.id).heights)
    {
        x += by.x;
        KeyPoint next;
        next.x = x;
        next.y = start.y + height * by.y;
        points.push_back (next);
    }
    return points;
}

Figure waves (const FigureInput& input)
{
    std::vector<Point> turns;
    for (const auto& point : addWaves (input))
        turns.emplace_back (point.x, point.y);
    Figure figure;
    figure.addPath (std::move (turns));
    return figure;
}

//======================================================================================================================
static Figure mark (Point place, float upwards, juce::uint32 colour)
{
    std::vector<Point> outline;
    for (const auto& [x, y] : std::initializer_list<std::pair<float, float>> { { -3, 0 }, { -6, 0 }, { 0, -12 }, { 6, 0 },
                                                                               { 3, 0 }, { 3, 6 }, { -3, 6 } })
        outline.push_back (place + Point (x, y * upwards));
    Figure figure;
    figure.fixedColour = colour;
    figure.addPath (std::move (outline), Figure::Stroke::solid, Figure::Fill::line);
    return figure;
}

Figure riseMark (const FigureInput& input) { return mark (input.at (input.size() - 1), 1, 0); }
Figure fallMark (const FigureInput& input) { return mark (input.at (input.size() - 1), -1, 0xff008000); }

namespace
{
juce::StringArray wrapText (const juce::String& text, const juce::Font& font)
{
    constexpr float longest = 400;
    juce::StringArray lines;
    for (const auto& paragraph : juce::StringArray::fromLines (text))
    {
        juce::String line;
        for (auto character = paragraph.getCharPointer(); ! character.isEmpty(); ++character)
        {
            if (getExactTextWidth (font, line) >= longest)
                lines.add (std::exchange (line, {}));
            line += *character;
        }
        lines.add (line);
    }
    return lines;
}
}

// A bubble whose pointer touches the first point; the second one is where its box begins.
Figure note (const FigureInput& input)
{
    constexpr float margin = 5, pointer = 6;
    const auto& font = input.data.style.font;
    const auto lines = input.data.text.isNotEmpty() ? wrapText (input.data.text, font) : juce::StringArray();
    float width = 80, height = 30;
    const float lineHeight = font.getHeight() * 1.1f;
    if (! lines.isEmpty())
    {
        width = 0;
        for (const auto& line : lines)
            width = std::max (width, std::ceil (getExactTextWidth (font, line)) + 2 * margin);
        height = lineHeight * static_cast<float> (lines.size()) + 2 * margin;
    }

    const auto anchor = input.at (0), place = input.at (input.size() - 1);
    const bool above = place.y < anchor.y;
    juce::Rectangle<float> box;
    std::vector<Point> outline { anchor };
    if (std::abs (place.x - anchor.x) < width / 2)       // the pointer stands on the upper or lower edge, else on a side
    {
        box = { place.x - width / 2, above ? place.y - height : place.y, width, height };
        const float near = above ? box.getBottom() : box.getY(), far = above ? box.getY() : box.getBottom();
        outline.insert (outline.end(), { { place.x - pointer, near }, { box.getX(), near }, { box.getX(), far },
                                         { box.getRight(), far }, { box.getRight(), near }, { place.x + pointer, near } });
    }
    else
    {
        const bool left = place.x < anchor.x;
        box = { left ? place.x - width : place.x, above ? place.y + pointer - height : place.y - pointer, width, height };
        const float far = left ? box.getX() : box.getRight();
        outline.insert (outline.end(), { { place.x, place.y - pointer }, { place.x, box.getY() }, { far, box.getY() },
                                         { far, box.getBottom() }, { place.x, box.getBottom() }, { place.x, place.y + pointer } });
    }
    if (const auto chart = juce::Rectangle<float> (input.chart.width, input.chart.height).reduced (1);
        box.intersects (chart) || chart.contains (anchor))
    {
        // The whole note stays on the chart.
        const auto inside = box.constrainedWithin (chart).getPosition() - box.getPosition();
        box += inside;
        for (size_t i = 1; i < outline.size(); ++i)
            outline[i] += inside;
    }
    outline.push_back (anchor);

    Figure figure;
    figure.addPath (std::move (outline), Figure::Stroke::solid, Figure::Fill::background);
    for (int i = 0; i < lines.size(); ++i)
        figure.addLabel (lines[i], { box.getX() + margin, box.getY() + margin + static_cast<float> (i) * lineHeight, 0, lineHeight });
    return figure;
}
}
