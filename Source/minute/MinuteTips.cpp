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
    constrainer.setMinimumOnscreenAmounts (0xffffff, 0xffffff, 0xffffff, 0xffffff);      // no part of the box can be dragged out of the chart
    setSize (boxWidth, numRows * rowHeight + 2 * margin);
}

// Shows the figures of that minute, or the latest ones when it is still to come.
void MinuteTips::update (int64_t time)
{
    const auto* record = data.getRecordAtOrLatest (time);
    minute = record != nullptr ? *record : v1::HisQuote();
    setSize (boxWidth, (data.isMainIndex() ? numRowsOfMainIndex : numRows) * rowHeight + 2 * margin);
    repaint();
}

// The time, and then a caption and its figure by turns.
std::vector<MinuteTips::Row> MinuteTips::getRows() const
{
    using namespace skin::minute;
    const int time = getBeijingTimeOfDay (minute.time);
    std::vector<Row> rows { { juce::String::formatted ("%02d:%02d", time / 100, time % 100), labelText } };
    const auto add = [&] (const juce::String& caption, const juce::String& figure, int colourId)
    {
        rows.push_back ({ caption, labelText });
        rows.push_back ({ figure, colourId });
    };
    const auto colourOfChange = [] (double change) { return change > 0 ? rise : fall; };
    const auto format = [this] (double value) { return formatFixed (value, data.getDecimals()); };

    const double close = data.getPreviousClose(), change = minute.price - close;
    add ("价位"_s, format (minute.price), colourOfChange (change));
    if (! data.isMainIndex() && minute.averagePrice > 0)
        add ("均价"_s, format (minute.averagePrice), colourOfChange (minute.averagePrice - close));
    else if (! data.isMainIndex())
        add ("均价"_s, "--", tipValue);
    add ("涨跌"_s, format (change), colourOfChange (change));
    add ("涨幅"_s, formatFixed (change / close * 100, 2) + "%", colourOfChange (change));

    const bool isLate = data.getInfo().isSciTechInno() && isAfterHours (minute.time);
    add (isLate ? "盘后手"_s : "成交量"_s, formatAmount ((double) (minute.volume / sharesPerLot)), tipValue);
    auto amount = formatAmount (minute.amount);
    for (int decimals = 1; decimals >= 0 && getTextWidth (font, amount) > getWidth() - 2; --decimals)
        amount = formatAmount (minute.amount, decimals); // as many as the narrow box has room for
    add (isLate ? "盘后额"_s : "成交额"_s, amount, tipValue);
    return rows;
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
