#include "K_Chart/page/RangeStatistics.h"

#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"

namespace
{
const juce::Colour upColour { 0xffff2d4b }, downColour { 0xff01d56a }, textColour { 0xff333333 };   // the dialog is white in both skins
constexpr int margin = 20, rowHeight = 20, captionWidth = 80, dateWidth = 160, arrowWidth = 12;

bool isKnown (double value) { return value > -DBL_MAX; }

juce::Colour toneOf (double value) { return value > 0.0 ? upColour : value < 0.0 ? downColour : textColour; }

juce::String formatPrice (double price, int decimals) { return isKnown (price) ? formatFixed (price, decimals) : juce::String ("--"); }

juce::String formatShare (double part, double whole)
{
    return isKnown (whole) && whole > 0.0 ? formatFixed (part / whole * 100.0, 2) + "%" : juce::String ("--");
}

juce::String formatTime (int64_t time)
{
    const juce::Time day (time * 1000);
    return day.formatted (day.getHours() != 0 || day.getMinutes() != 0 ? "%Y-%m-%d %H:%M" : "%Y-%m-%d");
}

juce::Rectangle<int> dateRow (juce::Rectangle<int> area, bool end)
{
    return area.reduced (margin).withTrimmedTop (end ? 2 * rowHeight : 0).withHeight (rowHeight);
}
}

RangeFigures computeRange (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& security)
{
    RangeFigures range;
    if (bars.empty())
        return range;

    range.start = bars.front().open;
    range.end = bars.back().close;
    range.previousClose = bars.front().previousClose;
    range.highest = bars.front().high;
    range.lowest = bars.front().low;
    double closes = 0, paid = 0, volume = 0;
    for (const auto& bar : bars)
    {
        range.highest = std::max (range.highest, bar.high);
        range.lowest = std::min (range.lowest, bar.low);
        closes += bar.close;
        volume += (double) bar.volume;
        paid += (double) bar.volume * (isKnown (bar.averagePrice) ? bar.averagePrice : bar.close);
        range.amount += bar.amount;
        ++(bar.close > bar.open ? range.rising : bar.close < bar.open ? range.falling : range.flat);

        if (! isKnown (bar.superLargeIn))
            continue;
        const double in = bar.superLargeIn + bar.largeIn, out = bar.superLargeOut + bar.largeOut;
        ++range.withFlows;
        ++(in > out ? range.inflowBars : range.outflowBars);
        range.inflow += in;
        range.outflow += out;
    }
    range.average = security.isIndex() ? closes / (double) bars.size() : volume > 0.0 ? paid / volume : -DBL_MAX;
    range.hands = volume / std::max (security.volUnit, 1);
    return range;
}

//======================================================================================================================
QZ_KStatistics::QZ_KStatistics() : font (makeYaHeiFont (16.0f))
{
    setOpaque (true);
    const std::pair<const char*, float> buttons[] { { "startLeft", 0.5f }, { "startRight", 0.0f }, { "endLeft", 0.5f }, { "endRight", 0.0f } };
    for (const auto& [name, direction] : buttons)
    {
        const auto move = static_cast<RangeMove> (arrows.size());
        auto& button = *arrows.emplace_back (std::make_unique<juce::ArrowButton> (name, direction, textColour));
        button.setWantsKeyboardFocus (false);
        button.setRepeatSpeed (400, 80);                 // held down it goes on
        button.onClick = [this, move]
        {
            if (onMove != nullptr)
                onMove (move);
        };
        addAndMakeVisible (button);
    }
    setSize (400, 343);
}

void QZ_KStatistics::show (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& security)
{
    if (bars.empty())
        return;

    const auto range = computeRange (bars, security);
    const int decimals = security.getDecimal();
    const bool hasFlows = range.withFlows > 0, hasChange = isKnown (range.previousClose);
    const double change = hasChange ? range.end - range.previousClose : 0.0, net = range.inflow - range.outflow;
    const auto unlessMissing = [&] (const juce::String& text) { return hasFlows ? text : "一"_s; };

    startDate = formatTime (bars.front().time);
    endDate = formatTime (bars.back().time);
    count = juce::String (bars.size()) + "个"_s;
    entries = {
        { "起始价:"_s, formatPrice (range.start, decimals), textColour },
        { "终止价:"_s, formatPrice (range.end, decimals), textColour },
        { "最高价:"_s, formatPrice (range.highest, decimals), upColour },
        { "最低价:"_s, formatPrice (range.lowest, decimals), downColour },
        { "均   价:"_s, formatPrice (range.average, decimals), textColour },
        { "振   幅:"_s, formatShare (range.highest - range.lowest, range.previousClose), textColour },
        { "涨跌值:"_s, hasChange ? formatFixed (change, decimals) : juce::String ("--"), toneOf (change) },
        { "涨跌幅:"_s, formatShare (change, range.previousClose), toneOf (change) },
        { "金   额:"_s, formatAmount (range.amount), textColour },
        { "总   手:"_s, formatAmount (range.hands), textColour },
        { "平   线:"_s, juce::String (range.flat), textColour },
        { "阴   线:"_s, juce::String (range.falling), downColour },
        { "阳   线:"_s, juce::String (range.rising), upColour },
        { "阶段资金净额:"_s, unlessMissing (formatAmount (net)), toneOf (net) },
        { "资金流入期数:"_s, juce::String (range.inflowBars), upColour },
        { "资金流出期数:"_s, juce::String (range.outflowBars), downColour },
        { "资金流入合计:"_s, unlessMissing (formatAmount (range.inflow)), upColour },
        { "资金流出合计:"_s, unlessMissing ("-" + formatAmount (range.outflow)), downColour },
    };
    repaint();
}

void QZ_KStatistics::resized()
{
    for (size_t i = 0; i < arrows.size(); ++i)
    {
        auto row = dateRow (getLocalBounds(), i >= 2).withTrimmedLeft (captionWidth).withWidth (dateWidth).reduced (2, 4);
        auto pair = row.removeFromRight (2 * arrowWidth);
        arrows[i]->setBounds (i % 2 == 0 ? pair.removeFromLeft (arrowWidth).reduced (1, 0) : pair.removeFromRight (arrowWidth).reduced (1, 0));
    }
}

void QZ_KStatistics::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setFont (font);
    g.setColour (textColour);
    for (const bool end : { false, true })
    {
        auto row = dateRow (getLocalBounds(), end);
        drawText (g, end ? "终止日期："_s : "起始日期："_s, row.removeFromLeft (captionWidth), juce::Justification::centredRight, false);
        const auto box = row.removeFromLeft (dateWidth);
        g.drawRect (box);
        drawText (g, end ? endDate : startDate, box.withTrimmedLeft (5), juce::Justification::centredLeft, false);
    }

    auto area = getLocalBounds().reduced (margin).withTrimmedTop (3 * rowHeight + 10);
    const auto countRow = area.removeFromTop (rowHeight);
    const auto countText = "周期个数:"_s + count;
    const int countWidth = getTextWidth (font, countText) + 12;
    g.setColour (juce::Colours::grey);
    for (const auto& besideText : { countRow.withTrimmedRight ((countRow.getWidth() + countWidth) / 2),
                                    countRow.withTrimmedLeft ((countRow.getWidth() + countWidth) / 2) })
        g.fillRect (besideText.withSizeKeepingCentre (besideText.getWidth(), 1));
    g.setColour (textColour);
    drawText (g, countText, countRow, juce::Justification::centred, false);

    area.removeFromTop (10);
    int titleWidths[2] { 0, 0 };
    for (size_t i = 0; i < entries.size(); ++i)
        titleWidths[i % 2] = std::max (titleWidths[i % 2], getTextWidth (font, entries[i].title));
    for (size_t i = 0; i < entries.size(); ++i)
    {
        auto cell = area.withHeight (rowHeight).translated (0, (int) (i / 2) * (rowHeight + 3));
        cell = i % 2 == 0 ? cell.withTrimmedRight (cell.getWidth() / 2) : cell.withTrimmedLeft (cell.getWidth() / 2);
        g.setColour (textColour);
        drawText (g, entries[i].title, cell.removeFromLeft (titleWidths[i % 2] + 6), juce::Justification::centredLeft, false);
        g.setColour (entries[i].colour);
        drawText (g, entries[i].text, cell, juce::Justification::centredLeft, false);
    }
}
