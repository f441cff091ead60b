#include "minute/MinuteTips.h"

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int boxWidth = 60, rowHeight = 18, margin = 3;
constexpr int sharesPerLot = 100;
}

MinuteTips::MinuteTips (const Min_Data& minuteData) : data (minuteData), font (makeYaHeiFont (16.0f))
{
    setOpaque (true);
    setAlwaysOnTop (true);
    setMouseCursor (juce::MouseCursor::UpDownLeftRightResizeCursor);
    constrainer.setMinimumOnscreenAmounts (0xffffff, 0xffffff, 0xffffff, 0xffffff);
    setSize (boxWidth, 13 * rowHeight + 2 * margin);
}

void MinuteTips::update (int64_t time)
{
    const auto* record = data.getRecordAt (time);
    if (record == nullptr)                               // that minute is still to come
        record = data.getRecordAt (-1);
    minute = record != nullptr ? *record : v1::HisQuote();
    setSize (boxWidth, (data.isMainIndex() ? 11 : 13) * rowHeight + 2 * margin);
    repaint();
}

std::vector<MinuteTips::Row> MinuteTips::getRows() const
{
    using namespace skin::minute;
    const double close = data.getPreviousClose(), change = minute.price - close;
    const auto toneOf = [] (double difference) { return difference > 0 ? rise : fall; };
    const auto format = [this] (double value) { return formatFixed (value, data.getDecimals()); };
    const bool isLate = data.getInfo().isSciTechInno() && isAfterHours (minute.time);
    const int time = getBeijingTimeOfDay (minute.time);

    std::vector<Row> rows { { juce::String::formatted ("%02d:%02d", time / 100, time % 100), labelText },
                            { "价位"_s, labelText }, { format (minute.price), toneOf (change) } };
    if (! data.isMainIndex())
    {
        rows.push_back ({ "均价"_s, labelText });
        rows.push_back (minute.averagePrice > 0 ? Row { format (minute.averagePrice), toneOf (minute.averagePrice - close) }
                                                : Row { "--", tipValue });
    }
    rows.push_back ({ "涨跌"_s, labelText });
    rows.push_back ({ format (change), toneOf (change) });
    rows.push_back ({ "涨幅"_s, labelText });
    rows.push_back ({ formatFixed (change / close * 100, 2) + "%", toneOf (change) });

    const auto lots = (double) (minute.volume / sharesPerLot);
    rows.push_back ({ isLate ? "盘后手"_s : "成交量"_s, labelText });
    rows.push_back ({ formatAmount (lots), tipValue });

    auto amount = formatAmount (minute.amount);
    for (int decimals = 1; decimals >= 0 && getTextWidth (font, amount) > getWidth() - 2; --decimals)
        amount = formatAmount (minute.amount, decimals);
    rows.push_back ({ isLate ? "盘后额"_s : "成交额"_s, labelText });
    rows.push_back ({ amount, tipValue });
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

void MinuteTips::place (juce::Rectangle<int> chart)
{
    setTopLeftPosition (wasMoved ? getBounds().constrainedWithin (chart).getPosition() : chart.getPosition());
}
