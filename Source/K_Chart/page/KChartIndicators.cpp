// What the chart offers around its indicators: title line, menus, the strip of tabs below it.
#include "K_Chart/indicators/IndicatorParams.h"
#include "K_Chart/indicators/IndicatorServices.h"
#include "K_Chart/page/ChartMenus.h"
#include "K_Chart/page/KChart.h"
#include "QZ_Common/FunctionRights.h"
#include "formula/FormulaChange.h"
#include "shell/framework/MainContent.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int houseTab = 2, groupTab = 3;                // of the strip below the chart
constexpr int mostSubChoices = 15, mostMainChoices = 4;
constexpr int usageNotes = 0, parameters = 1, source = 2, notCommon = 3, common = 4;             // entries of the menu

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }

FunctionRight findRight (const juce::String& name) { return Function_Mgr::getInstance()->checkPermission (juce::String (store().getFormulaId (name.toStdString()))); }
}

bool QZ_KChart::showFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return indicators.endPreview(), false;
    return store().getFormula (formula->getName()) == formula ? indicators.show (formula, true) : indicators.preview (*formula);
}

void QZ_KChart::panesChanged()
{
    cursor->toFront();
    layoutPanes();
}

void QZ_KChart::indicatorsChosen()
{
    updateFormulaTools();
    saveArchive();
}

void QZ_KChart::signInNeeded (const juce::String& reason)
{
    if (findMainContentComponent (*this) != nullptr)
        requestLoginDialog (reason);
}

void QZ_KChart::updateFormulaTools()
{
    if (formulaTools != nullptr)
        formulaTools->updateTabs();
}

void QZ_KChart::formulaChosen (const juce::String& name, bool)
{
    showFormulaByName (name);
    updateFormulaTools();                                // also when it was refused
}

void QZ_KChart::groupChosen (const juce::String& group)
{
    if (indicators.showGroup (group) && formulaTools != nullptr && formulaTools->getSelectedIndex() != groupTab)
        formulaTools->selectTab (groupTab);
    updateFormulaTools();
}

// "Formula" of a command: an indicator or a combination of them.
void QZ_KChart::showFormulaOrGroup (const juce::String& name)
{
    if (store().hasGroup (name.toStdString()))
        return groupChosen (name);
    showFormulaByName (name);
    if (formulaTools != nullptr)
        formulaTools->selectTab (houseTab);
}

// ---------------------------------------------------------------------------------------------------------------------
// The price pane's indicators in the title line

void QZ_KChart::mainFormulaShown (CFormula_Data& data)
{
    legend.showFormulaTitle (data);
    if (const auto formula = data.getFormula(); formula != nullptr && formula->formulaType == 0)
        legend.setButtonVisible (formula->isHouseIndicator());
    legend.updateLegend();
    refreshParamsButton();
}

void QZ_KChart::mainFormulaRemoved (int formulaType)
{
    legend.removeTitle (formulaType);
    if (formulaType == 0)
        legend.setButtonVisible (false);
    refreshParamsButton();
    indicators.changedByUser();                          // by a key, for example
}

void QZ_KChart::refreshParamsButton()
{
    if (titleButtons != nullptr)
        titleButtons->setButtonVisible (ChartButton::indicatorParams, ! indicators.getMainNames().isEmpty());
}

void QZ_KChart::titleClicked (int formulaType)
{
    pricePane.removeFormula (formulaType);
}

void QZ_KChart::learnButtonClicked()
{
    for (const auto& name : indicators.getMainNames())
        if (const auto formula = findFormula (name); formula != nullptr && formula->isHouseIndicator())
            return getIndicatorServices().showUsageFilms ({ name }, {});
}

// ---------------------------------------------------------------------------------------------------------------------
// Menus

juce::StringArray QZ_KChart::getMainChoices()
{
    juce::StringArray names;
    const auto add = [&names] (const std::vector<std::shared_ptr<CFormula>>& formulas, bool withRight)
    {
        for (const auto& formula : formulas)
            if (const auto name = juce::String (formula->getName()); formula->onMainChart && (! withRight || findRight (name) != FunctionRight::notListed))
                names.addIfNotAlreadyThere (name);
    };
    add (store().getListedFormulas(), true);
    add (store().collectCommonFormulas(), true);
    if (names.size() < mostMainChoices)
        add (store().collectMainChartIndicators(), false);
    names.removeRange (mostMainChoices, names.size());
    for (const auto& function : Function_Mgr::getInstance()->collectFunctions())
        if (const auto formula = findFormula (function.name); formula != nullptr && formula->onMainChart && ! names.contains (function.name))
            names.insert (0, function.name);
    return names;
}

juce::StringArray QZ_KChart::getSubChoices()
{
    juce::StringArray names;
    for (const auto& formula : store().getListedFormulas())
        if (const auto name = juce::String (formula->getName()); names.size() < mostSubChoices && ! formula->onMainChart && findRight (name) != FunctionRight::notListed)
            names.add (name);
    return names;
}

juce::String QZ_KChart::getMenuIndicator() const
{
    const auto& panes = indicators.getPanes();
    if (menuPane >= 0)
        return menuPane < (int) panes.size() ? panes[(size_t) menuPane]->getIndicatorName() : juce::String();
    for (const auto& name : indicators.getMainNames())
        if (const auto formula = findFormula (name); formula != nullptr && formula->formulaType == 0)
            return name;
    return {};
}

void QZ_KChart::addIndicatorActions (CBuryPopupMenu& menu) const
{
    const auto formula = findFormula (getMenuIndicator());
    if (formula == nullptr)
        return;
    menu.addItem (chartMenu::indicatorActions + usageNotes, "指标用法注释"_s);
    if (! formula->isHouseIndicator())
    {
        menu.addItem (chartMenu::indicatorActions + parameters, "修改指标参数"_s);
        menu.addItem (chartMenu::indicatorActions + source, "修改指标公式"_s);
    }
    if (formula->isCommon)
        menu.addItem (chartMenu::indicatorActions + notCommon, "取消常用"_s);
    else
        menu.addItem (chartMenu::indicatorActions + common, "设为常用"_s);
}

void QZ_KChart::addIndicatorMenus (CBuryPopupMenu& menu)
{
    const bool overCandles = menuPane < 0;
    CBuryPopupMenu actions, choices;
    addIndicatorActions (actions);
    if (! actions.isEmpty())
        menu.addSubMenu (overCandles ? "当前主图指标"_s : "当前副图指标"_s, actions);

    menuIndicators = overCandles ? getMainChoices() : getSubChoices();
    for (int i = 0; i < menuIndicators.size(); ++i)
        choices.addItem (chartMenu::indicators + i, menuIndicators[i]);
    choices.addSeparator();
    choices.addItem (chartMenu::moreIndicators, "更多指标..."_s);
    menu.addSubMenu (overCandles ? "切换主图指标"_s : "切换副图指标"_s, choices);
}

// The user clicked the line of the indicator whose menu it is.
bool QZ_KChart::isMenuLineSelected() const
{
    if (menuPane >= 0)
        return indicators.getPanes()[(size_t) menuPane]->isLineSelected();
    const auto& overCandles = pricePane.getIndicators();
    return std::any_of (overCandles.begin(), overCandles.end(), [] (const auto& indicator) { return indicator->isLineSelected(); });
}

void QZ_KChart::switchIndicator (const juce::String& name)
{
    const auto formula = findFormula (name);
    if (indicators.showIn (menuPane, name) && formulaTools != nullptr)
        formulaTools->selectTab (formula->isHouseIndicator() ? houseTab : formula->isCommon ? 1 : 0);
}

void QZ_KChart::indicatorActionChosen (int action)
{
    const auto name = getMenuIndicator();
    const auto formula = findFormula (name);
    if (formula == nullptr)
        return;
    if (action == usageNotes)
    {
        juce::TextEditor notes;
        notes.setMultiLine (true);
        notes.setReadOnly (true);
        notes.setFont (makeYaHeiFont (16.0f));
        notes.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
        notes.setColour (juce::TextEditor::textColourId, juce::Colour (0xff333333));
        notes.setText (juce::String (formula->getDescription()));
        notes.setSize (400, 300);
        runComponentInDialog (notes, "用法注释"_s);
    }
    else if (action == parameters)
        editParameters ({ name });
    else if (action == source)
        formulaWindows.editFormula (formula);
    else
    {
        FormulaChange change (store());
        formula->isCommon = action == common;
        if (! change.saveCommonList())
        {
            showTipDialog (TipKind::failure, { .heading = "设置失败"_s, .message = juce::String (change.getFailure()) });
            return;
        }
        if (formulaTools != nullptr)
            formulaTools->refreshTabs();
    }
}

void QZ_KChart::editParameters (const juce::StringArray& names)
{
    showIndicatorParams (names, [alive = SafePointer<QZ_KChart> (this)] (const juce::String& changed)
    {
        if (alive == nullptr)
            return;
        for (const auto& pane : alive->indicators.getPanes())
            if (pane->getIndicatorName().equalsIgnoreCase (changed))
                pane->updateView();
        alive->pricePane.relayout (CGraphBasicData::barsChanged);
        alive->legend.updateLegend();                    // also names the parameters
    });
}
