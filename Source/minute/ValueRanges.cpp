#include "minute/ValueRanges.h"

#include <algorithm>

// Keeps the range of a security's prices, in place of the one that was kept under this name. Without prices or previous close, none is kept.
void CalcMaxMinValue::setRange (const juce::String& name, const ValueRange& prices, double previousClose)
{
    removeRange (name);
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
