#include "K_Chart/pane/Overlay.h"

#include <ranges>

static bool isTraded (const v1::HisQuote& bar) { return bar.time != 0; }

// When the bars of this security have come or changed, they are matched with the chart's bars anew.
CShapeOverlay_Data::CShapeOverlay_Data (CCalc_MaxMinValue& rangeOfPane, CK_Data& barsOfChart) : commonRange (rangeOfPane), chartBars (barsOfChart)
{
    loadedBarsChanged = loadedBars.changed.subscribe ([this] (int)
    {
        align();
        changed.call (barsChanged);
    });
}

void CShapeOverlay_Data::setCode (const juce::String& newCode)
{
    CGraphBasicData::setCode (newCode);
    loadedBars.setCode (newCode);
}

// Loads as many bars as the chart shows, in the period and the adjustment of the chart.
void CShapeOverlay_Data::subscribe()
{
    loadedBars.setPeriod (chartBars.getPeriod());
    loadedBars.setAdjustMode (chartBars.getAdjustMode());
    loadedBars.subscribe (chartBars.getBarCount());
    align();
}

// This security lies over the candles of a chart. Each bar on show there gets the bar that this security has at its time, or an empty one.
void CShapeOverlay_Data::align()
{
    barsInSlots.clear();
    const int first = chartBars.getFirstIndex(), last = chartBars.getLastIndex();
    if (last < first || loadedBars.size() == 0)
        return;

    loadedBars.loadBackTo (chartBars.getBarTime (first));
    for (int i = first; i <= last; ++i)
    {
        const int index = loadedBars.indexCovering (chartBars.getBarTime (i));
        barsInSlots.push_back (loadedBars.getBar (index).value_or (v1::HisQuote()));
    }
    reportPrices();
}

// Tells the price pane the highest and the lowest price of this security on show, and the first close there, from which its changes are counted.
void CShapeOverlay_Data::reportPrices()
{
    auto tradedBars = barsInSlots | std::views::filter (isTraded);
    if (tradedBars.empty())
        return;
    const double highest = std::ranges::max_element (tradedBars, {}, &v1::HisQuote::high)->high;
    const double lowest = std::ranges::min_element (tradedBars, {}, &v1::HisQuote::low)->low;
    const double firstClose = getFirstClose();
    commonRange.setSeries ({ .name = code.toStdString(), .type = ValueSeries::changes, .maximum = highest, .minimum = lowest, .base = firstClose });
}

// The first close of this security among the bars on show. The result is invalidValue if the security wasn't traded in that time.
double CShapeOverlay_Data::getFirstClose() const
{
    const auto firstTraded = std::ranges::find_if (barsInSlots, isTraded);
    return firstTraded != barsInSlots.end() ? firstTraded->close : invalidValue;
}

// The price range of the pane, converted into prices of this security, so that equal changes of both securities in percent stand equally high.
juce::Range<double> CShapeOverlay_Data::getMaxMin() const
{
    const auto pricesOfChart = commonRange.getRange();
    const double firstClose = getFirstClose(), firstCloseOfChart = commonRange.getBase();
    if (pricesOfChart.isEmpty() || firstCloseOfChart <= 0 || firstClose <= 0)
        return {};
    return { pricesOfChart.getStart() / firstCloseOfChart * firstClose, pricesOfChart.getEnd() / firstCloseOfChart * firstClose };
}

std::optional<v1::HisQuote> CShapeOverlay_Data::getBar (int index) const
{
    return index >= 0 && index < size() ? std::optional (barsInSlots[static_cast<size_t> (index)]) : std::nullopt;
}

// Lays another security over the candles of a chart. Its own candles have a single colour.
CK_AddBlock::CK_AddBlock (CCalc_MaxMinValue& commonRange, CK_Data& chartBars, const juce::String& code, int colourId) : data (commonRange, chartBars)
{
    setInterceptsMouseClicks (false, false);
    view.colourOverride = colourId;
    data.setCode (code);
}

void CK_AddBlock::relayout()
{
    view.relayout();
    repaint();
}
