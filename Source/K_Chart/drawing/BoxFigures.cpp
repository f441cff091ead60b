// Boxes, polygons, wave patterns, marks and notes.
#include "K_Chart/drawing/Figures.h"
#include "K_Chart/drawing/ToolTable.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"

namespace figures
{
Figure rectangle (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    return Figure ({ a, { a.x, b.y }, b, { b.x, a.y }, a });
}

// Writes the change of the price beside a box: the difference at the first corner, the percentage at the second.
static void addPriceChange (Figure& figure, const FigureInput& input, float textHeight)
{
    const auto a = input.at (0), b = input.at (1);
    const float left = std::max (a.x, b.x) + 1, top = std::min (a.y, b.y), bottom = std::max (a.y, b.y);
    const juce::Rectangle<float> upperPlace (left, top, Figure::widthOfText, textHeight);
    const juce::Rectangle<float> lowerPlace (left, bottom - textHeight, Figure::widthOfText, textHeight);
    const bool isFirstUpper = a.y < b.y;
    const double firstPrice = input.points[0].price, difference = input.points[1].price - firstPrice;
    figure.addLabel (input.chart.formatPrice (difference), isFirstUpper ? upperPlace : lowerPlace);
    if (firstPrice != 0)
        figure.addLabel (formatFixed (difference / firstPrice * 100, 2) + "%", isFirstUpper ? lowerPlace : upperPlace);
}

// A box that tells how many bars it spans, and how much the price changes between its corners.
Figure timePriceBox (const FigureInput& input)
{
    const auto a = input.at (0), b = input.at (1);
    Figure figure (Line (a, { a.x, b.y }));
    figure.addLine ({ { b.x, a.y }, b });
    figure.addLine ({ a, { b.x, a.y } }, Figure::Stroke::dashed);
    figure.addLine ({ { a.x, b.y }, b }, Figure::Stroke::dashed);

    const float textHeight = input.data.style.font.getHeight();
    const int bars = static_cast<int> (std::abs (a.x - b.x) / input.chart.barStep + 0.5f);
    figure.addLabel (formatBarCount (bars), { (a.x + b.x) / 2, std::min (a.y, b.y), Figure::widthOfText, textHeight }, juce::Justification::centred);
    addPriceChange (figure, input, textHeight);
    return figure;
}

// Makes a box exactly as high as the bars in it, from their lowest price to their highest.
void fitBox (Points& points, const FigureChart& chart)
{
    const auto bars = barsAlong ({ points[0].x, points[0].y, points[1].x, points[1].y }, chart);
    if (bars.empty())
        return;
    auto *upperLeft = &points[0], *lowerRight = &points[1];
    if (upperLeft->x > lowerRight->x)
        std::swap (upperLeft, lowerRight);
    const auto &highest = findHighestBar (bars), &lowest = findLowestBar (bars);
    upperLeft->y = highest.highPoint.y;
    upperLeft->price = highest.high;
    lowerRight->y = lowest.lowPoint.y;
    lowerRight->price = lowest.low;
}

// Describes the bars of the chart that lie in a box. Each bar shows the prices of one period, such as a day, and its
// `close` is the last of them.
static juce::String describeBars (const std::vector<_KLINEDATA>& bars, const FigureInput& input)
{
    const auto toPercent = [] (double part, double whole) { return whole != 0 ? formatFixed (part / whole * 100, 2) + "%" : juce::String ("--"); };

    // fitBox() has put the corners of the box at the lowest and the highest price of the bars.
    const auto [lowest, highest] = std::minmax ({ input.points[0].price, input.points[1].price });
    const double firstClose = bars.front().close, lastClose = bars.back().close;
    double sumOfCloses = 0;
    for (const auto& bar : bars)
        sumOfCloses += bar.close;

    // The number of bars, the change from the first close to the last, the range of all prices, and the average close.
    return "K线:"_s + juce::String (bars.size()) + " 涨跌幅"_s + toPercent (lastClose - firstClose, firstClose)
         + " 振幅"_s + toPercent (highest - lowest, lowest) + " 均"_s + input.chart.formatPrice (sumOfCloses / static_cast<double> (bars.size()));
}

// The place for a text below a box. If the box is in view, the text is, too: it stands above the box if there is no room below.
static juce::Rectangle<float> findTextPlace (const juce::Rectangle<float>& box, float width, float height, const juce::Rectangle<float>& chart)
{
    const juce::Rectangle<float> below (box.getX(), box.getBottom(), width, height);
    const bool isBoxInView = box.intersects (chart);
    if (! isBoxInView)
        return below;
    const bool hasRoomBelow = below.getBottom() <= chart.getBottom();
    return (hasRoomBelow ? below : below.withY (box.getY() - height)).constrainedWithin (chart);
}

// A box between two points, with a text about the bars in it.
Figure boxWithText (const FigureInput& input)
{
    auto figure = rectangle (input);
    const auto bars = barsAlong ({ input.at (0), input.at (1) }, input.chart);
    if (bars.size() < 2)
        return figure;
    const auto text = describeBars (bars, input);
    const auto& font = input.data.style.font;
    const float textWidth = std::ceil (getExactTextWidth (font, text)) + 1;
    const juce::Rectangle<float> box (input.at (0), input.at (1)), chart (input.chart.width, input.chart.height);
    figure.addLabel (text, findTextPlace (box, textWidth, font.getHeight(), chart));
    return figure;
}

// A triangle. Before the third point is placed, only its first side is shown.
Figure triangle (const FigureInput& input)
{
    if (input.numPoints() < 3)
        return segment (input);
    return Figure ({ input.at (0), input.at (1), input.at (2), input.at (0) });
}

// The user places three corners; the fourth one follows from them. Before the third is placed, only the first side is shown.
Figure parallelogram (const FigureInput& input)
{
    if (input.numPoints() < 3)
        return segment (input);
    const auto a = input.at (0), b = input.at (1), c = input.at (2);
    const auto fourthCorner = a + c - b;
    return Figure ({ a, b, c, fourthCorner, a });
}

// How high the turning points of a wave pattern stand after its first wave, which goes from 0 to 1.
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

// Completes a wave pattern. The user has placed the start and the end of the first wave, and all waves are equally wide.
Points completeWaves (const FigureInput& input)
{
    auto points = input.points;
    const auto start = input.at (0), end = input.at (1);
    const float waveWidth = end.x - start.x, waveHeight = end.y - start.y;
    float x = end.x;
    for (const float height : getTurnHeights (input.data.id))
    {
        x += waveWidth;
        points.push_back ({ .x = x, .y = start.y + height * waveHeight });
    }
    return points;
}

// Draws a wave pattern on the chart: a zigzag line on which the price goes up and down in a typical way.
// The user draws only the first wave, from one turning point to the next, and the others are made from it.
Figure waves (const FigureInput& input)
{
    // While he draws, there are only the two ends of the first wave. A finished drawing has all points.
    const bool hasOnlyFirstWave = input.numPoints() == 2;
    const auto points = hasOnlyFirstWave ? completeWaves (input) : input.points;
    std::vector<Point> turningPoints;
    for (const auto& point : points)
        turningPoints.emplace_back (point.x, point.y);
    return Figure (std::move (turningPoints));
}

enum class ArrowDirection { up, down };

// A small filled arrow. Its head and its shaft meet at the place.
static Figure drawArrow (Point place, ArrowDirection direction)
{
    constexpr float halfHead = 6, headHeight = 12, halfShaft = 3, shaftHeight = 6;
    const std::initializer_list<Point> upwardArrow { { -halfShaft, 0 }, { -halfHead, 0 }, { 0, -headHeight }, { halfHead, 0 },
                                                     { halfShaft, 0 }, { halfShaft, shaftHeight }, { -halfShaft, shaftHeight } };
    std::vector<Point> outline;
    for (const auto& corner : upwardArrow)
        outline.push_back (place + Point (corner.x, direction == ArrowDirection::up ? corner.y : -corner.y));
    return Figure (std::move (outline), Figure::Stroke::solid, Figure::Fill::lineColour);
}

Figure riseMark (const FigureInput& input) { return drawArrow (input.lastPoint(), ArrowDirection::up); }

// An arrow that marks a fall of the price. It is green, as falling prices are.
Figure fallMark (const FigureInput& input)
{
    constexpr juce::uint32 green = 0xff008000;
    auto figure = drawArrow (input.lastPoint(), ArrowDirection::down);
    figure.fixedColour = green;
    return figure;
}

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

// The speech bubble of a note: a box with a pointer, whose tip touches what the note is about.
struct Bubble { Point tip; juce::Rectangle<float> box; std::vector<Point> pointsOnBox; };

constexpr float halfPointer = 6;                         // half the width of the pointer where it leaves the box
constexpr float margin = 5;                              // around the text

// Makes the speech bubble of a note on the chart: a box with a pointer, whose tip touches what the note is about.
// This box stands above or below the tip. The pointer joins it in the middle of an edge, at `pointerBase`.
Bubble makeBubbleAboveOrBelow (Point tip, Point pointerBase, float width, float height)
{
    const bool isAboveTip = pointerBase.y < tip.y;
    const juce::Rectangle<float> box (pointerBase.x - width / 2, isAboveTip ? pointerBase.y - height : pointerBase.y, width, height);
    const float left = box.getX(), right = box.getRight();
    const float pointerEdgeY = isAboveTip ? box.getBottom() : box.getY(), oppositeEdgeY = isAboveTip ? box.getY() : box.getBottom();
    const Point pointerLeft (pointerBase.x - halfPointer, pointerEdgeY), pointerRight (pointerBase.x + halfPointer, pointerEdgeY);

    // The outline leads from the left side of the pointer around the box to the right side of the pointer.
    return { tip, box, { pointerLeft, { left, pointerEdgeY }, { left, oppositeEdgeY },
                         { right, oppositeEdgeY }, { right, pointerEdgeY }, pointerRight } };
}

// Finds the top of a speech bubble's box that stands left or right of the bubble's tip. The pointer leaves the box at
// the corner that is nearest to the tip: at the lower one if the tip is lower, and else at the upper one.
float findTopOfBoxBeside (Point tip, Point pointerBase, float height)
{
    const bool leadsDown = pointerBase.y < tip.y;
    return leadsDown ? pointerBase.y + halfPointer - height : pointerBase.y - halfPointer;
}

// Makes the speech bubble of a note on the chart: a box with a pointer, whose tip touches what the note is about.
// This box stands left or right of the tip. The pointer leaves its near side at `pointerBase`.
Bubble makeBubbleBeside (Point tip, Point pointerBase, float width, float height)
{
    const bool isLeftOfTip = pointerBase.x < tip.x;
    const float nearSide = pointerBase.x, farSide = isLeftOfTip ? nearSide - width : nearSide + width;
    const float top = findTopOfBoxBeside (tip, pointerBase, height), bottom = top + height;
    const juce::Rectangle<float> box (std::min (nearSide, farSide), top, width, height);

    // The outline leads from the upper edge of the pointer around the box to the lower edge of the pointer.
    const Point pointerTop (nearSide, pointerBase.y - halfPointer), pointerBottom (nearSide, pointerBase.y + halfPointer);
    return { tip, box, { pointerTop, { nearSide, top }, { farSide, top }, { farSide, bottom }, { nearSide, bottom }, pointerBottom } };
}

// Moves the box of a speech bubble onto the chart, unless the user has scrolled the whole bubble out of view.
void keepOnChart (Bubble& bubble, const FigureChart& figureChart)
{
    const auto chart = juce::Rectangle<float> (figureChart.width, figureChart.height).reduced (1);
    const bool isOutOfView = ! bubble.box.intersects (chart) && ! chart.contains (bubble.tip);
    if (isOutOfView)
        return;
    const auto shift = bubble.box.constrainedWithin (chart).getPosition() - bubble.box.getPosition();
    bubble.box += shift;
    for (auto& point : bubble.pointsOnBox)
        point += shift;
}

// Makes the speech bubble of a note on the chart: a box, large enough for the lines of the text, with a pointer. The
// pointer begins at the edge of the box, at `pointerBase`. It ends at `tip`, the place that the note is about.
Bubble makeBubble (Point tip, Point pointerBase, const juce::StringArray& lines, const juce::Font& font, float lineHeight)
{
    // This is the size of a note without text.
    float width = 80, height = 30;
    if (! lines.isEmpty())
    {
        width = 0;
        for (const auto& line : lines)
            width = std::max (width, std::ceil (getExactTextWidth (font, line)) + 2 * margin);
        height = lineHeight * static_cast<float> (lines.size()) + 2 * margin;
    }

    // If the pointer is nearly upright, the box stands above or below the tip, and otherwise left or right of the tip.
    const float sidewaysDistance = std::abs (pointerBase.x - tip.x);
    const bool isNearlyUpright = sidewaysDistance < width / 2;
    return isNearlyUpright ? makeBubbleAboveOrBelow (tip, pointerBase, width, height) : makeBubbleBeside (tip, pointerBase, width, height);
}
}

// Draws a note on a chart: the user's text in a speech bubble. This is a box with a pointer, whose tip touches what the
// note is about. The user has placed two points: `tip`, and `pointerBase`, where the pointer joins the box.
Figure note (const FigureInput& input)
{
    const auto& font = input.data.style.font;
    const float lineHeight = font.getHeight() * 1.1f;
    const auto lines = wrapText (input.data.text, font);
    const auto tip = input.at (0), pointerBase = input.lastPoint();
    auto bubble = makeBubble (tip, pointerBase, lines, font, lineHeight);
    keepOnChart (bubble, input.chart);

    // The outline runs from the tip around the box, and back to the tip.
    std::vector<Point> outline { bubble.tip };
    outline.insert (outline.end(), bubble.pointsOnBox.begin(), bubble.pointsOnBox.end());
    outline.push_back (bubble.tip);
    Figure figure (std::move (outline), Figure::Stroke::solid, Figure::Fill::backgroundColour);

    // The lines of the text stand below each other. `margin` is the space around them.
    const auto textStart = bubble.box.getPosition() + Point (margin, margin);
    for (int i = 0; i < lines.size(); ++i)
    {
        const float y = textStart.y + static_cast<float> (i) * lineHeight;
        figure.addLabel (lines[i], { textStart.x, y, Figure::widthOfText, lineHeight });
    }
    return figure;
}
}
