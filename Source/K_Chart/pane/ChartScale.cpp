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

// Divides the width of a pane evenly among its bars and the gaps between them. After the newest bar, some room stays free.
BarSlots::BarSlots (juce::Range<int> area, int barCount, bool showsNewest) : left (static_cast<float> (area.getStart()))
{
    const int slots = std::max (barCount, 0) + (showsNewest ? freeSlotsAfterNewest : 0);
    if (slots == 0)
        return;
    const float widthInBodies = static_cast<float> (slots) * (1 + gapPerBody);        // the width of the pane, measured in bodies instead of pixels
    body = static_cast<float> (area.getLength()) / widthInBodies;
    gap = gapPerBody * body;
}

int BarSlots::getSlot (float x) const { return body > 0 ? static_cast<int> (std::floor ((x - left) / getStep())) : -1; }

// How many slots lie between the marks of a selected line: more than usual when many bars are on show, so that the marks don't hide the line.
int BarSlots::getMarkDistance (int usual) const { return body > 0 ? std::max (usual, static_cast<int> (leastMarkDistance / getStep())) : usual; }

// The pixels that the body of a bar covers from left to right. Their number is odd, so that the wick stands in the middle.
juce::Range<int> BarSlots::getPixels (int slot) const
{
    const int width = std::max (static_cast<int> (std::lround (body)), 1);
    const int pixelsBesideWick = (width - 1) / 2;
    const int wick = static_cast<int> (std::floor (getCentre (slot)));
    return { wick - pixelsBesideWick, wick + pixelsBesideWick + 1 };
}

double ValueScale::toLinear (double value) const { return logarithmic ? logOf (value) : value; }

// The height on screen at which a value stands, also above and below the pane. If the scale has no range, every value stands at the bottom.
float ValueScale::getY (double value) const
{
    const double bottom = top + height;
    if (! isValid())
        return static_cast<float> (bottom);
    const double shareOfHeight = (toLinear (value) - toLinear (minimum)) / (toLinear (maximum) - toLinear (minimum));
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
