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

    // This button changes how indicators over the prices are calculated. It is hidden until there is an indicator.
    buttons->setButtonVisible (ChartButton::indicatorParams, false);

    // `overlay` draws the prices of another share over the chart. `myStock` adds the share on show to the user's watch
    // list, which names the shares that he follows. Both need a function of the watch lists, or else they are hidden.
    buttons->setButtonVisible (ChartButton::overlay, getWatchLists().showStockSelectDialog != nullptr);
    buttons->setButtonVisible (ChartButton::myStock, getWatchLists().addStocks != nullptr);
    page.addAndMakeVisible (*buttons);

    // If the share is in the watch list already, `myStock` removes it. So this button follows changes of the list.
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

// The title line of the chart names the formulas that are shown over its candles, and tells their values.
// This updates the line after a formula was added there, replaced or calculated anew.
void ChartTitle::mainFormulaShown (CFormula_Data& data)
{
    const auto formula = data.getFormula();
    const bool isIndicator = formula != nullptr && formula->formulaType == formula_types::indicator;

    // There are videos about the program's own indicators, the house indicators, and a button for them.
    // Formulas of other types don't replace the indicator over the candles, so they don't change its button.
    if (isIndicator)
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

// The user wants to learn how to use an indicator over the candles. Only house indicators, which are the program's own,
// have videos. This opens the videos about the first one on show.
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
