#include "K_Chart/page/ChartPanes.h"

#include "QZ_Common/Json.h"

void ChartPanes::setArea (juce::Rectangle<int> allPanes)
{
    area = allPanes;
    arrange();
}

void ChartPanes::arrange()
{
    const auto& panesBelow = indicators.getPanes();
    layout.setCount ((int) panesBelow.size());
    const auto rows = layout.getPanes (area.getVerticalRange());                 // one for the candles, then one for each pane below
    const auto getBounds = [&] (size_t pane) { return area.withY (rows[pane].getStart()).withHeight (rows[pane].getLength()); };
    pricePane.setBounds (getBounds (0));
    for (size_t i = 0; i < panesBelow.size(); ++i)
        panesBelow[i]->setBounds (getBounds (i + 1));
    onArranged();
}

// Finds the pane at a position: `candles`, or the number of a pane below them, counted from 0. `none`: no pane is there.
int ChartPanes::findPane (juce::Point<int> position) const
{
    if (pricePane.getBounds().contains (position))
        return candles;
    const auto& panes = indicators.getPanes();
    const auto found = std::find_if (panes.begin(), panes.end(), [position] (const auto& pane) { return pane->getBounds().contains (position); });
    return found != panes.end() ? (int) (found - panes.begin()) : none;
}

void ChartPanes::dragBorder (int border, int y)
{
    layout.dragBorder (area.getVerticalRange(), border, y);
    arrange();
}

juce::var ChartPanes::getHeights() const
{
    const auto& fractions = layout.getFractions();
    return juce::Array<juce::var> (fractions.data(), (int) fractions.size());
}

void ChartPanes::restoreHeights (const juce::var& heights)
{
    const auto fractions = readElements (heights);
    layout.restoreFractions ({ fractions.begin(), fractions.end() });
    arrange();
}

void ChartPanes::toggleEnlarged (int pane)
{
    layout.toggleEnlarged (pane + 1);                    // for the layout, the candles are pane 0
    arrange();
}
