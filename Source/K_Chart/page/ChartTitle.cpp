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

// Makes the buttons above the chart, which small charts don't have. Those whose dialog the program lacks stay hidden.
void ChartTitle::createButtons (Title_Buttons::Form form, Title_Buttons::Listener& menus)
{
    buttons = std::make_unique<Title_Buttons> (form, menus);
    buttons->setButtonVisible (ChartButton::indicatorParams, false);             // until there is an indicator over the candles
    buttons->setButtonVisible (ChartButton::overlay, isOffered (getWatchLists().showStockSelectDialog));
    buttons->setButtonVisible (ChartButton::myStock, isOffered (getWatchLists().addStocks));
    page.addAndMakeVisible (*buttons);
    watchListsChanged = getWatchLists().changed.subscribe ([this] (auto&&...) { refreshMyStockButton(); });
}

// The buttons take the right end of the row, which is shorter afterwards.
void ChartTitle::placeButtons (juce::Rectangle<int>& row)
{
    if (buttons != nullptr)
        buttons->setBounds (row.removeFromRight (std::min (buttons->getPreferredWidth(), row.getWidth())));
}

void ChartTitle::showSecurity()
{
    const auto& data = pricePane.getData();
    legend.setCaption (data.getName());
    if (buttons != nullptr)
        buttons->showNameInIndexList (data.getName());
    refreshMyStockButton();
}

void ChartTitle::showPeriod()
{
    const int period = pricePane.getData().getPeriod();
    if (buttons != nullptr)
        buttons->setButtonVisible (ChartButton::adjustMode, period == dayBars);  // longer and shorter bars have prices as traded
    legend.setSubCaption (KlinePeriodNames[period]);
}

// Names the other securities that are laid over the chart, each in its colour.
void ChartTitle::updateOverlayNames()
{
    std::vector<Title_Legend::Item> items;
    for (const auto& [name, colourId] : pricePane.getOverlayLegend())
        items.push_back ({ name, colourId });
    legend.setItems (items);
}

bool ChartTitle::isInMyStock() const
{
    const auto& lists = getWatchLists();
    return isOffered (lists.isInGroup) && lists.isInGroup (pricePane.getData().getCode(), GroupName (getMyStockGroupName()));
}

// An indicator over the candles, or marks of a selection or of trading, were added, replaced or calculated anew.
void ChartTitle::mainFormulaShown (CFormula_Data& data)
{
    legend.showFormulaTitle (data);
    const auto formula = data.getFormula();
    if (formula != nullptr && formula->formulaType == formula_types::indicator)
        legend.setButtonVisible (formula->isHouseIndicator());                   // 学指标 (learn indicators): there are films about house indicators
    legend.updateLegend();
    refreshParamsButton();
}

// Also when the user removes an indicator over the candles by the Delete key.
void ChartTitle::mainFormulaRemoved (int formulaType)
{
    legend.removeTitle (formulaType);
    if (formulaType == formula_types::indicator)
        legend.setButtonVisible (false);                 // 学指标 (learn indicators)
    refreshParamsButton();
    indicators.keepShownAsChoice();
}

void ChartTitle::mainScaleChanged()
{
    legend.updateLegend();
    onScaleChanged();
}

// Opens the films about the house indicator over the candles.
void ChartTitle::learnButtonClicked()
{
    for (const auto& name : indicators.getMainNames())
    {
        const auto formula = CFormulaMgr::getInstance()->getFormula (name.toStdString());
        if (formula != nullptr && formula->isHouseIndicator())
            return getFeatureWindows().showUsageFilms ({ name });
    }
}

void ChartTitle::refreshParamsButton()
{
    if (buttons != nullptr)
        buttons->setButtonVisible (ChartButton::indicatorParams, ! indicators.getMainNames().isEmpty());
}
