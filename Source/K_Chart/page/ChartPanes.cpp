#include "K_Chart/page/ChartPanes.h"

#include "QZ_Common/Json.h"

void ChartPanes::setArea (juce::Rectangle<int> allPanes)
{
    area = allPanes;
    arrange();
}

// The candles on top, and below them the indicators in their order.
void ChartPanes::arrange()
{
    const auto& panes = indicators.getPanes();
    layout.setCount ((int) panes.size());
    const auto places = layout.getPanes (area.getVerticalRange());
    const auto put = [this] (auto& pane, juce::Range<int> rows) { pane.setBounds (area.withY (rows.getStart()).withHeight (rows.getLength())); };
    put (pricePane, places[0]);
    for (size_t i = 0; i < panes.size(); ++i)
        put (*panes[i], places[i + 1]);
    onArranged();
}

// The number of the pane there: `candles`, 0 for the first one below them, or `none`.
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
    const auto& shares = layout.getShares();
    return juce::Array<juce::var> (shares.data(), (int) shares.size());
}

void ChartPanes::restoreHeights (const juce::var& heights)
{
    const auto shares = readElements (heights);
    layout.restoreShares ({ shares.begin(), shares.end() });
    arrange();
}

void ChartPanes::toggleEnlarged (int pane)
{
    layout.toggleEnlarged (pane + 1);                    // for the layout, the candles are pane 0
    arrange();
}
