#include "K_Chart/page/RangeStatistics.h"

#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"

namespace
{
const juce::Colour upColour { 0xffff2d4b }, downColour { 0xff01d56a }, textColour { 0xff333333 };   // the dialog is white in both skins
constexpr int margin = 20, rowHeight = 20, captionWidth = 80, dateWidth = 160, arrowWidth = 12;

bool isKnown (double value) { return value > -DBL_MAX; }

juce::Colour getColourOfChange (double change) { return change > 0.0 ? upColour : change < 0.0 ? downColour : textColour; }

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

juce::Rectangle<int> getDateRow (juce::Rectangle<int> area, bool isEndDate)
{
    return area.reduced (margin).withTrimmedTop (isEndDate ? 2 * rowHeight : 0).withHeight (rowHeight);
}

// What large orders have bought and sold. Not every bar has these figures.
void addMoneyFlows (RangeFigures& range, const v1::HisQuote& bar)
{
    if (! isKnown (bar.superLargeIn))
        return;
    const double inflow = bar.superLargeIn + bar.largeIn, outflow = bar.superLargeOut + bar.largeOut;
    range.inflow += inflow;
    range.outflow += outflow;
    range.withFlows += 1;
    range.inflowBars += inflow > outflow ? 1 : 0;
    range.outflowBars += inflow > outflow ? 0 : 1;
}

// Of an index, the average of all closes. Of a share, what was paid for one: by the bars' own averages, which are adjusted like them.
double computeAveragePrice (const std::vector<v1::HisQuote>& bars, bool isIndex)
{
    double closes = 0, paid = 0, volume = 0;
    for (const auto& bar : bars)
    {
        closes += bar.close;
        volume += (double) bar.volume;
        paid += (double) bar.volume * (isKnown (bar.averagePrice) ? bar.averagePrice : bar.close);
    }
    if (isIndex)
        return closes / (double) bars.size();
    return volume > 0.0 ? paid / volume : -DBL_MAX;
}
}

// Figures over a run of bars, from the oldest to the newest.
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
    double volume = 0;
    for (const auto& bar : bars)
    {
        range.highest = std::max (range.highest, bar.high);
        range.lowest = std::min (range.lowest, bar.low);
        range.amount += bar.amount;
        volume += (double) bar.volume;
        range.rising += bar.close > bar.open ? 1 : 0;
        range.falling += bar.close < bar.open ? 1 : 0;
        addMoneyFlows (range, bar);
    }
    range.flat = (int) bars.size() - range.rising - range.falling;
    range.lots = volume / std::max (security.volUnit, 1);                        // volUnit: shares in a lot
    range.average = computeAveragePrice (bars, security.isIndex());
    return range;
}

//======================================================================================================================
// Beside each date stand two arrows. Held down, an arrow goes on from bar to bar.
QZ_KStatistics::QZ_KStatistics() : font (makeYaHeiFont (16.0f))
{
    setOpaque (true);
    constexpr float toLeft = 0.5f, toRight = 0.0f;       // of a full turn
    const std::pair<const char*, float> buttons[] { { "startLeft", toLeft }, { "startRight", toRight },
                                                    { "endLeft", toLeft }, { "endRight", toRight } };
    for (const auto& [name, direction] : buttons)
    {
        const auto move = static_cast<RangeMove> (arrows.size());
        auto& button = *arrows.emplace_back (std::make_unique<juce::ArrowButton> (name, direction, textColour));
        button.setWantsKeyboardFocus (false);
        button.setRepeatSpeed (400, 80);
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
    const double change = hasChange ? range.end - range.previousClose : 0.0, netInflow = range.inflow - range.outflow;
    const auto orDash = [&] (const juce::String& flow) { return hasFlows ? flow : "一"_s; };         // a character that looks like a long dash

    startDate = formatTime (bars.front().time);
    endDate = formatTime (bars.back().time);
    barCount = juce::String (bars.size()) + "个"_s;
    entries = {
        { "起始价:"_s, formatPrice (range.start, decimals), textColour },
        { "终止价:"_s, formatPrice (range.end, decimals), textColour },
        { "最高价:"_s, formatPrice (range.highest, decimals), upColour },
        { "最低价:"_s, formatPrice (range.lowest, decimals), downColour },
        { "均   价:"_s, formatPrice (range.average, decimals), textColour },
        { "振   幅:"_s, formatShare (range.highest - range.lowest, range.previousClose), textColour },
        { "涨跌值:"_s, hasChange ? formatFixed (change, decimals) : juce::String ("--"), getColourOfChange (change) },
        { "涨跌幅:"_s, formatShare (change, range.previousClose), getColourOfChange (change) },
        { "金   额:"_s, formatAmount (range.amount), textColour },
        { "总   手:"_s, formatAmount (range.lots), textColour },
        { "平   线:"_s, juce::String (range.flat), textColour },
        { "阴   线:"_s, juce::String (range.falling), downColour },
        { "阳   线:"_s, juce::String (range.rising), upColour },
        { "阶段资金净额:"_s, orDash (formatAmount (netInflow)), getColourOfChange (netInflow) },
        { "资金流入期数:"_s, juce::String (range.inflowBars), upColour },
        { "资金流出期数:"_s, juce::String (range.outflowBars), downColour },
        { "资金流入合计:"_s, orDash (formatAmount (range.inflow)), upColour },
        { "资金流出合计:"_s, orDash ("-" + formatAmount (range.outflow)), downColour },
    };
    repaint();
}

// Two arrows at the right end of each date, earlier and later.
void QZ_KStatistics::resized()
{
    for (size_t i = 0; i < arrows.size(); ++i)
    {
        const auto move = static_cast<RangeMove> (i);
        const bool movesEnd = move == RangeMove::endEarlier || move == RangeMove::endLater;
        const bool goesBack = move == RangeMove::startEarlier || move == RangeMove::endEarlier;
        auto dateBox = getDateRow (getLocalBounds(), movesEnd).withTrimmedLeft (captionWidth).withWidth (dateWidth).reduced (2, 4);
        auto bothArrows = dateBox.removeFromRight (2 * arrowWidth);
        const auto place = goesBack ? bothArrows.removeFromLeft (arrowWidth) : bothArrows.removeFromRight (arrowWidth);
        arrows[i]->setBounds (place.reduced (1, 0));
    }
}

// The two dates, the number of bars in the middle of a line, and below it the figures in two columns.
void QZ_KStatistics::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setFont (font);
    g.setColour (textColour);
    for (const bool isEndDate : { false, true })
    {
        auto row = getDateRow (getLocalBounds(), isEndDate);
        drawText (g, isEndDate ? "终止日期："_s : "起始日期："_s, row.removeFromLeft (captionWidth), juce::Justification::centredRight, false);
        const auto box = row.removeFromLeft (dateWidth);
        g.drawRect (box);
        drawText (g, isEndDate ? endDate : startDate, box.withTrimmedLeft (5), juce::Justification::centredLeft, false);
    }

    auto area = getLocalBounds().reduced (margin).withTrimmedTop (3 * rowHeight + 10);
    const auto countRow = area.removeFromTop (rowHeight);
    const auto countText = "周期个数:"_s + barCount;
    const int lineAndText = (countRow.getWidth() + getTextWidth (font, countText) + 12) / 2;
    g.setColour (juce::Colours::grey);
    for (const auto& besideText : { countRow.withTrimmedRight (lineAndText), countRow.withTrimmedLeft (lineAndText) })
        g.fillRect (besideText.withSizeKeepingCentre (besideText.getWidth(), 1));
    g.setColour (textColour);
    drawText (g, countText, countRow, juce::Justification::centred, false);

    area.removeFromTop (10);
    int titleWidths[2] { 0, 0 };                         // of the columns
    for (size_t i = 0; i < entries.size(); ++i)
        titleWidths[i % 2] = std::max (titleWidths[i % 2], getTextWidth (font, entries[i].title));
    for (size_t i = 0; i < entries.size(); ++i)
    {
        const size_t row = i / 2, column = i % 2;
        auto cell = area.withHeight (rowHeight).translated (0, (int) row * (rowHeight + 3));
        cell = column == 0 ? cell.withTrimmedRight (cell.getWidth() / 2) : cell.withTrimmedLeft (cell.getWidth() / 2);
        g.setColour (textColour);
        drawText (g, entries[i].title, cell.removeFromLeft (titleWidths[column] + 6), juce::Justification::centredLeft, false);
        g.setColour (entries[i].colour);
        drawText (g, entries[i].text, cell, juce::Justification::centredLeft, false);
    }
}
