#include "K_Chart/pane/AxisTicks.h"

#include "QZ_Common/Text.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int maximumTicks = 100, percentDecimals = 2;
constexpr double tickDistance = 32, labelDistance = 16;  // pixels, at least
constexpr double firstNumberWithUnit = 100000;

double getPlaceOfSecondDigit (double value) { return std::pow (10.0, std::floor (std::log10 (value)) - 1); }     // 100 for 4321

// "X1000", "X10万" or "X1亿": the labels above and below count so many.
juce::String describeUnit (double unit)
{
    constexpr int zerosOfWan = 4, zerosOfYi = 8;
    const int zeros = static_cast<int> (std::lround (std::log10 (unit)));
    const auto oneWith = [] (int numZeros) { return "X1" + juce::String::repeatedString ("0", numZeros); };
    if (zeros <= zerosOfWan)
        return oneWith (zeros);
    return zeros < zerosOfYi ? oneWith (zeros - zerosOfWan) + "万"_s : oneWith (zeros - zerosOfYi) + "亿"_s;
}

// Large values are divided by a unit (1: they aren't), and the label at 0 names it.
AxisTick makeValueTick (float y, double value, const AxisSettings& settings, double unit)
{
    AxisTick tick { .y = y, .colourId = skin::kline::axisText };
    const double shownValue = value / (unit * settings.lotSize);
    const bool hasUnit = unit > 1;
    if (hasUnit && value == 0)
        tick.text = describeUnit (unit);
    else if (hasUnit || settings.wholeNumbers || settings.decimals == 0)
        tick.text = formatFixed (std::trunc (shownValue), 0);
    else
        tick.text = formatFixed (shownValue, settings.decimals);
    return tick;
}

// The change from the base without its sign, which the colour tells.
AxisTick makePercentTick (float y, double value, double base)
{
    const double change = std::trunc ((value - base) * 100000);                  // what is smaller is a rounding error
    return { .y = y, .text = formatFixed (std::abs (value - base) / base * 100, percentDecimals) + "%",
             .colourId = change > 0 ? skin::kline::rise : change < 0 ? skin::kline::fall : skin::kline::flat };
}
}

// The distance of two ticks, in hundredths: 5, 10, or rounded to one significant digit. 345 gives 300.
double roundStep (double hundredths)
{
    if (hundredths < 5)
        return 5;
    if (hundredths < 10)
        return 10;
    const double placeOfFirstDigit = std::pow (10.0, std::max (std::ceil (std::log10 (hundredths)), 2.0) - 1);
    return placeOfFirstDigit * std::floor ((std::trunc (hundredths) + placeOfFirstDigit / 2) / placeOfFirstDigit);
}

// What the values of an axis are divided by, so that no label has more than five digits: 1, 10, 100 ...
double getUnit (juce::Range<double> range)
{
    const double largest = std::max (std::abs (range.getStart()), std::abs (range.getEnd()));
    double unit = 1;
    while (largest / unit >= firstNumberWithUnit)
        unit *= 10;
    return unit;
}

// Ends above 100 get two significant digits: 4321 to 5678 becomes 4300 to 5700. A round upper end goes up, too, which leaves some air.
juce::Range<double> roundOutwards (juce::Range<double> range)
{
    const auto round = [] (double end, int unitsMore)
    {
        const double unit = getPlaceOfSecondDigit (std::abs (end));
        return std::abs (end) > 100 ? (std::floor (end / unit) + unitsMore) * unit : end;
    };
    return range.isEmpty() ? range : juce::Range<double> (round (range.getStart(), 0), round (range.getEnd(), 1));
}

namespace
{
struct TickValue { float y; double value; };
using TickValues = std::vector<TickValue>;

void addTick (TickValues& ticks, const ValueScale& scale, double value)
{
    const double exactValue = std::abs (value) < 0.00005 ? 0 : value;            // 0 but for rounding errors
    ticks.push_back ({ scale.getY (exactValue), exactValue });
}

// A step beyond both ends of the axis would leave the 0 as the only label. Then the step only reaches to the further end, rounded down
// to its first digit, or to two digits where that would be too close to the 0.
double shortenStepBeyondEnds (const ValueScale& scale, double step)
{
    const double furthestEnd = std::max (scale.maximum, -scale.minimum), span = scale.maximum - scale.minimum;
    if (step <= furthestEnd)
        return step;
    const double placeOfSecondDigit = getPlaceOfSecondDigit (furthestEnd);
    for (const double place : { 10 * placeOfSecondDigit, std::max (placeOfSecondDigit, 0.01) })
    {
        const double rounded = place * std::floor (furthestEnd / place);
        const bool hasRoom = scale.height * rounded / span > 1.5 * labelDistance;
        if (rounded >= 0.01 && hasRoom)
            return rounded;
    }
    return step;
}

// From 0 up, then from 0 down.
TickValues computeAroundZero (const ValueScale& scale, double usualStep)
{
    const double step = shortenStepBeyondEnds (scale, usualStep);
    TickValues ticks;
    for (double value = 0; value <= scale.maximum && ticks.size() < maximumTicks; value += step)
        addTick (ticks, scale, value);
    for (double value = -step; value >= scale.minimum && ticks.size() < maximumTicks; value -= step)
        addTick (ticks, scale, value);
    return ticks;
}

// From the top value down. Where large values are divided by a unit, the label at the bottom names it in place of a value.
TickValues computeFromTop (const ValueScale& scale, double step, bool mayNameUnit)
{
    TickValues ticks;
    const float bottom = scale.top + scale.height;
    const bool namesUnit = mayNameUnit && getUnit ({ scale.minimum, scale.maximum }) > 1;
    if (namesUnit)
        ticks.push_back ({ bottom, 0 });                 // makeValueTick() writes the unit where the value is 0
    for (int i = 0; i < maximumTicks; ++i)
    {
        const double value = scale.maximum - i * step;   // multiplied, so that no rounding errors add up
        if (value < scale.minimum - step * 0.0001)
            break;
        const bool hasRoomAboveUnit = bottom - scale.getY (value) > 1.5 * labelDistance;
        if (! namesUnit || hasRoomAboveUnit)
            addTick (ticks, scale, value);
    }
    return ticks;
}

// The distance of two ticks as a value: room for two labels, but at most about half of the axis. Steps are rounded in hundredths.
double chooseStep (double span, double height)
{
    const auto roundHundredths = [] (double hundredths) { return hundredths < 1 ? 1 : roundStep (hundredths); };
    const double roomForTwoLabels = roundHundredths (200 * span / std::floor (height / labelDistance));
    const double halfOfAxis = roundHundredths ((span + 1) * 50);
    double step = std::min (roomForTwoLabels, halfOfAxis) / 100;
    while (span / step > height / tickDistance)
        step *= 2;
    return step;
}

TickValues computeTickValues (const ValueScale& scale, juce::Rectangle<int> area, bool mayNameUnit)
{
    if (! scale.isValid() || area.getHeight() < labelDistance)
        return {};
    const double step = chooseStep (scale.maximum - scale.minimum, area.getHeight());
    const bool isZeroInside = scale.minimum < 0 && scale.maximum > 0;
    return isZeroInside ? computeAroundZero (scale, step) : computeFromTop (scale, step, mayNameUnit);
}
}

// Ticks stand at even distances, whatever the type of the axis: a logarithmic one names the values that its curved scale has there.
std::vector<AxisTick> makeValueTicks (const ValueScale& linearScale, juce::Rectangle<int> area, AxisSettings settings)
{
    std::vector<AxisTick> ticks;
    if (settings.type == percentScale && settings.percentBase <= 0)
        return ticks;

    auto curvedScale = linearScale;
    curvedScale.logarithmic = true;
    const double unit = getUnit ({ linearScale.minimum / settings.lotSize, linearScale.maximum / settings.lotSize });
    const auto values = computeTickValues (linearScale, area, settings.type == valueScale);
    const bool wouldRepeatWholeNumbers = values.size() > 1 && std::abs (values[1].value - values[0].value) < 1;
    if (wouldRepeatWholeNumbers)
        settings.wholeNumbers = false;

    for (const auto& [y, value] : values)
    {
        const bool hasRoom = ticks.empty() || std::abs (ticks.back().y - y) > labelDistance;
        if (settings.type == percentScale)
            ticks.push_back (makePercentTick (y, value, settings.percentBase));
        else if (settings.type == logarithmicScale)
            ticks.push_back ({ .y = y, .text = formatFixed (curvedScale.getValue (y), percentDecimals), .colourId = skin::kline::axisText });
        else if (hasRoom)
            ticks.push_back (makeValueTick (y, value, settings, unit));
    }
    return ticks;
}
