#include "K_Chart/pane/Overlay.h"

CShapeOverlay_Data::CShapeOverlay_Data (CCalc_MaxMinValue& commonRange, CK_Data& chartBars) : common (commonRange), main (chartBars)
{
    ownChanged = own.changed.keep ([this] (int)
    {
        align();
        changed.call (newBars);
    });
}

void CShapeOverlay_Data::setCode (const juce::String& newCode)
{
    CGraphBasicData::setCode (newCode);
    own.setCode (newCode);
}

void CShapeOverlay_Data::subscribe()
{
    setPeriod (main.getPeriod());
    own.setPeriod (main.getPeriod());
    own.setAdjustMode (main.getAdjustMode());
    own.subscribe (main.getBarCount());
    align();
}

void CShapeOverlay_Data::align()
{
    aligned.clear();
    reset();
    base = invalidValue;
    const int first = main.getFirstIndex(), last = main.getLastIndex();
    if (last < first || own.size() == 0)
        return;
    own.loadBackTo (main.getBarTime (first));

    double highest = invalidValue, lowest = DBL_MAX;
    for (int i = first; i <= last; ++i)
    {
        const auto bar = own.getBar (own.indexCovering (main.getBarTime (i)));
        aligned.push_back (bar.value_or (v1::HisQuote()));
        if (! bar)
            continue;
        highest = std::max (highest, bar->high);
        lowest = std::min (lowest, bar->low);
        if (base <= invalidValue)
            base = bar->close;
    }
    if (base <= invalidValue)
    {
        aligned.clear();
        return;
    }
    lastIndex = size() - 1;
    common.setSeries ({ .name = code.toStdString(), .type = ValueSeries::changes, .maximum = highest, .minimum = lowest, .base = base });
}

juce::Range<double> CShapeOverlay_Data::getMaxMin() const
{
    const auto range = common.getRange();
    const double mainBase = common.getBase();
    if (range.isEmpty() || mainBase <= 0 || base <= 0)
        return {};
    return { range.getStart() / mainBase * base, range.getEnd() / mainBase * base };
}

std::optional<v1::HisQuote> CShapeOverlay_Data::getBar (int index) const
{
    return index >= 0 && index < size() ? std::optional (aligned[static_cast<size_t> (index)]) : std::nullopt;
}

// ---------------------------------------------------------------------------------------------------------------------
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
