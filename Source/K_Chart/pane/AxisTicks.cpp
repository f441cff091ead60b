#include "K_Chart/pane/AxisTicks.h"

#include "QZ_Common/Text.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int maximumTicks = 100;
constexpr double labelHeight = 16;                       // pixels
constexpr double leastPixelsToNextLabel = 1.5 * labelHeight;                     // from the label at 0, or from the name of the unit
constexpr double smallestStep = 0.01;
constexpr double onlyZero = std::numeric_limits<double>::infinity();             // a step that leads beyond any axis

double getPlaceOfSecondDigit (double value) { return std::pow (10.0, std::floor (std::log10 (std::abs (value))) - 1); }      // 100 for 4321
double getPlaceOfFirstDigit (double value) { return 10 * getPlaceOfSecondDigit (value); }                                    // 1000 for 4321
double roundDown (double value, double place) { return place * std::floor (value / place); }
double roundDownToOneDigit (double value) { return roundDown (value, getPlaceOfFirstDigit (value)); }                        // 4000 for 4321
double roundDownToTwoDigits (double value) { return roundDown (value, std::max (getPlaceOfSecondDigit (value), smallestStep)); }     // 4300
double roundUpToTwoDigits (double value) { return roundDownToTwoDigits (value) + getPlaceOfSecondDigit (value); }            // 4400 for 4321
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

bool isFarEnoughFromZero (const ValueScale& scale, double value)
{
    const double pixelsFromZero = scale.height * value / (scale.maximum - scale.minimum);
    return value >= smallestStep && pixelsFromZero > leastPixelsToNextLabel;
}

// On a short axis, only one value is named beside the 0. This chooses a round one near the end of the axis: for 4321,
// it is 4000, or 4300 if the label of 4000 would touch that of 0. If both would, the 0 remains the only label.
double chooseOnlyValueBesideZero (const ValueScale& scale, double endOfAxis)
{
    const double roundest = roundDownToOneDigit (endOfAxis);
    if (isFarEnoughFromZero (scale, roundest))
        return roundest;
    const double nearerToEnd = roundDownToTwoDigits (endOfAxis);
    return isFarEnoughFromZero (scale, nearerToEnd) ? nearerToEnd : onlyZero;
}

// The axis beside a chart has labels for some of its values. If 0 is inside the axis, the labels stand at 0, one step
// above and below 0, two steps, and so on. This chooses the step.
double chooseStepFromZero (const ValueScale& scale, double usualStep)
{
    const double longerSide = std::max (scale.maximum, -scale.minimum);

    // If usualStep leads beyond the axis, take a step that ends near the end of the axis. If even the label at this
    // step would touch the label of 0, the step is infinite, so that 0 gets the only label.
    const bool fitsIntoAxis = usualStep <= longerSide;
    return fitsIntoAxis ? usualStep : chooseOnlyValueBesideZero (scale, longerSide);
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

// The axis beside a chart names some of its values, at even distances. This estimates a round distance
// (step) from the range of the values and the height of the axis in pixels. If the labels still stand too
// close, the caller makes the step larger.
double estimateStep (double range, double height)
{
    // roundStep() returns whole numbers. Steps are computed in hundredths, so that they can be as small as 0.01.
    const double rangeInHundredths = 100 * range;

    // Usually, a step is as high as two labels.
    const double numLabelsWithoutGaps = std::floor (height / labelHeight);
    const double stepOfTwoLabels = 2 * (rangeInHundredths / numLabelsWithoutGaps);

    // A step is at most half of the range, plus 0.5.
    const double largestStep = 100 * (range / 2 + 0.5);
    return roundStep (std::min (stepOfTwoLabels, largestStep)) / 100;
}

// Chooses a round distance between the values on an axis, so that each label has twice its height as room.
double chooseStep (double range, double height)
{
    const double mostLabels = height / (2 * labelHeight);
    double step = estimateStep (range, height);
    while (range / step > mostLabels)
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

// Large numbers on an axis are divided by a unit, to keep them short. The label of this value names the unit instead of
// a number, such as "X1000".
constexpr double valueNamingUnit = 0;

// Whether the numbers on an axis are so large that it must name a unit, but the value whose label does so isn't there.
bool lacksLabelForUnit (const ValueScale& scale)
{
    const bool areNumbersLarge = getUnitForShortLabels (scale, /*lotSize*/ 1) > 1;
    return areNumbersLarge && ! isZeroInside (scale);
}

// Puts the label that names the unit at the bottom of an axis, and removes those that would be too close.
void addLabelForUnit (TickValues& ticks, const ValueScale& scale)
{
    const float bottom = scale.top + scale.height;
    std::erase_if (ticks, [bottom] (const TickValue& tick) { return bottom - tick.y <= leastPixelsToNextLabel; });
    ticks.insert (ticks.begin(), { .y = bottom, .value = valueNamingUnit });
}

// How many decimals the numbers on an axis have. An axis of whole numbers only has decimals if two labels would read the same without them.
int chooseDecimals (const TickValues& values, const AxisSettings& settings)
{
    const bool wouldRepeatWholeNumbers = values.size() > 1 && std::abs (values[1].value - values[0].value) < 1;
    return settings.prefersWholeNumbers && ! wouldRepeatWholeNumbers ? 0 : settings.decimals;
}

// Leaves out the values whose labels would overlap others.
TickValues keepReadable (const TickValues& values)
{
    TickValues readable;
    for (const auto& tick : values)
        if (readable.empty() || std::abs (readable.back().y - tick.y) > labelHeight)
            readable.push_back (tick);
    return readable;
}

// Writes a number that was divided by the unit of its axis. An axis of large numbers names the unit in place of the 0, such as "X1000".
juce::String formatLabel (double number, double unit, int decimals)
{
    if (number == valueNamingUnit && unit > 1)
        return describeUnit (unit);
    return formatFixed (decimals == 0 ? std::trunc (number) : number, decimals); // whole numbers are cut off, not rounded
}

// Makes the labels ("ticks") of the axis beside a chart, for these values. Large numbers are divided by a unit to keep
// them short. The label of the value 0 then names the unit: if it reads "X1000", the label "25" means 25000.
std::vector<AxisTick> makePlainTicks (const ValueScale& scale, TickValues values, const AxisSettings& settings)
{
    // If the axis needs a unit, but 0 isn't between its ends, a value 0 is added at its bottom for the label "X1000".
    if (lacksLabelForUnit (scale))
        addLabelForUnit (values, scale);

    const double unit = getUnitForShortLabels (scale, settings.lotSize);
    const int decimals = unit > 1 ? 0 : chooseDecimals (values, settings);

    // Numbers of traded shares are shown in lots of 100 shares. For all other values, lotSize is 1.
    const double divisor = unit * settings.lotSize;

    // If there is a unit, formatLabel() writes it in place of the 0.
    std::vector<AxisTick> ticks;
    for (const auto& tick : keepReadable (values))
        ticks.push_back ({ .y = tick.y, .text = formatLabel (tick.value / divisor, unit, decimals), .colourId = skin::kline::axisText });
    return ticks;
}

int getColourOfChange (double change)
{
    const double hundredThousandths = std::trunc (change * 100000);              // 0 if there is only a rounding error
    if (hundredThousandths == 0)
        return skin::kline::flat;
    return hundredThousandths > 0 ? skin::kline::rise : skin::kline::fall;
}

// Makes labels that name the change from a price in percent, in the colour of a rise or a fall.
std::vector<AxisTick> makePercentTicks (const TickValues& values, double base)
{
    if (base <= 0)
        return {};
    std::vector<AxisTick> ticks;
    for (const auto& [y, value] : values)
    {
        const double change = value - base;
        ticks.push_back ({ .y = y, .text = formatFixed (std::abs (change) / base * 100, 2) + "%", .colourId = getColourOfChange (change) });
    }
    return ticks;
}

// Makes the labels of a logarithmic axis, at the same heights as on an ordinary axis.
std::vector<AxisTick> makeLogarithmicTicks (const ValueScale& scale, juce::Rectangle<int> area)
{
    auto ordinaryScale = scale;
    ordinaryScale.logarithmic = false;
    std::vector<AxisTick> ticks;
    for (const auto& tick : computeTickValues (ordinaryScale, area))
        ticks.push_back ({ .y = tick.y, .text = formatFixed (scale.getValue (tick.y), 2), .colourId = skin::kline::axisText });
    return ticks;
}
}

// Makes a distance between two values on an axis round: 1, 5, 10, or one digit with zeros, such as 300 for 345.
double roundStep (double distance)
{
    for (const double smallStep : { 1, 5, 10 })
        if (distance < smallStep)
            return smallStep;
    const double placeOfFirstDigit = getPlaceOfFirstDigit (distance);
    return placeOfFirstDigit * std::round (distance / placeOfFirstDigit);
}

// What the numbers on an axis are divided by, so that no label has more than five digits: 1, 10, 100 ...
double getUnitForShortLabels (const ValueScale& scale, int lotSize)
{
    constexpr double firstNumberWithSixDigits = 100000;
    const double largest = std::max (std::abs (scale.minimum / lotSize), std::abs (scale.maximum / lotSize));
    double unit = 1;
    while (largest / unit >= firstNumberWithSixDigits)
        unit *= 10;
    return unit;
}

// Widens the range of an axis to round numbers, unless its numbers are small.
juce::Range<double> roundOutwards (juce::Range<double> range)
{
    if (range.isEmpty())
        return range;
    const double lowest = range.getStart(), highest = range.getEnd();
    return { std::abs (lowest) > 100 ? roundDownToTwoDigits (lowest) : lowest, std::abs (highest) > 100 ? roundUpToTwoDigits (highest) : highest };
}

// Makes the labels of an axis that names prices, volumes or changes in percent.
std::vector<AxisTick> makeValueTicks (const ValueScale& scale, juce::Rectangle<int> area, const AxisSettings& settings)
{
    if (settings.type == logarithmicScale)
        return makeLogarithmicTicks (scale, area);
    const auto values = computeTickValues (scale, area);
    if (values.empty())
        return {};
    if (settings.type == percentScale)
        return makePercentTicks (values, settings.percentBase);
    return makePlainTicks (scale, values, settings);
}
