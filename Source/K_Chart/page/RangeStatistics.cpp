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

// For statistics of some bars of a chart, such as days, this adds the money that flowed into a share during one of
// them, and out of it. Inflow is the money of large orders to buy, and outflow that of large orders to sell.
void addMoneyFlows (RangeFigures& range, const v1::HisQuote& bar)
{
    // Not every bar has these figures.
    if (! isKnown (bar.superLargeIn))
        return;

    // Large orders are counted in two classes.
    const double inflow = bar.superLargeIn + bar.largeIn;
    const double outflow = bar.superLargeOut + bar.largeOut;
    range.inflow += inflow;
    range.outflow += outflow;
    ++range.barsWithFlows;
    if (inflow > outflow)
        ++range.inflowBars;
}

// Computes the average price of all shares that were traded during some bars. A bar sums up the trades of a day, for
// instance. The result is RangeFigures::unknown if nothing was traded.
double computeAveragePrice (const std::vector<v1::HisQuote>& bars)
{
    double paidMoney = 0, numShares = 0;
    for (const auto& bar : bars)
    {
        // If the average price of a bar isn't known, its last price (the close) has to do.
        const double price = isKnown (bar.averagePrice) ? bar.averagePrice : bar.close;
        paidMoney += (double) bar.volume * price;
        numShares += (double) bar.volume;
    }
    return numShares > 0.0 ? paidMoney / numShares : RangeFigures::unknown;
}

void drawDate (juce::Graphics& g, juce::Rectangle<int> row, const juce::String& caption, const juce::String& date)
{
    drawText (g, caption, row.removeFromLeft (captionWidth), juce::Justification::centredRight, false);
    const auto frame = row.removeFromLeft (dateWidth);
    g.drawRect (frame);
    drawText (g, date, frame.withTrimmedLeft (textMargin), juce::Justification::centredLeft, false);
}
}

// Computes statistics of some bars of a chart, from the oldest to the newest. Each bar has the prices of a security,
// such as a share, in a day or another period: the first (open), the highest, the lowest and the last (close).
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

    // The numbers of bars in which the price rose, fell, or ended where it had begun.
    range.rising = (int) std::ranges::count_if (bars, [] (const auto& bar) { return bar.close > bar.open; });
    range.falling = (int) std::ranges::count_if (bars, [] (const auto& bar) { return bar.close < bar.open; });
    range.flat = (int) bars.size() - range.rising - range.falling;

    // The amount is the money that was paid, and the volume the number of shares that were traded for it.
    double volume = 0, sumOfCloses = 0;
    for (const auto& bar : bars)
    {
        range.amount += bar.amount;
        volume += (double) bar.volume;
        sumOfCloses += bar.close;
        addMoneyFlows (range, bar);
    }

    // Shares are traded in lots, usually of 100.
    range.lots = volume / std::max (security.sharesPerLot, 1);

    // Nobody trades an index itself, so there is no price that was paid for it. Its average is that of the closes.
    range.average = security.isIndex() ? sumOfCloses / (double) bars.size() : computeAveragePrice (bars);
    return range;
}

//======================================================================================================================
// Shows statistics of the bars, such as days, that the user has marked in a chart. Beside the date of the first bar
// stand two arrows, which let the marked range begin earlier or later. The date of the last bar has two as well.
QZ_KStatistics::QZ_KStatistics() : font (makeYaHeiFont (16.0f))
{
    setOpaque (true);

    // The arrows are made in the order of RangeMove, by which they are found later.
    // Their directions are given as parts of a full turn.
    constexpr float toLeft = 0.5f, toRight = 0.0f;
    const std::tuple<RangeMove, const char*, float> table[] {
        { RangeMove::startEarlier, "startLeft", toLeft }, { RangeMove::startLater, "startRight", toRight },
        { RangeMove::endEarlier, "endLeft", toLeft }, { RangeMove::endLater, "endRight", toRight } };
    for (const auto& [move, name, direction] : table)
    {
        auto& arrow = *arrows.emplace_back (std::make_unique<juce::ArrowButton> (name, direction, textColour));
        arrow.setWantsKeyboardFocus (false);

        // Held down, an arrow goes on from bar to bar: first after 400 milliseconds, and then every 80.
        arrow.setRepeatSpeed (400, 80);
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

    // The change is counted from previousClose, the last price before these bars. It isn't always known.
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

// Places the arrows of a dialog that shows statistics of some bars in a chart. Two arrows stand at the right end of
// each date: the left one moves it to the bar before, and the right one to the next bar.
void QZ_KStatistics::resized()
{
    const auto placeArrows = [this] (int dateRow, RangeMove toEarlierBar, RangeMove toLaterBar)
    {
        const auto frameOfDate = getRow (getLocalBounds(), dateRow).withTrimmedLeft (captionWidth).withWidth (dateWidth);

        // The arrows take their places from the right.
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

// Writes how many bars of the chart the statistics cover. The text stands in the middle of a horizontal line.
void QZ_KStatistics::drawBarCount (juce::Graphics& g, juce::Rectangle<int> row) const
{
    const auto text = "周期个数:"_s + barCount;
    const auto gapInLine = row.withSizeKeepingCentre (getTextWidth (font, text) + gapsBesideBarCount, rowHeight);

    // The line consists of two pieces of the same length, to the left and to the right of the text.
    const int lengthOfPiece = row.getRight() - gapInLine.getRight();
    const int y = row.getY() + (rowHeight - 1) / 2;
    g.setColour (juce::Colours::grey);
    g.fillRect (row.getX(), y, lengthOfPiece, 1);
    g.fillRect (gapInLine.getRight(), y, lengthOfPiece, 1);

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
