#include "minute/PaneAxes.h"

#include "widgets/SkinColourIds.h"

namespace
{
constexpr int halfTextHeight = 7;
constexpr int leastHeightWithMarks = 21;                                         // of a price axis

int getTextColour (double y, double middle)
{
    if (y == middle)
        return skin::minute::flat;
    return y < middle ? skin::minute::rise : skin::minute::fall;
}

// A mark of a price axis. At the edges of the axis, the text moves inside and there is no line.
AxisMark makeMark (double y, int height, const juce::String& text)
{
    const double middle = height / 2.0, yInside = juce::jlimit<double> (halfTextHeight, height - halfTextHeight, y);
    const bool isAtEdge = y <= 0 || y >= height;
    return { .position = yInside, .text = text, .drawLine = ! isAtEdge, .dashed = y != middle, .colourId = getTextColour (y, middle) };
}

// Makes the marks of the scale beside a chart: one in the middle, and others at even distances above and below it.
// For each mark, makeText (y) writes the value that belongs to its height.
template <typename MakeText> std::vector<AxisMark> makeEvenMarks (const ValueRange& range, int height, int intervals, MakeText makeText)
{
    // Without a range, there are no values to write.
    if (! range.isSet() || height < leastHeightWithMarks)
        return {};
    const double middle = height / 2.0;
    std::vector<AxisMark> marks { makeMark (middle, height, makeText (middle)) };
    for (int i = 1; i <= intervals / 2; ++i)
    {
        const double distance = i * height / (double) intervals;
        for (const double y : { middle - distance, middle + distance })
            marks.push_back (makeMark (y, height, makeText (y)));
    }
    return marks;
}
}

// Shows the days that the data have now. Without data, the axis has the times of one day, but no date.
void XCoordinate::refreshDates()
{
    dates.clear();
    for (const auto& [date, minutes] : data.getShownDays())
        dates.push_back (date);
    if (dates.empty())
        dates.push_back (noDate);
    updateScale();
}

// The changes from the previous close, such as 0.1 for a rise by 10 percent.
static ValueRange toChanges (const ValueRange& prices, double previousClose)
{
    if (! prices.isSet())
        return {};
    return { .max = prices.max / previousClose - 1, .min = prices.min / previousClose - 1 };
}

// Finds the range of the percentages beside a chart. They say how far a price is from the previous close, the last
// price of the day before. The range must have room for the price line, and for all other lines in the same picture.
void MainPercentY::computeRange()
{
    // `rangesOfLines` already has the prices of all other lines, each with the previous close of its own share. Add the
    // prices of the price line.
    const double previousClose = data.getPreviousClose();
    rangesOfLines.setRange (CalcMaxMinValue::mainSecurity, getPriceRange(), previousClose);

    // Find the highest and the lowest price of all lines. The prices of other shares are converted to the level of
    // this share: with a previous close of 10 here, another share that has risen by 10 percent counts as 11.
    const auto comparablePrices = rangesOfLines.getRange();

    // Turn both prices into percentages: 11 becomes 10 percent.
    showRange (toChanges (comparablePrices, previousClose));
}

// Finds the range of prices for the scale beside a chart. If the price has hardly moved, the range is made wider:
// otherwise, several marks of the scale would show the same price.
ValueRange MainPercentY::getPriceRange() const
{
    const auto prices = data.getRange();
    const int intervals = countIntervals();
    if (! prices.isSet() || intervals <= 0)
        return prices;

    // If prices have two decimals, for instance, the smallest step from one to the next is 0.01.
    const double smallestStep = std::pow (10.0, -data.getDecimals()), stepBetweenMarks = (prices.max - prices.min) / intervals;
    if (stepBetweenMarks >= smallestStep)
        return prices;

    // The last price of the day before (`previousClose`) stays in the middle.
    const double middle = data.getPreviousClose(), distance = intervals * smallestStep / 2;
    return { .max = middle + distance, .min = middle - distance };
}

// Writes the changes in percent. They have no sign, as their colours tell rises from falls.
void MainPercentY::buildMarks()
{
    marks = makeEvenMarks (range, getHeight(), countIntervals(), [this] (double y) { return formatFixed (std::abs (valueAtY (y)) * 100, 2) + "%"; });
}

// Securities are compared by their change from their own previous close. While that is unknown, nothing is drawn.
double MainPercentY::yOfPrice (double previousClose, double price) const
{
    return previousClose > 0 ? yInsideFrame ((price - previousClose) / previousClose) : notDrawn;
}

void MainPercentY::showValueAt (double y) { showLabel (y, formatFixed (valueAtY (y) * 100, 2) + "%"); }

// Shows the prices that belong to the changes at the other side of the pane.
void MainNumberY::computeRange() { showRange (percentAxis.getRange().toPrices (data.getPreviousClose())); }

void MainNumberY::buildMarks()
{
    marks = makeEvenMarks (range, getHeight(), countIntervals(), [this] (double y) { return format (valueAtY (y)); });
}

void MainNumberY::showValueAt (double y) { showLabel (y, format (valueAtY (y))); }

// Writes a price for the scale beside a chart. An index, which sums up the prices of many shares, is written without
// decimals, unless two marks of the scale would then show the same number.
juce::String MainNumberY::format (double price) const
{
    // Whole numbers are enough if the marks are at least 1 apart.
    const bool areMarksFarApart = range.max - range.min >= countIntervals();
    const bool isWholeNumber = data.getInfo().isIndex() && areMarksFarApart;
    return formatFixed (price, isWholeNumber ? 0 : data.getDecimals());
}

// The range of the indicator's values, with some pixels left free above the highest value.
void FormulaNumberY::computeRange()
{
    constexpr int freePixels = 20;
    const int heightOfValues = getHeight() - freePixels;
    const auto& values = data.getRange();
    if (! values.isSet() || heightOfValues <= 0)
        return showRange ({});
    const double stretch = getHeight() / (double) heightOfValues;
    showRange ({ .max = stretch * (values.max - values.min) + values.min, .min = values.min });
}

// Values above a million are written in a larger unit, so that six digits stay. The lowest mark names the unit, such as X1000.
void FormulaNumberY::buildMarks()
{
    marks.clear();
    unit = 1;
    if (! range.isSet())
        return;
    const double largest = std::max (range.max, -range.min);
    if (largest > 1e6)
    {
        const int numDigits = (int) std::log10 (largest) + 1;
        unit = std::pow (10.0, numDigits - 6);
        marks.push_back ({ .position = (double) getHeight() - halfTextHeight, .text = "X" + juce::String ((int64_t) unit),
                           .drawLine = false, .colourId = skin::minute::axisText });
    }
    const int intervals = countIntervals();
    for (int i = 1; i < intervals; ++i)
    {
        const double y = getHeight() - i * getHeight() / (double) intervals;
        marks.push_back ({ .position = y, .text = format (valueAtY (y)), .dashed = true, .colourId = skin::minute::axisText });
    }
}

void FormulaNumberY::showValueAt (double y) { showLabel (y, format (valueAtY (y))); }
