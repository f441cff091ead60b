// Which values an axis names, and where.
#pragma once

#include "K_Chart/pane/ChartScale.h"

struct AxisTick
{
    float x = 0, y = 0;
    juce::String text {};
    int colourId = 0;
};

enum CoordinateType { valueScale = 1, percentScale = 2, logarithmicScale = 3 };

struct AxisSettings
{
    int type = valueScale;
    int decimals = 2;
    bool prefersWholeNumbers = false;                    // unless two labels would read the same
    double percentBase = 0;                              // from which changes are counted
    int lotSize = 1;                                     // 100 for volumes, which are counted in lots of so many shares
};

double roundStep (double distance);
double getUnitForShortLabels (const ValueScale& scale, int lotSize);
juce::Range<double> roundOutwards (juce::Range<double> range);
std::vector<AxisTick> makeValueTicks (const ValueScale& scale, juce::Rectangle<int> area, const AxisSettings& settings);
