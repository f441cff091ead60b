#include "K_Chart/page/IndicatorMenu.h"

#include "K_Chart/indicators/IndicatorParams.h"
#include "K_Chart/indicators/IndicatorRights.h"
#include "constants/Formulas.h"
#include "formula/FormulaChange.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int moreIndicators = 19, firstChoice = 600, firstAction = 700, endOfActions = 800;     // menu ids
constexpr int mostSubChoices = 15, mostMainChoices = 4;
enum Action { usageNotes, parameters, source, notCommon, common };

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }

juce::StringArray getMainChoices()
{
    juce::StringArray names;
    const auto add = [&names] (const std::vector<std::shared_ptr<CFormula>>& formulas, bool withRight)
    {
        for (const auto& formula : formulas)
            if (const auto name = juce::String (formula->getName());
                formula->onMainChart && (! withRight || checkIndicatorPermission (name) != FunctionRight::notListed))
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

juce::StringArray getSubChoices()
{
    juce::StringArray names;
    for (const auto& formula : store().getListedFormulas())
        if (const auto name = juce::String (formula->getName());
            names.size() < mostSubChoices && ! formula->onMainChart
            && checkIndicatorPermission (name) != FunctionRight::notListed)
            names.add (name);
    return names;
}
}

IndicatorMenu::IndicatorMenu (CK_MainBlock& mainPane, ChartIndicators& shown, IndicatorChooser& indicatorChooser, Title_Legend& titleLegend)
    : pricePane (mainPane), indicators (shown), chooser (indicatorChooser), legend (titleLegend)
{
}

juce::String IndicatorMenu::getIndicator() const
{
    const auto& panes = indicators.getPanes();
    if (pane >= 0)
        return pane < (int) panes.size() ? panes[(size_t) pane]->getIndicatorName() : juce::String();
    for (const auto& name : indicators.getMainNames())
        if (const auto formula = findFormula (name); formula != nullptr && formula->formulaType == formula_types::indicator)
            return name;
    return {};
}

bool IndicatorMenu::isLineSelected() const
{
    if (pane >= 0)
        return indicators.getPanes()[(size_t) pane]->isLineSelected();
    const auto& overCandles = pricePane.getIndicators();
    return std::any_of (overCandles.begin(), overCandles.end(), [] (const auto& indicator) { return indicator->isLineSelected(); });
}

void IndicatorMenu::addActions (CBuryPopupMenu& menu) const
{
    const auto formula = findFormula (getIndicator());
    if (formula == nullptr)
        return;
    menu.addItem (firstAction + usageNotes, "指标用法注释"_s);
    if (! formula->isHouseIndicator())
    {
        menu.addItem (firstAction + parameters, "修改指标参数"_s);
        menu.addItem (firstAction + source, "修改指标公式"_s);
    }
    if (formula->isCommon)
        menu.addItem (firstAction + notCommon, "取消常用"_s);
    else
        menu.addItem (firstAction + common, "设为常用"_s);
}

void IndicatorMenu::addSubMenus (CBuryPopupMenu& menu)
{
    const bool overCandles = pane < 0;
    CBuryPopupMenu actions, others;
    menu.addSeparator();
    addActions (actions);
    if (! actions.isEmpty())
        menu.addSubMenu (overCandles ? "当前主图指标"_s : "当前副图指标"_s, actions);

    choices = overCandles ? getMainChoices() : getSubChoices();
    for (int i = 0; i < choices.size(); ++i)
        others.addItem (firstChoice + i, choices[i]);
    others.addSeparator();
    others.addItem (moreIndicators, "更多指标..."_s);
    menu.addSubMenu (overCandles ? "切换主图指标"_s : "切换副图指标"_s, others);
}

void IndicatorMenu::choose (int id)
{
    if (id == moreIndicators)
        chooser.chooseIndicator();
    else if (id >= firstAction && id < endOfActions)
        actionChosen (id - firstAction);
    else if (id >= firstChoice && id < firstAction)
    {
        const auto name = choices[id - firstChoice];
        const auto formula = findFormula (name);
        if (indicators.showIn (pane, name))
            chooser.selectTabOf (*formula);
    }
}

void IndicatorMenu::actionChosen (int action)
{
    const auto name = getIndicator();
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
        chooser.editFormula (formula);
    else
    {
        FormulaChange change (store());
        formula->isCommon = action == common;
        if (! change.saveCommonList())
        {
            showTipDialog (TipKind::failure, { .heading = "设置失败"_s, .message = juce::String (change.getFailure()) });
            return;
        }
        chooser.refreshTabs();
    }
}

void IndicatorMenu::editParameters (const juce::StringArray& names)
{
    showIndicatorParams (names, [alive = juce::WeakReference<IndicatorMenu> (this)]
    {
        if (alive == nullptr)
            return;
        for (const auto& below : alive->indicators.getPanes())               // their formulas may refer to the changed indicator
            below->updateView();
        alive->pricePane.relayout (CGraphBasicData::barsChanged);
        alive->legend.updateLegend();                    // also names the parameters
    });
}
