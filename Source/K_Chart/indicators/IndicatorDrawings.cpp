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

// Where the top left corner of an icon belongs. A formula asks for a place by ALIGN1 to ALIGN5. Without ALIGN, the alignment is 0.
juce::Point<float> findIconCorner (juce::Point<float> price, int alignment, float size, juce::Rectangle<float> pane)
{
    const float centredX = price.x - size / 2;
    switch (alignment)
    {
        case 0:  return { centredX, price.y - size / 2 };                        // centred on the price
        case 1:  return { centredX, price.y - size };                            // above the price
        case 2:  return price;                                                   // to the right, below the price
        case 3:  return { price.x, pane.getCentreY() - size / 2 };               // in the middle of the pane
        case 4:  return { price.x, pane.getY() };                                // at the top of the pane
        case 5:  return { price.x, pane.getBottom() - size };                    // at the bottom of the pane
        default: return { centredX, price.y };                                   // below the price
    }
}

// The picture of an icon that a formula chooses by its number: 1, 2 ... An unknown number has no picture.
juce::Image getIcon (int number)
{
    const auto allIcons = getEmbeddedImage (iconSheetPicture);                   // side by side, each a square
    const int size = allIcons.getHeight();
    const bool exists = number >= 1 && number * size <= allIcons.getWidth();
    return exists ? cutPicture (allIcons, { (number - 1) * size, 0, size, size }) : juce::Image();
}

// Draws an icon for each bar that meets a condition.
void paintIcons (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto icon = getIcon ((int) drawing.numbers[0]);
    if (icon.isNull())
        return;
    g.setOpacity (1.0f);
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        const auto price = canvas.getPoint (bar, getPrices (drawing));
        if (! price.has_value())
            return;
        const auto corner = findIconCorner (*price, getAlignment (drawing), (float) icon.getHeight(), canvas.area.toFloat());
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

// An indicator's formula marks some bars of a chart (days, for instance) as starts of a line, and some as ends. A
// straight line will connect the first two marked bars on show, even if both are starts or both are ends. This returns
// their points.
std::vector<juce::Point<float>> findPointsToConnect (const Canvas& canvas, const FormulaDraw& line)
{
    std::vector<juce::Point<float>> points;
    bool hasEarlierStart = findBarBefore (canvas.firstBar, getCondition (line)) >= 0;
    for (int bar = canvas.firstBar; bar <= canvas.lastBar && points.size() < 2; ++bar)
    {
        // An end counts only if an earlier bar is a start, on show or not.
        const bool isStart = Canvas::isTrue (getCondition (line), bar);
        const bool isEnd = hasEarlierStart && Canvas::isTrue (getEndCondition (line), bar);
        if (isEnd)
            addIfKnown (points, canvas.getPoint (bar, getEndPrices (line)));
        else if (isStart)
            addIfKnown (points, canvas.getPoint (bar, getPrices (line)));
        hasEarlierStart = hasEarlierStart || isStart;
    }
    return points;
}

// DRAWLINE (start condition, start price, end condition, end price, whether the line goes on beyond its end)
void paintConnection (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    auto ends = findPointsToConnect (canvas, drawing);
    if (ends.size() < 2)
        return;
    const bool goesOnBeyondEnd = drawing.numbers[0] != 0.0;
    if (goesOnBeyondEnd)
    {
        const auto area = canvas.area.toFloat();
        const float diagonal = std::floor (std::hypot (area.getWidth(), area.getHeight()));
        ends[1] = juce::Line<float> (ends[0], ends[1]).getPointAlongLine (diagonal);
    }
    juce::Path path;
    addLine (path, ends);
    strokeDrawing (g, path, drawing);
}

// Draws a line through the prices of all bars that meet a condition, also to the nearest such bars on both sides of the pane.
void paintPolyline (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto& condition = getCondition (drawing), &prices = getPrices (drawing);
    std::vector<juce::Point<float>> points;
    addIfKnown (points, canvas.getPoint (findBarBefore (canvas.firstBar, condition), prices));
    for (int bar = canvas.firstBar; bar <= canvas.lastBar; ++bar)
        if (Canvas::isTrue (condition, bar))
            addIfKnown (points, canvas.getPoint (bar, prices));
    addIfKnown (points, canvas.getPoint (findBarAfter (canvas.lastBar, condition), prices));
    juce::Path path;
    addLine (path, points);
    strokeDrawing (g, path, drawing);
}

// Adds a piece to a line, after a gap if the piece doesn't start where the line ends.
void addPiece (juce::Path& line, juce::Point<float> start, juce::Point<float> end)
{
    if (line.getCurrentPosition() != start)
        line.startNewSubPath (start);
    line.lineTo (end);
}

// Draws a line to the price of each bar that meets a condition, from the price of the bar before it.
void paintParts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    juce::Path line;
    std::optional<juce::Point<float>> priceBefore;
    canvas.forEachBar ([&] (int bar)
    {
        const auto price = canvas.getPoint (bar, getPrices (drawing));
        if (priceBefore.has_value() && price.has_value() && Canvas::isTrue (getCondition (drawing), bar))
            addPiece (line, *priceBefore, *price);
        priceBefore = price;
    });
    strokeDrawing (g, line, drawing);
}

struct PointPair { juce::Point<float> first, second; };

// The points at which two prices of a bar stand in the pane. The space between them will be filled. None: one of the prices is missing.
std::optional<PointPair> getPointPair (const Canvas& canvas, const FormulaDraw& drawing, int bar)
{
    const auto first = canvas.getPoint (bar, drawing.series[priceArgument]), second = canvas.getPoint (bar, drawing.series[otherPriceArgument]);
    if (! first.has_value() || ! second.has_value())
        return {};
    return PointPair { *first, *second };
}

// How wide a stick is: 10 is as wide as a candle. If the formula gives no width, the stick is as wide as a candle, too.
double getStickWidth (const FormulaDraw& sticks, int bar)
{
    constexpr double widthOfCandle = 10, notGiven = -1, widest = 10000 * widthOfCandle;
    const auto& widths = sticks.series[3];
    const double width = widths.getValue (bar);
    const bool isGiven = ! isMissing (width) && width != notGiven;               // NOLINT: exactly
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

// Draws a stick between two prices of each bar that meets a condition.
void paintSticksBetweenPrices (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        if (const auto ends = getPointPair (canvas, drawing, bar))
            paintStick (g, canvas, drawing, bar, *ends);
    });
}

// DRAWTEXT (condition, price, text) writes the text at the price of each bar that meets the condition.
void paintTexts (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto font = makeYaHeiFont (14.0f);
    const auto text = juce::String (drawing.text);
    const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
    g.setFont (font);
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        if (const auto price = canvas.getPoint (bar, drawing.series[1]))
            drawText (g, text, canvas.moveIntoPane (box.withCentre (*price)), juce::Justification::centredBottom);
    });
}

// DRAWNUMBER (condition, price, number, decimals) writes the number above the price.
void paintNumbers (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto& condition = drawing.series[0], &prices = drawing.series[1], &numbers = drawing.series[2];
    const int decimals = (int) drawing.numbers[0];
    const auto font = makeYaHeiFont (18.0f);
    g.setFont (font);
    canvas.forEachBarMeeting (condition, [&] (int bar)
    {
        const auto price = canvas.getPoint (bar, prices);
        const double number = numbers.getValue (bar);
        const bool hasNumber = std::abs (number) < DBL_MAX;
        if (! price.has_value() || ! hasNumber)
            return;
        const auto text = formatFixed (number, decimals);
        const juce::Rectangle<float> box ((float) getTextWidth (font, text), font.getHeight());
        const auto boxAbovePrice = box.withCentre (*price).withBottomY (price->y);
        drawText (g, text, canvas.moveIntoPane (boxAbovePrice), juce::Justification::centred);
    });
}

// VERTLINE (condition) draws a line from the top of the pane to its bottom.
void paintVerticals (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    juce::Path path;
    canvas.forEachBarMeeting (getCondition (drawing), [&] (int bar)
    {
        const float x = std::floor (canvas.getX (bar)) + 0.5f;                   // the middle of a pixel, so that the line is sharp
        path.startNewSubPath (x, (float) canvas.area.getY());
        path.lineTo (x, (float) canvas.area.getBottom());
    });
    strokeDrawing (g, path, drawing);
}

// Fills the area between two lines, which have a point for each pair. A single pair has no area.
void fillBetween (juce::Graphics& g, const std::vector<PointPair>& pairs)
{
    if (pairs.size() < 2)
        return;
    juce::Path area;                                     // its outline runs along the first line to the right, and back along the second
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

// Fills the area between the two prices of neighbouring bars, over the whole width of these bars.
void fillBand (juce::Graphics& g, const std::vector<PointPair>& bars, float barWidth)
{
    if (bars.empty())
        return;
    std::vector<PointPair> corners { moveSideways (bars.front(), -barWidth / 2) };
    corners.insert (corners.end(), bars.begin(), bars.end());
    corners.push_back (moveSideways (bars.back(), barWidth / 2));
    fillBetween (g, corners);
}

// Fills the area between two prices at all bars that meet a condition.
void paintBand (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    std::vector<PointPair> band;
    const auto finishBand = [&] { fillBand (g, band, canvas.slots.getStep()); band.clear(); };
    canvas.forEachBar ([&] (int bar)
    {
        const auto prices = getPointPair (canvas, drawing, bar);
        if (prices.has_value() && Canvas::isTrue (getCondition (drawing), bar))
            band.push_back (*prices);
        else
            finishBand();
    });
    finishBand();
}

struct CandleHeights { float open, high, low, close; };              // where its prices stand in the pane

// Paints a candle: a box between the opening and the closing price, with thin lines to the highest and the lowest price.
void paintCandle (juce::Graphics& g, juce::Range<int> pixels, const CandleHeights& candle, bool isOutlined)
{
    const float top = std::round (std::min (candle.open, candle.close)), bottom = std::round (std::max (candle.open, candle.close));
    const float highest = std::round (candle.high), lowest = std::round (candle.low);
    const float middle = (float) (pixels.getStart() + pixels.getLength() / 2);
    g.fillRect (middle, highest, 1.0f, top - highest);
    g.fillRect (middle, bottom, 1.0f, lowest - bottom);
    const juce::Rectangle<float> box ((float) pixels.getStart(), top, (float) pixels.getLength(), std::max (bottom - top, 1.0f));
    const bool hasRoomForOutline = box.getHeight() > 1 && box.getWidth() > 2;
    if (isOutlined && hasRoomForOutline)
        g.drawRect (box);
    else
        g.fillRect (box);
}

// Draws candles from prices that a formula has computed. Each has the colour of the chart's own candle at the same place.
void paintCandles (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    const auto& opens = drawing.series[0], &highs = drawing.series[1], &lows = drawing.series[2], &closes = drawing.series[3];
    const auto& hasCandle = opens;                       // an opening price of 0 means that there is no candle
    canvas.forEachBarMeeting (hasCandle, [&] (int bar)
    {
        const auto open = canvas.getPoint (bar, opens), high = canvas.getPoint (bar, highs);
        const auto low = canvas.getPoint (bar, lows), close = canvas.getPoint (bar, closes);
        if (! open.has_value() || ! high.has_value() || ! low.has_value() || ! close.has_value())
            return;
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

// How many bars long a sloping line is. If the formula gives no length, the line is as long as the chart is wide.
float getSlopeLength (const Canvas& canvas, const FormulaDraw& drawing, int bar)
{
    const auto& lengths = drawing.series[3];
    const double length = lengths.getValue (bar);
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

// Draws sloping lines from the price of each bar that meets a condition: to the left, to the right, or both.
void paintSlopes (juce::Graphics& g, const Canvas& canvas, const FormulaDraw& drawing)
{
    enum { left = 1, leftAndRight = 2 };                 // any other number: right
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

// Paints what one drawing function of an indicator's formula asks for, such as DRAWICON or STICKLINE. Charts don't show all kinds of drawings.
void paintDrawing (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaDraw& drawing, juce::Colour colour)
{
    const auto* painter = findRow (painters, &DrawingPainter::drawCode, drawing.drawCode);
    if (painter == nullptr)
        return;
    g.setColour (colour);
    painter->paint (g, canvas, drawing);
}
