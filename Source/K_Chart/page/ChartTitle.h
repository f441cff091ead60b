// The lines above the candles: the security with its period and indicators, and the title buttons that have a use at present.
#pragma once

#include "K_Chart/indicators/TitleLegend.h"
#include "K_Chart/page/ChartIndicators.h"
#include "K_Chart/page/TitleButtons.h"

class ChartTitle final : private CK_MainBlock::Listener, private Title_Legend::Listener
{
public:
    ChartTitle (juce::Component& page, CK_MainBlock& pricePane, ChartIndicators& indicators);
    ~ChartTitle() override;

    void createButtons (Title_Buttons::Form form, Title_Buttons::Listener& menus);          // not in small charts
    juce::Rectangle<int> placeButtonsAndGetRest (juce::Rectangle<int> row);
    Title_Legend& getLegend() { return legend; }

    void showSecurity();
    void showPeriod();
    void updateOverlayNames() { legend.setItems (pricePane.getOverlayLegend()); }          // of the securities laid over the chart
    bool isInMyStock() const;
    void refreshMyStockButton() { if (buttons != nullptr) buttons->setMyStockState (isInMyStock()); }

    std::function<void()> onScaleChanged;                // the price pane changed its scale by itself

private:
    void mainFormulaShown (CFormula_Data& data) override;
    void mainFormulaRemoved (int formulaType) override;
    void mainFormulasVisible (bool visible) override { legend.setValuesVisible (visible); }
    void mainScaleChanged() override { legend.updateLegend(); onScaleChanged(); }
    void titleClicked (int formulaType) override { pricePane.removeFormula (formulaType); }
    void learnButtonClicked() override;
    void showVideosButton (bool visible) { legend.setButtonVisible (visible); }
    void refreshParamsButton();

    juce::Component& page;
    CK_MainBlock& pricePane;
    ChartIndicators& indicators;
    Title_Legend legend;
    std::unique_ptr<Title_Buttons> buttons;
    CallbackHandle watchListsChanged;
};
