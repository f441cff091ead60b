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

// The range of the prices that are drawn, with the previous close in its middle.
ValueRange MinAddBlock::getRange (const XCoordinate& timeAxis) const
{
    ValueRange range;
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
            if (timeAxis.xOfTime (minute.time) >= 0)     // otherwise its day isn't on show
                range.include (minute.price);
    return range.symmetricAround (getPreviousClose());
}

// Finds the place of each minute's price in the pane. This security is drawn by its change from its own previous close.
void MinAddBlock::layoutPoints (const XCoordinate& timeAxis, const MainPercentY& percentAxis)
{
    points.clear();
    const double previousClose = getPreviousClose();
    if (previousClose <= 0)
        return;
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
        {
            const double x = timeAxis.xOfTime (minute.time);
            const bool isOnShow = x >= 0;
            points.emplace_back (x - axisWidth, isOnShow ? percentAxis.yOfPrice (previousClose, minute.price) : noPoint);
        }
}

// The name of the security and its price at that time.
std::vector<LegendEntry> MinAddBlock::legendEntries (int64_t time) const
{
    const auto* minute = data.getRecordAtOrLatest (time);
    const double price = minute != nullptr ? minute->price : 0.0;
    return { { getName(), colourId }, { "  " + formatFixed (price, 2), colourId } };
}
