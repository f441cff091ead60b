// Buy and sell marks of trading systems, flags of selections.
#include "K_Chart/indicators/IndicatorCanvas.h"

namespace
{
// The upper end of a mark below a candle. It touches the candle's lowest price, or stands higher where the lower edge of the pane would cut the mark.
float getTopOfMarkBelow (const IndicatorCanvas& canvas, double lowestPrice, float markLength)
{
    return std::min (canvas.getY (lowestPrice), canvas.pane.getBottom() - markLength);
}

const v1::HisQuote& getCandle (const IndicatorCanvas& canvas, int bar) { return canvas.indicator.getBars().getBars()[(size_t) bar]; }

// The user chooses one of these prices of the bar with a signal (0 to 4), or of the next bar (5 to 9).
enum PriceKind { averagePrice, openPrice, highPrice, lowPrice, closePrice, numPriceKinds };
bool tradesAtNextBar (int priceChoice) { return priceChoice >= numPriceKinds; }
int getPriceKind (int priceChoice)     { return priceChoice % numPriceKinds; }

double getPrice (const v1::HisQuote& bar, int priceKind)
{
    switch (priceKind)
    {
        case averagePrice: return (bar.high + bar.low + bar.close) / 3.0;
        case openPrice:    return bar.open;
        case highPrice:    return bar.high;
        case lowPrice:     return bar.low;
        default:           return bar.close;
    }
}

// Adds an arrow or a triangle that points at a candle: from below for a purchase, from above for a sale.
void addSignal (juce::Path& marks, const IndicatorCanvas& canvas, const std::string& signal, int bar)
{
    const bool isPurchase = signal == "ENTERLONG" || signal == "EXITSHORT";
    const bool isArrow = signal == "ENTERLONG" || signal == "EXITLONG";
    constexpr float arrowLength = 14, triangleLength = 5, halfWidth = 5, shaftWidth = 5, headWidth = 10, headLength = 10;
    const float length = isArrow ? arrowLength : triangleLength;
    const auto& candle = getCandle (canvas, bar);
    const float tipY = isPurchase ? getTopOfMarkBelow (canvas, candle.low, length) : canvas.getY (candle.high);
    const juce::Point<float> tip (canvas.getX (bar), tipY), end = tip.translated (0, isPurchase ? length : -length);
    if (isArrow)
        marks.addArrow ({ end, tip }, shaftWidth, headWidth, headLength);
    else
        marks.addTriangle (end.translated (-halfWidth, 0), tip, end.translated (halfWidth, 0));
}

// The price at which a trading system buys or sells after a signal.
double getPriceOfTrade (const IndicatorCanvas& canvas, int priceChoice, int barOfSignal)
{
    const int barOfTrade = tradesAtNextBar (priceChoice) ? barOfSignal + 1 : barOfSignal;
    const int latestBar = canvas.lastBar;
    return getPrice (getCandle (canvas, std::min (barOfTrade, latestBar)), getPriceKind (priceChoice));
}

// Adds a small triangle that points from the left at the price of a trade.
void addPriceOfTrade (juce::Path& marks, const IndicatorCanvas& canvas, int priceChoice, int barOfSignal)
{
    const float distanceFromSignal = tradesAtNextBar (priceChoice) ? canvas.slots.getStep() : 0;
    const float x = canvas.getX (barOfSignal) + distanceFromSignal;
    const juce::Point<float> tip (x, canvas.getY (getPriceOfTrade (canvas, priceChoice, barOfSignal)));
    constexpr float length = 5, halfHeight = 5;
    marks.addTriangle (tip, tip.translated (-length, -halfHeight), tip.translated (-length, halfHeight));
}
}

// Marks the bars at which a trading system buys or sells, and the price of each trade.
void paintTradeSignals (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, const CFormula& system)
{
    const auto* trader = dynamic_cast<const CTrader*> (&system);
    if (trader == nullptr)
        return;
    juce::Path marks;
    const int priceChoice = trader->getSignalPrice (line.name);
    for (int bar = canvas.firstBar; bar <= canvas.lastBar; ++bar)
    {
        const bool hasSignal = line.data->getValue (bar) >= 1;
        if (! hasSignal)
            continue;
        addSignal (marks, canvas, line.name, bar);
        addPriceOfTrade (marks, canvas, priceChoice, bar);
    }
    const int colour = trader->getSignalColour (line.name);                      // 0xBBGGRR
    const auto red = (uint8_t) colour, green = (uint8_t) (colour >> 8), blue = (uint8_t) (colour >> 16);
    g.setColour (juce::Colour (red, green, blue));
    g.fillPath (marks);
}

// Plants a small flag below each candle that a selection formula picks out.
void paintSelectorMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    constexpr float poleLength = 20, clothWidth = 10, clothTop = 2, clothBottom = 12;
    juce::Path flags;
    for (int bar = canvas.firstBar; bar <= canvas.lastBar; ++bar)
    {
        const bool isSelected = line.data->getValue (bar) >= 1;
        if (! isSelected)
            continue;
        const double lowestPrice = getCandle (canvas, bar).low;
        const float poleLeft = std::floor (canvas.getX (bar)), poleTop = getTopOfMarkBelow (canvas, lowestPrice, poleLength);
        flags.addRectangle (poleLeft, poleTop, 1.0f, poleLength);

        // The cloth flies to the right, or to the left at the right edge of the pane.
        const juce::Point<float> top (poleLeft + 0.5f, poleTop);                 // the middle of the pole, which is one pixel wide
        const bool hasRoom = top.x + clothWidth <= canvas.pane.getRight();
        const float clothLeft = hasRoom ? 0 : -clothWidth;
        const auto bottomLeft = top.translated (clothLeft, clothBottom);
        flags.addTriangle (top.translated (0, clothTop), bottomLeft.translated (clothWidth, 0), bottomLeft);
    }
    g.setColour (colour);
    g.fillPath (flags);
}
