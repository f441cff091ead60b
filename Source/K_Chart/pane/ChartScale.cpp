#include "K_Chart/pane/ChartScale.h"

namespace
{
constexpr int freeSlotsAfterNewest = 2, titleHeight = 20;
constexpr float gapPerBody = 0.4f;                       // a gap is 0.4 times as wide as the body of a bar
constexpr float leastMarkDistance = 24;                  // pixels
constexpr double smallest = 0.000001;
constexpr double farthestFromPane = 1.0e6;               // pixels: beyond, the toolkit's whole numbers would overflow

double logOf (double value) { return value > smallest ? std::log (value) : 0; }
}

// A chart shows the prices of each day, or of another period, as a bar. This finds how wide the body of a
// bar is, and how wide the gap after it, so that all fit into the chart. `area` reaches from the left edge
// of the chart to the right one.
BarSlots::BarSlots (juce::Range<int> area, int barCount, bool showsNewest) : left (static_cast<float> (area.getStart()))
{
    // Each bar has a slot, together with a gap. After the newest bar, some slots stay free.
    const int slots = std::max (barCount, 0) + (showsNewest ? freeSlotsAfterNewest : 0);
    if (slots == 0)
        return;

    // The width of the chart, measured in bodies instead of pixels, tells how many pixels a body has.
    const float widthInBodies = static_cast<float> (slots) * (1 + gapPerBody);
    body = static_cast<float> (area.getLength()) / widthInBodies;
    gap = gapPerBody * body;
}

int BarSlots::getSlot (float x) const { return body > 0 ? static_cast<int> (std::floor ((x - left) / getStep())) : -1; }

// How many slots lie between the marks of a selected line: more than usual when many bars are on show, so that the marks don't hide the line.
int BarSlots::getMarkDistance (int usual) const { return body > 0 ? std::max (usual, static_cast<int> (leastMarkDistance / getStep())) : usual; }

// A chart shows the prices of a day as a bar: a body, and a thin line in its middle, the wick. This finds the pixels
// that the body covers from left to right. Their number is odd, so that the wick stands exactly in the middle.
juce::Range<int> BarSlots::getPixels (int slot) const
{
    const int width = std::max (static_cast<int> (std::lround (body)), 1);
    const int pixelsBesideWick = (width - 1) / 2;
    const int wick = static_cast<int> (std::floor (getCentre (slot)));
    return { wick - pixelsBesideWick, wick + pixelsBesideWick + 1 };
}

double ValueScale::toLinear (double value) const { return logarithmic ? logOf (value) : value; }

// Finds the height on screen at which a value, such as a price, stands in a chart. `minimum` is at the bottom and
// `maximum` at the top. Other values may stand above or below the chart.
float ValueScale::getY (double value) const
{
    // If the scale has no range or no height, every value stands at the bottom.
    const double bottom = top + height;
    if (! isValid())
        return static_cast<float> (bottom);

    // On a logarithmic scale, toLinear() gives the logarithm. Otherwise, it gives the value itself.
    const double shareOfHeight = (toLinear (value) - toLinear (minimum)) / (toLinear (maximum) - toLinear (minimum));

    // Very far from the chart, the toolkit's whole numbers would overflow.
    return static_cast<float> (std::clamp (bottom - shareOfHeight * height, -farthestFromPane, farthestFromPane));
}

// The value that stands at a height on screen, also above and below the pane. If the scale has no range, the result is invalidValue.
double ValueScale::getValue (float y) const
{
    if (! isValid())
        return invalidValue;
    const double shareOfHeight = (top + height - y) / height;
    const double linearValue = toLinear (minimum) + shareOfHeight * (toLinear (maximum) - toLinear (minimum));
    return logarithmic ? std::exp (linearValue) : linearValue;
}

// The part of a pane in which its lines are drawn: below the band with the title, if there is one, and above a small margin.
juce::Rectangle<int> getDrawingArea (juce::Rectangle<int> bounds, bool hasTitleBand)
{
    const int topMargin = hasTitleBand ? titleHeight : 1;
    const int bottomMargin = std::max (2, bounds.getHeight() / 80);
    const int bottom = std::max (bounds.getBottom() - bottomMargin, bounds.getY());
    const int top = std::min (bounds.getY() + topMargin, bottom);
    return bounds.withTop (top).withBottom (bottom);
}
