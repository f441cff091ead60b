#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "stock/StockFigures.h"
#include "stock/StockInfoPanels.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int labelColour = skin::stockInfo::label;
const juce::Colour lineColour (0xff585858);

// Draws the label at the left of the area, and returns the room beside it for the value.
juce::Rectangle<float> drawLabel (juce::Graphics& g, const juce::String& text, juce::Rectangle<float> area)
{
    constexpr int gapBehindLabel = 2;
    const auto labelWidth = static_cast<float> (getTextWidth (g.getCurrentFont(), text) + gapBehindLabel);
    g.setColour (getSkinColour (labelColour));
    drawText (g, text, area.removeFromLeft (labelWidth), juce::Justification::centredLeft);
    return area;
}

// Beside the five offers stands 卖盘, beside the five bids 买盘. One character stands above the other, and they meet a little above the middle.
void drawNameOfSide (juce::Graphics& g, const juce::String& sellOrBuy, juce::Rectangle<float> area)
{
    constexpr float distanceFromMiddle = 4;
    const auto upperPart = area.removeFromTop (area.getHeight() / 2 - distanceFromMiddle);
    drawText (g, sellOrBuy, upperPart, juce::Justification::centredBottom);
    drawText (g, "盘"_s, area, juce::Justification::centredTop);
}
}

// The order book from top to bottom: five offers, the highest price first, and below them five bids, the lowest price last.
std::vector<OrderLevel> getOrderLevels (const v1::FiveOrder& orders, const v1::ObjInfo& security)
{
    static constexpr ConstantText offerNames[] { "卖一", "卖二", "卖三", "卖四", "卖五" };
    static constexpr ConstantText bidNames[] { "买一", "买二", "买三", "买四", "买五" };
    const int sharesPerLot = getSharesPerLot (security);

    std::vector<OrderLevel> levels;
    for (int i = 4; i >= 0; --i)                         // the exchange lists the lowest offer first
        levels.push_back ({ offerNames[i], orders.ask[i], orders.askVolume[i] / sharesPerLot });
    for (int i = 0; i < 5; ++i)
        levels.push_back ({ bidNames[i], orders.bid[i], orders.bidVolume[i] / sharesPerLot });
    return levels;
}

// Compares how many shares of a company buyers want and sellers offer at the moment. Writes the difference in percent
// of all orders (委比), and in lots of mostly 100 shares (委差). If sellers offer more, both numbers are below 0.
std::pair<juce::String, juce::String> getOrderBalance (const v1::FiveOrder& orders, const v1::ObjInfo& security)
{
    const double lots = orders.orderDifference / getSharesPerLot (security);
    const juce::String plusSign (lots > 0 ? "+" : "");

    // Both numbers have as many decimals as the prices in the rows below them.
    const int decimals = getPriceDecimals (security);
    return { plusSign + formatFixed (orders.orderRatio, decimals) + "%", plusSign + formatAmount (lots, decimals) };
}

// The order book: the balance of all orders in the top row, then five offers, and five bids below them.
void CStockInfoFive::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::frame);
    g.setFont (makeYaHeiFont (18.0f));

    constexpr float margin = 15, balanceHeight = 30, sideNameWidth = 40;
    const auto orders = data.getFiveOrder();
    const auto panel = getLocalBounds().toFloat();
    auto area = panel.reduced (margin, 0);
    drawBalance (g, area.removeFromTop (balanceHeight), orders);
    const juce::Rectangle<float> lineBelowBalance (1, balanceHeight, panel.getWidth() - 2, 0.5f);
    g.setColour (lineColour);
    g.fillRect (lineBelowBalance);

    auto sideNames = area.removeFromLeft (sideNameWidth);
    area.removeFromLeft (margin);
    const auto nameOfOffers = sideNames.removeFromTop (sideNames.getHeight() / 2);
    g.setColour (getSkinColour (labelColour));
    drawNameOfSide (g, "卖"_s, nameOfOffers);
    drawNameOfSide (g, "买"_s, sideNames);

    drawLevels (g, area, orders);
    const juce::Rectangle<float> lineBetweenOffersAndBids (0, std::round (area.getCentreY()), panel.getWidth(), 1);
    g.setColour (lineColour);
    g.fillRect (lineBetweenOffersAndBids);
}

// Whether buyers or sellers want more shares: 委比 says it in percent, 委差 in lots of mostly 100 shares.
void CStockInfoFive::drawBalance (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const
{
    const auto missing = getTextForMissingValue();
    const bool isKnown = data.hasFiguresOfToday();
    const auto [percent, lots] = isKnown ? getOrderBalance (orders, data.getSecurity()) : std::pair (missing, missing);
    const int colour = isKnown ? getColourOfChange (orders.orderDifference, labelColour) : labelColour;

    const auto percentArea = drawLabel (g, "委比:"_s, area.removeFromLeft (area.getWidth() / 2));
    const auto lotsArea = drawLabel (g, "委差:"_s, area);
    g.setColour (getSkinColour (colour));
    drawText (g, percent, percentArea, juce::Justification::centred);
    drawText (g, lots, lotsArea, juce::Justification::centred);
}

// One row for each of the five offers and the five bids: its name, its price, and how many lots are offered or wanted at this price.
void CStockInfoFive::drawLevels (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const
{
    const auto levels = getOrderLevels (orders, data.getSecurity());
    const auto rowHeight = area.getHeight() / static_cast<float> (levels.size());
    for (const auto& [name, price, lots] : levels)
    {
        auto restOfRow = drawLabel (g, name, area.removeFromTop (rowHeight));
        const auto priceArea = restOfRow.removeFromLeft (restOfRow.getWidth() / 2);
        const auto lotsArea = restOfRow;
        const bool hasPrice = price > 0 && data.hasFiguresOfToday();
        const bool hasLots = lots != 0 && data.hasFiguresOfToday();
        const auto priceText = hasPrice ? formatFixed (price, getPriceDecimals (data.getSecurity())) : getTextForMissingValue();
        const auto lotsText = hasLots ? juce::String (lots) : getTextForMissingValue();

        const int colour = hasPrice ? getColourOfChange (price - orders.previousClose) : labelColour;
        g.setColour (getSkinColour (colour));
        drawText (g, priceText, priceArea, juce::Justification::centredRight);
        drawText (g, lotsText, lotsArea, juce::Justification::centredRight);
    }
}
