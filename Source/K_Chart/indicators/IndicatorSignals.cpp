// Buy and sell marks of trading systems, flags of selections.
#include "K_Chart/indicators/IndicatorCanvas.h"

namespace
{
constexpr float arrowLength = 14.0f, triangleHeight = 5.0f, flagLength = 20.0f, flagWidth = 10.0f;

// Where a mark under a bar begins: at its low, but high enough to be seen whole.
float getTop (const IndicatorCanvas& canvas, double low, float length) { return std::min (canvas.getY (low), canvas.pane.getBottom() - length); }

void addTriangle (juce::Path& path, juce::Point<float> a, juce::Point<float> b, juce::Point<float> c)
{
    path.addTriangle (a, b, c);
}

// The user chooses among the prices of the signal's bar, then those of the next one.
constexpr int pricesOfBar = 5;

double getSignalPrice (const v1::HisQuote& bar, int choice)
{
    switch (choice % pricesOfBar)
    {
        case 0:  return (bar.high + bar.low + bar.close) / 3.0;
        case 1:  return bar.open;
        case 2:  return bar.high;
        case 3:  return bar.low;
        default: return bar.close;
    }
}
}

// A mark at the bar of the signal, and a small one that points at the price it is carried out at.
void paintTradeSignals (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, const CFormula& system)
{
    const auto* trader = dynamic_cast<const CTrader*> (&system);
    if (trader == nullptr)
        return;

    const bool below = line.name == "ENTERLONG" || line.name == "EXITSHORT";
    const float length = line.name == "ENTERLONG" ? arrowLength : triangleHeight;
    const int priceChoice = trader->getSignalPrice (line.name);
    const auto colour = (uint32_t) trader->getSignalColour (line.name);          // 0xBBGGRR
    const auto& bars = canvas.data.getBars();

    juce::Path marks;
    for (int i = canvas.first; i <= canvas.last; ++i)
    {
        const auto bar = bars.getBar (i);
        if (line.data->getValue (i) < 1 || ! bar.has_value())
            continue;

        const juce::Point<float> anchor (canvas.getX (i), below ? getTop (canvas, bar->low, length) : canvas.getY (bar->high));
        if (line.name == "ENTERLONG")
            marks.addArrow ({ anchor.translated (0, arrowLength), anchor }, 5, 10, 10);
        else if (line.name == "EXITLONG")
            marks.addArrow ({ anchor.translated (0, -arrowLength), anchor }, 5, 10, 10);
        else
        {
            const float side = line.name == "ENTERSHORT" ? -triangleHeight : triangleHeight;
            addTriangle (marks, anchor.translated (-5, side), anchor, anchor.translated (5, side));
        }

        const bool nextBar = priceChoice >= pricesOfBar;
        const auto executed = nextBar && i < canvas.last ? bars.getBar (i + 1) : bar;        // after the last bar on show: its own price
        const juce::Point<float> tip (anchor.x + (nextBar ? canvas.slots.getStep() : 0),
                                      canvas.getY (getSignalPrice (executed.value_or (*bar), priceChoice)));
        addTriangle (marks, tip, tip.translated (-5, -5), tip.translated (-5, 5));
    }
    g.setColour (juce::Colour ((uint8_t) colour, (uint8_t) (colour >> 8), (uint8_t) (colour >> 16)));
    g.fillPath (marks);
}

void paintSelectorMarks (juce::Graphics& g, const IndicatorCanvas& canvas, const FormulaLine& line, juce::Colour colour)
{
    juce::Path flags;
    for (int i = canvas.first; i <= canvas.last; ++i)
    {
        const auto bar = canvas.data.getBars().getBar (i);
        if (line.data->getValue (i) < 1 || ! bar.has_value())
            continue;
        const juce::Point<float> foot (std::floor (canvas.getX (i)) + 0.5f, getTop (canvas, bar->low, flagLength));
        flags.addRectangle (foot.x - 0.5f, foot.y, 1.0f, flagLength);
        const bool hasRoom = foot.x + flagWidth <= canvas.pane.getRight();       // else it flies to the left
        addTriangle (flags, foot.translated (0, 2), foot.translated (hasRoom ? flagWidth : 0, 12), foot.translated (hasRoom ? 0 : -flagWidth, 12));
    }
    g.setColour (colour);
    g.fillPath (flags);
}
