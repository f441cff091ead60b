#include "K_Chart/pane/AxisTicks.h"

#include "QZ_Common/Text.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int maximumTicks = 100;
constexpr double labelHeight = 16;                       // pixels
constexpr double leastPixelsFromZero = 1.5 * labelHeight;                        // to the next label: the one at 0 needs room
constexpr double smallestStep = 0.01;

double getPlaceOfSecondDigit (double value) { return std::pow (10.0, std::floor (std::log10 (value)) - 1); }     // 100 for 4321
double getPlaceOfFirstDigit (double value) { return 10 * getPlaceOfSecondDigit (value); }                        // 1000 for 4321
double roundDown (double value, double place) { return place * std::floor (value / place); }
bool isZeroInside (const ValueScale& scale) { return scale.minimum < 0 && scale.maximum > 0; }

// Names the unit of an axis with large numbers: 1000 is "X1000". Larger units than 10000 are written with 万 (ten thousand) or 亿 (100 million).
juce::String describeUnit (double unit)
{
    constexpr int zerosOfWan = 4, zerosOfYi = 8;
    const int zeros = static_cast<int> (std::lround (std::log10 (unit)));
    const auto oneWith = [] (int numZeros) { return "X1" + juce::String::repeatedString ("0", numZeros); };
    if (zeros <= zerosOfWan)
        return oneWith (zeros);                          // "X10" to "X10000"
    if (zeros < zerosOfYi)
        return oneWith (zeros - zerosOfWan) + "万"_s;    // "X10万" to "X1000万"
    return oneWith (zeros - zerosOfYi) + "亿"_s;
}

struct TickValue { float y; double value; };
using TickValues = std::vector<TickValue>;

void addTick (TickValues& ticks, const ValueScale& scale, double value)
{
    const double exactValue = std::abs (value) < 0.00005 ? 0 : value;            // steps may miss the 0 by a rounding error
    ticks.push_back ({ scale.getY (exactValue), exactValue });
}

// Chooses the step from the label at 0 to the next one. If the usual step leads beyond both ends of the axis, 0 would be the only label. On an axis
// that reaches to 156, the next label is 100 then, or 150 if 100 is too close to the 0 on screen. If both are too close, the 0 stays alone.
double chooseStepFromZero (const ValueScale& scale, double usualStep)
{
    const double furtherEnd = std::max (scale.maximum, -scale.minimum);
    if (usualStep <= furtherEnd)
        return usualStep;
    const double endWithOneDigit = roundDown (furtherEnd, getPlaceOfFirstDigit (furtherEnd));                                     // 100 for 156
    const double endWithTwoDigits = roundDown (furtherEnd, std::max (getPlaceOfSecondDigit (furtherEnd), smallestStep));          // 150 for 156
    for (const double step : { endWithOneDigit, endWithTwoDigits })
    {
        const double pixelsFromZero = scale.height * step / (scale.maximum - scale.minimum);
        if (step >= smallestStep && pixelsFromZero > leastPixelsFromZero)
            return step;
    }
    return usualStep;
}

// Puts ticks at even steps, from 0 up to the top of the axis, and from 0 down to its bottom.
TickValues computeAroundZero (const ValueScale& scale, double usualStep)
{
    const double step = chooseStepFromZero (scale, usualStep);
    TickValues ticks;
    for (double value = 0; value <= scale.maximum && ticks.size() < maximumTicks; value += step)
        addTick (ticks, scale, value);
    for (double value = -step; value >= scale.minimum && ticks.size() < maximumTicks; value -= step)
        addTick (ticks, scale, value);
    return ticks;
}

// Puts ticks at even steps, from the value at the top of the axis down to its bottom.
TickValues computeFromTop (const ValueScale& scale, double step)
{
    TickValues ticks;
    const double roundingError = step * 0.0001;
    for (int i = 0; i < maximumTicks; ++i)
    {
        const double value = scale.maximum - i * step;
        if (value < scale.minimum - roundingError)
            break;
        addTick (ticks, scale, value);
    }
    return ticks;
}

// Chooses a round difference between neighbouring values on an axis, from the range of its values and its height in pixels. On screen, the values
// stand at least two label heights apart. Rounding counts in hundredths, the last decimals of most prices.
double chooseStep (double range, double height)
{
    const auto roundHundredths = [] (double hundredths) { return hundredths < 1 ? 1 : roundStep (hundredths); };
    const double labelsThatFit = std::floor (height / labelHeight);
    const double twoLabelHeights = roundHundredths (100 * range * 2 / labelsThatFit);
    const double aboutHalfOfRange = roundHundredths (100 * (range + 1) / 2);     // the smaller one on a low axis, where few labels fit
    double step = std::min (twoLabelHeights, aboutHalfOfRange) / 100;
    const double stepsThatFit = height / (2 * labelHeight);
    while (range / step > stepsThatFit)                  // the step may be too short after rounding
        step *= 2;
    return step;
}

// Chooses the values that an axis names, at even distances.
TickValues computeTickValues (const ValueScale& scale, juce::Rectangle<int> area)
{
    if (! scale.isValid() || area.getHeight() < labelHeight)
        return {};
    const double step = chooseStep (scale.maximum - scale.minimum, area.getHeight());
    return isZeroInside (scale) ? computeAroundZero (scale, step) : computeFromTop (scale, step);
}

// An axis of large numbers names their unit in place of the 0. If it has no 0, one is added at the bottom, and values close to it get no label.
void ensureZeroForUnit (TickValues& ticks, const ValueScale& scale)
{
    const bool areNumbersLarge = getUnit ({ scale.minimum, scale.maximum }) > 1;
    if (! areNumbersLarge || isZeroInside (scale))
        return;
    const float bottom = scale.top + scale.height;
    std::erase_if (ticks, [bottom] (const TickValue& tick) { return bottom - tick.y <= leastPixelsFromZero; });
    ticks.insert (ticks.begin(), { .y = bottom, .value = 0 });
}

// How many decimals the numbers on an axis have. An axis of whole numbers only has decimals if two labels would read the same without them.
int chooseDecimals (const TickValues& values, const AxisSettings& settings)
{
    const bool wouldRepeatWholeNumbers = values.size() > 1 && std::abs (values[1].value - values[0].value) < 1;
    return settings.wholeNumbers && ! wouldRepeatWholeNumbers ? 0 : settings.decimals;
}

// Makes labels that name the values themselves. Large values are divided by a unit, which stands in place of the 0: with "X100" there, the label
// "50000" stands for 5 million.
std::vector<AxisTick> makePlainTicks (const ValueScale& scale, TickValues values, const AxisSettings& settings)
{
    ensureZeroForUnit (values, scale);
    const double unit = getUnit ({ scale.minimum / settings.lotSize, scale.maximum / settings.lotSize });    // volumes count in lots of 100 shares
    const bool hasUnit = unit > 1;
    const int decimals = hasUnit ? 0 : chooseDecimals (values, settings);
    std::vector<AxisTick> ticks;
    for (const auto& [y, value] : values)
    {
        const bool hasRoom = ticks.empty() || std::abs (ticks.back().y - y) > labelHeight;
        if (! hasRoom)
            continue;
        const double number = value / (unit * settings.lotSize);
        const auto numberText = formatFixed (decimals == 0 ? std::trunc (number) : number, decimals);
        const bool isPlaceOfUnit = hasUnit && value == 0;
        ticks.push_back ({ .y = y, .text = isPlaceOfUnit ? describeUnit (unit) : numberText, .colourId = skin::kline::axisText });
    }
    return ticks;
}

int getColourOfChange (double change)
{
    const double hundredThousandths = std::trunc (change * 100000);              // 0 if there is only a rounding error
    if (hundredThousandths == 0)
        return skin::kline::flat;
    return hundredThousandths > 0 ? skin::kline::rise : skin::kline::fall;
}

// Makes labels that name the change from the base in percent. They have no sign: the colour tells a rise from a fall.
std::vector<AxisTick> makePercentTicks (const TickValues& values, double base)
{
    std::vector<AxisTick> ticks;
    for (const auto& [y, value] : values)
    {
        const double change = value - base;
        ticks.push_back ({ .y = y, .text = formatFixed (std::abs (change) / base * 100, 2) + "%", .colourId = getColourOfChange (change) });
    }
    return ticks;
}

// Makes the labels of a logarithmic axis. They stand where a linear axis has its labels, and name the values that the logarithmic scale has there.
std::vector<AxisTick> makeLogarithmicTicks (const TickValues& linearTicks, const ValueScale& scale)
{
    std::vector<AxisTick> ticks;
    for (const auto& tick : linearTicks)
        ticks.push_back ({ .y = tick.y, .text = formatFixed (scale.getValue (tick.y), 2), .colourId = skin::kline::axisText });
    return ticks;
}
}

// Rounds the difference between two values on an axis, which is given in hundredths: up to 5 or 10, or to one digit and zeros. 345 gives 300.
double roundStep (double hundredths)
{
    if (hundredths < 5)
        return 5;
    if (hundredths < 10)
        return 10;
    const double placeOfFirstDigit = getPlaceOfFirstDigit (hundredths);
    return placeOfFirstDigit * std::round (hundredths / placeOfFirstDigit);
}

// What the values of an axis are divided by, so that no label has more than five digits: 1, 10, 100 ...
double getUnit (juce::Range<double> range)
{
    constexpr double firstNumberWithSixDigits = 100000;
    const double largest = std::max (std::abs (range.getStart()), std::abs (range.getEnd()));
    double unit = 1;
    while (largest / unit >= firstNumberWithSixDigits)
        unit *= 10;
    return unit;
}

// Widens the range of an axis to round numbers. Ends beyond 100 keep two digits: 4321 to 5678 becomes 4300 to 5700. An upper end of 5700 gets 5800.
juce::Range<double> roundOutwards (juce::Range<double> range)
{
    if (range.isEmpty())
        return range;
    double lowest = range.getStart(), highest = range.getEnd();
    if (std::abs (lowest) > 100)
        lowest = roundDown (lowest, getPlaceOfSecondDigit (std::abs (lowest)));
    const double placeOfHighest = getPlaceOfSecondDigit (std::abs (highest));
    if (std::abs (highest) > 100)
        highest = roundDown (highest, placeOfHighest) + placeOfHighest;
    return { lowest, highest };
}

// Makes the labels of a value axis: prices, changes in percent, or values of a logarithmic scale. They always stand at even distances on screen, so
// their places are found on a linear scale. Without a base from which changes are counted, an axis in percent has no labels.
std::vector<AxisTick> makeValueTicks (const ValueScale& scale, juce::Rectangle<int> area, const AxisSettings& settings)
{
    auto linearScale = scale;
    linearScale.logarithmic = false;
    const auto linearTicks = computeTickValues (linearScale, area);
    const bool lacksBase = settings.type == percentScale && settings.percentBase <= 0;
    if (linearTicks.empty() || lacksBase)
        return {};
    if (settings.type == percentScale)
        return makePercentTicks (linearTicks, settings.percentBase);
    if (settings.type == logarithmicScale)
        return makeLogarithmicTicks (linearTicks, scale);
    return makePlainTicks (scale, linearTicks, settings);
}
