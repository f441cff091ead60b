// Draws the outputs of an indicator in the slots and on the scale of its pane.
#pragma once

#include "K_Chart/indicators/IndicatorData.h"
#include "K_Chart/pane/ChartView.h"

class CUniverseSymbol;

class CFormula_View final : public CBasic_View<CFormula_Data>
{
public:
    using CBasic_View::CBasic_View;

    void relayout() override;
    void paint (juce::Graphics& g) override;
    int  hitTestLine (juce::Point<float> position) const;            // output whose line lies there; -1 none

    CandleStyles styles;                                 // of candles that a formula draws
    std::shared_ptr<CUniverseSymbol> badges;             // shows the flags of 轮动乾坤

private:
    void layOutBadges();
};
