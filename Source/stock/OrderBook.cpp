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
constexpr int labelColour = skin::stockInfo::label, riseColour = skin::window::rise, fallColour = skin::window::fall, flatColour = skin::window::flat;
const juce::Colour lineColour (0xff585858);

int signColour (double value, int zeroColour) { return value > 0 ? riseColour : value < 0 ? fallColour : zeroColour; }

// Draws the label at the left of the area, and returns the room beside it for the value.
juce::Rectangle<float> drawLabel (juce::Graphics& g, const juce::String& text, juce::Rectangle<float> area)
{
    g.setColour (getSkinColour (labelColour));
    const auto labelWidth = static_cast<float> (getTextWidth (g.getCurrentFont(), text) + 2);
    drawText (g, text, area.removeFromLeft (labelWidth), juce::Justification::centredLeft, false);
    return area;
}

// Beside the five offers stands 卖盘, beside the five bids 买盘, with one character above the other.
void drawSideOfOrderBook (juce::Graphics& g, const juce::String& sellOrBuy, juce::Rectangle<float> area)
{
    drawText (g, sellOrBuy, area.removeFromTop (area.getHeight() / 2 - 4), juce::Justification::centredBottom);
    drawText (g, "盘"_s, area, juce::Justification::centredTop);
}
}

// The order book from top to bottom: five offers, the highest price first, and below them five bids, the lowest price last.
std::vector<OrderLevel> getOrderLevels (const v1::FiveOrder& orders, const v1::ObjInfo& security)
{
    constexpr int levelsPerSide = 5;
    static constexpr ConstantText offers[] { "卖一", "卖二", "卖三", "卖四", "卖五" }, bids[] { "买一", "买二", "买三", "买四", "买五" };
    const int sharesPerHand = std::max (1, security.volUnit);
    std::vector<OrderLevel> levels;
    for (int i = levelsPerSide - 1; i >= 0; --i)
        levels.push_back ({ offers[i], orders.ask[i], orders.askVolume[i] / sharesPerHand });
    for (int i = 0; i < levelsPerSide; ++i)
        levels.push_back ({ bids[i], orders.bid[i], orders.bidVolume[i] / sharesPerHand });
    return levels;
}

// By how much the shares wanted by buyers exceed those offered by sellers: first in percent (委比), then in hands (委差).
std::pair<juce::String, juce::String> getOrderBalance (const v1::FiveOrder& orders, const v1::ObjInfo& security)
{
    const int decimals = security.decimals < 0 ? 2 : security.decimals;
    const double hands = orders.orderDifference / std::max (1, security.volUnit);
    const juce::String sign (hands > 0 ? "+" : "");
    return { sign + formatFixed (orders.orderRatio, decimals) + "%", sign + formatAmount (hands, decimals) };
}

// The order book: the balance of all orders in the top row, then five offers, and five bids below them.
void CStockInfoFive::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::frame);
    g.setFont (makeYaHeiFont (18.0f));

    const auto orders = data.getFiveOrder();
    const auto bounds = getLocalBounds().toFloat();
    auto area = bounds.reduced (15, 0);
    drawBalance (g, area.removeFromTop (30), orders);

    g.setColour (lineColour);
    g.fillRect (juce::Rectangle<float> (1, 30, bounds.getWidth() - 2, 0.5f));

    auto sides = area.removeFromLeft (55).withTrimmedRight (15);                 // the names of both halves, at the left
    g.setColour (getSkinColour (labelColour));
    drawSideOfOrderBook (g, "卖"_s, sides.removeFromTop (sides.getHeight() / 2));
    drawSideOfOrderBook (g, "买"_s, sides);

    drawLevels (g, area, orders);
    g.setColour (lineColour);
    g.fillRect (juce::Rectangle<float> (0, std::round (area.getCentreY()), bounds.getWidth(), 1));
}

// Whether buyers or sellers want more shares: 委比 says it in percent, 委差 in hands.
void CStockInfoFive::drawBalance (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const
{
    const bool hasOrders = ! data.isBlank();
    const int valueColour = hasOrders ? signColour (orders.orderDifference, labelColour) : labelColour;
    const auto drawLabelAndValue = [&] (const juce::String& label, const juce::String& value, juce::Rectangle<float> place)
    {
        const auto valueArea = drawLabel (g, label, place);
        g.setColour (getSkinColour (valueColour));
        drawText (g, hasOrders ? value : getMissingText(), valueArea, juce::Justification::centred);
    };

    const auto [percent, hands] = getOrderBalance (orders, data.getSecurity());
    drawLabelAndValue ("委比:"_s, percent, area.removeFromLeft (area.getWidth() / 2));
    drawLabelAndValue ("委差:"_s, hands, area);
}

// One row for each of the five offers and bids: its name, its price, and how many hands are wanted or offered at this price.
void CStockInfoFive::drawLevels (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const
{
    const auto levels = getOrderLevels (orders, data.getSecurity());
    const auto rowHeight = area.getHeight() / static_cast<float> (levels.size());
    for (const auto& [name, price, hands] : levels)
    {
        auto handsArea = drawLabel (g, name, area.removeFromTop (rowHeight));
        const auto priceArea = handsArea.removeFromLeft (handsArea.getWidth() / 2);
        const bool hasPrice = price > 0 && ! data.isBlank();
        const bool hasHands = hands != 0 && ! data.isBlank();

        if (hasPrice)
            g.setColour (getSkinColour (signColour (price - orders.previousClose, flatColour)));
        drawText (g, hasPrice ? formatFixed (price, data.getDecimals()) : getMissingText(), priceArea, juce::Justification::centredRight);
        drawText (g, hasHands ? juce::String (hands) : getMissingText(), handsArea, juce::Justification::centredRight);
    }
}
