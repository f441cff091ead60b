#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "shell/framework/PageCommands.h"
#include "stock/DayPanels.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float rowHeight = 21, pageRowHeight = 25, titleHeight = 30, headerHeight = 23;

// The columns of the full page.
struct Column { ConstantText title; float width; };
constexpr Column priceColumn { "价格", 80 }, volumeColumn { "成交手数", 100 }, buyColumn { "买盘", 100 }, sellColumn { "卖盘", 100 };
constexpr float numberWidth = 50, percentWidth = 70, cellMargin = 7;

juce::String formatPercent (double percent) { return formatFixed (percent, 2) + "%"; }

void drawHands (juce::Graphics& g, double hands, juce::Rectangle<float> area)
{
    drawText (g, formatFixed (hands, 0), area, juce::Justification::centredRight);
}
}

CFenJia::CFenJia (const PanelContext& context) : CFenJia (context, openStockPriceDetail) {}

CFenJia::CFenJia (const PanelContext& context, OpenPage open) : DayPanel (context, prices, open)
{
    prices.listener = this;
}

// How many rows fit on the panel.
int CFenJia::getRoom() const { return static_cast<int> (static_cast<float> (getHeight()) / rowHeight); }

// Prices above yesterday's close have the colour of purchases, those below it the colour of sales.
int CFenJia::getPriceColour (double price) const
{
    const auto previousClose = prices.getPreviousClose();
    if (price > previousClose)
        return skin::priceVolume::buy;
    return price < previousClose ? skin::priceVolume::sell : skin::window::flat;
}

// What was bought and sold at this price, as two bars in a row. The price with the day's largest volume fills the area.
void CFenJia::drawBars (juce::Graphics& g, juce::Rectangle<float> area, juce::Point<float> margin, const PriceLevel& level) const
{
    if (prices.getMaxVolume() <= 0)
        return;
    auto roomForBars = area.reduced (margin.x, margin.y);
    const auto drawBar = [&] (int64_t volume, int colour)
    {
        const auto partOfLargest = static_cast<double> (volume) / static_cast<double> (prices.getMaxVolume());
        g.setColour (getSkinColour (colour));
        g.fillRect (roomForBars.removeFromLeft (area.getWidth() * static_cast<float> (partOfLargest)));
    };
    drawBar (level.buy, skin::priceVolume::buy);
    drawBar (level.sell, skin::priceVolume::sell);
}

// The narrow list of the day's prices: each with the hands traded at it, a bar for them, and their part of the day's volume.
void CFenJia::paint (juce::Graphics& g)
{
    drawFrame (g, skin::priceVolume::frame);

    auto area = getLocalBounds().toFloat().withTrimmedLeft (5).withTrimmedRight (15).withTrimmedTop (5);   // aligned with the order book above
    const auto priceWidth = getExactTextWidth (numberFont, prices.getSecurity().isIndex() ? "00000.00" : "0000.00");
    const auto& levels = prices.getLevels();
    g.setFont (numberFont);

    for (int i = prices.window.getFirst(); i < prices.window.getEnd(); ++i)
    {
        const auto& level = levels[static_cast<size_t> (i)];
        auto row = area.removeFromTop (rowHeight).withTrimmedLeft (9);

        g.setColour (getSkinColour (getPriceColour (level.price)));
        drawText (g, formatFixed (level.price, prices.getDecimals()), row.removeFromLeft (priceWidth), juce::Justification::centredLeft);

        g.setColour (getSkinColour (skin::priceVolume::volume));
        drawHands (g, prices.toHands (level.total), row.removeFromLeft (90));

        g.setColour (getSkinColour (skin::stockPage::secondaryText));
        drawText (g, formatPercent (prices.getPercentOfDay (level)), row.removeFromRight (57), juce::Justification::centredRight);
        drawBars (g, row, { 2, 5 }, level);
    }
}

//======================================================================================================================
// How many rows fit below the title and the names of the columns.
int CFenJiaDetail::getRoom() const
{
    return std::max (0, static_cast<int> ((static_cast<float> (getHeight()) - titleHeight - headerHeight) / pageRowHeight));
}

// The full page of the day's prices: the names of the columns, and below them a row for each price.
void CFenJiaDetail::paint (juce::Graphics& g)
{
    auto area = drawPageTitle (g);
    drawColumnTitles (g, area.removeFromTop (headerHeight));
    g.setFont (numberFont);
    for (int i = prices.window.getFirst(); i < prices.window.getEnd(); ++i)
        drawRow (g, area.removeFromTop (pageRowHeight), i);
}

void CFenJiaDetail::drawColumnTitles (juce::Graphics& g, juce::Rectangle<float> area) const
{
    auto header = area;
    const auto background = getSkinColour (skin::stockPage::header), textColour = getSkinColour (skin::stockPage::headerText);
    const auto drawTitle = [&] (const juce::String& text, juce::Rectangle<float> cell, juce::Justification justification)
    {
        g.setColour (background);
        g.fillRect (cell);
        g.setColour (textColour);
        drawText (g, text, cell.reduced (cellMargin, 0), justification);
    };

    g.setFont (makeYaHeiFont (18.0f));
    drawTitle ("序号"_s, header.removeFromLeft (numberWidth), juce::Justification::centred);
    for (const auto& column : { priceColumn, volumeColumn, buyColumn, sellColumn })
    {
        header.removeFromLeft (1);                       // the line between two columns
        drawTitle (column.title, header.removeFromLeft (column.width), juce::Justification::centredRight);
    }
    drawTitle ("占比率"_s, header.removeFromRight (percentWidth), juce::Justification::centredRight);
    drawTitle ("成交分布"_s, header.reduced (1, 0), juce::Justification::centred);
    g.setColour (getSkinColour (skin::stockPage::headerLine));
    g.fillRect (area.withTop (area.getBottom() - 1));
}

// One price with the hands traded at it: all of them, those bought and those sold, a bar for them, and their part of the day's volume.
void CFenJiaDetail::drawRow (juce::Graphics& g, juce::Rectangle<float> row, int index) const
{
    const auto& level = prices.getLevels()[static_cast<size_t> (index)];
    const auto secondaryColour = getSkinColour (skin::stockPage::secondaryText);
    g.setColour (getSkinColour (skin::stockPage::rowLine));
    g.fillRect (row.withTop (row.getBottom() - 1));

    g.setColour (secondaryColour);
    drawText (g, juce::String (index + 1), row.removeFromLeft (numberWidth).reduced (5, 0), juce::Justification::centred);

    const auto takeCell = [&] (const Column& column)
    {
        return row.removeFromLeft (column.width + 1).withTrimmedLeft (1).reduced (cellMargin, 0);
    };
    g.setColour (getSkinColour (getPriceColour (level.price)));
    drawText (g, formatFixed (level.price, prices.getDecimals()), takeCell (priceColumn), juce::Justification::centredRight);
    g.setColour (getSkinColour (skin::priceVolume::volume));
    drawHands (g, prices.toHands (level.total), takeCell (volumeColumn));
    g.setColour (secondaryColour);
    drawHands (g, prices.toHands (level.buy), takeCell (buyColumn));
    drawHands (g, prices.toHands (level.sell), takeCell (sellColumn));

    const auto percentArea = row.removeFromRight (percentWidth).withTrimmedRight (cellMargin);
    drawText (g, formatPercent (prices.getPercentOfDay (level)), percentArea, juce::Justification::centredRight);
    drawBars (g, row.reduced (1, 0), { 5, 6 }, level);
}
