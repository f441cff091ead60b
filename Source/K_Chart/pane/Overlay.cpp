#include "K_Chart/pane/Overlay.h"

#include <ranges>

static bool isTraded (const v1::HisQuote& bar) { return bar.time != 0; }
static auto findBarOrEmpty (const CK_Data& bars, int64_t time) { return bars.getBar (bars.indexCovering (time)).value_or (v1::HisQuote()); }

// The bars of another security, which are drawn over the candles of a chart. They are fitted to the chart whenever new ones have come.
CShapeOverlay_Data::CShapeOverlay_Data (CCalc_MaxMinValue& rangeOfPane, CK_Data& barsOfChart) : paneRange (rangeOfPane), chartBars (barsOfChart)
{
    ownBarsChanged = ownBars.changed.subscribe ([this] (int) { align(); changed.call (barsChanged); });
}

void CShapeOverlay_Data::setCode (const juce::String& newCode)
{
    CGraphBasicData::setCode (newCode);
    ownBars.setCode (newCode);
}

// Loads as many bars as the chart shows, in the period and the adjustment of the chart.
void CShapeOverlay_Data::subscribe()
{
    ownBars.setPeriod (chartBars.getPeriod());
    ownBars.setAdjustMode (chartBars.getAdjustMode());
    ownBars.subscribe (chartBars.getBarCount());
    align();
}

// Finds the bars of this security for the same times as the bars on show in the chart.
void CShapeOverlay_Data::align()
{
    alignedBars.clear();
    const int first = chartBars.getFirstIndex(), last = chartBars.getLastIndex();
    if (last < first || ownBars.size() == 0)
        return;
    ownBars.loadBackTo (chartBars.getBarTime (first));
    for (int chartBar = first; chartBar <= last; ++chartBar)
        alignedBars.push_back (findBarOrEmpty (ownBars, chartBars.getBarTime (chartBar)));
    updatePriceAxis();
}

// For comparison, a chart can draw another security, such as a share, over its own one. This makes room on the price
// axis of the chart for the prices of this other security.
void CShapeOverlay_Data::updatePriceAxis()
{
    // Leave out the days on which the other security wasn't traded.
    auto tradedBars = alignedBars | std::views::filter (isTraded);
    if (tradedBars.empty())
        return;
    const double highest = std::ranges::max_element (tradedBars, {}, &v1::HisQuote::high)->high;
    const double lowest = std::ranges::min_element (tradedBars, {}, &v1::HisQuote::low)->low;

    // The first close is the price at the end of the first day on show. The chart draws the first closes of both
    // securities at the same height, so the axis must know the first close of the other security.
    paneRange.setSeries ({ .name = code.toStdString(), .type = ValueSeries::otherSecurity, .maximum = highest, .minimum = lowest,
                           .firstClose = getFirstClose() });
}

// The first close of this security among the bars on show. The result is invalidValue if the security wasn't traded in that time.
double CShapeOverlay_Data::getFirstClose() const
{
    const auto firstTraded = std::ranges::find_if (alignedBars, isTraded);
    return firstTraded != alignedBars.end() ? firstTraded->close : invalidValue;
}

// For comparison, a chart can draw another security, such as a share, over its own one. This finds which prices of the
// other security belong to the bottom and to the top of the chart.
juce::Range<double> CShapeOverlay_Data::getMaxMin() const
{
    // The first close is the price at the end of the first day on show. If a security has none, nothing is drawn.
    const auto chartPrices = paneRange.getRange();
    const double firstClose = getFirstClose(), firstCloseOfChart = paneRange.getFirstClose();
    if (chartPrices.isEmpty() || firstCloseOfChart <= 0 || firstClose <= 0)
        return {};

    // The first closes of both securities have the same height. If they are 10 in the chart and 200 for the other
    // security, the chart's price 11 has the same height as the other security's 220.
    const double bottom = chartPrices.getStart() / firstCloseOfChart * firstClose;
    const double top = chartPrices.getEnd() / firstCloseOfChart * firstClose;
    return { bottom, top };
}

std::optional<v1::HisQuote> CShapeOverlay_Data::getBar (int index) const
{
    return index >= 0 && index < size() ? std::optional (alignedBars[static_cast<size_t> (index)]) : std::nullopt;
}

// Draws another security over the candles of a chart, in a single colour.
CK_AddBlock::CK_AddBlock (CCalc_MaxMinValue& paneRange, CK_Data& chartBars, const juce::String& code, int colourId) : data (paneRange, chartBars)
{
    setInterceptsMouseClicks (false, false);
    view.singleColour = colourId;
    data.setCode (code);
}

void CK_AddBlock::relayout()
{
    view.relayout();
    repaint();
}
