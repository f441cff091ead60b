// Ranges of values, and how those of everything drawn in the price pane become the one that its axes show.
#pragma once

#include <cfloat>
#include <vector>

#include <juce_core/juce_core.h>

struct ValueRange
{
    double max = -DBL_MAX, min = DBL_MAX;

    bool isSet() const { return max != -DBL_MAX && min != DBL_MAX; }             // a new range has no values yet
    void include (double value)
    {
        max = std::max (max, value);
        min = std::min (min, value);
    }
    void include (const ValueRange& other) { include (other.max); include (other.min); }
    // Widened on one side, so that the given value is in the middle.
    ValueRange symmetricAround (double middle) const
    {
        const double distance = std::max (std::abs (max - middle), std::abs (min - middle));
        return isSet() ? ValueRange { .max = middle + distance, .min = middle - distance } : *this;
    }
    ValueRange toChanges (double previousClose) const { return { (max - previousClose) / previousClose, (min - previousClose) / previousClose }; }
    // The prices after changes such as 0.1, a rise by 10 percent.
    ValueRange toPrices (double previousClose) const
    {
        return isSet() ? ValueRange { .max = (max + 1) * previousClose, .min = (min + 1) * previousClose } : *this;
    }
    bool operator== (const ValueRange&) const = default;
};

// Securities are compared by their change from their own previous close. Without the range of the main security, there is none.
class CalcMaxMinValue
{
public:
    static constexpr const char* mainSecurity = "";      // in place of a name
    void setRange (const juce::String& name, const ValueRange& prices, double previousClose);   // without values or previous close: removed
    void removeRange (const juce::String& name);
    void clearRanges() { ranges.clear(); }

    ValueRange getRange() const;                                                 // in prices of the main security

private:
    struct Entry { juce::String name {}; ValueRange prices {}; double previousClose = 0; };
    std::vector<Entry> ranges;
};

struct LegendEntry { juce::String text {}; int colourId = 0; };
