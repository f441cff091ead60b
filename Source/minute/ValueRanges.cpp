#include "minute/ValueRanges.h"

#include <algorithm>

// Remembers the lowest and the highest price of one line in a chart, as the scale must have room for all lines.
// This replaces what was remembered under the same name.
void CalcMaxMinValue::setRange (const juce::String& name, const ValueRange& prices, double previousClose)
{
    removeRange (name);

    // The line shows changes from the previous close, the last price of the day before. Without it, there is no line.
    if (prices.isSet() && previousClose > 0)
        ranges.push_back ({ name, prices, previousClose });
}

void CalcMaxMinValue::removeRange (const juce::String& name) { std::erase_if (ranges, [&] (const Entry& entry) { return entry.name == name; }); }

// Finds the range of prices for which the chart must have room. It shows the main security, and perhaps others to
// compare it with. What is compared isn't their prices, but how much these have changed since the day before.
ValueRange CalcMaxMinValue::getRange() const
{
    const auto main = std::ranges::find (ranges, juce::String (mainSecurity), &Entry::name);
    if (main == ranges.end())
        return {};

    // Find the lowest and the highest change of all. `previousClose` is a security's last price of the day before.
    ValueRange changesOfAll;
    for (const auto& security : ranges)
        changesOfAll.include (security.prices.toChanges (security.previousClose));

    // The axis has the prices of the main security, so return those that it would have after these changes.
    return changesOfAll.toPrices (main->previousClose);
}
