// Buy and sell marks of trading systems, flags of selections.
#include "K_Chart/indicators/IndicatorCanvas.h"

namespace
{
constexpr float arrowLength = 14.0f, triangleHeight = 5.0f, flagLength = 20.0f, flagWidth = 10.0f;

// The upper end of a mark below a candle. It touches the candle's lowest price, or stands higher where the pane's edge would cut the mark.
float getTopOfMarkBelow (const IndicatorCanvas& canvas, double lowestPrice, float markLength)
{
    return std::min (canvas.getY (lowestPrice), canvas.pane.getBottom() - markLength);
}

// At which price a trading system trades: choices 0 to 4 are prices of the bar with the signal, 5 to 9 those of the next bar.
constexpr int pricesOfBar = 5;

double getChosenPrice (const v1::HisQuote& bar, int priceChoice)
{
    switch (priceChoice % pricesOfBar)
    {
        case 0:  return (bar.high + bar.low + bar.close) / 3.0;
        case 1:  return bar.open;
        case 2:  return bar.high;
        case 3:  return bar.low;
        default: return bar.close;
    }
}
}

// Marks the bars at which a trading system buys or sells. A signal has an arrow or a triangle at its candle, and a small triangle that
// points at the price of the trade. ENTERLONG and EXITLONG buy and sell a share, ENTERSHORT and EXITSHORT sell and buy back one that is lent.
void paintTradeSignals (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, const CFormula& system)
{
    const auto* trader = dynamic_cast<const CTrader*> (&system);
    if (trader == nullptr)
        return;

    const bool isPurchase = line.name == "ENTERLONG" || line.name == "EXITSHORT";        // these stand below the candle, sales above it
    const float length = line.name == "ENTERLONG" ? arrowLength : triangleHeight;
    const int priceChoice = trader->getSignalPrice (line.name);
    const auto colour = (uint32_t) trader->getSignalColour (line.name);          // 0xBBGGRR
    const auto& bars = canvas.indicator.getBars();

    juce::Path marks;
    for (int i = canvas.firstBar; i <= canvas.lastBar; ++i)
    {
        const auto bar = bars.getBar (i);
        const bool hasSignal = line.data->getValue (i) >= 1;
        if (! hasSignal || ! bar.has_value())
            continue;

        const float edgeOfCandle = isPurchase ? getTopOfMarkBelow (canvas, bar->low, length) : canvas.getY (bar->high);
        const juce::Point<float> tip (canvas.getX (i), edgeOfCandle);
        if (line.name == "ENTERLONG")
            marks.addArrow ({ tip.translated (0, arrowLength), tip }, 5, 10, 10);
        else if (line.name == "EXITLONG")
            marks.addArrow ({ tip.translated (0, -arrowLength), tip }, 5, 10, 10);
        else
        {
            const float toBase = line.name == "ENTERSHORT" ? -triangleHeight : triangleHeight;
            marks.addTriangle (tip.translated (-5, toBase), tip, tip.translated (5, toBase));
        }

        const bool tradesAtNextBar = priceChoice >= pricesOfBar;
        const bool isNextBarOnShow = i < canvas.lastBar;                         // without it, the signal's own bar gives the price
        const auto barOfTrade = tradesAtNextBar && isNextBarOnShow ? bars.getBar (i + 1) : bar;
        const juce::Point<float> trade (tip.x + (tradesAtNextBar ? canvas.slots.getStep() : 0),
                                        canvas.getY (getChosenPrice (barOfTrade.value_or (*bar), priceChoice)));
        marks.addTriangle (trade, trade.translated (-5, -5), trade.translated (-5, 5));
    }
    g.setColour (juce::Colour ((uint8_t) colour, (uint8_t) (colour >> 8), (uint8_t) (colour >> 16)));
    g.fillPath (marks);
}

// Plants a small flag below each candle that a selection formula picks out.
void paintSelectorMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    juce::Path flags;
    for (int i = canvas.firstBar; i <= canvas.lastBar; ++i)
    {
        const auto bar = canvas.indicator.getBars().getBar (i);
        const bool isSelected = line.data->getValue (i) >= 1;
        if (! isSelected || ! bar.has_value())
            continue;
        const juce::Point<float> top (std::floor (canvas.getX (i)) + 0.5f, getTopOfMarkBelow (canvas, bar->low, flagLength));
        flags.addRectangle (top.x - 0.5f, top.y, 1.0f, flagLength);              // the pole

        // The cloth flies to the right, or to the left at the right edge of the pane.
        const bool hasRoom = top.x + flagWidth <= canvas.pane.getRight();
        flags.addTriangle (top.translated (0, 2), top.translated (hasRoom ? flagWidth : 0, 12), top.translated (hasRoom ? 0 : -flagWidth, 12));
    }
    g.setColour (colour);
    g.fillPath (flags);
}
