#include "K_Chart/pane/ChartScale.h"

namespace
{
constexpr int freeSlots = 2, titleHeight = 20;
constexpr float gapShare = 0.4f;                         // of a body
constexpr float leastMarkDistance = 24;                  // pixels
constexpr double smallest = 0.000001;
constexpr double farthest = 1.0e6;                       // pixels from the pane: beyond, the toolkit's whole numbers would overflow

double logOf (double value) { return value > smallest ? std::log (value) : 0; }
}

// Shares the width among the bars. Beside the newest one, two slots stay free.
BarSlots::BarSlots (juce::Range<int> area, int barCount, bool showsNewest) : left (static_cast<float> (area.getStart()))
{
    const int slots = std::max (barCount, 0) + (showsNewest ? freeSlots : 0);
    if (slots == 0)
        return;
    body = static_cast<float> (area.getLength()) / (static_cast<float> (slots) * (1 + gapShare));
    gap = gapShare * body;
}

int BarSlots::getSlot (float x) const { return body > 0 ? static_cast<int> (std::floor ((x - left) / getStep())) : -1; }

int BarSlots::getMarkDistance (int usual) const { return body > 0 ? std::max (usual, static_cast<int> (leastMarkDistance / getStep())) : usual; }

// The pixels that the body of a bar covers. Their number is odd, so that the wick stands in the middle.
juce::Range<int> BarSlots::getPixels (int slot) const
{
    const int half = (std::max (static_cast<int> (std::lround (body)), 1) - 1) / 2;
    const int centre = static_cast<int> (std::floor (getCentre (slot)));
    return { centre - half, centre + half + 1 };
}

// Values beyond the ends of the scale lie above and below the pane.
float ValueScale::getY (double value) const
{
    const double bottom = top + height;
    if (! isValid())
        return static_cast<float> (bottom);
    const double share = logarithmic ? (logOf (value) - logOf (minimum)) / (logOf (maximum) - logOf (minimum))
                                     : (value - minimum) / (maximum - minimum);
    return static_cast<float> (std::clamp (bottom - share * height, -farthest, farthest));
}

// The value at a height on screen, also above and below the pane. invalidValue: the scale has no range.
double ValueScale::getValue (float y) const
{
    if (! isValid())
        return invalidValue;
    const double share = (top + height - y) / height;
    return logarithmic ? std::exp (logOf (minimum) + share * (logOf (maximum) - logOf (minimum))) : minimum + share * (maximum - minimum);
}

// What a pane draws in: below the band of its title, if it has one, and above a small margin.
juce::Rectangle<int> getDrawingArea (juce::Rectangle<int> bounds, bool hasTitleBand)
{
    const int topMargin = hasTitleBand ? titleHeight : 1;
    const int bottomMargin = std::max (2, bounds.getHeight() / 80);
    const int bottom = std::max (bounds.getBottom() - bottomMargin, bounds.getY());
    return bounds.withTop (std::min (bounds.getY() + topMargin, bottom)).withBottom (bottom);
}
