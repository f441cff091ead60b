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

enum PriceKind { averagePrice, openPrice, highPrice, lowPrice, closePrice, numPriceKinds };

// When and at what price a trading system buys or sells after a signal.
struct TradeRule { bool isAtNextBar; int priceKind; };

// The user has chosen one of the five prices of the bar with the signal (0 to 4), or of the next bar (5 to 9).
TradeRule getTradeRule (const CTrader& system, const std::string& signal)
{
    const int choice = system.getSignalPrice (signal);
    return { .isAtNextBar = choice >= numPriceKinds, .priceKind = choice % numPriceKinds };
}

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

// Trading systems buy shares (ENTERLONG) and sell them (EXITLONG), or sell borrowed shares (ENTERSHORT) and buy them back (EXITSHORT).
bool isToBuy (const std::string& signal)  { return signal == "ENTERLONG" || signal == "EXITSHORT"; }
bool hasArrow (const std::string& signal) { return signal == "ENTERLONG" || signal == "EXITLONG"; }

// A formula says that it is time to buy or to sell. This function marks the candle (the prices of a day, for instance)
// with an arrow, from below to buy, or from above to sell. For trades with borrowed shares, the mark is a triangle.
void addSignal (juce::Path& marks, const IndicatorCanvas& canvas, const std::string& signal, int bar)
{
    const auto& candle = getCandle (canvas, bar);
    const float length = hasArrow (signal) ? 14 : 5;
    const float x = canvas.getX (bar);

    // The tip touches the candle, but a mark that the lower edge of the pane would cut moves up.
    // At the upper edge, the pane's title leaves enough room.
    const bool isBelowCandle = isToBuy (signal);
    const float tipY = isBelowCandle ? getTopOfMarkBelow (canvas, candle.low, length) : canvas.getY (candle.high);
    const float tailY = isBelowCandle ? tipY + length : tipY - length;

    constexpr float halfWidth = 5, shaftWidth = 5, headWidth = 10, headLength = 10;
    if (hasArrow (signal))
        marks.addArrow ({ x, tailY, x, tipY }, shaftWidth, headWidth, headLength);
    else
        marks.addTriangle (x - halfWidth, tailY, x, tipY, x + halfWidth, tailY);
}

// Adds a small triangle that points from the left at the price at which a trading system buys or sells after a signal.
void addPriceOfTrade (juce::Path& marks, const IndicatorCanvas& canvas, const TradeRule& rule, int barOfSignal)
{
    int barOfTrade = barOfSignal;
    float x = canvas.getX (barOfSignal);
    if (rule.isAtNextBar)
    {
        barOfTrade = std::min (barOfSignal + 1, canvas.lastBar);         // if the next bar isn't on show, the price is that of the last one
        x += canvas.slots.getStep();
    }
    const double price = getPrice (getCandle (canvas, barOfTrade), rule.priceKind);
    const juce::Point<float> tip (x, canvas.getY (price));
    constexpr float length = 5, halfHeight = 5;
    marks.addTriangle (tip, tip.translated (-length, -halfHeight), tip.translated (-length, halfHeight));
}

bool isMarked (const FormulaLine& line, int bar) { return line.data->getValue (bar) >= 1; }

// Adds a flag below a candle. Its cloth is on the right of the pole, or on the left if the pane ends there.
void addFlag (juce::Path& flags, const IndicatorCanvas& canvas, int bar)
{
    constexpr float poleLength = 20, clothWidth = 10;
    const float poleLeft = std::floor (canvas.getX (bar)), poleTop = getTopOfMarkBelow (canvas, getCandle (canvas, bar).low, poleLength);
    flags.addRectangle (poleLeft, poleTop, 1.0f, poleLength);
    const float pole = poleLeft + 0.5f, clothTop = poleTop + 2, clothBottom = poleTop + 12;
    if (pole + clothWidth <= canvas.pane.getRight())
        flags.addTriangle (pole, clothTop, pole + clothWidth, clothBottom, pole, clothBottom);
    else
        flags.addTriangle (pole, clothTop, pole, clothBottom, pole - clothWidth, clothBottom);
}
}

// A trading system is a formula that says when to buy and sell. Each of its lines stands for one kind of signal.
// This function marks the bars of the chart (days, for instance) that have this signal, and the price of each trade.
void paintTradeSignals (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, const CFormula& formula)
{
    const auto* system = dynamic_cast<const CTrader*> (&formula);
    if (system == nullptr)
        return;

    // The line has the name of its signal. "ENTERLONG", for instance, means to buy.
    const auto& signal = line.name;

    // The rule says whether the system trades at the bar of the signal or at the next one, and at which of its prices.
    const auto rule = getTradeRule (*system, signal);

    juce::Path marks;
    for (int bar = canvas.firstBar; bar <= canvas.lastBar; ++bar)
        if (isMarked (line, bar))
        {
            addSignal (marks, canvas, signal, bar);
            addPriceOfTrade (marks, canvas, rule, bar);
        }

    // The colour is stored as 0xBBGGRR, with red in the lowest byte.
    const int colour = system->getSignalColour (signal);
    const auto red = (uint8_t) colour, green = (uint8_t) (colour >> 8), blue = (uint8_t) (colour >> 16);
    g.setColour (juce::Colour (red, green, blue));
    g.fillPath (marks);
}

// Plants a small flag below each candle that a selection formula picks out.
void paintSelectorMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    juce::Path flags;
    for (int bar = canvas.firstBar; bar <= canvas.lastBar; ++bar)
        if (isMarked (line, bar))
            addFlag (flags, canvas, bar);
    g.setColour (colour);
    g.fillPath (flags);
}
