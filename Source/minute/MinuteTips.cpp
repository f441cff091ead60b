#include "minute/MinuteTips.h"

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int boxWidth = 60, rowHeight = 18, margin = 3;
constexpr int sharesPerLot = 100;
constexpr int numRows = 13, numRowsOfMainIndex = 11;     // which has no average price
}

MinuteTips::MinuteTips (const MinuteData& minuteData) : data (minuteData), font (makeYaHeiFont (16.0f))
{
    setOpaque (true);
    setAlwaysOnTop (true);
    setMouseCursor (juce::MouseCursor::UpDownLeftRightResizeCursor);
    constexpr int wholeBox = 0xffffff;                   // no part of the box can be dragged out of the chart
    constrainer.setMinimumOnscreenAmounts (wholeBox, wholeBox, wholeBox, wholeBox);
    setSize (boxWidth, numRows * rowHeight + 2 * margin);
}

// Shows the figures of this minute, or the latest figures when the minute is still to come.
void MinuteTips::update (int64_t time)
{
    const auto* record = data.getRecordAtOrLatest (time);
    minute = record != nullptr ? *record : v1::HisQuote();
    const int rows = data.isMainIndex() ? numRowsOfMainIndex : numRows;
    setSize (boxWidth, rows * rowHeight + 2 * margin);
    repaint();
}

// Lists the texts of a small box with the figures of one minute: the time, and below it each caption with its figure.
// The colours `rise` and `fall` compare the price with the previous close, the last price of the day before.
std::vector<MinuteTips::Row> MinuteTips::getRows() const
{
    // This has the colours: labelText, tipValue, rise and fall.
    using namespace skin::minute;

    // The time of day is a number such as 930 for 09:30.
    const int time = getBeijingTimeOfDay (minute.time);
    std::vector<Row> rows { { juce::String::formatted ("%02d:%02d", time / 100, time % 100), labelText } };
    const auto add = [&] (const juce::String& caption, const juce::String& figure, int colourId)
    {
        rows.push_back ({ caption, labelText });
        rows.push_back ({ figure, colourId });
    };
    const auto addPrice = [&] (const juce::String& caption, double price)
    {
        const bool isKnown = price > 0;
        if (isKnown)
            add (caption, formatFixed (price, data.getDecimals()), price > data.getPreviousClose() ? rise : fall);
        else
            add (caption, "--", tipValue);
    };

    // The price (价位), and the average price of the day so far (均价). The main stock indices have no average price.
    addPrice ("价位"_s, minute.price);
    if (! data.isMainIndex())
        addPrice ("均价"_s, minute.averagePrice);

    // The change since the previous close (涨跌), and the same in percent (涨幅).
    const double change = minute.price - data.getPreviousClose(), changeInPercent = change / data.getPreviousClose() * 100;
    const int colourOfChange = change > 0 ? rise : fall;
    add ("涨跌"_s, formatFixed (change, data.getDecimals()), colourOfChange);
    add ("涨幅"_s, formatFixed (changeInPercent, 2) + "%", colourOfChange);

    // The volume in lots of 100 shares, and the money paid for them. Trading after hours (盘后) has other captions.
    const bool isLate = isAfterHours (minute.time);
    add (isLate ? "盘后手"_s : "成交量"_s, formatAmount ((double) (minute.volume / sharesPerLot)), tipValue);
    add (isLate ? "盘后额"_s : "成交额"_s, formatMoney (minute.amount), tipValue);
    return rows;
}

// With as many decimals as the narrow box has room for.
juce::String MinuteTips::formatMoney (double amount) const
{
    for (const int decimals : { 2, 1 })
        if (const auto text = formatAmount (amount, decimals); getTextWidth (font, text) <= getWidth() - 2)
            return text;
    return formatAmount (amount, 0);
}

void MinuteTips::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::minute::labelFill));
    g.setColour (findColour (skin::minute::labelBorder));
    g.drawRect (getLocalBounds());
    if (minute.time == 0 || data.getPreviousClose() <= 0)
        return;

    g.setFont (font);
    auto area = getLocalBounds().reduced (0, margin);
    for (const auto& [text, colourId] : getRows())
    {
        g.setColour (findColour (colourId));
        drawText (g, text, area.removeFromTop (rowHeight), juce::Justification::centred);
    }
}

void MinuteTips::mouseDown (const juce::MouseEvent& event) { dragger.startDraggingComponent (this, event); }
void MinuteTips::mouseDrag (const juce::MouseEvent& event)
{
    dragger.dragComponent (this, event, &constrainer);
    wasMoved = true;
}

// In the upper left corner of the chart. Once the user has moved it, it stays where he put it, as far as the chart reaches there.
void MinuteTips::place (juce::Rectangle<int> chart)
{
    setTopLeftPosition (wasMoved ? getBounds().constrainedWithin (chart).getPosition() : chart.getPosition());
}
