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

void ChartTitle::createButtons (Title_Buttons::Form form, Title_Buttons::Listener& menus)
{
    buttons = std::make_unique<Title_Buttons> (form, menus);
    buttons->setButtonVisible (ChartButton::drawLines, form == Title_Buttons::Form::buttons);
    buttons->setButtonVisible (ChartButton::indicatorParams, false);
    buttons->setButtonVisible (ChartButton::overlay, getWatchLists().showStockSelectDialog != nullptr);
    buttons->setButtonVisible (ChartButton::myStock, getWatchLists().addStocks != nullptr);
    page.addAndMakeVisible (*buttons);
    watchListsChanged = getWatchLists().changed.keep ([this] (auto&&...) { refreshMyStock(); });
}

void ChartTitle::placeButtons (juce::Rectangle<int>& row)
{
    if (buttons != nullptr)
        buttons->setBounds (row.removeFromRight (std::min (buttons->getPreferredWidth(), row.getWidth())));
}

// ---------------------------------------------------------------------------------------------------------------------
// Security and period

void ChartTitle::showSecurity()
{
    const auto& data = pricePane.getData();
    legend.setCaption (data.getName());
    if (buttons != nullptr)
        buttons->showIndex (data.getName());
    refreshMyStock();
}

void ChartTitle::showPeriod()
{
    const int period = pricePane.getData().getPeriod();
    if (buttons != nullptr)
        buttons->setButtonVisible (ChartButton::adjustMode, period == dayBars);
    legend.setSubCaption (KlinePeriodNames[period]);
}

void ChartTitle::showOverlays()
{
    std::vector<Title_Legend::Item> items;
    for (const auto& [name, colourId] : pricePane.getOverlayLegend())
        items.push_back ({ name, colourId });
    legend.setItems (items);
}

bool ChartTitle::isInMyStock() const
{
    const auto& lists = getWatchLists();
    return lists.isInGroup != nullptr && lists.isInGroup (pricePane.getData().getCode(), GroupName (getMyStockGroupName()));
}

void ChartTitle::refreshMyStock()
{
    if (buttons != nullptr)
        buttons->setMyStockState (isInMyStock());
}

// ---------------------------------------------------------------------------------------------------------------------
// The price pane's indicators

void ChartTitle::mainFormulaShown (CFormula_Data& data)
{
    legend.showFormulaTitle (data);
    if (const auto formula = data.getFormula(); formula != nullptr && formula->formulaType == formula_types::indicator)
        legend.setButtonVisible (formula->isHouseIndicator());
    legend.updateLegend();
    refreshParamsButton();
}

void ChartTitle::mainFormulaRemoved (int formulaType)
{
    legend.removeTitle (formulaType);
    if (formulaType == formula_types::indicator)
        legend.setButtonVisible (false);
    refreshParamsButton();
    indicators.changedByUser();                          // by a key, for example
}

void ChartTitle::mainScaleChanged()
{
    legend.updateLegend();
    onScaleChanged();
}

void ChartTitle::learnButtonClicked()
{
    for (const auto& name : indicators.getMainNames())
        if (const auto formula = CFormulaMgr::getInstance()->getFormula (name.toStdString()); formula != nullptr && formula->isHouseIndicator())
            return getFeatureWindows().showUsageFilms ({ name });
}

void ChartTitle::refreshParamsButton()
{
    if (buttons != nullptr)
        buttons->setButtonVisible (ChartButton::indicatorParams, ! indicators.getMainNames().isEmpty());
}
