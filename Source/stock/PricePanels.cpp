#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "stock/DayPanels.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float pageRowHeight = 25, titleHeight = 30, headerHeight = 23;

// The columns of the full page.
struct Column { ConstantText title; float width; };
constexpr Column priceColumn { "价格", 80 }, volumeColumn { "成交手数", 100 }, buyColumn { "买盘", 100 }, sellColumn { "卖盘", 100 };
constexpr float numberWidth = 50, numberMargin = 5, percentWidth = 70, cellMargin = 7, lineWidth = 1;

juce::String formatPercent (double percent) { return formatFixed (percent, 2) + "%"; }

// The place for a number in the next column of this row. Between two columns is a line.
juce::Rectangle<float> takeNextCell (juce::Rectangle<float>& row, const Column& column)
{
    row.removeFromLeft (lineWidth);
    return row.removeFromLeft (column.width).reduced (cellMargin, 0);
}
}

CFenJia::CFenJia (const PanelContext& context, OpenPage open) : DayPanel (context, prices, open)
{
    prices.listener = this;
}

// Prices above yesterday's close have the colour of purchases, those below it the colour of sales.
int CFenJia::getPriceColour (double price) const
{
    const auto previousClose = prices.getPreviousClose();
    if (price > previousClose)
        return skin::priceVolume::buy;
    if (price < previousClose)
        return skin::priceVolume::sell;
    return skin::window::flat;
}

// The narrow list of the prices at which the security was traded today, a row each.
void CFenJia::paint (juce::Graphics& g)
{
    drawFrame (g, skin::priceVolume::frame);
    g.setFont (numberFont);
    const auto* widestPrice = prices.getSecurity().isIndex() ? "00000.00" : "0000.00";
    const auto priceWidth = getExactTextWidth (numberFont, widestPrice);
    const auto& levels = prices.getLevels();
    auto area = getListArea();
    for (int i = prices.shownRows.getFirst(); i < prices.shownRows.getEnd(); ++i)
        drawLevel (g, area.removeFromTop (rowHeight), priceWidth, levels[static_cast<size_t> (i)]);
}

// One row of the narrow list: a price, the volume traded at it, two bars for what was bought and sold, and the volume in percent of the day's volume.
void CFenJia::drawLevel (juce::Graphics& g, juce::Rectangle<float> row, float priceWidth, const PriceLevel& level) const
{
    constexpr float marginAtLeft = 9, volumeWidth = 90, widthOfPercent = 57;
    const juce::Point<float> marginOfBars (2, 5);
    row.removeFromLeft (marginAtLeft);
    const auto priceCell = row.removeFromLeft (priceWidth);
    const auto volumeCell = row.removeFromLeft (volumeWidth);
    const auto percentCell = row.removeFromRight (widthOfPercent);

    g.setColour (getSkinColour (getPriceColour (level.price)));
    drawText (g, formatFixed (level.price, prices.getDecimals()), priceCell, juce::Justification::centredLeft);
    drawNumber (g, prices.formatLots (level.total), skin::priceVolume::volume, volumeCell);
    drawNumber (g, formatPercent (prices.getPercentOfDay (level)), skin::stockPage::secondaryText, percentCell);
    drawBars (g, row, marginOfBars, level);
}

// Draws two bars side by side: how many shares were bought and sold at one price today. A trade counts as bought if the
// buyer accepted the offer of a seller, and as sold if the seller accepted the bid of a buyer.
void CFenJia::drawBars (juce::Graphics& g, juce::Rectangle<float> cell, juce::Point<float> margin, const PriceLevel& level) const
{
    // At the price with the largest volume, both bars together are as long as the cell.
    const auto largestVolume = static_cast<double> (prices.getMaxVolume());
    if (largestVolume <= 0)
        return;
    const auto buyPart = static_cast<float> (static_cast<double> (level.buy) / largestVolume);
    const auto sellPart = static_cast<float> (static_cast<double> (level.sell) / largestVolume);
    const auto lengthOfLargestVolume = cell.getWidth();

    // A bar that would reach into the margin is cut off there.
    auto room = cell.reduced (margin.x, margin.y);
    g.setColour (getSkinColour (skin::priceVolume::buy));
    g.fillRect (room.removeFromLeft (lengthOfLargestVolume * buyPart));
    g.setColour (getSkinColour (skin::priceVolume::sell));
    g.fillRect (room.removeFromLeft (lengthOfLargestVolume * sellPart));
}

//======================================================================================================================
// How many prices fit on the full page, below its title and the names of the columns.
int CFenJiaDetail::getNumRowsThatFit() const
{
    const auto heightOfRows = static_cast<float> (getHeight()) - titleHeight - headerHeight;
    return std::max (0, static_cast<int> (heightOfRows / pageRowHeight));
}

// The full page of the day's prices: the names of the columns, and below them a row for each price.
void CFenJiaDetail::paint (juce::Graphics& g)
{
    auto area = drawPageTitle (g);
    drawColumnTitles (g, area.removeFromTop (headerHeight));
    g.setFont (numberFont);
    for (int i = prices.shownRows.getFirst(); i < prices.shownRows.getEnd(); ++i)
        drawRow (g, area.removeFromTop (pageRowHeight), i + 1, prices.getLevels()[static_cast<size_t> (i)]);
}

// The names of the columns: the row's number, four figures, the bars (成交分布), and the part of the day's volume at the right end (占比率).
void CFenJiaDetail::drawColumnTitles (juce::Graphics& g, juce::Rectangle<float> header)
{
    const auto lineBelow = header.withTop (header.getBottom() - 1);
    g.setFont (makeYaHeiFont (18.0f));
    drawColumnTitle (g, "序号"_s, header.removeFromLeft (numberWidth), cellMargin, juce::Justification::centred);
    for (const auto& column : { priceColumn, volumeColumn, buyColumn, sellColumn })
    {
        header.removeFromLeft (lineWidth);               // the line between two columns
        drawColumnTitle (g, column.title, header.removeFromLeft (column.width), cellMargin, juce::Justification::centredRight);
    }
    drawColumnTitle (g, "占比率"_s, header.removeFromRight (percentWidth), cellMargin, juce::Justification::centredRight);
    drawColumnTitle (g, "成交分布"_s, header.reduced (lineWidth, 0), cellMargin, juce::Justification::centred);

    g.setColour (getSkinColour (skin::stockPage::headerLine));
    g.fillRect (lineBelow);
}

// Draws a row of a table that says how many shares were traded today at each price.
void CFenJiaDetail::drawRow (juce::Graphics& g, juce::Rectangle<float> row, int rowNumber, const PriceLevel& level) const
{
    const auto lineBelow = row.withTop (row.getBottom() - 1);
    g.setColour (getSkinColour (skin::stockPage::rowLine));
    g.fillRect (lineBelow);

    // The number of the row, the price, and how many lots of mostly 100 shares were traded: in all, bought and sold.
    constexpr int textColour = skin::stockPage::secondaryText;
    g.setColour (getSkinColour (textColour));
    drawText (g, juce::String (rowNumber), row.removeFromLeft (numberWidth).reduced (numberMargin, 0), juce::Justification::centred);
    drawNumber (g, formatFixed (level.price, prices.getDecimals()), getPriceColour (level.price), takeNextCell (row, priceColumn));
    drawNumber (g, prices.formatLots (level.total), skin::priceVolume::volume, takeNextCell (row, volumeColumn));
    drawNumber (g, prices.formatLots (level.buy), textColour, takeNextCell (row, buyColumn));
    drawNumber (g, prices.formatLots (level.sell), textColour, takeNextCell (row, sellColumn));

    // At the right end stands how many percent of all shares traded today were traded at this price.
    const auto percentCell = row.removeFromRight (percentWidth).withTrimmedRight (cellMargin);
    drawNumber (g, formatPercent (prices.getPercentOfDay (level)), textColour, percentCell);

    // Two bars, for what was bought and sold, fill the room that is left in the row.
    const juce::Point<float> marginOfBars (5, 6);
    drawBars (g, row.reduced (lineWidth, 0), marginOfBars, level);
}
