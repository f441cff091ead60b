#include "minute/PaneAxes.h"

#include "QZ_Common/Text.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int halfText = 7;                                                      // half the height of a mark's text
constexpr int headRoom = 20;                                                     // over the highest value of an indicator
constexpr int leastHeight = 21;                                                  // of a price axis with marks

// From the middle up and down, as far as the edges.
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

// Rising prices stand above the middle, falling ones below. At the edges the text stands inside, without a line.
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

void XCoordinate::refreshDates()
{
    dates.clear();
    for (const auto& [date, minutes] : data.getShownDays())
        dates.push_back (date);
    if (dates.empty())
        dates.push_back (0);
    updateScale();
}

void MainPercentY::computeRange()
{
    auto prices = data.getRange();
    const double base = data.getPreviousClose();
    const int intervals = countIntervals();
    const double leastStep = std::pow (10.0, -data.getDecimals());               // no two marks show the same price
    if (prices.isSet() && intervals > 0 && (prices.max - prices.min) / intervals < leastStep)
        prices = { base + intervals * leastStep / 2, base - intervals * leastStep / 2 };
    ranges.setRange ({}, prices, base);

    const auto all = ranges.getRange();
    range = all.isSet() ? ValueRange { all.max / base - 1, all.min / base - 1 } : ValueRange();
    buildMarks();
    repaint();
}

void MainPercentY::buildMarks()
{
    marks.clear();
    if (range.isSet())
        marks = makeEvenMarks (getHeight(), countIntervals(), [this] (double y) { return formatFixed (std::abs (valueAtY (y)) * 100, 2) + "%"; });
}

double MainPercentY::yOfPrice (double base, double price) const
{
    return yOfLine ((price - base) / base);
}

void MainPercentY::showValueAt (double y) { showLabel (y, formatFixed (valueAtY (y) * 100, 2) + "%"); }

void MainNumberY::computeRange()
{
    const auto& changes = percentAxis.getRange();
    const double base = data.getPreviousClose();
    range = changes.isSet() ? ValueRange { (changes.max + 1) * base, (changes.min + 1) * base } : ValueRange();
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
    const bool isWhole = data.getInfo().isIndex() && range.max - range.min >= countIntervals();
    return formatFixed (price, isWhole ? 0 : data.getDecimals());
}

void FormulaNumberY::computeRange()
{
    const auto& values = data.getRange();
    range = {};
    if (values.isSet() && getHeight() > headRoom)
        range = { getHeight() / (double) (getHeight() - headRoom) * (values.max - values.min) + values.min, values.min };
    buildMarks();
    repaint();
}

void FormulaNumberY::buildMarks()
{
    marks.clear();
    scale = 1;
    if (! range.isSet())
        return;

    const auto add = [this] (double y, const juce::String& text, bool drawLine)
    {
        marks.push_back ({ y, 0, text, drawLine, true, skin::minute::axisText });
    };
    if (const double largest = std::max (range.max, -range.min); largest > 1e6)
    {
        scale = std::pow (10.0, (int) std::log10 (largest) - 5);
        add (getHeight() - halfText, "X" + juce::String ((int64_t) scale), false);
    }
    const int intervals = countIntervals();
    for (int i = 1; i < intervals; ++i)
    {
        const double y = getHeight() - i * getHeight() / (double) intervals;
        add (y, format (valueAtY (y)), true);
    }
}

void FormulaNumberY::showValueAt (double y) { showLabel (y, format (valueAtY (y))); }

juce::String FormulaNumberY::format (double value) const
{
    const auto& name = data.getName();
    const bool isWhole = name == "VOL" || name == "CJE" || name == "FIFLOW";
    return formatFixed (value / scale, isWhole ? 0 : name == "MACD" ? 3 : 2);
}
