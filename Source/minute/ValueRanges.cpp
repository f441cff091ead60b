#include "minute/ValueRanges.h"

#include <algorithm>

// Keeps the range of a security's prices together with its previous close, from which their changes are computed.
void CalcMaxMinValue::setRange (const juce::String& name, const ValueRange& prices, double previousClose)
{
    removeRange (name);
    if (prices.isSet() && previousClose > 0)
        ranges.push_back ({ name, prices, previousClose });
}

void CalcMaxMinValue::removeRange (const juce::String& name)
{
    std::erase_if (ranges, [&] (const Entry& entry) { return entry.name == name; });
}

// The largest rise and fall of all that is drawn in the pane, as prices of the main security.
ValueRange CalcMaxMinValue::getRange() const
{
    const auto* main = find (mainSecurity);
    if (main == nullptr)
        return {};

    ValueRange changes;
    for (const auto& [name, prices, previousClose] : ranges)
    {
        changes.include ((prices.max - previousClose) / previousClose);
        changes.include ((prices.min - previousClose) / previousClose);
    }
    return { (changes.max + 1) * main->previousClose, (changes.min + 1) * main->previousClose };
}

const CalcMaxMinValue::Entry* CalcMaxMinValue::find (const juce::String& name) const
{
    const auto entry = std::ranges::find (ranges, name, &Entry::name);
    return entry != ranges.end() ? &*entry : nullptr;
}
