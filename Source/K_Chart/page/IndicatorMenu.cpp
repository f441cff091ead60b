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
enum Action { readNotes, changeParameters, changeSource, markAsNotCommon, markAsCommon };

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }
juce::String nameOf (const CFormula& formula) { return juce::String (formula.getName()); }
bool isOffered (const juce::String& indicator) { return checkIndicatorPermission (indicator) != FunctionRight::notListed; }

// What the menu offers over the candles. First come indicators that the user got as a gift, then up to four others: house
// indicators, those that he marked as common, and where these are fewer than four, all that are made for the candles.
juce::StringArray getChoicesOverCandles()
{
    juce::StringArray names;
    for (const auto& formulas : { store().getListedFormulas(), store().collectCommonFormulas() })
        for (const auto& formula : formulas)
            if (formula->onMainChart && isOffered (nameOf (*formula)))
                names.addIfNotAlreadyThere (nameOf (*formula));
    if (names.size() < mostMainChoices)
        for (const auto& formula : store().collectMainChartIndicators())
            if (formula->onMainChart)
                names.addIfNotAlreadyThere (nameOf (*formula));
    names.removeRange (mostMainChoices, names.size());

    for (const auto& gift : Function_Mgr::getInstance()->collectFunctions())
    {
        const auto formula = findFormula (gift.name);
        if (formula != nullptr && formula->onMainChart && ! names.contains (gift.name))
            names.insert (0, gift.name);
    }
    return names;
}

// What the menu offers in a pane below: the first house indicators.
juce::StringArray getChoicesBelow()
{
    juce::StringArray names;
    for (const auto& formula : store().getListedFormulas())
        if (names.size() < mostSubChoices && ! formula->onMainChart && isOffered (nameOf (*formula)))
            names.add (nameOf (*formula));
    return names;
}

void showUsageNotes (const CFormula& formula)
{
    juce::TextEditor notes;
    notes.setMultiLine (true);
    notes.setReadOnly (true);
    notes.setFont (makeYaHeiFont (16.0f));
    notes.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
    notes.setColour (juce::TextEditor::textColourId, juce::Colour (0xff333333));
    notes.setText (juce::String (formula.getDescription()));
    notes.setSize (400, 300);
    runComponentInDialog (notes, "用法注释"_s);
}
}

IndicatorMenu::IndicatorMenu (CK_MainBlock& mainPane, ChartIndicators& shown, IndicatorChooser& indicatorChooser, Title_Legend& titleLegend)
    : pricePane (mainPane), indicators (shown), chooser (indicatorChooser), legend (titleLegend)
{
}

// In the clicked pane. Over the candles, marks of buying and selling aren't meant. Empty: there is none.
juce::String IndicatorMenu::getShownIndicator() const
{
    if (pane != ChartIndicators::candles)
    {
        const auto& panes = indicators.getPanes();
        return pane < (int) panes.size() ? panes[(size_t) pane]->getIndicatorName() : juce::String();
    }
    for (const auto& name : indicators.getMainNames())
        if (const auto formula = findFormula (name); formula != nullptr && formula->formulaType == formula_types::indicator)
            return name;
    return {};
}

// In the clicked pane, by a click on the line of an indicator.
bool IndicatorMenu::isLineSelected() const
{
    if (pane != ChartIndicators::candles)
        return indicators.getPanes()[(size_t) pane]->isLineSelected();
    const auto& overCandles = pricePane.getIndicators();
    return std::any_of (overCandles.begin(), overCandles.end(), [] (const auto& indicator) { return indicator->isLineSelected(); });
}

// For the indicator on show. House indicators can't be changed.
void IndicatorMenu::addActions (CBuryPopupMenu& menu) const
{
    const auto formula = findFormula (getShownIndicator());
    if (formula == nullptr)
        return;
    menu.addItem (firstAction + readNotes, "指标用法注释"_s);
    if (! formula->isHouseIndicator())
    {
        menu.addItem (firstAction + changeParameters, "修改指标参数"_s);
        menu.addItem (firstAction + changeSource, "修改指标公式"_s);
    }
    if (formula->isCommon)
        menu.addItem (firstAction + markAsNotCommon, "取消常用"_s);
    else
        menu.addItem (firstAction + markAsCommon, "设为常用"_s);
}

// One with the actions for the indicator on show, and one with others that can take its place.
void IndicatorMenu::addSubMenus (CBuryPopupMenu& menu)
{
    const bool overCandles = pane == ChartIndicators::candles;
    CBuryPopupMenu actions, others;
    menu.addSeparator();
    addActions (actions);
    if (! actions.isEmpty())
        menu.addSubMenu (overCandles ? "当前主图指标"_s : "当前副图指标"_s, actions);

    choices = overCandles ? getChoicesOverCandles() : getChoicesBelow();
    for (int i = 0; i < choices.size(); ++i)
        others.addItem (firstChoice + i, choices[i]);
    others.addSeparator();
    others.addItem (moreIndicators, "更多指标..."_s);
    menu.addSubMenu (overCandles ? "切换主图指标"_s : "切换副图指标"_s, others);
}

// Does what the entry with this id says.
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

// For the indicator on show in the clicked pane.
void IndicatorMenu::actionChosen (int action)
{
    const auto name = getShownIndicator();
    const auto formula = findFormula (name);
    if (formula == nullptr)
        return;
    switch (action)
    {
        case readNotes:        return showUsageNotes (*formula);
        case changeParameters: return editParameters ({ name });
        case changeSource:     return chooser.editFormula (formula);
        case markAsNotCommon:  return setCommon (*formula, false);
        case markAsCommon:     return setCommon (*formula, true);
    }
}

// Common formulas have a tab of their own below the chart.
void IndicatorMenu::setCommon (CFormula& formula, bool isCommon)
{
    FormulaChange change (store());
    formula.isCommon = isCommon;
    if (change.saveCommonList())
        chooser.refreshTabs();
    else
        showTipDialog (TipKind::failure, { .heading = "设置失败"_s, .message = juce::String (change.getFailure()) });
}

// Then everything that may show the changed indicators is calculated anew: formulas below the candles may refer to them.
void IndicatorMenu::editParameters (const juce::StringArray& names)
{
    showIndicatorParams (names, [alive = juce::WeakReference<IndicatorMenu> (this)]
    {
        if (alive == nullptr)
            return;
        for (const auto& indicatorBelow : alive->indicators.getPanes())
            indicatorBelow->updateView();
        alive->pricePane.relayout (CGraphBasicData::barsChanged);
        alive->legend.updateLegend();                    // also names the parameters
    });
}
