#include "K_Chart/page/IndicatorMenu.h"

#include "K_Chart/indicators/IndicatorParams.h"
#include "K_Chart/indicators/IndicatorRights.h"
#include "constants/Formulas.h"
#include "formula/FormulaChange.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int moreIndicators = 19, firstChoice = 600, firstAction = 700;        // menu ids
constexpr int maxChoicesBelow = 15, maxChoicesOverCandles = 4;
enum Action { readNotes, changeParameters, changeSource, markAsNotCommon, markAsCommon };

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }
juce::String nameOf (const CFormula& formula) { return juce::String (formula.getName()); }
auto getHouseIndicators() { return store().getListedFormulas(); }
bool isOffered (const juce::String& indicator) { return checkIndicatorPermission (indicator) != FunctionRight::notListed; }

// Finds a few indicators that a menu offers for the candles of the chart. The program's own ones, the house indicators,
// come first.
juce::StringArray getUsualChoicesOverCandles()
{
    // First come the house indicators, and then those that the user has marked as common. This loop skips indicators
    // that the server doesn't list for this user: isOffered() is false for these indicators.
    juce::StringArray names;
    for (const auto& formulas : { getHouseIndicators(), store().collectCommonFormulas() })
        for (const auto& formula : formulas)
            if (formula->onMainChart && isOffered (nameOf (*formula)))
                names.addIfNotAlreadyThere (nameOf (*formula));

    // All other indicators for the candles follow, also those that the first loop has skipped.
    for (const auto& formula : store().collectMainChartIndicators())
        names.addIfNotAlreadyThere (nameOf (*formula));

    // Keep only the first ones.
    names.removeRange (maxChoicesOverCandles, names.size());
    return names;
}

// Finds the indicators that a menu offers for the candles of the chart. Those that the user got as a gift come first,
// then the usual ones.
juce::StringArray getChoicesOverCandles()
{
    auto names = getUsualChoicesOverCandles();
    for (const auto& gift : Function_Mgr::getInstance()->collectFunctions())
    {
        // Some indicators aren't made for the candles, but for a pane of their own.
        const auto formula = findFormula (gift.name);
        if (formula != nullptr && formula->onMainChart && ! names.contains (gift.name))
            names.insert (0, gift.name);
    }
    return names;
}

// The indicators that the menu offers in a pane below the candles. All are house indicators, which means the program's own.
juce::StringArray getChoicesBelow()
{
    juce::StringArray names;
    for (const auto& formula : getHouseIndicators())
        if (! formula->onMainChart && isOffered (nameOf (*formula)) && names.size() < maxChoicesBelow)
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

// The name of the indicator in the pane of the chart that the user has clicked, or an empty text if there is none.
juce::String IndicatorMenu::getShownIndicator() const
{
    if (pane == ChartIndicators::candles)
    {
        // Formulas of other types can lie over the candles, too, but they only mark some of them.
        const auto* indicator = pricePane.findIndicator (formula_types::indicator);
        return indicator != nullptr ? indicator->getIndicatorName() : juce::String();
    }

    // The panes below the candles are numbered from 0. The clicked one may be gone by now.
    const auto& panesBelow = indicators.getPanes();
    return pane < (int) panesBelow.size() ? panesBelow[(size_t) pane]->getIndicatorName() : juce::String();
}

// Tells whether an indicator is selected in the pane of the chart that the user has clicked.
bool IndicatorMenu::isLineSelected() const
{
    // Several indicators can lie over the candles, which show the prices.
    if (pane == ChartIndicators::candles)
        return std::ranges::any_of (pricePane.getIndicators(), [] (const auto& indicator) { return indicator->isLineSelected(); });

    // The panes below the candles are numbered from 0.
    return indicators.getPanes()[(size_t) pane]->isLineSelected();
}

// Entries for the indicator in the clicked pane. House indicators can't be changed.
void IndicatorMenu::addActions (PopupMenu& menu) const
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

// Adds two sub-menus: one for the indicator in the clicked pane, and one with others that can take its place.
void IndicatorMenu::addSubMenus (PopupMenu& menu)
{
    const bool isOverCandles = pane == ChartIndicators::candles;
    menu.addSeparator();
    PopupMenu actions;
    addActions (actions);
    if (! actions.isEmpty())
        menu.addSubMenu (isOverCandles ? "当前主图指标"_s : "当前副图指标"_s, actions);

    PopupMenu others;
    choices = isOverCandles ? getChoicesOverCandles() : getChoicesBelow();
    for (int i = 0; i < choices.size(); ++i)
        others.addItem (firstChoice + i, choices[i]);
    others.addSeparator();
    others.addItem (moreIndicators, "更多指标..."_s);
    menu.addSubMenu (isOverCandles ? "切换主图指标"_s : "切换副图指标"_s, others);
}

// Does what the chosen entry of a menu says. The menu is about the indicator in the clicked pane.
void IndicatorMenu::choose (int id)
{
    if (id == moreIndicators)
        return chooser.chooseIndicator();
    if (id >= firstAction)
        return actionChosen (id - firstAction);

    // All other entries name an indicator to show in this pane.
    const auto chosenIndicator = choices[id - firstChoice];
    const bool couldBeShown = indicators.showIn (pane, chosenIndicator);

    // Tabs below the chart also offer indicators. Select the tab to which the chosen indicator belongs.
    if (couldBeShown)
        chooser.selectTabOf (*findFormula (chosenIndicator));
}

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

// Adds an indicator to the user's common indicators, or removes it from them. They have a tab of their own below the chart.
void IndicatorMenu::setCommon (CFormula& formula, bool isCommon)
{
    FormulaChange transaction (store());
    formula.isCommon = isCommon;
    if (transaction.saveCommonList())
        chooser.refreshTabs();
    else
        showTipDialog (TipKind::failure, { .heading = "设置失败"_s, .message = juce::String (transaction.getFailure()) });
}

// Lets the user change the parameters of these indicators. After each change, all indicators are calculated anew, as one may use another.
void IndicatorMenu::editParameters (const juce::StringArray& names)
{
    showIndicatorParams (names, [alive = juce::WeakReference<IndicatorMenu> (this)]
    {
        if (alive != nullptr)
            alive->indicators.calculateAnew();
    });
}
