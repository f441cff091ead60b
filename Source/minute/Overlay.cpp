#include "minute/Overlay.h"

#include "QZ_Common/Text.h"

// The minute chart shows the price of a share in each minute. To compare it with another share, the user can lay the
// prices of that one over the chart, as a second line. This makes the second line.
MinAddBlock::MinAddBlock (const juce::String& code, int days, int idOfColour, std::function<void()> whenMinutesChange)
    : colourId (idOfColour), onChanged (std::move (whenMinutesChange))
{
    data.setDays (days);
    data.setCode (code);

    // From now on, minDataChanged() is called when prices come.
    data.listener = this;
}

// Another share can lie over the minute chart as a second line. This finds between which prices the line runs, so that
// the chart makes room for it.
ValueRange MinAddBlock::getRange (const XCoordinate& timeAxis) const
{
    // Minutes that the time axis doesn't have aren't drawn.
    ValueRange range;
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
            if (timeAxis.isOnShow (minute.time))
                range.include (minute.price);

    // The last price of the day before (the previous close) stands in the middle of the chart,
    // so widen the range on one side.
    return range.symmetricAround (getPreviousClose());
}

// Another share can lie over the minute chart as a second line. This finds the points of the line, one for each minute.
void MinAddBlock::layoutPoints (const XCoordinate& timeAxis, const MainPercentY& percentAxis)
{
    points.clear();
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
        {
            // The height shows by how many percent the price has changed since the last one of the day before (the
            // previous close). So shares with very different prices can be compared.
            const double y = percentAxis.yOfPrice (getPreviousClose(), minute.price);
            points.push_back (timeAxis.pointInPane (minute.time, y));
        }
}

// Another share can lie over the minute chart as a second line. This makes the text about it in the title of the chart:
// its name, and its price at this time. If it has none there, the latest price is shown.
std::vector<LegendEntry> MinAddBlock::legendEntries (int64_t time) const
{
    // Before any price has come, the text says 0.
    const auto* minute = data.getRecordAtOrLatest (time);
    const double price = minute != nullptr ? minute->price : 0.0;
    return { { getName(), colourId }, { "  " + formatFixed (price, 2), colourId } };
}
