// Ranges of values, and how those of everything drawn in the price pane become the one that its axes show.
#pragma once

#include <cfloat>
#include <vector>

#include <juce_core/juce_core.h>

struct ValueRange
{
    double max = -DBL_MAX, min = DBL_MAX;

    bool isSet() const { return max != -DBL_MAX && min != DBL_MAX; }
    void include (double value)
    {
        max = std::max (max, value);
        min = std::min (min, value);
    }
    ValueRange evenAround (double middle) const                                  // widened to both sides alike
    {
        const double distance = std::max (std::abs (max - middle), std::abs (min - middle));
        return isSet() ? ValueRange { middle + distance, middle - distance } : *this;
    }
    bool operator== (const ValueRange&) const = default;
};

// Securities are compared by their change from their own previous close. The range under the empty name is the main
// security's; without it there is none.
class CalcMaxMinValue
{
public:
    void setRange (const juce::String& name, const ValueRange& values, double base);         // no values, no base: removed
    void removeRange (const juce::String& name);
    void clearRanges() { ranges.clear(); }

    ValueRange getRange() const;                                                 // in prices of the main security

private:
    struct Entry { juce::String name {}; ValueRange values {}; double base = 0; };
    const Entry* find (const juce::String& name) const;

    std::vector<Entry> ranges;
};

struct LegendEntry { juce::String text {}; int colourId = 0; };
