#include "K_Chart/page/ChartTitle.h"

#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "formula/FormulaStore.h"
#include "shell/framework/FeatureWindows.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"

ChartTitle::ChartTitle (juce::Component& owner, CK_MainBlock& mainPane, ChartIndicators& shown)
    : page (owner), pricePane (mainPane), indicators (shown)
{
    pricePane.listener = this;
    legend.listener = this;
    page.addAndMakeVisible (legend);
}

ChartTitle::~ChartTitle() { pricePane.listener = nullptr; }

// Makes the buttons above the chart, and hides those that can't be used.
void ChartTitle::createButtons (Title_Buttons::Form form, Title_Buttons::Listener& menus)
{
    buttons = std::make_unique<Title_Buttons> (form, menus);
    buttons->setButtonVisible (ChartButton::indicatorParams, false);             // until an indicator is over the candles
    buttons->setButtonVisible (ChartButton::overlay, getWatchLists().showStockSelectDialog != nullptr);  // this dialog comes with the watch lists
    buttons->setButtonVisible (ChartButton::myStock, getWatchLists().addStocks != nullptr);
    page.addAndMakeVisible (*buttons);
    watchListsChanged = getWatchLists().changed.subscribe ([this] (auto&&...) { refreshMyStockButton(); });
}

juce::Rectangle<int> ChartTitle::placeButtonsAndGetRest (juce::Rectangle<int> row)
{
    if (buttons != nullptr)
        buttons->setBounds (row.removeFromRight (std::min (buttons->getPreferredWidth(), row.getWidth())));
    return row;
}

void ChartTitle::showSecurity()
{
    const auto& data = pricePane.getData();
    legend.setCaption (data.getName());
    if (buttons != nullptr)
        buttons->showNameInIndexList (data.getName());   // only the chart of the home page has this list: it shows indices
    refreshMyStockButton();
}

void ChartTitle::showPeriod()
{
    const int period = pricePane.getData().getPeriod();
    if (buttons != nullptr)
        buttons->setButtonVisible (ChartButton::adjustMode, period == dayBars);  // other bars always have prices as traded
    legend.setSubCaption (KlinePeriodNames[period]);
}

bool ChartTitle::isInMyStock() const
{
    const auto& lists = getWatchLists();
    return lists.isInGroup != nullptr && lists.isInGroup (pricePane.getData().getCode(), getDefaultGroup());
}

// Shows the name and the values of a formula in the title line. If it is a house indicator, a button for videos about it appears, too.
void ChartTitle::mainFormulaShown (CFormula_Data& data)
{
    const auto formula = data.getFormula();
    const bool isIndicator = formula != nullptr && formula->formulaType == formula_types::indicator;
    if (isIndicator)                                     // formulas of other types don't replace the indicator, so its button stays
        showVideosButton (formula->isHouseIndicator());
    legend.showFormulaTitle (data);
    refreshParamsButton();
}

// A formula over the candles was removed: its title goes, and for an indicator also the button for videos about it.
void ChartTitle::mainFormulaRemoved (int formulaType)
{
    if (formulaType == formula_types::indicator)
        showVideosButton (false);
    legend.removeTitle (formulaType);
    refreshParamsButton();
    indicators.saveShownIndicators();
}

// Opens the videos that teach how to use the house indicator over the candles.
void ChartTitle::learnButtonClicked()
{
    for (const auto& name : indicators.getNamesOverCandles())
    {
        const auto formula = CFormulaMgr::getInstance()->getFormula (name.toStdString());
        if (formula != nullptr && formula->isHouseIndicator())
            return getFeatureWindows().showVideosAboutIndicators ({ name });
    }
}

void ChartTitle::refreshParamsButton()
{
    if (buttons != nullptr)
        buttons->setButtonVisible (ChartButton::indicatorParams, ! indicators.getNamesOverCandles().isEmpty());
}
