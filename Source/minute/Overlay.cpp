#include "minute/Overlay.h"

#include "QZ_Common/Text.h"

// Another security, whose prices are drawn as a line over those of the minute chart.
MinAddBlock::MinAddBlock (const juce::String& code, int days, int colour, std::function<void()> whenMinutesChange)
    : colourId (colour), onChanged (std::move (whenMinutesChange))
{
    data.setDays (days);
    data.setCode (code);
    data.listener = this;
}

// The range of the prices that are drawn, with the previous close in its middle.
ValueRange MinAddBlock::getRange (const XCoordinate& timeAxis) const
{
    ValueRange range;
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
            if (timeAxis.isOnShow (minute.time))
                range.include (minute.price);
    return range.symmetricAround (getPreviousClose());
}

// Finds the point of each minute's price in the pane.
void MinAddBlock::layoutPoints (const XCoordinate& timeAxis, const MainPercentY& percentAxis)
{
    points.clear();
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
            points.push_back (timeAxis.pointInPane (minute.time, percentAxis.yOfPrice (getPreviousClose(), minute.price)));
}

// The name of the security and its price at the cross-hair, or else the latest price.
std::vector<LegendEntry> MinAddBlock::legendEntries (int64_t time) const
{
    const auto* minute = data.getRecordAtOrLatest (time);
    const double price = minute != nullptr ? minute->price : 0.0;
    return { { getName(), colourId }, { "  " + formatFixed (price, 2), colourId } };
}
