#include "K_Chart/pane/Overlay.h"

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

// Both this series and the one that loads its bars get the period of the chart.
void CShapeOverlay_Data::subscribe()
{
    setPeriod (chartBars.getPeriod());
    loadedBars.setPeriod (chartBars.getPeriod());
    loadedBars.setAdjustMode (chartBars.getAdjustMode());
    loadedBars.subscribe (chartBars.getBarCount());
    align();
}

// Finds the bars of this security at the times of the chart's bars, and tells the price pane how far their prices reach.
void CShapeOverlay_Data::align()
{
    barsInSlots.clear();
    reset();
    firstClose = invalidValue;
    const int first = chartBars.getFirstIndex(), last = chartBars.getLastIndex();
    if (last < first || loadedBars.size() == 0)
        return;

    loadedBars.loadBackTo (chartBars.getBarTime (first));
    double highest = invalidValue, lowest = DBL_MAX;
    for (int i = first; i <= last; ++i)
    {
        const auto bar = loadedBars.getBar (loadedBars.indexCovering (chartBars.getBarTime (i)));
        barsInSlots.push_back (bar.value_or (v1::HisQuote()));                   // an empty one if there were no trades
        if (! bar)
            continue;
        highest = std::max (highest, bar->high);
        lowest = std::min (lowest, bar->low);
        if (firstClose <= invalidValue)                  // not known yet
            firstClose = bar->close;
    }
    if (firstClose <= invalidValue)                      // no bar is in sight
        return barsInSlots.clear();
    lastIndex = static_cast<int> (barsInSlots.size()) - 1;                       // all bars in the slots are on show
    commonRange.setSeries ({ .name = code.toStdString(), .type = ValueSeries::changes, .maximum = highest, .minimum = lowest, .base = firstClose });
}

// The range of the price pane, in prices of this security in place of the chart's: both change by the same percentage.
juce::Range<double> CShapeOverlay_Data::getMaxMin() const
{
    const auto range = commonRange.getRange();
    const double firstCloseOfChart = commonRange.getBase();
    if (range.isEmpty() || firstCloseOfChart <= 0 || firstClose <= 0)
        return {};
    return { range.getStart() / firstCloseOfChart * firstClose, range.getEnd() / firstCloseOfChart * firstClose };
}

std::optional<v1::HisQuote> CShapeOverlay_Data::getBar (int index) const
{
    return index >= 0 && index < size() ? std::optional (barsInSlots[static_cast<size_t> (index)]) : std::nullopt;
}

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
