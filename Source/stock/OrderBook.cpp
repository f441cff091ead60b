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

juce::Rectangle<float> drawLabel (juce::Graphics& g, const juce::String& text, juce::Rectangle<float> area)
{
    g.setColour (getSkinColour (labelColour));
    drawText (g, text, area.removeFromLeft (static_cast<float> (getTextWidth (g.getCurrentFont(), text) + 2)),
              juce::Justification::centredLeft, false);
    return area;
}

void drawSide (juce::Graphics& g, const juce::String& side, juce::Rectangle<float> area)
{
    drawText (g, side, area.removeFromTop (area.getHeight() / 2 - 4), juce::Justification::centredBottom);
    drawText (g, "盘"_s, area, juce::Justification::centredTop);
}
}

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

std::pair<juce::String, juce::String> getOrderBalance (const v1::FiveOrder& orders, const v1::ObjInfo& security)
{
    const int decimals = security.decimals < 0 ? 2 : security.decimals;
    const double hands = orders.orderDifference / std::max (1, security.volUnit);
    const juce::String sign (hands > 0 ? "+" : "");
    return { sign + formatFixed (orders.orderRatio, decimals) + "%", sign + formatAmount (hands, decimals) };
}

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

    auto sides = area.removeFromLeft (55).withTrimmedRight (15);
    g.setColour (getSkinColour (labelColour));
    drawSide (g, "卖"_s, sides.removeFromTop (sides.getHeight() / 2));
    drawSide (g, "买"_s, sides);

    drawLevels (g, area, orders);
    g.setColour (lineColour);
    g.fillRect (juce::Rectangle<float> (0, std::round (area.getCentreY()), bounds.getWidth(), 1));
}

void CStockInfoFive::drawBalance (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const
{
    const auto draw = [&] (const juce::String& label, const juce::String& text, juce::Rectangle<float> place)
    {
        place = drawLabel (g, label, place);
        const bool missing = data.isBlank();
        g.setColour (getSkinColour (missing ? labelColour : signColour (orders.orderDifference, labelColour)));
        drawText (g, missing ? getMissingText() : text, place, juce::Justification::centred);
    };

    const auto [ratio, difference] = getOrderBalance (orders, data.getSecurity());
    draw ("委比:"_s, ratio, area.removeFromLeft (area.getWidth() / 2));
    draw ("委差:"_s, difference, area);
}

void CStockInfoFive::drawLevels (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const
{
    const auto levels = getOrderLevels (orders, data.getSecurity());
    const auto height = area.getHeight() / static_cast<float> (levels.size());
    for (const auto& [name, price, hands] : levels)
    {
        auto row = drawLabel (g, name, area.removeFromTop (height));
        if (price > 0 && ! data.isBlank())
            g.setColour (getSkinColour (signColour (price - orders.previousClose, flatColour)));
        const auto show = [&] (const juce::String& text, bool known, juce::Rectangle<float> place)
        {
            drawText (g, known && ! data.isBlank() ? text : getMissingText(), place, juce::Justification::centredRight);
        };
        show (formatFixed (price, data.getDecimals()), price > 0, row.removeFromLeft (row.getWidth() / 2));
        show (juce::String (hands), hands != 0, row);
    }
}
