#include "minute/PaneAxes.h"

#include "QZ_Common/Text.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int halfText = 7;                                                      // half the height of a mark's text
constexpr int headRoom = 20;                                                     // over the highest value of an indicator
constexpr int leastHeight = 21;                                                  // of a price axis with marks

// Places at even distances, from the middle of the axis up and down as far as its edges.
std::vector<double> findEvenPlaces (int height, int intervals)
{
    const double middle = height / 2.0;
    std::vector<double> places { middle };
    for (int i = 1; i <= intervals / 2; ++i)
    {
        const double distance = i * height / (double) intervals;
        places.push_back (middle - distance);
        places.push_back (middle + distance);
    }
    return places;
}

// Risen prices stand above the middle of the axis, fallen ones below. At the edges, the text stands inside and has no line.
AxisMark makeMark (double y, int height, const juce::String& text)
{
    const double middle = height / 2.0;
    if (y <= 0)
        return { .position = halfText, .text = text, .drawLine = false, .colourId = skin::minute::rise };
    if (y >= height)
        return { .position = (double) height - halfText, .text = text, .drawLine = false, .colourId = skin::minute::fall };
    if (y < middle)
        return { .position = y, .text = text, .dashed = true, .colourId = skin::minute::rise };
    if (y > middle)
        return { .position = y, .text = text, .dashed = true, .colourId = skin::minute::fall };
    return { .position = y, .text = text, .colourId = skin::minute::flat };
}

// The marks of a price axis, at even distances. makeText (y) writes the price that belongs to a place.
template <typename MakeText> std::vector<AxisMark> makeEvenMarks (int height, int intervals, MakeText makeText)
{
    if (height < leastHeight)
        return {};

    std::vector<AxisMark> marks;
    for (const double y : findEvenPlaces (height, intervals))
        marks.push_back (makeMark (y, height, makeText (y)));
    return marks;
}
}

// Takes over the days that the data have now.
void XCoordinate::refreshDates()
{
    dates.clear();
    for (const auto& [date, minutes] : data.getShownDays())
        dates.push_back (date);
    if (dates.empty())
        dates.push_back (0);                             // without data, the axis has the times of one day, but no date
    updateScale();
}

// The axis shows changes from the previous close. It reaches as far as the security's prices and all that is drawn over them.
void MainPercentY::computeRange()
{
    auto prices = data.getRange();
    const double previousClose = data.getPreviousClose();
    const int intervals = countIntervals();

    // On a quiet day, the range is made wider, so that no two marks show the same price.
    const double smallestStep = std::pow (10.0, -data.getDecimals());
    if (prices.isSet() && intervals > 0 && (prices.max - prices.min) / intervals < smallestStep)
        prices = { previousClose + intervals * smallestStep / 2, previousClose - intervals * smallestStep / 2 };
    ranges.setRange (CalcMaxMinValue::mainSecurity, prices, previousClose);

    const auto all = ranges.getRange();
    range = all.isSet() ? ValueRange { all.max / previousClose - 1, all.min / previousClose - 1 } : ValueRange();
    buildMarks();
    repaint();
}

void MainPercentY::buildMarks()
{
    marks.clear();
    if (range.isSet())
        marks = makeEvenMarks (getHeight(), countIntervals(), [this] (double y) { return formatFixed (std::abs (valueAtY (y)) * 100, 2) + "%"; });
}

double MainPercentY::yOfPrice (double previousClose, double price) const
{
    const double change = (price - previousClose) / previousClose;
    return yInsideFrame (change);
}

void MainPercentY::showValueAt (double y) { showLabel (y, formatFixed (valueAtY (y) * 100, 2) + "%"); }

// The price axis shows the same range as the axis of changes at the other side of the pane.
void MainNumberY::computeRange()
{
    const auto& changes = percentAxis.getRange();
    const double previousClose = data.getPreviousClose();
    range = changes.isSet() ? ValueRange { (changes.max + 1) * previousClose, (changes.min + 1) * previousClose } : ValueRange();
    buildMarks();
    repaint();
}

void MainNumberY::buildMarks()
{
    marks.clear();
    if (range.isSet())
        marks = makeEvenMarks (getHeight(), countIntervals(), [this] (double y) { return format (valueAtY (y)); });
}

void MainNumberY::showValueAt (double y) { showLabel (y, format (valueAtY (y))); }

// An index has whole numbers, unless two marks would show the same one.
juce::String MainNumberY::format (double price) const
{
    const bool areMarksFarApart = range.max - range.min >= countIntervals();
    const bool isWholeNumber = data.getInfo().isIndex() && areMarksFarApart;
    return formatFixed (price, isWholeNumber ? 0 : data.getDecimals());
}

// The range of the indicator's values, with some pixels left free above the highest one.
void FormulaNumberY::computeRange()
{
    const auto& values = data.getRange();
    range = {};
    if (values.isSet() && getHeight() > headRoom)
        range = { getHeight() / (double) (getHeight() - headRoom) * (values.max - values.min) + values.min, values.min };
    buildMarks();
    repaint();
}

// Numbers above a million are shown divided by a power of ten, such as 1000. The lowest mark names it: X1000.
void FormulaNumberY::buildMarks()
{
    marks.clear();
    divisor = 1;
    if (! range.isSet())
        return;

    if (const double largest = std::max (range.max, -range.min); largest > 1e6)
    {
        divisor = std::pow (10.0, (int) std::log10 (largest) - 5);               // so that six digits stay
        marks.push_back ({ .position = (double) getHeight() - halfText, .text = "X" + juce::String ((int64_t) divisor),
                           .drawLine = false, .dashed = true, .colourId = skin::minute::axisText });
    }
    const int intervals = countIntervals();
    for (int i = 1; i < intervals; ++i)
    {
        const double y = getHeight() - i * getHeight() / (double) intervals;
        marks.push_back ({ .position = y, .text = format (valueAtY (y)), .dashed = true, .colourId = skin::minute::axisText });
    }
}

void FormulaNumberY::showValueAt (double y) { showLabel (y, format (valueAtY (y))); }

// Volumes and amounts are whole numbers.
juce::String FormulaNumberY::format (double value) const
{
    const auto& name = data.getName();
    int decimals = 2;
    if (name == volumeIndicator || name == amountIndicator || name == fundFlowIndicator)
        decimals = 0;
    else if (name == macdIndicator)
        decimals = 3;
    return formatFixed (value / divisor, decimals);
}
