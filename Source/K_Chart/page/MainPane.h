// The price pane: the candles of a security, with their axis, and with indicators, other securities and drawn lines over them.
#pragma once

#include "K_Chart/indicators/IndicatorPane.h"
#include "K_Chart/indicators/TitleLegend.h"
#include "K_Chart/page/ChartPoints.h"
#include "K_Chart/pane/ValueAxis.h"
#include "K_Chart/series/BarSeries.h"

class CK_AddBlock;
class CLine_Manager;
class CShapeOverlay_Data;

class CK_MainBlock : public juce::Component, private CCalc_MaxMinValue::Listener
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void mainFormulaRemoved (int /*formulaType*/) {}
        virtual void mainFormulaShown (CFormula_Data& data) = 0;                 // added, replaced or calculated anew
        virtual void mainFormulasVisible (bool /*visible*/) {}
        virtual void mainScaleChanged() {}               // by itself: an indicator or an overlay got another range
    };

    CK_MainBlock();
    ~CK_MainBlock() override;

    // Before createChildren.
    ColourProvider colourProvider;                       // not set: the skin's colours
    Listener* listener = nullptr;
    CFormulaBlock::CListener* indicatorListener = nullptr;

    void createChildren();
    void createDrawingLayer();                           // not in small charts

    void setStockPeriod (const juce::String& code, int period);
    void setPeriod (int period);
    void setAdjustMode (int mode);
    void setVisibleBarCount (int count);                 // how many are on show at first
    void setCoordinateType (int type);
    void setCandleStyles (CandleStyles styles);
    CandleStyles getCandleStyles() const;
    void setActive (bool shouldBeActive);

    void relayout (int event);                           // for an event of the series
    int indexAtX (float x) const;                        // slot on show; -1 without bars
    juce::Point<float> pointOfIndex (int slot) const;    // middle of its bar at the close; (-1, -1): none
    juce::Rectangle<int> getChartArea() const;           // without the axis

    CK_Data& getData() { return *data; }
    const CK_Data& getData() const { return *data; }
    CK_View<CK_Data>& getCandleView() { return *candleView; }
    CY_BasicCoordinate& getPriceAxis() { return *priceAxis; }
    const CY_BasicCoordinate& getPriceAxis() const { return *priceAxis; }
    ChartPoints getPoints() const { return { *data, *candleView }; }             // places on screen as bars and prices
    CLine_Manager* getDrawings() { return drawings.get(); }                      // null in small charts

    // Indicators over the candles; one of each formula type.
    bool setFormula (const std::shared_ptr<CFormula>& formula);
    void closeIndicators();                              // called before their listener goes
    void showFormulaByName (const juce::String& name);
    void removeFormula (int formulaType);
    void recheckFormulas();                              // after the store changed: those that are gone disappear
    void toggleIndicators();                             // shows or hides the indicator, but not the marks
    void deselectIndicators();
    const std::vector<std::unique_ptr<CFormulaBlock>>& getIndicators() const { return indicators; }
    CFormulaBlock* findIndicator (int formulaType) const;                        // null: there is none of this type

    // Other securities, by their change in percent.
    static constexpr int allOverlays = 0;
    void chooseOverlaySecurity (const juce::String& code = {});                  // empty: asks the user
    void removeOverlaySecurity (int number);             // 1 to 3, or allOverlays
    std::vector<OverlayLegend> getOverlayLegend() const;
    juce::StringArray getOverlayCodes() const;
    const CShapeOverlay_Data& getOverlay (size_t index) const;
    juce::StringArray hiddenOverlays;                    // while the chart itself shows their security

    bool removeSelectedDrawingOrIndicator();             // false: none is selected

    void mouseDown (const juce::MouseEvent& event) override;                     // passed on by the page
    void paint (juce::Graphics& g) override;
    void paintOverChildren (juce::Graphics& g) override;
    void resized() override;

private:
    class ViewContext;                                   // paints grid and candles

    bool isEmbedded() const { return colourProvider != nullptr; }                // in a page that paints background, border and notices
    void onMaxMinChanged (CCalc_MaxMinValue& range) override;
    void updateScales();
    enum class Change { security, periodOrAdjustment };  // periodOrAdjustment: holds for the overlays, too
    void loadBars (Change change);
    void reportEmptyChart() { data->changed.call (CGraphBasicData::barsChanged); }
    void changeOverlays (Change change);
    void hideOverlayOfChartSecurity();
    void showOverlaysOfOtherSecurities();
    void reloadOverlays();
    void addOverlay (const juce::String& code);
    void removeAllOverlays();
    void updateChartAfterOverlayChoice();
    void tellPageOfOverlays();
    void tellDrawingsWhatIsShown();
    void replaceFormula (const std::shared_ptr<CFormula>& formula);
    CFormulaBlock& addIndicator (const std::shared_ptr<CFormula>& formula);
    void removeIndicator (const CFormulaBlock& indicator);
    bool removeSelectedIndicator();
    void updateTitle (CFormulaBlock& indicator);
    void setIndicatorVisible (CFormulaBlock& indicator, bool shouldBeVisible);
    void explainUnsuitableIndicator();
    bool hasCandlesOfFormula() const;                    // some formulas draw candles of their own

    std::unique_ptr<CCalc_MaxMinValue> valueRange;       // of candles, indicators and overlays together
    std::unique_ptr<CK_Data> data;
    std::unique_ptr<CK_View<CK_Data>> candleView;
    std::unique_ptr<CY_BasicCoordinate> priceAxis;
    std::unique_ptr<ViewContext> candleLayer;
    std::unique_ptr<CLine_Manager> drawings;             // above candles and indicators
    std::vector<std::unique_ptr<CK_AddBlock>> overlays;
    std::vector<std::unique_ptr<CFormulaBlock>> indicators;
    bool isActive = false;
};
