// Boxes, polygons, wave patterns, marks and notes.
#include "K_Chart/drawing/Figures.h"
#include "K_Chart/drawing/ToolTable.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"

namespace figures
{
// The rectangle that has both points as opposite corners.
Figure rectangle (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    return Figure ({ a, { a.x, b.y }, b, { b.x, a.y }, a });
}

// A rectangle that measures what lies between its corners: the number of bars, and the price's change, also in percent.
Figure timePriceBox (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    const float textHeight = input.data.style.font.getHeight();
    Figure figure (Line (a, { a.x, b.y }));
    figure.addLine ({ { b.x, a.y }, b });
    figure.addLine ({ a, { b.x, a.y } }, Figure::Stroke::dashed);
    figure.addLine ({ { a.x, b.y }, b }, Figure::Stroke::dashed);

    const int bars = static_cast<int> (std::abs (a.x - b.x) / input.chart.barStep + 0.5f);
    figure.addLabel (formatBarCount (bars), { (a.x + b.x) / 2, std::min (a.y, b.y), 0, textHeight }, juce::Justification::centred);

    // Right of the box, within its height: the difference at the first point's edge, the percentage at the second point's.
    const double firstPrice = input.points[0].price, difference = input.points[1].price - firstPrice;
    const float left = std::max (a.x, b.x) + 1;
    const bool isFirstAbove = b.y > a.y;
    figure.addLabel (input.chart.formatPrice (difference), { left, isFirstAbove ? a.y : a.y - textHeight, 0, textHeight });
    if (firstPrice != 0)
        figure.addLabel (formatFixed (difference / firstPrice * 100, 2) + "%", { left, isFirstAbove ? b.y - textHeight : b.y, 0, textHeight });
    return figure;
}

// Makes a box as high as the bars between its two corners: the left corner gets their highest price, the right one the lowest.
void fitBox (Points& points, const FigureChart& chart)
{
    const auto bars = barsUnder ({ points[0].x, points[0].y, points[1].x, points[1].y }, chart);
    if (bars.empty())
        return;
    const auto& highest = *std::ranges::min_element (bars, {}, [] (const auto& bar) { return bar.highPoint.y; });       // y grows downwards
    const auto& lowest = *std::ranges::max_element (bars, {}, [] (const auto& bar) { return bar.lowPoint.y; });
    const bool wasDrawnLeftwards = points[0].x > points[1].x;
    auto& left = points[wasDrawnLeftwards ? 1 : 0];
    auto& right = points[wasDrawnLeftwards ? 0 : 1];
    left.y = highest.highPoint.y;
    left.price = highest.high;
    right.y = lowest.lowPoint.y;
    right.price = lowest.low;
}

// What the text of a box says about its bars: their number, the change from the first close to the last, the range of prices in
// percent of the lowest one, and the average close.
static juce::String describeBars (const std::vector<_KLINEDATA>& bars, double lowest, double highest, const FigureChart& chart)
{
    const auto percent = [] (double part, double whole) { return whole != 0 ? formatFixed (part / whole * 100, 2) + "%" : juce::String ("--"); };
    const double firstClose = bars.front().close, lastClose = bars.back().close;
    double sum = 0;
    for (const auto& bar : bars)
        sum += bar.close;
    return "K线:"_s + juce::String (bars.size()) + " 涨跌幅"_s + percent (lastClose - firstClose, firstClose)
         + " 振幅"_s + percent (highest - lowest, lowest) + " 均"_s + chart.formatPrice (sum / static_cast<double> (bars.size()));
}

// A box that fitBox() has made as high as its bars, with a text about them below.
Figure fittedBox (const FigureInput& input)
{
    auto figure = rectangle (input);
    const auto bars = barsUnder ({ input.at (0), input.at (1) }, input.chart);
    if (bars.size() < 2)
        return figure;

    const auto [lowest, highest] = std::minmax ({ input.points[0].price, input.points[1].price });
    const auto text = describeBars (bars, lowest, highest, input.chart);
    const juce::Rectangle<float> box (input.at (0), input.at (1)), chart (input.chart.width, input.chart.height);
    const auto& font = input.data.style.font;
    juce::Rectangle<float> area (box.getX(), box.getBottom(), std::ceil (getExactTextWidth (font, text)) + 1, font.getHeight());
    const bool isInView = box.intersects (chart);
    if (isInView)                                        // then the whole text is, too: above the box if there is no room below
    {
        if (area.getBottom() > chart.getBottom())
            area.setY (box.getY() - area.getHeight());
        area = area.constrainedWithin (chart);
    }
    figure.addLabel (text, area);
    return figure;
}

// A triangle. Before the third point is placed, only its first side is shown.
Figure triangle (const FigureInput& input)
{
    if (input.size() < 3)
        return segment (input);
    return Figure ({ input.at (0), input.at (1), input.at (2), input.at (0) });
}

// The user places three corners; the fourth one follows from them. Before the third is placed, only the first side is shown.
Figure parallelogram (const FigureInput& input)
{
    if (input.size() < 3)
        return segment (input);
    const auto a = input.at (0), b = input.at (1), c = input.at (2);
    const auto fourthCorner = a + c - b;
    return Figure ({ a, b, c, fourthCorner, a });
}

//======================================================================================================================
// How high the turning points of a wave pattern are that follow the first wave, which the user draws: 0 is as high as the start of
// that wave, 1 as its end.
static const std::vector<float>& getTurnHeights (int tool)
{
    static const std::map<int, std::vector<float>> heights
    {
        { threeWaves, { 0.25f, 1.5f } },
        { fiveWaves, { 1 / 3.0f, 2, 5 / 3.0f, 8 / 3.0f } },
        { eightWaves, { 1 / 3.0f, 2, 5 / 3.0f, 8 / 3.0f, 1, 2, 2 / 3.0f } },
        { headAndShoulders, { 0, 2, 0, 1, 0 } },
        { doubleTopOrBottom, { 0, 1, 0 } },
    };
    return heights.at (tool);
}

// Adds the turning points that follow from the first wave, whose start and end the user has placed. All waves are equally wide. The
// times and prices of these points are found when the drawing is finished; a finished drawing has all its points.
Points addWaves (const FigureInput& input)
{
    auto points = input.points;
    const bool isFinished = points.size() != 2;
    if (isFinished)
        return points;
    const auto start = input.at (0), firstWave = input.at (1) - start;
    float x = input.at (1).x;
    for (const float height : getTurnHeights (input.data.id))
    {
        x += firstWave.x;
        KeyPoint turn;
        turn.x = x;
        turn.y = start.y + height * firstWave.y;
        points.push_back (turn);
    }
    return points;
}

// A zigzag line through all turning points of a wave pattern.
Figure waves (const FigureInput& input)
{
    std::vector<Point> turns;
    for (const auto& point : addWaves (input))
        turns.emplace_back (point.x, point.y);
    return Figure (std::move (turns));
}

//======================================================================================================================
// A small filled arrow that points up or down. The middle of its head's base stands at the place.
static Figure arrowMark (Point place, bool pointsUp)
{
    constexpr float halfHead = 6, headHeight = 12, halfShaft = 3, shaftHeight = 6;
    const std::initializer_list<Point> upwardArrow { { -halfShaft, 0 }, { -halfHead, 0 }, { 0, -headHeight }, { halfHead, 0 },
                                                     { halfShaft, 0 }, { halfShaft, shaftHeight }, { -halfShaft, shaftHeight } };
    std::vector<Point> outline;
    for (const auto& corner : upwardArrow)
        outline.push_back (place + Point (corner.x, pointsUp ? corner.y : -corner.y));
    return Figure (std::move (outline), Figure::Stroke::solid, Figure::Fill::lineColour);
}

Figure riseMark (const FigureInput& input) { return arrowMark (input.last(), true); }

Figure fallMark (const FigureInput& input)
{
    constexpr juce::uint32 green = 0xff008000;           // the colour of falling prices
    auto figure = arrowMark (input.last(), false);
    figure.fixedColour = green;
    return figure;
}

//======================================================================================================================
namespace
{
// Breaks a line where it has reached 400 pixels, also within a word.
juce::StringArray wrapText (const juce::String& text, const juce::Font& font)
{
    constexpr float fullWidth = 400;
    juce::StringArray lines;
    for (const auto& paragraph : juce::StringArray::fromLines (text))
    {
        juce::String line;
        for (auto character = paragraph.getCharPointer(); ! character.isEmpty(); ++character)
        {
            if (getExactTextWidth (font, line) >= fullWidth)
            {
                lines.add (line);
                line = {};
            }
            line += *character;
        }
        lines.add (line);
    }
    return lines;
}

// The speech bubble of a note. Its outline begins and ends at the tip of the pointer, which touches what the note is about.
struct Bubble { juce::Rectangle<float> box; std::vector<Point> outline; };

constexpr float halfPointer = 6;                         // half the width of the pointer where it leaves the box

// A box above or below the tip of its pointer. place: where the pointer leaves the box, in the middle of the edge towards the tip.
Bubble makeBubbleAboveOrBelow (Point tip, Point place, float width, float height)
{
    const bool isAbove = place.y < tip.y;
    const juce::Rectangle<float> box (place.x - width / 2, isAbove ? place.y - height : place.y, width, height);
    const float nearY = isAbove ? box.getBottom() : box.getY(), farY = isAbove ? box.getY() : box.getBottom();
    return { box, { tip, { place.x - halfPointer, nearY }, { box.getX(), nearY }, { box.getX(), farY },
                    { box.getRight(), farY }, { box.getRight(), nearY }, { place.x + halfPointer, nearY }, tip } };
}

// A box left or right of the tip of its pointer. place: where the pointer leaves the box, on the side towards the tip. That is next to the
// lower corner of a box that stands higher than the tip, else next to the upper corner.
Bubble makeBubbleBeside (Point tip, Point place, float width, float height)
{
    const bool isAbove = place.y < tip.y, isLeft = place.x < tip.x;
    const juce::Rectangle<float> box (isLeft ? place.x - width : place.x, isAbove ? place.y + halfPointer - height : place.y - halfPointer,
                                      width, height);
    const float farX = isLeft ? box.getX() : box.getRight();
    return { box, { tip, { place.x, place.y - halfPointer }, { place.x, box.getY() }, { farX, box.getY() },
                    { farX, box.getBottom() }, { place.x, box.getBottom() }, { place.x, place.y + halfPointer }, tip } };
}

// Moves the box of a note onto the chart; the tip of its pointer stays where it is. A note that is wholly out of view stays so.
void keepOnChart (Bubble& bubble, const FigureChart& figureChart)
{
    const auto chart = juce::Rectangle<float> (figureChart.width, figureChart.height).reduced (1);
    if (! bubble.box.intersects (chart) && ! chart.contains (bubble.outline.front()))
        return;
    const auto shift = bubble.box.constrainedWithin (chart).getPosition() - bubble.box.getPosition();
    bubble.box += shift;
    for (size_t i = 1; i + 1 < bubble.outline.size(); ++i)
        bubble.outline[i] += shift;
}
}

// A text in a speech bubble. Its pointer touches the first point; the second point is where the pointer leaves the box.
Figure note (const FigureInput& input)
{
    constexpr float margin = 5;
    const auto& font = input.data.style.font;
    const float lineHeight = font.getHeight() * 1.1f;
    float width = 80, height = 30;                       // as long as nothing is written in it
    juce::StringArray lines;
    if (input.data.text.isNotEmpty())
    {
        lines = wrapText (input.data.text, font);
        width = 0;
        for (const auto& line : lines)
            width = std::max (width, std::ceil (getExactTextWidth (font, line)) + 2 * margin);
        height = lineHeight * static_cast<float> (lines.size()) + 2 * margin;
    }

    const auto tip = input.at (0), place = input.last();
    const bool isAboveOrBelow = std::abs (place.x - tip.x) < width / 2;
    auto bubble = isAboveOrBelow ? makeBubbleAboveOrBelow (tip, place, width, height) : makeBubbleBeside (tip, place, width, height);
    keepOnChart (bubble, input.chart);

    Figure figure (std::move (bubble.outline), Figure::Stroke::solid, Figure::Fill::backgroundColour);
    const auto textStart = bubble.box.getPosition() + Point (margin, margin);
    for (int i = 0; i < lines.size(); ++i)
        figure.addLabel (lines[i], { textStart.x, textStart.y + static_cast<float> (i) * lineHeight, 0, lineHeight });
    return figure;
}
}
