// What the drawing functions of the formula language ask for.
#include "K_Chart/indicators/IndicatorCanvas.h"
#include "QZ_Common/Text.h"
#include "constants/Tables.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/LargePictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int iconSheetPicture = 3;
using Canvas = IndicatorCanvas;

const CDataArray& getCondition (const FormulaDraw& drawing)    { return drawing.series[0]; }         // at which bars something is drawn
const CDataArray& getPrices (const FormulaDraw& drawing)       { return drawing.series[1]; }         // and at which prices
const CDataArray& getEndCondition (const FormulaDraw& line)    { return line.series[2]; }            // at which bars a line may end
const CDataArray& getEndPrices (const FormulaDraw& line)       { return line.series[3]; }
int getAlignment (const FormulaDraw& icons)                    { return -icons.style; }              // ALIGN1 is stored as the style -1
bool isFilled (const FormulaDraw& sticks)                      { return sticks.numbers[0] < 1.0; }
bool isMissing (double value) { return value <= invalidValue; }

// Draws a path with the pen of a drawing function: plain, dashed or dotted. Its dots are larger than those of an indicator's lines.
void strokeDrawing (juce::Graphics& g, const juce::Path& path, const FormulaDraw& drawing)
{
    if (! isHidden (drawing))
        strokeStyled (g, path, drawing.style, getPenThickness (drawing), { 3, 5 });
}

// The formula of an indicator can draw icons at prices in a chart. It may choose their alignment by a number, which is
// otherwise 0. This finds where the top left corner of an icon belongs. `price` is the point at which its price stands.
juce::Point<float> findIconCorner (juce::Point<float> price, int alignment, float size, juce::Rectangle<float> pane)
{
    const float centredX = price.x - size / 2, rightOfPrice = price.x;
    const float centredY = price.y - size / 2, abovePrice = price.y - size, belowPrice = price.y;
    switch (alignment)
    {
        case 0:  return { centredX, centredY };
        case 1:  return { centredX, abovePrice };
        case 2:  return { rightOfPrice, belowPrice };
        case 3:  return { rightOfPrice, pane.getCentreY() - size / 2 };
        case 4:  return { rightOfPrice, pane.getY() };
        case 5:  return { rightOfPrice, pane.getBottom() - size };
        default: return { centredX, belowPrice };
    }
}

// The formula of an indicator can draw icons in a chart. It chooses the picture by a number, from 1 on.
// An unknown number has no picture.
juce::Image getIcon (int number)
{
    // All icons are in one picture, side by side. Each is a square, so its width is the height of this picture.
    const auto allIcons = getEmbeddedImage (iconSheetPicture);
    const int size = allIcons.getHeight();
    const bool exists = number >= 1 && number * size <= allIcons.getWidth();
    return exists ? cutPicture (allIcons, { (number - 1) * size, 0, size, size }) : juce::Image();
}

// A formula can mark bars of a chart with an icon, by DRAWICON (condition, price, number of the icon). This draws the
// icon at the price of each bar that meets the condition. A bar stands for a day, for instance.
void paintIcons (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    // There is no icon if the formula gives an unknown number.
    const int iconNumber = (int) drawing.numbers[0];
    const auto icon = getIcon (iconNumber);
    if (icon.isNull())
        return;

    // If the colour set before is transparent, the icons would be, too.
    g.setOpacity (1.0f);
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        // Where the price stands in the chart. The formula may have no price for this bar.
        const auto pointOfPrice = canvas.getPoint (bar, getPrices (drawing));
        if (! pointOfPrice.has_value())
            return;

        // The icon is centred on the price, unless the formula asks for another alignment.
        const auto corner = findIconCorner (*pointOfPrice, getAlignment (drawing), (float) icon.getHeight(), canvas.area.toFloat());

        // An icon that the edge of the chart would cut moves inside.
        const auto place = canvas.moveIntoPane (icon.getBounds().toFloat().withPosition (corner));
        g.drawImageAt (icon, juce::roundToInt (place.getX()), juce::roundToInt (place.getY()));
    });
}

// The nearest earlier bar that meets a condition. -1: there is none.
int findBarBefore (int bar, const CDataArray& condition)
{
    for (--bar; bar >= 0; --bar)
        if (Canvas::isTrue (condition, bar))
            return bar;
    return -1;
}

// The nearest later bar that meets a condition. -1: there is none.
int findBarAfter (int bar, const CDataArray& condition)
{
    for (++bar; bar < condition.size; ++bar)
        if (Canvas::isTrue (condition, bar))
            return bar;
    return -1;
}

void addIfKnown (std::vector<juce::Point<float>>& points, const std::optional<juce::Point<float>>& point)
{
    if (point.has_value())
        points.push_back (*point);
}

// The formula of an indicator can draw a straight line in a chart. The formula marks some bars (days, for instance) as
// starts, and some as ends. The line connects the first two marked bars on show, even if both are starts. This function
// finds the two points to connect.
std::vector<juce::Point<float>> findPointsToConnect (const Canvas& canvas, const FormulaDraw& line)
{
    // An end counts only after an earlier start, which may lie to the left of the bars on show.
    std::vector<juce::Point<float>> points;
    bool hasEarlierStart = findBarBefore (canvas.firstBar, getCondition (line)) >= 0;
    for (int bar = canvas.firstBar; bar <= canvas.lastBar && points.size() < 2; ++bar)
    {
        const bool isStart = Canvas::isTrue (getCondition (line), bar);
        const bool isEnd = hasEarlierStart && Canvas::isTrue (getEndCondition (line), bar);

        // The formula gives one price for starts, and another for ends. A bar that is both has the price for ends.
        const auto& prices = isEnd ? getEndPrices (line) : getPrices (line);
        if (isStart || isEnd)
            addIfKnown (points, canvas.getPoint (bar, prices));
        hasEarlierStart = hasEarlierStart || isStart;
    }
    return points;
}

// A formula can connect two prices in a chart by a straight line, with DRAWLINE (start condition, start price, end
// condition, end price, extension). The conditions tell which two days it connects.
void paintConnection (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    auto ends = findPointsToConnect (canvas, drawing);
    if (ends.size() < 2)
        return;

    // A line with an extension goes on to the edge of the chart. No line there is longer than the diagonal.
    const bool hasExtension = drawing.numbers[0] != 0.0;
    if (hasExtension)
    {
        const auto area = canvas.area.toFloat();
        const float diagonal = std::floor (std::hypot (area.getWidth(), area.getHeight()));
        ends[1] = juce::Line<float> (ends[0], ends[1]).getPointAlongLine (diagonal);
    }

    juce::Path path;
    addLine (path, ends);
    strokeDrawing (g, path, drawing);
}

// The formula of an indicator can draw a line in a chart that leads from price to price. It gives a price for each
// bar, such as each day, and a condition: the line leads only to bars that meet it.
void paintPolyline (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    // The line begins at the nearest bar before those on show that meets the condition, if there is one.
    const auto& condition = getCondition (drawing), &prices = getPrices (drawing);
    std::vector<juce::Point<float>> points;
    addIfKnown (points, canvas.getPoint (findBarBefore (canvas.firstBar, condition), prices));
    for (int bar = canvas.firstBar; bar <= canvas.lastBar; ++bar)
        if (Canvas::isTrue (condition, bar))
            addIfKnown (points, canvas.getPoint (bar, prices));

    // It ends at the nearest one after those on show.
    addIfKnown (points, canvas.getPoint (findBarAfter (canvas.lastBar, condition), prices));
    juce::Path path;
    addLine (path, points);
    strokeDrawing (g, path, drawing);
}

// Adds a straight piece to a line in a chart. The line may have gaps: not every
// piece starts where the one before it ends.
void addPiece (juce::Path& line, juce::Point<float> start, juce::Point<float> end)
{
    // A new sub-path leaves a gap.
    if (line.getCurrentPosition() != start)
        line.startNewSubPath (start);
    line.lineTo (end);
}

// Draws what a formula asks for by PARTLINE (condition, price): pieces of a line through the prices of neighbouring
// bars (days, for instance). Each piece leads to a bar that meets the condition, from the bar before it.
void paintParts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    juce::Path line;
    std::optional<juce::Point<float>> pointBefore;
    canvas.forEachBar ([&] (int bar)
    {
        // Where the price of the bar stands in the chart. A bar without a price has no point.
        const auto point = canvas.getPoint (bar, getPrices (drawing));
        if (pointBefore.has_value() && point.has_value() && Canvas::isTrue (getCondition (drawing), bar))
            addPiece (line, *pointBefore, *point);
        pointBefore = point;
    });
    strokeDrawing (g, line, drawing);
}

struct PointPair { juce::Point<float> first, second; };

// The formula of an indicator can fill the space between two prices of each bar, such as each day. This finds the
// points at which both prices of a bar stand in the chart. It gives nothing if one of them is missing.
std::optional<PointPair> getPointPair (const Canvas& canvas, const FormulaDraw& drawing, int bar)
{
    const auto first = canvas.getPoint (bar, drawing.series[priceArgument]);
    const auto second = canvas.getPoint (bar, drawing.series[otherPriceArgument]);
    if (! first.has_value() || ! second.has_value())
        return {};
    return PointPair { *first, *second };
}

// The formula of an indicator can draw sticks in a chart, and chooses how wide they are. 10 is as wide as a candle, by
// which the chart shows the prices of a day. If the formula gives no width, the stick is as wide as a candle, too.
double getStickWidth (const FormulaDraw& sticks, int bar)
{
    // The limit `widest` keeps the number of pixels small enough for an int.
    constexpr double widthOfCandle = 10, notGiven = -1, widest = 10000 * widthOfCandle;
    const auto& widths = sticks.series[3];
    const double width = widths.getValue (bar);

    // Only a width of exactly -1 counts as not given. NOLINTNEXTLINE
    const bool isGiven = ! isMissing (width) && width != notGiven;
    return isGiven ? std::min (width, widest) : widthOfCandle;
}

void paintBox (juce::Graphics& g, juce::Rectangle<int> box, bool isBoxFilled)
{
    const bool hasRoomForOutline = box.getHeight() > 1;
    if (isBoxFilled || ! hasRoomForOutline)
        return g.fillRect (box);
    g.saveState();
    g.setColour (getSkinColour (skin::window::background));
    g.fillRect (box);
    g.restoreState();
    g.drawRect (box);
}

juce::Range<int> getStickPixels (juce::Range<int> candle, double tenthsOfCandle)
{
    const int width = std::max (1, juce::roundToInt (candle.getLength() * tenthsOfCandle / 10.0));
    return juce::Range<int>::withStartAndLength (candle.getStart() + (candle.getLength() - width) / 2, width);
}

// Draws a horizontal line, as thick as the formula's pen. It is what remains of a stick between two equal prices.
void paintFlatStick (juce::Graphics& g, const FormulaDraw& sticks, juce::Range<int> pixels, int y)
{
    const int thickness = juce::roundToInt (getPenThickness (sticks));
    g.fillRect (pixels.getStart(), y - thickness / 2, pixels.getLength(), thickness);
}

// The formula of an indicator can draw sticks in a chart, each between two prices of a bar, such as a day.
// `ends` are the points of both prices. A stick is a thin line, or a box as wide as the formula wants it.
void paintStick (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& sticks, int bar, const PointPair& ends)
{
    constexpr double widthOfThinLine = 1;
    const double width = getStickWidth (sticks, bar);
    const float top = std::min (ends.first.y, ends.second.y), height = std::abs (ends.first.y - ends.second.y);

    // A thin line is one pixel wide. If both prices are equal, its height is 0, and nothing is seen.
    if (width <= widthOfThinLine)
        return g.fillRect (std::floor (ends.first.x), top, 1.0f, height);

    // A box between two equal prices has no height, either, but is drawn as a horizontal line.
    const auto pixels = getStickPixels (canvas.getPixels (bar), width);
    const bool arePricesEqual = height < 0.05f;
    if (arePricesEqual)
        return paintFlatStick (g, sticks, pixels, juce::roundToInt (top));

    // Between very close prices, the box is at least one pixel high.
    const int boxHeight = std::max (1, juce::roundToInt (height));
    paintBox (g, { pixels.getStart(), juce::roundToInt (top), pixels.getLength(), boxHeight }, isFilled (sticks));
}

// A formula can draw sticks into a chart, with STICKLINE (condition, price, other price, width, outline). Each bar that
// meets the condition gets a stick between its two prices. A bar stands for a day, for instance.
void paintSticksBetweenPrices (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        // There are no ends if one of the prices is missing.
        if (const auto ends = getPointPair (canvas, drawing, bar))
            paintStick (g, canvas, drawing, bar, *ends);
    });
}

// Draws what a formula asks for by DRAWTEXT (condition, price, text): it writes the text into the chart at each bar (a
// day, for instance) that meets the condition, at the height of the price.
void paintTexts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto font = makeYaHeiFont (14.0f);
    const auto text = juce::String (drawing.text);
    const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
    const auto& prices = drawing.series[1];
    g.setFont (font);
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        // A text that the edge of the chart would cut moves inside.
        if (const auto point = canvas.getPoint (bar, prices))
            drawText (g, text, canvas.moveIntoPane (box.withCentre (*point)), juce::Justification::centredBottom);
    });
}

// A formula can write numbers into a chart, with DRAWNUMBER (condition, price, number, decimals). Each bar that meets
// the condition gets its number, just above its price. A bar stands for a day, for instance.
void paintNumbers (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto& condition = drawing.series[0], &prices = drawing.series[1], &numbers = drawing.series[2];
    const int decimals = (int) drawing.numbers[0];
    const auto font = makeYaHeiFont (18.0f);
    g.setFont (font);
    canvas.forEachBarMeeting (condition, [&] (int bar)
    {
        const auto pointOfPrice = canvas.getPoint (bar, prices);
        const double number = numbers.getValue (bar);

        // -DBL_MAX stands for a missing number.
        const bool hasNumber = std::abs (number) < DBL_MAX;
        if (! pointOfPrice.has_value() || ! hasNumber)
            return;

        const auto text = formatFixed (number, decimals);
        const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
        const auto boxAbovePrice = box.withCentre (*pointOfPrice).withBottomY (pointOfPrice->y);

        // A text that the edge of the chart would cut moves inside.
        drawText (g, text, canvas.moveIntoPane (boxAbovePrice), juce::Justification::centred);
    });
}

// Draws what a formula asks for by VERTLINE (condition): a line from the top of the chart to its bottom at each bar (a
// day, for instance) that meets the condition.
void paintVerticals (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    juce::Path path;
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        // In the middle of a pixel, the line is sharp. At the edge, it would be spread over two pixels.
        const float x = std::floor (canvas.getX (bar)) + 0.5f;
        path.startNewSubPath (x, (float) canvas.area.getY());
        path.lineTo (x, (float) canvas.area.getBottom());
    });
    strokeDrawing (g, path, drawing);
}

// Fills the area between two lines of a chart. Each pair has a point of the first line, and the point of the second
// line above or below it.
void fillBetween (juce::Graphics& g, const std::vector<PointPair>& pairs)
{
    // A single pair has no area.
    if (pairs.size() < 2)
        return;

    // The outline runs along the first line to the right, and back along the second.
    juce::Path area;
    area.startNewSubPath (pairs.front().first);
    for (const auto& pair : pairs)
        area.lineTo (pair.first);
    for (auto pair = pairs.rbegin(); pair != pairs.rend(); ++pair)
        area.lineTo (pair->second);
    area.closeSubPath();
    g.fillPath (area);
}

// The formula of an indicator can fill the area between two lines in a chart. Both lines have a price at each bar,
// such as each day. The area is filled from each bar that meets a condition back to the bar before it.
void paintRegion (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    std::vector<PointPair> area;
    const auto finishArea = [&] { fillBetween (g, area); area.clear(); };
    canvas.forEachBar ([&] (int bar)
    {
        // If nothing is filled between this bar and the one before, the area ends at the one before.
        const auto prices = getPointPair (canvas, drawing, bar);
        const bool reachesBarBefore = prices.has_value() && Canvas::isTrue (getCondition (drawing), bar);
        if (! reachesBarBefore)
            finishArea();

        // This bar continues the area, or may start another one.
        if (prices.has_value())
            area.push_back (*prices);
    });
    finishArea();
}

PointPair moveSideways (const PointPair& pair, float by) { return { pair.first.translated (by, 0), pair.second.translated (by, 0) }; }

// Fills the area between two prices of neighbouring bars in a chart. A bar stands for a day, for instance.
// Its two prices are given as points in its middle.
void fillBand (juce::Graphics& g, const std::vector<PointPair>& pointsOfBars, float barWidth)
{
    if (pointsOfBars.empty())
        return;

    // At both ends, half a bar is added, so that the area covers the whole width of the bars.
    std::vector<PointPair> corners { moveSideways (pointsOfBars.front(), -barWidth / 2) };
    corners.insert (corners.end(), pointsOfBars.begin(), pointsOfBars.end());
    corners.push_back (moveSideways (pointsOfBars.back(), barWidth / 2));
    fillBetween (g, corners);
}

// A formula can fill areas of a chart with its colour, by DRAWBAND (condition, price, other price). At all bars that
// meet the condition, this fills the area between the two prices. A bar stands for a day, for instance.
void paintBand (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    // Neighbouring bars that meet the condition form a band, which is filled as a whole.
    std::vector<PointPair> band;
    const auto finishBand = [&]
    {
        const float barWidth = canvas.slots.getStep();
        fillBand (g, band, barWidth);
        band.clear();
    };

    canvas.forEachBar ([&] (int bar)
    {
        const auto prices = getPointPair (canvas, drawing, bar);
        const bool belongsToBand = prices.has_value() && Canvas::isTrue (getCondition (drawing), bar);
        if (belongsToBand)
            band.push_back (*prices);
        else
            finishBand();
    });
    finishBand();
}

struct CandleHeights { float open, high, low, close; };              // where its prices stand in the pane

// A candle shows the prices of a day or another period in a chart: a box between the first price (open)
// and the last (close), with thin lines to the highest and the lowest. This paints one. `pixels` are those
// of the box from left to right.
void paintCandle (juce::Graphics& g, juce::Range<int> pixels, const CandleHeights& candle, bool isOutlined)
{
    const float top = std::round (std::min (candle.open, candle.close)), bottom = std::round (std::max (candle.open, candle.close));
    const float highest = std::round (candle.high), lowest = std::round (candle.low);

    // The thin lines.
    const float middle = (float) (pixels.getStart() + pixels.getLength() / 2);
    g.fillRect (middle, highest, 1.0f, top - highest);
    g.fillRect (middle, bottom, 1.0f, lowest - bottom);

    // The box. If open and close are equal, it is still visible.
    const juce::Rectangle<float> box ((float) pixels.getStart(), top, (float) pixels.getLength(), std::max (bottom - top, 1.0f));
    const bool hasRoomForOutline = box.getHeight() > 1 && box.getWidth() > 2;
    if (isOutlined && hasRoomForOutline)
        g.drawRect (box);
    else
        g.fillRect (box);
}

// A chart shows the prices of each day, or of another period, as a candle: the first price (open), the
// highest, the lowest and the last (close). The formula of an indicator can draw candles of its own,
// from prices that it has computed.
void paintCandles (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto& opens = drawing.series[0], &highs = drawing.series[1], &lows = drawing.series[2], &closes = drawing.series[3];

    // An opening price of 0 means that there is no candle. So these prices are also the condition, as 0 is false.
    const auto& hasCandle = opens;
    canvas.forEachBarMeeting (hasCandle, [&] (int bar)
    {
        const auto open = canvas.getPoint (bar, opens), high = canvas.getPoint (bar, highs);
        const auto low = canvas.getPoint (bar, lows), close = canvas.getPoint (bar, closes);
        if (! open.has_value() || ! high.has_value() || ! low.has_value() || ! close.has_value())
            return;

        // Its colour and outline tell whether the price fell in the chart's own candle at the same place.
        const bool isChartCandleFalling = canvas.isFalling (bar);
        g.setColour (getSkinColour (isChartCandleFalling ? skin::kline::fallingCandle : skin::kline::risingCandle));
        paintCandle (g, canvas.getPixels (bar), { open->y, high->y, low->y, close->y }, canvas.candleStyles.isOutlined (isChartCandleFalling));
    });
}

// A half-transparent colour, which a formula gives as the number 0xRRGGBB.
juce::Colour getBackgroundColour (double rgb) { return juce::Colour (0xff000000 | ((uint32_t) std::max (0.0, rgb) & 0xffffff)).withAlpha (0.5f); }

// The colour with which a gradient starts. A formula gives one for all bars, or one for each.
juce::Colour getStartColour (const FormulaDraw& drawing, int bar)
{
    const auto& coloursOfBars = drawing.series[1];
    return getBackgroundColour (coloursOfBars.isValid() ? coloursOfBars.getValue (bar) : drawing.numbers[0]);
}

// The colour with which a gradient ends. A formula gives one for all bars.
juce::Colour getEndColour (const FormulaDraw& drawing) { return getBackgroundColour (drawing.numbers[1]); }

// A formula can fill the background of a chart with a colour gradient, with DRAWGBK (condition, start colour, end
// colour, direction). The background is filled if the first bar on show, such as a day, meets the condition.
void paintBackground (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    if (! Canvas::isTrue (getCondition (drawing), canvas.firstBar))
        return;

    // `numbers` holds the arguments after the condition: start colour, end colour and direction. The direction 0 leads
    // from left to right, and any other from top to bottom.
    const bool isHorizontal = drawing.numbers[2] == 0.0;
    const auto area = canvas.area.toFloat();
    const auto start = area.getTopLeft(), end = isHorizontal ? area.getTopRight() : area.getBottomLeft();

    // A formula can give each bar another start colour. The colour of the first bar on show is used.
    const auto startColour = getStartColour (drawing, canvas.firstBar), endColour = getEndColour (drawing);
    g.setGradientFill ({ startColour, start, endColour, end, /*isRadial*/ false });
    g.fillRect (canvas.area);
}

// PLANELINEEX gives places in thousandths of the pane, from 0 to 999. A place is the end of its thousandth, so 999 is the edge of the pane.
int thousandthToPixels (double thousandth, int length)
{
    const double limited = std::clamp (thousandth, -1000.0, 2000.0);             // far outside the pane, all places are alike
    return (int) ((limited + 1) * length / 1000);
}

// A formula can draw a horizontal line at a fixed place in a chart, with PLANELINEEX (condition, start, end, height).
// All three places are thousandths: start and end of the chart's width, from the left, and height from the bottom.
void paintPlaneLine (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    // Condition, start and end have a value for each bar, such as a day. Only those of the first bar on show count.
    const int firstBar = canvas.firstBar;
    if (isHidden (drawing) || ! Canvas::isTrue (getCondition (drawing), firstBar))
        return;
    const double start = drawing.series[1].getValue (firstBar), end = drawing.series[2].getValue (firstBar), height = drawing.numbers[0];

    // Turn the thousandths into pixels. On the screen, y grows downwards.
    const auto area = canvas.area;
    const int startX = area.getX() + thousandthToPixels (start, area.getWidth());
    const int endX = area.getX() + thousandthToPixels (end, area.getWidth());
    const int y = area.getBottom() - thousandthToPixels (height, area.getHeight());

    // The end may also be to the left of the start.
    const float top = (float) y - std::floor (drawing.thickness / 2);
    g.fillRect ((float) std::min (startX, endX), top, (float) std::abs (endX - startX), drawing.thickness);
}

// Formulas draw sloping lines by DRAWSL (condition, price, slope, length, direction). This finds the length of the one
// that starts at a bar. It is measured in bars, each of which is a day, for instance.
float getSlopeLength (const Canvas& canvas, const FormulaDraw& drawing, int bar)
{
    const auto& lengths = drawing.series[3];
    const double length = lengths.getValue (bar);

    // If the formula gives no length, the line is as long as the chart is wide.
    const float barsAcrossChart = (float) canvas.area.getWidth() / canvas.slots.getStep();
    return length > 0 ? (float) length : barsAcrossChart;
}

// The formula of an indicator can draw sloping lines in a chart. This adds one, which starts at the price of a
// bar, such as a day, and is numBars long. It runs to the right or, if numBars is below 0, to the left.
void addSlope (juce::Path& path, const Canvas& canvas, const FormulaDraw& drawing, int bar, float numBars)
{
    const auto& slopes = drawing.series[2];
    const double price = getPrices (drawing).getValue (bar), risePerBar = slopes.getValue (bar);
    const auto start = canvas.getPoint (bar, price);
    if (! start.has_value() || isMissing (risePerBar))
        return;

    // getStep() is the distance between two neighbouring bars in pixels.
    const double priceAtEnd = price + numBars * risePerBar;
    path.startNewSubPath (*start);
    path.lineTo (start->x + numBars * canvas.slots.getStep(), canvas.getY (priceAtEnd));
}

// The formula of an indicator can draw sloping lines in a chart. They start at the price of each bar, such as a day,
// that meets a condition, and run to the left, to the right, or both.
void paintSlopes (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    // The formula gives the direction as a number. Any other one means: to the right.
    enum { left = 1, leftAndRight = 2 };
    const int direction = (int) drawing.numbers[0];
    const bool runsLeft = direction == left || direction == leftAndRight, runsRight = direction != left;
    juce::Path path;
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        const float length = getSlopeLength (canvas, drawing, bar);
        if (runsLeft)
            addSlope (path, canvas, drawing, bar, -length);
        if (runsRight)
            addSlope (path, canvas, drawing, bar, length);
    });
    strokeDrawing (g, path, drawing);
}

struct DrawingPainter { int drawCode; void (*paint) (juce::Graphics&, const Canvas&, const FormulaDraw&); };

using namespace draw_codes;
constexpr DrawingPainter painters[] {
    { icons, paintIcons },     { connection, paintConnection }, { polyline, paintPolyline },       { sticks, paintSticksBetweenPrices },
    { texts, paintTexts },     { numbers, paintNumbers },       { verticalLines, paintVerticals }, { partLines, paintParts },
    { region, paintRegion },   { dottedRegion, paintRegion },   { candles, paintCandles },         { background, paintBackground },
    { slopes, paintSlopes },   { planeLine, paintPlaneLine },   { band, paintBand }
};
}

// Paints something that an indicator's formula draws into the chart besides lines, such as an icon or a text.
void paintDrawing (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaDraw& drawing, juce::Colour colour)
{
    // Each kind of drawing has its own function. Kinds that charts don't show have none.
    const auto* painter = findRow (painters, &DrawingPainter::drawCode, drawing.drawCode);
    if (painter == nullptr)
        return;
    g.setColour (colour);
    painter->paint (g, canvas, drawing);
}
