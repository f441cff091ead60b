#include "K_Chart/pane/AxisTicks.h"

#include "QZ_Common/Text.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int maximumTicks = 100, percentDecimals = 2;
constexpr double tickDistance = 32, labelDistance = 16, largest = 100000;

double powerBelow (double value) { return std::pow (10.0, std::floor (std::log10 (value)) - 1); }

juce::String unitText (double unit)
{
    const int digits = static_cast<int> (std::lround (std::log10 (unit)));
    const auto number = [] (int zeros) { return "1" + juce::String::repeatedString ("0", zeros); };
    return digits <= 4 ? "X" + number (digits) : digits <= 7 ? "X" + number (digits - 4) + "万"_s : "X" + number (digits - 8) + "亿"_s;
}

// Large values are divided by the unit, and the label at 0 names it.
AxisTick valueTick (float y, double value, const AxisSettings& settings, double unit)
{
    if (unit > settings.hand)
        return { .y = y, .text = value == 0 ? unitText (unit / settings.hand) : formatFixed (std::trunc (value / unit), 0),
                 .colourId = skin::kline::axisText };
    value /= unit;
    const int decimals = settings.wholeNumbers ? 0 : settings.decimals;
    return { .y = y, .text = formatFixed (decimals == 0 ? std::trunc (value) : value, decimals), .colourId = skin::kline::axisText };
}

AxisTick percentTick (float y, double value, double base)
{
    const double change = std::trunc ((value - base) * 100000);
    return { .y = y, .text = formatFixed (std::abs (value - base) / base * 100, percentDecimals) + "%",
             .colourId = change > 0 ? skin::kline::rise : change < 0 ? skin::kline::fall : skin::kline::flat };
}
}

double roundStep (double hundredths)
{
    if (hundredths < 5)
        return 5;
    if (hundredths < 10)
        return 10;
    const double digit = std::pow (10.0, std::max (std::ceil (std::log10 (hundredths)), 2.0) - 1);
    return digit * std::floor ((std::trunc (hundredths) + digit / 2) / digit);
}

double getUnit (juce::Range<double> range)
{
    const double value = std::max (std::abs (range.getStart()), std::abs (range.getEnd()));
    double unit = 1;
    while (value / unit >= largest)
        unit *= 10;
    return unit;
}

juce::Range<double> roundOutwards (juce::Range<double> range)
{
    if (range.isEmpty())
        return range;
    const auto rounded = [] (double value, bool up)
    {
        if (std::abs (value) <= 100)
            return value;
        const double digit = powerBelow (std::abs (value));
        return (std::floor (value / digit) + (up ? 1 : 0)) * digit;                  // up: beyond a round number, too, which leaves some air
    };
    return { rounded (range.getStart(), false), rounded (range.getEnd(), true) };
}

namespace
{
struct TickValue { float y; double value; };
using TickValues = std::vector<TickValue>;

bool addTick (TickValues& ticks, const ValueScale& scale, double value)          // false: there are enough
{
    if (std::abs (value) < 0.00005)
        value = 0;
    ticks.push_back ({ scale.getY (value), value });
    return ticks.size() < maximumTicks;
}

TickValues computeAroundZero (const ValueScale& scale, double step)
{
    // A step beyond both ends would leave the 0 alone. The further end is the step then, rounded down to its first digit, or to the second one
    // where that is too close to the 0.
    const double span = scale.maximum - scale.minimum;
    const double furthest = std::max (scale.maximum, -scale.minimum), secondDigit = powerBelow (furthest);
    for (const double digit : { 10 * secondDigit, std::max (secondDigit, 0.01) })
        if (const double rounded = digit * std::floor (furthest / digit);
            step > furthest && rounded >= 0.01 && scale.height * rounded / span > 1.5 * labelDistance)
            step = rounded;

    TickValues ticks;
    for (double value = 0; value <= scale.maximum && addTick (ticks, scale, value);)
        value += step;
    for (double value = -step; value >= scale.minimum && addTick (ticks, scale, value);)
        value -= step;
    return ticks;
}

TickValues computeFromTop (const ValueScale& scale, double step, bool unitAtBottom)
{
    TickValues ticks;
    const float bottom = scale.top + scale.height;
    const bool marked = unitAtBottom && getUnit ({ scale.minimum, scale.maximum }) > 1;
    if (marked)
        ticks.push_back ({ bottom, 0 });
    for (int i = 0; i < maximumTicks; ++i)
    {
        const double value = scale.maximum - i * step;   // multiplied, so that no rounding errors add up
        if (value < scale.minimum - step * 0.0001)
            break;
        if (! marked || bottom - scale.getY (value) > 1.5 * labelDistance)             // the lowest label stands above its line
            addTick (ticks, scale, value);
    }
    return ticks;
}

TickValues computeTickValues (const ValueScale& scale, juce::Rectangle<int> area, bool unitAtBottom)
{
    const double span = scale.maximum - scale.minimum, height = area.getHeight();
    if (! scale.isValid() || height < labelDistance)
        return {};

    const auto stepFor = [] (double hundredths) { return hundredths < 1 ? 1 : roundStep (hundredths); };
    const double twoLabels = stepFor (200 * span / std::floor (height / labelDistance)), halfOfSpan = stepFor ((span + 1) * 50);
    double step = std::min (twoLabels, halfOfSpan) / 100;
    while (span / step > height / tickDistance)
        step *= 2;
    return scale.minimum < 0 && scale.maximum > 0 ? computeAroundZero (scale, step) : computeFromTop (scale, step, unitAtBottom);
}
}

std::vector<AxisTick> makeValueTicks (const ValueScale& linearScale, juce::Rectangle<int> area, AxisSettings settings)
{
    std::vector<AxisTick> ticks;
    if (settings.type == percentScale && settings.percentBase <= 0)
        return ticks;

    auto curved = linearScale;
    curved.logarithmic = true;
    const double unit = getUnit ({ linearScale.minimum / settings.hand, linearScale.maximum / settings.hand }) * settings.hand;
    const auto values = computeTickValues (linearScale, area, settings.type == valueScale);
    if (values.size() > 1 && std::abs (values[1].value - values[0].value) < 1)
        settings.wholeNumbers = false;                   // two labels would read the same
    for (const auto& [y, value] : values)
    {
        if (settings.type == percentScale)
            ticks.push_back (percentTick (y, value, settings.percentBase));
        else if (settings.type == logarithmicScale)
            ticks.push_back ({ .y = y, .text = formatFixed (curved.getValue (y), percentDecimals), .colourId = skin::kline::axisText });
        else if (ticks.empty() || std::abs (ticks.back().y - y) > labelDistance)
            ticks.push_back (valueTick (y, value, settings, unit));
    }
    return ticks;
}
