// Another security over the candles: its bars stand in the slots of the chart's, and count by their change in percent.
#pragma once

#include "K_Chart/pane/ChartView.h"
#include "K_Chart/series/BarSeries.h"

class CShapeOverlay_Data final : public CGraphBasicData
{
public:
    CShapeOverlay_Data (CCalc_MaxMinValue& commonRange, CK_Data& chartBars);

    void setCode (const juce::String& newCode) override;
    void subscribe();                                    // in the period and adjustment of the chart
    void align();                                        // after the chart's bars or range changed

    int size() const override { return static_cast<int> (aligned.size()); }
    int getBarCount() const override { return main.getBarCount(); }
    bool isShowingNewest() const override { return main.isShowingNewest(); }
    bool isShowingOldest() const override { return main.isShowingOldest(); }
    juce::Range<double> getMaxMin() const override;
    std::optional<v1::HisQuote> getBar (int index) const;                        // time 0: none in this slot

private:
    CCalc_MaxMinValue& common;
    CK_Data& main;
    CK_Data own;
    std::vector<v1::HisQuote> aligned;                   // one per bar on show
    double base = invalidValue;                          // close of the first bar on show
    CallbackHandle ownChanged;
};

class CK_AddBlock final : public juce::Component
{
public:
    CK_AddBlock (CCalc_MaxMinValue& commonRange, CK_Data& chartBars, const juce::String& code, int colourId);

    CShapeOverlay_Data& getData() { return data; }
    CK_View<CShapeOverlay_Data>& getView() { return view; }
    int getColourId() const { return view.colourOverride; }
    void relayout();

    void paint (juce::Graphics& g) override { view.paint (g); }
    void resized() override { view.setBounds (getLocalBounds()); }

private:
    CShapeOverlay_Data data;
    CK_View<CShapeOverlay_Data> view { data };
};
