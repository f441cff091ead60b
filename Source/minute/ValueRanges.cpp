#include "minute/ValueRanges.h"

#include <algorithm>

// Remembers the lowest and the highest price of one line in a chart, as the scale must have room for all lines.
// This replaces what was remembered under the same name.
void CalcMaxMinValue::setRange (const juce::String& name, const ValueRange& prices, double previousClose)
{
    removeRange (name);

    // Lines are compared by their change from the previous close, the last price of the day before. Without it, the line
    // doesn't count.
    if (prices.isSet() && previousClose > 0)
        ranges.push_back ({ name, prices, previousClose });
}

void CalcMaxMinValue::removeRange (const juce::String& name) { std::erase_if (ranges, [&] (const Entry& entry) { return entry.name == name; }); }

// The chart compares securities by their change in percent. Returns the lowest and the highest change, as prices of the main security.
ValueRange CalcMaxMinValue::getRange() const
{
    const auto main = std::ranges::find (ranges, juce::String (mainSecurity), &Entry::name);
    if (main == ranges.end())
        return {};
    ValueRange changesOfAll;
    for (const auto& security : ranges)
        changesOfAll.include (security.prices.toChanges (security.previousClose));
    return changesOfAll.toPrices (main->previousClose);
}
