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

juce::String formatShare (double percent) { return formatFixed (percent, 2) + "%"; }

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

int CFenJia::getRoom() const { return static_cast<int> (static_cast<float> (getHeight()) / rowHeight); }

int CFenJia::getPriceColour (double price) const
{
    const auto previousClose = prices.getPreviousClose();
    return price > previousClose ? skin::priceVolume::buy : price < previousClose ? skin::priceVolume::sell : skin::window::flat;
}

void CFenJia::drawBars (juce::Graphics& g, juce::Rectangle<float> area, juce::Point<float> margin, const PriceLevel& level) const
{
    if (prices.getMaxVolume() <= 0)
        return;
    auto bars = area.reduced (margin.x, margin.y);
    const auto draw = [&] (int64_t volume, int colour)
    {
        const auto share = static_cast<double> (volume) / static_cast<double> (prices.getMaxVolume());
        g.setColour (getSkinColour (colour));
        g.fillRect (bars.removeFromLeft (area.getWidth() * static_cast<float> (share)));
    };
    draw (level.buy, skin::priceVolume::buy);
    draw (level.sell, skin::priceVolume::sell);
}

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
        drawText (g, formatShare (prices.getShare (level)), row.removeFromRight (57), juce::Justification::centredRight);
        drawBars (g, row, { 2, 5 }, level);
    }
}

//======================================================================================================================
int CFenJiaDetail::getRoom() const
{
    return std::max (0, static_cast<int> ((static_cast<float> (getHeight()) - titleHeight - headerHeight) / pageRowHeight));
}

void CFenJiaDetail::paint (juce::Graphics& g)
{
    struct Column { ConstantText title; float width; };
    constexpr Column columns[] { { "价格", 80 }, { "成交手数", 100 }, { "买盘", 100 }, { "卖盘", 100 } };
    constexpr float numberWidth = 50, shareWidth = 70, margin = 7;

    auto area = drawPageTitle (g);
    const auto whole = area.removeFromTop (headerHeight);
    auto header = whole;
    const auto background = getSkinColour (skin::stockPage::header), textColour = getSkinColour (skin::stockPage::headerText);
    const auto drawTitle = [&] (const juce::String& text, juce::Rectangle<float> cell, juce::Justification justification)
    {
        g.setColour (background);
        g.fillRect (cell);
        g.setColour (textColour);
        drawText (g, text, cell.reduced (margin, 0), justification);
    };

    g.setFont (makeYaHeiFont (18.0f));
    drawTitle ("序号"_s, header.removeFromLeft (numberWidth), juce::Justification::centred);
    for (const auto& column : columns)
    {
        header.removeFromLeft (1);
        drawTitle (column.title, header.removeFromLeft (column.width), juce::Justification::centredRight);
    }
    drawTitle ("占比率"_s, header.removeFromRight (shareWidth), juce::Justification::centredRight);
    drawTitle ("成交分布"_s, header.reduced (1, 0), juce::Justification::centred);
    g.setColour (getSkinColour (skin::stockPage::headerLine));
    g.fillRect (whole.withTop (whole.getBottom() - 1));

    const auto& levels = prices.getLevels();
    const auto lineColour = getSkinColour (skin::stockPage::rowLine),
               secondary = getSkinColour (skin::stockPage::secondaryText),
               volumeColour = getSkinColour (skin::priceVolume::volume);
    g.setFont (numberFont);

    for (int i = prices.window.getFirst(); i < prices.window.getEnd(); ++i)
    {
        const auto& level = levels[static_cast<size_t> (i)];
        auto row = area.removeFromTop (pageRowHeight);
        g.setColour (lineColour);
        g.fillRect (row.withTop (row.getBottom() - 1));

        g.setColour (secondary);
        drawText (g, juce::String (i + 1), row.removeFromLeft (numberWidth).reduced (5, 0), juce::Justification::centred);

        const auto takeCell = [&] (const Column& column) { return row.removeFromLeft (column.width + 1).withTrimmedLeft (1).reduced (margin, 0); };
        g.setColour (getSkinColour (getPriceColour (level.price)));
        drawText (g, formatFixed (level.price, prices.getDecimals()), takeCell (columns[0]), juce::Justification::centredRight);

        const int64_t volumes[] { level.total, level.buy, level.sell };
        for (size_t column = 1; column < std::size (columns); ++column)
        {
            g.setColour (column == 1 ? volumeColour : secondary);
            drawHands (g, prices.toHands (volumes[column - 1]), takeCell (columns[column]));
        }

        drawText (g, formatShare (prices.getShare (level)), row.removeFromRight (shareWidth).withTrimmedRight (margin),
                  juce::Justification::centredRight);
        drawBars (g, row.reduced (1, 0), { 5, 6 }, level);
    }
}
