// Another security over the candles: its bars stand in the slots of the chart's, and count by their change in percent.
#pragma once

#include "K_Chart/pane/ChartView.h"
#include "K_Chart/series/BarSeries.h"

class CShapeOverlay_Data final : public CGraphBasicData
{
public:
    CShapeOverlay_Data (CCalc_MaxMinValue& rangeOfPane, CK_Data& barsOfChart);

    void setCode (const juce::String& newCode) override;
    void subscribe();
    void align();                                        // after the chart's bars or range changed

    int size() const override { return static_cast<int> (alignedBars.size()); }
    int getLastIndex() const override { return size() - 1; }
    int getBarCount() const override { return chartBars.getBarCount(); }
    bool isShowingNewest() const override { return chartBars.isShowingNewest(); }
    bool isShowingOldest() const override { return chartBars.isShowingOldest(); }
    juce::Range<double> getMaxMin() const override;
    std::optional<v1::HisQuote> getBar (int index) const;                        // time 0: none in this slot

private:
    void updatePriceAxis();
    double getFirstClose() const;

    CCalc_MaxMinValue& paneRange;                        // of everything in the price pane
    CK_Data& chartBars;
    CK_Data ownBars;                                     // of this security
    std::vector<v1::HisQuote> alignedBars;               // one for each bar that the chart shows
    CallbackHandle ownBarsChanged;
};

class CK_AddBlock final : public juce::Component
{
public:
    CK_AddBlock (CCalc_MaxMinValue& paneRange, CK_Data& chartBars, const juce::String& code, int colourId);

    CShapeOverlay_Data& getData() { return data; }
    CK_View<CShapeOverlay_Data>& getView() { return view; }
    int getColourId() const { return view.singleColour; }
    void relayout();

    void paint (juce::Graphics& g) override { view.paint (g); }
    void resized() override { view.setBounds (getLocalBounds()); }

private:
    CShapeOverlay_Data data;
    CK_View<CShapeOverlay_Data> view { data };
};
