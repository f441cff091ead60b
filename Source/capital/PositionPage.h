// 仓位控制: today's advice, its reasons, and the advice of each day under the candles of the index.
#pragma once

#include "K_Chart/page/MainPane.h"
#include "K_Chart/pane/CrossHair.h"
#include "capital/PositionViews.h"
#include "constants/Product.h"
#include "shell/framework/BaseComponent.h"

juce::String describePosition (int tenths);              // "五成仓"

class Position_K final : public juce::Component
{
public:
    explicit Position_K (PositionData& data);
    ~Position_K() override;

    bool hideCursor();                                   // false: it was hidden already
    juce::String describeCandle (int candle) const;      // its day and the advice of this day. candle: counted from the left edge

    CK_MainBlock& getChart() { return chart; }

    void paint (juce::Graphics& g) override;
    void paintOverChildren (juce::Graphics& g) override;
    void resized() override;
    void mouseMove (const juce::MouseEvent& event) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void mouseDoubleClick (const juce::MouseEvent& event) override;
    bool keyPressed (const juce::KeyPress& key) override;
    void focusLost (FocusChangeType cause) override;

private:
    class Position_Block;

    void moveCrossHair (juce::Point<int> position);
    void showPriceAndDayAt (juce::Point<int> placeInChart);
    void moveDayLabelBelow (juce::Point<float> mousePosition);
    int64_t getTime (int candle) const;                  // 0: there is no such candle

    const PositionData& data;
    CK_MainBlock chart;
    std::unique_ptr<Position_Block> adviceCells;
    CQZ_Reticle_XVernier crossHair;
    CVernier crossHairLabel { CVernier::Axis::time };
    juce::Rectangle<int> dateArea;
    CallbackHandle historyChanges, chartChanges;
};

class PositionControl final : public BaseComponent       // panel "PositionControl"
{
public:
    explicit PositionControl (const PanelContext& context);

    juce::String getStockCode() const override { return DefaultStockCode; }
    juce::var getPageState() const override;             // how far it is scrolled
    void reloadData() override { data.reload(); }
    bool keyPressed (const juce::KeyPress& key) override { return history.keyPressed (key); }
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void layOutScrolledContent();

    PositionData data;
    PositionDiaplay banner { data };
    PositionAnalysis analysis { data };
    Position_K history { data };
    juce::Component scrolledContent;
    juce::Viewport viewport;
    int scrollPositionToRestore = 0;                     // in pixels; 0 as soon as the page is scrolled there
};
