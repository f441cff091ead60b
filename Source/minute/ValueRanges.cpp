#include "minute/ValueRanges.h"

#include <algorithm>

void CalcMaxMinValue::setRange (const juce::String& name, const ValueRange& values, double base)
{
    removeRange (name);
    if (values.isSet() && base > 0)
        ranges.push_back ({ name, values, base });
}

void CalcMaxMinValue::removeRange (const juce::String& name)
{
    std::erase_if (ranges, [&] (const Entry& entry) { return entry.name == name; });
}

ValueRange CalcMaxMinValue::getRange() const
{
    const auto* main = find ({});
    if (main == nullptr)
        return {};

    ValueRange changes;
    for (const auto& [name, values, base] : ranges)
    {
        changes.include ((values.max - base) / base);
        changes.include ((values.min - base) / base);
    }
    return { (changes.max + 1) * main->base, (changes.min + 1) * main->base };
}

const CalcMaxMinValue::Entry* CalcMaxMinValue::find (const juce::String& name) const
{
    const auto entry = std::ranges::find (ranges, name, &Entry::name);
    return entry != ranges.end() ? &*entry : nullptr;
}
