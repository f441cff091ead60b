#include "minute/Overlay.h"

#include "QZ_Common/Text.h"
#include "minute/MinuteIndicatorView.h"

MinAddBlock::MinAddBlock (const juce::String& code, int days, int colour, std::function<void()> changed)
    : colourId (colour), onChanged (std::move (changed))
{
    data.setDays (days);
    data.setCode (code);
    data.listener = this;
}

ValueRange MinAddBlock::getRange (const XCoordinate& timeAxis) const
{
    ValueRange range;
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
            if (timeAxis.xOfTime (minute.time) >= 0)
                range.include (minute.price);
    return range.evenAround (getBase());
}

void MinAddBlock::layoutPoints (const XCoordinate& timeAxis, const MainPercentY& percentAxis)
{
    points.clear();
    if (getBase() <= 0)
        return;
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
        {
            const double x = timeAxis.xOfTime (minute.time);
            points.emplace_back (x - axisWidth, x < 0 ? noPoint : percentAxis.yOfPrice (getBase(), minute.price));
        }
}

std::vector<LegendEntry> MinAddBlock::legendEntries (int64_t time) const
{
    const auto* minute = data.getRecordAt (time);
    if (minute == nullptr)
        minute = data.getRecordAt (-1);
    return { { getName(), colourId }, { "  " + formatFixed (minute != nullptr ? minute->price : 0.0, 2), colourId } };
}
