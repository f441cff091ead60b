#include "K_Chart/page/RangeStatistics.h"

#include "QZ_Common/Text.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"

namespace
{
const juce::Colour upColour { 0xffff2d4b }, downColour { 0xff01d56a }, textColour { 0xff333333 };   // the dialog is white in both skins
constexpr int margin = 20, rowHeight = 20, captionWidth = 80, dateWidth = 160, arrowWidth = 12;
constexpr int startDateRow = 0, endDateRow = 2;          // a row between them stays free

bool isKnown (double value) { return value > -DBL_MAX; }

juce::Colour getColourOfChange (double change)
{
    if (change > 0.0)
        return upColour;
    return change < 0.0 ? downColour : textColour;
}

juce::String formatPrice (double price, int decimals) { return isKnown (price) ? formatFixed (price, decimals) : juce::String ("--"); }

juce::String formatShare (double part, double whole)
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

// Adds what large orders have bought and sold in a bar. Not every bar has these figures.
void addMoneyFlows (RangeFigures& range, const v1::HisQuote& bar)
{
    if (! isKnown (bar.superLargeIn))
        return;
    const double inflow = bar.superLargeIn + bar.largeIn;
    const double outflow = bar.superLargeOut + bar.largeOut;
    range.inflow += inflow;
    range.outflow += outflow;
    ++range.barsWithFlows;
    ++(inflow > outflow ? range.inflowBars : range.outflowBars);
}

// The average price of all shares that were traded. The amounts of money can't tell it: the prices of the bars may be adjusted for dividends.
double computeAveragePrice (const std::vector<v1::HisQuote>& bars)
{
    double value = 0, volume = 0;
    for (const auto& bar : bars)
    {
        const double price = isKnown (bar.averagePrice) ? bar.averagePrice : bar.close;
        value += (double) bar.volume * price;
        volume += (double) bar.volume;
    }
    return volume > 0.0 ? value / volume : -DBL_MAX;
}

void drawDate (juce::Graphics& g, juce::Rectangle<int> row, const juce::String& caption, const juce::String& date)
{
    drawText (g, caption, row.removeFromLeft (captionWidth), juce::Justification::centredRight, false);
    const auto box = row.removeFromLeft (dateWidth);
    g.drawRect (box);
    drawText (g, date, box.withTrimmedLeft (5), juce::Justification::centredLeft, false);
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
    double volume = 0, sumOfCloses = 0;
    for (const auto& bar : bars)
    {
        range.highest = std::max (range.highest, bar.high);
        range.lowest = std::min (range.lowest, bar.low);
        range.amount += bar.amount;
        volume += (double) bar.volume;
        sumOfCloses += bar.close;
        range.rising += bar.close > bar.open ? 1 : 0;
        range.falling += bar.close < bar.open ? 1 : 0;
        addMoneyFlows (range, bar);
    }
    range.flat = (int) bars.size() - range.rising - range.falling;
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
    const std::tuple<const char*, RangeMove, float> rows[] {
        { "startLeft", RangeMove::startEarlier, toLeft }, { "startRight", RangeMove::startLater, toRight },
        { "endLeft", RangeMove::endEarlier, toLeft }, { "endRight", RangeMove::endLater, toRight } };
    for (const auto& [name, move, direction] : rows)
    {
        auto& arrow = *arrows.emplace_back (std::make_unique<juce::ArrowButton> (name, direction, textColour));
        arrow.setWantsKeyboardFocus (false);
        arrow.setRepeatSpeed (400, 80);                  // milliseconds until the first repetition, and between two
        arrow.onClick = [this, move] { runCallback (onMove, move); };
        addAndMakeVisible (arrow);
    }
    setSize (400, 343);
}

void QZ_KStatistics::show (const std::vector<v1::HisQuote>& bars, const v1::ObjInfo& security)
{
    if (bars.empty())
        return;

    startDate = formatTime (bars.front().time);
    endDate = formatTime (bars.back().time);
    barCount = juce::String (bars.size()) + "个"_s;
    const auto range = computeRange (bars, security);
    const int decimals = security.getDecimal();
    const bool isChangeKnown = isKnown (range.previousClose);
    const double change = isChangeKnown ? range.end - range.previousClose : 0.0;
    const double netInflow = range.inflow - range.outflow;
    const auto orDash = [&range] (const juce::String& flow) { return range.barsWithFlows > 0 ? flow : "一"_s; };     // looks like a long dash

    entries = {
        { "起始价:"_s, formatPrice (range.start, decimals), textColour },
        { "终止价:"_s, formatPrice (range.end, decimals), textColour },
        { "最高价:"_s, formatPrice (range.highest, decimals), upColour },
        { "最低价:"_s, formatPrice (range.lowest, decimals), downColour },
        { "均   价:"_s, formatPrice (range.average, decimals), textColour },
        { "振   幅:"_s, formatShare (range.highest - range.lowest, range.previousClose), textColour },
        { "涨跌值:"_s, isChangeKnown ? formatFixed (change, decimals) : juce::String ("--"), getColourOfChange (change) },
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

// Two arrows stand at the right end of each date, to an earlier and to a later bar.
void QZ_KStatistics::resized()
{
    const auto placeArrows = [this] (int dateRow, juce::Button& earlier, juce::Button& later)
    {
        auto date = getRow (getLocalBounds(), dateRow).withTrimmedLeft (captionWidth).withWidth (dateWidth).reduced (2, 4);
        later.setBounds (date.removeFromRight (arrowWidth).reduced (1, 0));
        earlier.setBounds (date.removeFromRight (arrowWidth).reduced (1, 0));
    };
    placeArrows (startDateRow, *arrows[0], *arrows[1]);
    placeArrows (endDateRow, *arrows[2], *arrows[3]);
}

void QZ_KStatistics::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setFont (font);
    g.setColour (textColour);
    drawDate (g, getRow (getLocalBounds(), startDateRow), "起始日期："_s, startDate);
    drawDate (g, getRow (getLocalBounds(), endDateRow), "终止日期："_s, endDate);

    auto belowDates = getLocalBounds().reduced (margin).withTrimmedTop ((endDateRow + 1) * rowHeight + 10);
    drawBarCount (g, belowDates.removeFromTop (rowHeight));
    drawEntries (g, belowDates.withTrimmedTop (10));
}

// The number of bars stands in the middle of a horizontal line.
void QZ_KStatistics::drawBarCount (juce::Graphics& g, juce::Rectangle<int> row) const
{
    const auto text = "周期个数:"_s + barCount;
    const auto textArea = row.withSizeKeepingCentre (getTextWidth (font, text) + 12, rowHeight);
    const int lineLength = row.getRight() - textArea.getRight();
    const int y = row.getY() + (rowHeight - 1) / 2;
    g.setColour (juce::Colours::grey);
    g.fillRect (row.getX(), y, lineLength, 1);
    g.fillRect (textArea.getRight(), y, lineLength, 1);
    g.setColour (textColour);
    drawText (g, text, row, juce::Justification::centred, false);
}

// The figures fill two columns, row by row. In each column, they begin to the right of its longest title.
void QZ_KStatistics::drawEntries (juce::Graphics& g, juce::Rectangle<int> area) const
{
    int titleWidths[] { 0, 0 };                          // of the two columns
    for (size_t i = 0; i < entries.size(); ++i)
        titleWidths[i % 2] = std::max (titleWidths[i % 2], getTextWidth (font, entries[i].title));
    const int columnWidth = area.getWidth() / 2;
    for (size_t i = 0; i < entries.size(); ++i)
    {
        const int row = (int) i / 2, column = (int) i % 2;
        juce::Rectangle<int> cell (area.getX() + column * columnWidth, area.getY() + row * (rowHeight + 3), columnWidth, rowHeight);
        g.setColour (textColour);
        drawText (g, entries[i].title, cell.removeFromLeft (titleWidths[column] + 6), juce::Justification::centredLeft, false);
        g.setColour (entries[i].colour);
        drawText (g, entries[i].text, cell, juce::Justification::centredLeft, false);
    }
}
