// An indicator below the candles, with its own axis, title and buttons, or one over them on the price pane's scale.
#pragma once

#include "K_Chart/indicators/IndicatorData.h"
#include "K_Chart/indicators/IndicatorView.h"
#include "K_Chart/pane/ValueAxis.h"
#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"

class CLegend;
class CUniverseSymbol;

class CFormulaBlock : public juce::Component
{
public:
    static constexpr const char* defaultRange = "1年";   // of valuations

    struct CListener                                     // the K-line page, also for the indicators of its price pane
    {
        virtual ~CListener() = default;
        virtual void indicatorChanged (const juce::String& /*name*/, bool /*started*/) {}        // for usage records
        virtual void paneSelected (CFormulaBlock& /*pane*/) {}                   // one of the pane's buttons was pressed: deselect the other panes
        virtual void changeRequested() {}                                        // the user wants another indicator in the selected pane (换指标)
        virtual juce::String getValuationRange() const { return juce::String::fromUTF8 (defaultRange); } // range of the first valuation pane
        virtual void setRangeInAllPanes (const juce::String& /*range*/) {}       // to be passed to setRangeText of every pane
    };

    CFormulaBlock();
    ~CFormulaBlock() override;

    // Before attaching.
    bool overlay = false;                                // over the candles
    bool lite = false;                                   // in a small chart: no button to change the indicator
    CListener* listener = nullptr;
    std::function<void (CFormulaBlock& pane)> onClose;   // after a click on its close button. May delete the pane

    // pricePaneRange: the values of all that lies over the candles; null in a pane below them.
    void attachFormula (CK_Data& bars, const std::shared_ptr<CFormula>& formula, CCalc_MaxMinValue* pricePaneRange);
    bool attachFormulaByName (CK_Data& bars, const juce::String& name, CCalc_MaxMinValue* pricePaneRange);       // false: unknown, drop the pane

    void setFormula (const std::shared_ptr<CFormula>& formula);
    bool setIndicatorName (const juce::String& name);    // false: unknown, nothing changes
    bool reloadFormula() { return setIndicatorName (getIndicatorName()); }       // after the store changed; false: the formula is gone

    // For events of the series and changes of the chart
    void refresh (int event);
    void updateView();                                   // calculates and repaints
    void relayoutView();
    void refreshLegend();                                // after the cross-hair moved
    void hideVernier() { if (axis != nullptr) axis->hideCursorValue(); }         // the value beside the mouse, at the axis
    void setScaleType (int type);                        // a CoordinateType
    void setBarStyles (CandleStyles styles);
    void reloadData() { data->reloadPublishedFigures(); }            // after the connection came back

    void setSelected (bool shouldBeSelected);
    bool isSelected() const { return selected; }
    bool isLineSelected() const { return view != nullptr && view->selected; }    // by a click on it
    void setLineSelected (bool shouldBeSelected);
    std::string getFormulaName() const;
    juce::String getIndicatorName() const { return juce::String (getFormulaName()); }
    int getFormulaType() const;                          // 0 indicator, 1 selection, 2 trading
    std::shared_ptr<CFormula> getFormula() const { return data->getFormula(); }
    CFormula_Data& getData() { return *data; }

    // 估值顶底, 估值方位: "6月" to "3年"; 资金雷达: days
    juce::String getRangeText() const;
    void setRangeText (const juce::String& range);

    void mouseMove (const juce::MouseEvent& event) override;         // passed on by the page, like the next two
    void mouseExit (const juce::MouseEvent& event) override;
    void mouseDown (const juce::MouseEvent& event) override;
    void lookAndFeelChanged() override { loadCloseImages(); }
    void paint (juce::Graphics& g) override;
    void paintOverChildren (juce::Graphics& g) override;
    void resized() override;

private:
    class Lines;                                         // with the grid, or the reason why there are none

    bool isOverCandles() const { return overlay; }
    void build (CK_Data& bars, CCalc_MaxMinValue* pricePaneRange);
    void addAxisAndLegend();
    void addButtons();
    void recordUsage (bool isShownNow);
    void formulaChanged();
    void setUpBadges();
    void setUpAxis();
    void showResults();
    void setUpRangeButton();
    void takeRangeOfOtherPanes();
    void setValuationDays (int days);
    void setFundRadarDays (float days);
    void layOutTitle (juce::Rectangle<int> title);
    void loadCloseImages();

    std::unique_ptr<CFormula_Data> data;
    std::unique_ptr<CFormula_View> view;
    std::unique_ptr<Lines> lines;
    std::shared_ptr<CUniverseSymbol> badges;             // of 轮动乾坤
    std::unique_ptr<CY_BasicCoordinate> axis;            // this and the following: only below the candles
    std::unique_ptr<CLegend> legend;
    DoubleClickCountsOnce<juce::ImageButton> closeButton;                // after a click, the next pane's button lies under the mouse
    LearnFormulaButton learnButton { LearnFormulaButton::learn }, changeButton { LearnFormulaButton::change };
    std::unique_ptr<NumberButton> rangeButton;
    int rangeButtonWidth = 0;
    bool selected = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CFormulaBlock)
};
