#include "K_Chart/page/RangeStatistics.h"

#include "QZ_Common/Text.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"

namespace
{
const juce::Colour upColour { 0xffff2d4b }, downColour { 0xff01d56a }, textColour { 0xff333333 };   // the dialog is white in both skins
constexpr int margin = 20, rowHeight = 20, captionWidth = 80, dateWidth = 160, arrowWidth = 12;
constexpr int startDateRow = 0, endDateRow = 2;          // a row between them stays free
constexpr int gap = 10, textMargin = 5, gapsBesideBarCount = 12, gapBetweenRows = 3, gapAfterTitle = 6;

bool isKnown (double value) { return value > RangeFigures::unknown; }

juce::Colour getColourOfChange (double change)
{
    if (change > 0.0)
        return upColour;
    return change < 0.0 ? downColour : textColour;
}

juce::String formatPrice (double price, int decimals) { return isKnown (price) ? formatFixed (price, decimals) : juce::String ("--"); }

juce::String formatPercentage (double part, double whole)
{
    return isKnown (whole) && whole > 0.0 ? formatFixed (part / whole * 100.0, 2) + "%" : juce::String ("--");
}

juce::String formatTime (int64_t seconds)
{
    const juce::Time time (seconds * 1000);
    const bool isMidnight = time.getHours() == 0 && time.getMinutes() == 0;
    return time.formatted (isMidnight ? "%Y-%m-%d" : "%Y-%m-%d %H:%M");
}

juce::Rectangle<int> getRow (juce::Rectangle<int> dialog, int row)
{
    return dialog.reduced (margin).withTrimmedTop (row * rowHeight).withHeight (rowHeight);
}

// Adds the money that large orders have brought into the security, and taken out of it, during a bar. Not every bar has these figures.
void addMoneyFlows (RangeFigures& range, const v1::HisQuote& bar)
{
    if (! isKnown (bar.superLargeIn))
        return;
    const double inflow = bar.superLargeIn + bar.largeIn;
    const double outflow = bar.superLargeOut + bar.largeOut;
    range.inflow += inflow;
    range.outflow += outflow;
    ++range.barsWithFlows;
    if (inflow > outflow)
        ++range.inflowBars;
}

// The average price of all shares that were traded during these bars. A bar whose average price isn't known counts with its close.
double computeAveragePrice (const std::vector<v1::HisQuote>& bars)
{
    double value = 0, volume = 0;
    for (const auto& bar : bars)
    {
        const double price = isKnown (bar.averagePrice) ? bar.averagePrice : bar.close;
        value += (double) bar.volume * price;
        volume += (double) bar.volume;
    }
    return volume > 0.0 ? value / volume : RangeFigures::unknown;
}

void drawDate (juce::Graphics& g, juce::Rectangle<int> row, const juce::String& caption, const juce::String& date)
{
    drawText (g, caption, row.removeFromLeft (captionWidth), juce::Justification::centredRight, false);
    const auto frame = row.removeFromLeft (dateWidth);
    g.drawRect (frame);
    drawText (g, date, frame.withTrimmedLeft (textMargin), juce::Justification::centredLeft, false);
}
}

// Computes figures over a run of bars, which is given from the oldest to the newest. Nobody trades an index: its average is that of the closes.
RangeFigures computeRange (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& security)
{
    RangeFigures range;
    if (bars.empty())
        return range;

    range.start = bars.front().open;
    range.end = bars.back().close;
    range.previousClose = bars.front().previousClose;
    range.highest = std::ranges::max_element (bars, {}, &v1::HisQuote::high)->high;
    range.lowest = std::ranges::min_element (bars, {}, &v1::HisQuote::low)->low;
    range.rising = (int) std::ranges::count_if (bars, [] (const auto& bar) { return bar.close > bar.open; });
    range.falling = (int) std::ranges::count_if (bars, [] (const auto& bar) { return bar.close < bar.open; });
    range.flat = (int) bars.size() - range.rising - range.falling;

    double volume = 0, sumOfCloses = 0;
    for (const auto& bar : bars)
    {
        range.amount += bar.amount;
        volume += (double) bar.volume;
        sumOfCloses += bar.close;
        addMoneyFlows (range, bar);
    }
    range.lots = volume / std::max (security.sharesPerLot, 1);
    range.average = security.isIndex() ? sumOfCloses / (double) bars.size() : computeAveragePrice (bars);
    return range;
}

//======================================================================================================================
// Beside each date stand two arrows, to an earlier and to a later bar. Held down, an arrow goes on from bar to bar.
QZ_KStatistics::QZ_KStatistics() : font (makeYaHeiFont (16.0f))
{
    setOpaque (true);
    constexpr float toLeft = 0.5f, toRight = 0.0f;       // of a full turn
    const std::tuple<RangeMove, const char*, float> table[] {
        { RangeMove::startEarlier, "startLeft", toLeft }, { RangeMove::startLater, "startRight", toRight },
        { RangeMove::endEarlier, "endLeft", toLeft }, { RangeMove::endLater, "endRight", toRight } };
    for (const auto& [move, name, direction] : table)
    {
        auto& arrow = *arrows.emplace_back (std::make_unique<juce::ArrowButton> (name, direction, textColour));
        arrow.setWantsKeyboardFocus (false);
        arrow.setRepeatSpeed (400, 80);                  // milliseconds until the first repetition, and between two
        arrow.onClick = [this, move] { runCallback (onMove, move); };
        addAndMakeVisible (arrow);
    }
    setSize (400, 343);
}

// Shows statistics of some bars of a chart, from the oldest to the newest. Each bar tells the prices of a
// security, such as a share, in a day or another period, and how much of it was traded.
void QZ_KStatistics::show (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& security)
{
    if (bars.empty())
        return;

    startDate = formatTime (bars.front().time);
    endDate = formatTime (bars.back().time);
    barCount = juce::String (bars.size()) + "个"_s;

    // The change is counted from previousClose: the close before these bars or, if no earlier bar is loaded, the open
    // of the first one.
    const auto range = computeRange (bars, security);
    const int decimals = security.getDecimal();
    const bool isChangeKnown = isKnown (range.previousClose);
    const double change = isChangeKnown ? range.end - range.previousClose : 0.0;

    // Inflow is the money of large orders to buy, and outflow that of large orders to sell. If no bar has these
    // figures, the character 一 stands in their place, which looks like a long dash.
    const double netInflow = range.inflow - range.outflow;
    const auto orLongDash = [&range] (const juce::String& flow) { return range.barsWithFlows > 0 ? flow : "一"_s; };

    // Each entry has a title, a text and its colour. What was traded is told as an amount of money, and in lots of
    // usually 100 shares. `flat`, `falling` and `rising` are numbers of bars.
    entries = {
        { "起始价:"_s, formatPrice (range.start, decimals), textColour },
        { "终止价:"_s, formatPrice (range.end, decimals), textColour },
        { "最高价:"_s, formatPrice (range.highest, decimals), upColour },
        { "最低价:"_s, formatPrice (range.lowest, decimals), downColour },
        { "均   价:"_s, formatPrice (range.average, decimals), textColour },
        { "振   幅:"_s, formatPercentage (range.highest - range.lowest, range.previousClose), textColour },
        { "涨跌值:"_s, isChangeKnown ? formatFixed (change, decimals) : juce::String ("--"), getColourOfChange (change) },
        { "涨跌幅:"_s, formatPercentage (change, range.previousClose), getColourOfChange (change) },
        { "金   额:"_s, formatAmount (range.amount), textColour },
        { "总   手:"_s, formatAmount (range.lots), textColour },
        { "平   线:"_s, juce::String (range.flat), textColour },
        { "阴   线:"_s, juce::String (range.falling), downColour },
        { "阳   线:"_s, juce::String (range.rising), upColour },
        { "阶段资金净额:"_s, orLongDash (formatAmount (netInflow)), getColourOfChange (netInflow) },
        { "资金流入期数:"_s, juce::String (range.inflowBars), upColour },
        { "资金流出期数:"_s, juce::String (range.barsWithFlows - range.inflowBars), downColour },
        { "资金流入合计:"_s, orLongDash (formatAmount (range.inflow)), upColour },
        { "资金流出合计:"_s, orLongDash ("-" + formatAmount (range.outflow)), downColour },
    };
    repaint();
}

// Two arrows stand at the right end of each date, to an earlier and to a later bar.
void QZ_KStatistics::resized()
{
    const auto placeArrows = [this] (int dateRow, RangeMove toEarlierBar, RangeMove toLaterBar)
    {
        const auto frameOfDate = getRow (getLocalBounds(), dateRow).withTrimmedLeft (captionWidth).withWidth (dateWidth);
        auto room = frameOfDate.reduced (2, 4);
        arrows[(size_t) toLaterBar]->setBounds (room.removeFromRight (arrowWidth).reduced (1, 0));
        arrows[(size_t) toEarlierBar]->setBounds (room.removeFromRight (arrowWidth).reduced (1, 0));
    };
    placeArrows (startDateRow, RangeMove::startEarlier, RangeMove::startLater);
    placeArrows (endDateRow, RangeMove::endEarlier, RangeMove::endLater);
}

void QZ_KStatistics::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setFont (font);
    g.setColour (textColour);
    drawDate (g, getRow (getLocalBounds(), startDateRow), "起始日期："_s, startDate);
    drawDate (g, getRow (getLocalBounds(), endDateRow), "终止日期："_s, endDate);

    auto belowDates = getLocalBounds().withTop (getRow (getLocalBounds(), endDateRow).getBottom() + gap).reduced (margin, 0);
    drawBarCount (g, belowDates.removeFromTop (rowHeight));
    drawEntries (g, belowDates.withTrimmedTop (gap));
}

// The number of bars stands in the middle of a horizontal line.
void QZ_KStatistics::drawBarCount (juce::Graphics& g, juce::Rectangle<int> row) const
{
    const auto text = "周期个数:"_s + barCount;
    const auto gapInLine = row.withSizeKeepingCentre (getTextWidth (font, text) + gapsBesideBarCount, rowHeight);
    const int lengthBesideGap = row.getRight() - gapInLine.getRight();
    const int y = row.getY() + (rowHeight - 1) / 2;
    g.setColour (juce::Colours::grey);
    g.fillRect (row.getX(), y, lengthBesideGap, 1);
    g.fillRect (gapInLine.getRight(), y, lengthBesideGap, 1);
    g.setColour (textColour);
    drawText (g, text, row, juce::Justification::centred, false);
}

// The figures fill two columns, row by row. In each column, the figures begin to the right of the longest title.
void QZ_KStatistics::drawEntries (juce::Graphics& g, juce::Rectangle<int> area) const
{
    for (size_t column = 0; column < 2; ++column)
    {
        int longestTitle = 0;
        for (size_t i = column; i < entries.size(); i += 2)
            longestTitle = std::max (longestTitle, getTextWidth (font, entries[i].title));

        auto row = area.withWidth (area.getWidth() / 2).withHeight (rowHeight);
        row.translate ((int) column * row.getWidth(), 0);
        for (size_t i = column; i < entries.size(); i += 2)
        {
            g.setColour (textColour);
            drawText (g, entries[i].title, row, juce::Justification::centredLeft, false);
            g.setColour (entries[i].colour);
            drawText (g, entries[i].text, row.withTrimmedLeft (longestTitle + gapAfterTitle), juce::Justification::centredLeft, false);
            row.translate (0, rowHeight + gapBetweenRows);
        }
    }
}
