#include "K_Chart/pane/AxisTicks.h"

#include "QZ_Common/Text.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int maximumTicks = 100, percentDecimals = 2;
constexpr double tickDistance = 32, labelDistance = 16;  // pixels, at least
constexpr double firstNumberWithUnit = 100000;

double getPlaceOfSecondDigit (double value) { return std::pow (10.0, std::floor (std::log10 (value)) - 1); }     // 100 for 4321
double roundDown (double value, double place) { return place * std::floor (value / place); }
bool isZeroInside (const ValueScale& scale) { return scale.minimum < 0 && scale.maximum > 0; }

// "X1000", "X10万" or "X1亿": the labels above and below count so many.
juce::String describeUnit (double unit)
{
    constexpr int zerosOfWan = 4, zerosOfYi = 8;         // 万: 10 thousand, 亿: 100 million
    const int zeros = static_cast<int> (std::lround (std::log10 (unit)));
    const auto oneWith = [] (int numZeros) { return "X1" + juce::String::repeatedString ("0", numZeros); };
    if (zeros <= zerosOfWan)
        return oneWith (zeros);
    return zeros < zerosOfYi ? oneWith (zeros - zerosOfWan) + "万"_s : oneWith (zeros - zerosOfYi) + "亿"_s;
}

// Large values are divided by a unit, which the label at 0 names. Small values have the unit 1.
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

// The change from the base in percent. The colour tells whether the value has risen or fallen.
AxisTick makePercentTick (float y, double value, double base)
{
    AxisTick tick { .y = y, .text = formatFixed (std::abs (value - base) / base * 100, percentDecimals) + "%", .colourId = skin::kline::flat };
    const double change = std::trunc ((value - base) * 100000);                  // 0 if there is only a rounding error
    if (change != 0)
        tick.colourId = change > 0 ? skin::kline::rise : skin::kline::fall;
    return tick;
}

struct TickValue { float y; double value; };
using TickValues = std::vector<TickValue>;

void addTick (TickValues& ticks, const ValueScale& scale, double value)
{
    const double exactValue = std::abs (value) < 0.00005 ? 0 : value;            // 0 but for rounding errors
    ticks.push_back ({ scale.getY (exactValue), exactValue });
}

// On an axis with 0 inside, a step beyond both ends would leave the 0 as the only label. Then the second label names a round value
// near the end that is further away: 400 for 432, or 430 if 400 would stand too close to the 0.
double shortenStepBeyondEnds (const ValueScale& scale, double step)
{
    const double furthestEnd = std::max (scale.maximum, -scale.minimum);
    if (step <= furthestEnd)
        return step;
    const double span = scale.maximum - scale.minimum;
    const auto hasRoom = [&] (double value) { return value >= 0.01 && scale.height * value / span > 1.5 * labelDistance; };
    const double placeOfSecondDigit = getPlaceOfSecondDigit (furthestEnd);
    const double withOneDigit = roundDown (furthestEnd, 10 * placeOfSecondDigit);
    if (hasRoom (withOneDigit))
        return withOneDigit;
    const double withTwoDigits = roundDown (furthestEnd, std::max (placeOfSecondDigit, 0.01));
    return hasRoom (withTwoDigits) ? withTwoDigits : step;
}

// From 0 up to the top of the axis, then from 0 down to its bottom.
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

// From the value at the top of the axis down to its bottom.
TickValues computeFromTop (const ValueScale& scale, double step)
{
    TickValues ticks;
    for (int i = 0; i < maximumTicks; ++i)
    {
        const double value = scale.maximum - i * step;   // multiplied, so that no rounding errors add up
        if (value < scale.minimum - step * 0.0001)
            break;
        addTick (ticks, scale, value);
    }
    return ticks;
}

// The distance of two ticks as a value: room for two labels, but at most about half of the axis. Steps are rounded in hundredths.
double chooseStep (double span, double height)
{
    const auto roundHundredths = [] (double hundredths) { return hundredths < 1 ? 1 : roundStep (hundredths); };
    const double labelsThatFit = std::floor (height / labelDistance);
    const double roomForTwoLabels = roundHundredths (2 * 100 * span / labelsThatFit);
    const double halfOfAxis = roundHundredths (100 * (span + 1) / 2);
    double step = std::min (roomForTwoLabels, halfOfAxis) / 100;
    while (span / step > height / tickDistance)
        step *= 2;
    return step;
}

// Large values are divided by a unit, which the label at 0 names. Without a 0 on the axis, the name takes the place of the lowest label.
void makeRoomForUnit (TickValues& ticks, const ValueScale& scale)
{
    const bool hasUnit = getUnit ({ scale.minimum, scale.maximum }) > 1;
    if (! hasUnit || isZeroInside (scale))
        return;
    const float bottom = scale.top + scale.height;
    std::erase_if (ticks, [bottom] (const TickValue& tick) { return bottom - tick.y <= 1.5 * labelDistance; });
    ticks.insert (ticks.begin(), { .y = bottom, .value = 0 });                   // a label at 0 names the unit
}

// Labels name the values themselves. Whole numbers get decimals if two labels would read the same without them.
std::vector<AxisTick> makePlainTicks (const ValueScale& scale, TickValues values, AxisSettings settings)
{
    makeRoomForUnit (values, scale);
    const double unit = getUnit ({ scale.minimum / settings.lotSize, scale.maximum / settings.lotSize });
    const bool wouldRepeatWholeNumbers = values.size() > 1 && std::abs (values[1].value - values[0].value) < 1;
    if (wouldRepeatWholeNumbers)
        settings.wholeNumbers = false;

    std::vector<AxisTick> ticks;
    for (const auto& [y, value] : values)
    {
        const bool hasRoom = ticks.empty() || std::abs (ticks.back().y - y) > labelDistance;
        if (hasRoom)
            ticks.push_back (makeValueTick (y, value, settings, unit));
    }
    return ticks;
}
}

// The distance of two ticks, in hundredths: 5, 10, or rounded to one significant digit. 345 gives 300.
double roundStep (double hundredths)
{
    if (hundredths < 5)
        return 5;
    if (hundredths < 10)
        return 10;
    const double placeOfFirstDigit = 10 * getPlaceOfSecondDigit (hundredths);
    return placeOfFirstDigit * std::round (hundredths / placeOfFirstDigit);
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
    if (range.isEmpty())
        return range;
    const double lowest = range.getStart(), highest = range.getEnd();
    const double placeOfLowest = getPlaceOfSecondDigit (std::abs (lowest)), placeOfHighest = getPlaceOfSecondDigit (std::abs (highest));
    return { std::abs (lowest) > 100 ? roundDown (lowest, placeOfLowest) : lowest,
             std::abs (highest) > 100 ? roundDown (highest, placeOfHighest) + placeOfHighest : highest };
}

// The labels of a value axis and their heights, at even distances. A logarithmic axis names the values that its curved scale has there.
std::vector<AxisTick> makeValueTicks (const ValueScale& linearScale, juce::Rectangle<int> area, AxisSettings settings)
{
    if (! linearScale.isValid() || area.getHeight() < labelDistance)
        return {};
    const double step = chooseStep (linearScale.maximum - linearScale.minimum, area.getHeight());
    const auto values = isZeroInside (linearScale) ? computeAroundZero (linearScale, step) : computeFromTop (linearScale, step);
    if (settings.type == valueScale)
        return makePlainTicks (linearScale, values, settings);

    std::vector<AxisTick> ticks;
    auto curvedScale = linearScale;
    curvedScale.logarithmic = true;
    for (const auto& [y, value] : values)
    {
        if (settings.type == logarithmicScale)
            ticks.push_back ({ .y = y, .text = formatFixed (curvedScale.getValue (y), percentDecimals), .colourId = skin::kline::axisText });
        else if (settings.percentBase > 0)
            ticks.push_back (makePercentTick (y, value, settings.percentBase));
    }
    return ticks;
}
