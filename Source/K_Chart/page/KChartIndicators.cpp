// The chart's indicators: which are shown, where, and what the user may see.
#include "K_Chart/indicators/IndicatorParams.h"
#include "K_Chart/indicators/IndicatorServices.h"
#include "K_Chart/page/ChartMenus.h"
#include "K_Chart/page/KChart.h"
#include "K_Chart/series/BarPeriods.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "constants/ConstantText.h"
#include "formula/FormulaStore.h"
#include "shell/framework/MainContent.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
constexpr const char* defaultPanes[] { "VOL", "MACD", "DMA", "KDJ", "RSI", "CCI", "BIAS", "DMI" };
static_assert (std::size (defaultPanes) == PaneLayout::maxPanes);

constexpr ConstantText forUsersOnly[] { "蓝粉买点", "陆股通", "多空预警", "量能黄金", "周期拐点", "中期彩带", "抄底策略", "多空资金", "波动极限",
                                        "资金博弈", "主力资金", "资金雷达", "估值顶底", "估值方位", "北向净买", "北向持股", "小时策略", "技术策略" };
constexpr int houseTab = 2, groupTab = 3;                // of the strip below the chart
constexpr int mostSubChoices = 15, mostMainChoices = 4;
constexpr int usageNotes = 0, parameters = 1, notCommon = 3, common = 4;             // entries of the menu

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
juce::String toText (const std::string& text) { return juce::String::fromUTF8 (text.c_str()); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }

FunctionRight findRight (const juce::String& name) { return Function_Mgr::getInstance()->checkPermission (toText (store().getFormulaId (name.toStdString()))); }

bool mustSignIn (const juce::String& name)
{
    return CUserMgr::getInstance()->isVisitor() && std::any_of (std::begin (forUsersOnly), std::end (forUsersOnly), [&] (const auto& one) { return one == name; });
}

bool mayShow (const juce::String& name) { return ! mustSignIn (name) && findRight (name) == FunctionRight::usable; }

bool isValuation (const juce::String& name) { return name == "估值顶底"_s || name == "估值方位"_s; }
}

// The user's list of indicators: those on show, and in their old places those that he may not see at present.
juce::StringArray mergeIndicators (const juce::StringArray& before, const juce::StringArray& shown, const std::function<bool (const juce::String&)>& isHidden)
{
    auto merged = shown;
    for (int i = 0; i < before.size(); ++i)
        if (isHidden (before[i]) && ! merged.contains (before[i]))
            merged.insert (std::min (i, merged.size()), before[i]);
    return merged;
}

bool QZ_KChart::canShowFormula (const juce::String& name)
{
    if (mustSignIn (name) && findMainContentComponent (*this) != nullptr)
        requestLoginDialog ("K线图指标-"_s + name);
    return mayShow (name);
}

juce::StringArray QZ_KChart::getMainNames() const
{
    juce::StringArray names;
    for (const auto& indicator : pricePane.getIndicators())
        names.add (indicator->getIndicatorName());
    return names;
}

juce::StringArray QZ_KChart::getShownFormulaNames()
{
    auto names = getMainNames();
    for (const auto& pane : panes)
        names.add (pane->getIndicatorName());
    return names;
}

// ---------------------------------------------------------------------------------------------------------------------
// Panes

bool QZ_KChart::addPane (const juce::String& name, const std::shared_ptr<CFormula>& formula)
{
    if ((int) panes.size() >= PaneLayout::maxPanes)
        return false;
    auto pane = std::make_unique<CFormulaBlock>();
    pane->lite = isLite;
    pane->listener = this;
    pane->onClose = [this] (CFormulaBlock& closed)
    {
        removePane (closed);
        indicatorsChanged();
    };
    if (formula != nullptr)
        pane->attachFormula (pricePane.getData(), formula, nullptr);
    else if (! pane->attachFormulaByName (pricePane.getData(), name, nullptr))
        return false;
    pane->setBarStyles (pricePane.getCandleStyles());
    addAndMakeVisible (*pane);
    panes.push_back (std::move (pane));
    crossHair.toFront (false);
    barWindow->toFront (false);
    layoutPanes();
    panes.back()->updateView();
    return true;
}

void QZ_KChart::removePane (CFormulaBlock& pane)
{
    const auto found = std::find_if (panes.begin(), panes.end(), [&pane] (const auto& one) { return one.get() == &pane; });
    if (found == panes.end())
        return;
    const auto removed = std::move (*found);             // goes when the others are in place
    panes.erase (found);
    layoutPanes();
}

void QZ_KChart::setPaneCount (int panesBelow)
{
    panesBelow = juce::jlimit (0, PaneLayout::maxPanes, panesBelow);
    if (panesBelow == (int) panes.size())
        return;
    while ((int) panes.size() > panesBelow)
        removePane (*panes.back());
    while ((int) panes.size() < panesBelow)
    {
        const auto shown = getShownFormulaNames();
        const size_t place = panes.size();
        size_t i = 0;
        while (i < std::size (defaultPanes) && shown.contains (defaultPanes[(place + i) % std::size (defaultPanes)]))
            ++i;
        if (! addPane (defaultPanes[(place + i) % std::size (defaultPanes)]))
            break;
    }
    indicatorsChanged();
}

CFormulaBlock* QZ_KChart::findSelectedPane() const
{
    const auto found = std::find_if (panes.begin(), panes.end(), [] (const auto& pane) { return pane->isSelected(); });
    return found != panes.end() ? found->get() : nullptr;
}

void QZ_KChart::selectPane (CFormulaBlock* selected)     // null: the price pane
{
    pricePane.setActive (selected == nullptr);
    for (const auto& pane : panes)
        pane->setSelected (pane.get() == selected);
}

void QZ_KChart::deactivatePanes()
{
    pricePane.setActive (false);
    for (const auto& pane : panes)
        pane->setSelected (false);
}

juce::String QZ_KChart::findValuationPanes() const
{
    for (const auto& pane : panes)
        if (isValuation (pane->getIndicatorName()))
            return pane->getRangeText();
    return juce::String::fromUTF8 (CFormulaBlock::defaultRange);
}

void QZ_KChart::valuationRangeChosen (const juce::String& chosen)
{
    for (const auto& pane : panes)
        if (isValuation (pane->getIndicatorName()))
            pane->setRangeText (chosen);
}

// ---------------------------------------------------------------------------------------------------------------------
// Choosing indicators

void QZ_KChart::showFormulaByName (const juce::String& name)
{
    if (const auto formula = findFormula (name); formula != nullptr && canShowFormula (name))
        placeFormula (*formula);
}

void QZ_KChart::placeFormula (const CFormula& formula)
{
    const auto name = toText (formula.getName());
    if (name == "小时策略"_s)
        setPeriod (hourBars);
    auto* pane = findSelectedPane();
    if (formula.formulaType == 1 || formula.formulaType == 2 || (pane == nullptr && formula.onMainChart))
        pricePane.showFormulaByName (name);
    else if (pane == nullptr && panes.empty())
        addPane (name);
    else
        (pane != nullptr ? pane : panes.back().get())->setIndicatorName (name);
    indicatorsChanged();
}

bool QZ_KChart::showFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr || ! canShowFormula (toText (formula->getName())))
        return false;
    auto* pane = findSelectedPane();
    if (formula->formulaType == 1 || formula->formulaType == 2 || (formula->onMainChart && pane == nullptr))
    {
        pricePane.setFormula (formula);
        selectPane (nullptr);
    }
    else
    {
        if (panes.empty())
            addPane ({}, formula);
        else
            (pane != nullptr ? pane : panes.back().get())->setFormula (formula);
        selectPane (pane != nullptr ? pane : panes.back().get());
    }
    indicatorsChanged();
    return true;
}

void QZ_KChart::formulaChosen (const juce::String& name, bool)
{
    showFormulaByName (name);
    if (formulaTools != nullptr)
        formulaTools->updateTabs();                      // also when it was refused
}

void QZ_KChart::groupChosen (const juce::String& group)
{
    if (canShowFormula (group))
    {
        while (! panes.empty())
            removePane (*panes.back());
        bool onPricePane = false;
        for (const auto& formula : store().getFormulasOfGroup (group.toStdString()))
            if (const auto name = toText (formula->getName()); canShowFormula (name))
            {
                if (formula->onMainChart && ! std::exchange (onPricePane, true))
                    pricePane.showFormulaByName (name);
                else
                    addPane (name);
            }
        indicatorChanged (group, true);
        indicatorsChanged();
        if (formulaTools != nullptr && formulaTools->getSelectedIndex() != groupTab)
            formulaTools->selectTab (groupTab);
    }
    if (formulaTools != nullptr)
        formulaTools->updateTabs();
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

void QZ_KChart::recheckFormulas()
{
    pricePane.recheckFormulas();
    for (size_t i = panes.size(); i-- > 0;)
        if (! panes[i]->reloadFormula())
            removePane (*panes[i]);
    indicatorsChanged();
}

void QZ_KChart::indicatorChanged (const juce::String& name, bool started)
{
    auto* usage = QZBuriedMgr::getInstance();
    if (isLite || usage == nullptr)
        return;
    if (! started)
        return usage->closePage (name);
    usage->enterPage (name);
    usage->setStockInfo ({ getStockCode(), getStockName() });
}

// ---------------------------------------------------------------------------------------------------------------------
// What the user made, and what his rights leave of it

void QZ_KChart::indicatorsChanged()
{
    if (! isReady)
        return;
    const auto isHidden = [] (const juce::String& name) { return ! mayShow (name); };
    juce::StringArray below;
    for (const auto& pane : panes)
        below.add (pane->getIndicatorName());
    mainIndicators = mergeIndicators (mainIndicators, getMainNames(), isHidden);
    subIndicators = mergeIndicators (subIndicators, below, isHidden);
    if (formulaTools != nullptr)
        formulaTools->updateTabs();
    saveArchive();
}

void QZ_KChart::applyIndicators()
{
    const juce::ScopedValueSetter<bool> restoring (isReady, false);
    for (const auto& name : getMainNames())
        if (! mayShow (name) || ! mainIndicators.contains (name))
            if (const auto formula = findFormula (name))
                pricePane.removeFormula (formula->formulaType);
    for (const auto& name : mainIndicators)
        if (mayShow (name) && ! getMainNames().contains (name))
            pricePane.showFormulaByName (name);

    juce::StringArray wanted, shown;
    for (const auto& name : subIndicators)
        if (mayShow (name) && findFormula (name) != nullptr && wanted.size() < PaneLayout::maxPanes)
            wanted.add (name);
    for (const auto& pane : panes)
        shown.add (pane->getIndicatorName());
    if (wanted != shown)
    {
        while ((int) panes.size() > wanted.size())
            removePane (*panes.back());
        for (int i = 0; i < wanted.size(); ++i)
            if (i >= (int) panes.size())
                addPane (wanted[i]);
            else if (panes[(size_t) i]->getIndicatorName() != wanted[i])
                panes[(size_t) i]->setIndicatorName (wanted[i]);
    }
    if (formulaTools != nullptr)
        formulaTools->updateTabs();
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
    indicatorsChanged();                                 // by a key, for example
}

void QZ_KChart::refreshParamsButton()
{
    if (titleButtons != nullptr)
        titleButtons->setButtonVisible (ChartButton::indicatorParams, ! getMainNames().isEmpty());
}

void QZ_KChart::titleClicked (int formulaType)
{
    pricePane.removeFormula (formulaType);
    indicatorsChanged();
}

void QZ_KChart::learnButtonClicked()
{
    for (const auto& name : getMainNames())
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
            if (const auto name = toText (formula->getName()); formula->onMainChart && (! withRight || findRight (name) != FunctionRight::notListed))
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
        if (const auto name = toText (formula->getName()); names.size() < mostSubChoices && ! formula->onMainChart && findRight (name) != FunctionRight::notListed)
            names.add (name);
    return names;
}

juce::String QZ_KChart::getMenuIndicator() const
{
    if (menuPane >= 0)
        return menuPane < (int) panes.size() ? panes[(size_t) menuPane]->getIndicatorName() : juce::String();
    for (const auto& name : getMainNames())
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
        menu.addItem (chartMenu::indicatorActions + parameters, "修改指标参数"_s);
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
    if (getIndicatorServices().chooseIndicator != nullptr)
    {
        choices.addSeparator();
        choices.addItem (chartMenu::moreIndicators, "更多指标..."_s);
    }
    if (! choices.isEmpty())
        menu.addSubMenu (overCandles ? "切换主图指标"_s : "切换副图指标"_s, choices);
}

// The user clicked the line of the indicator whose menu it is.
bool QZ_KChart::isMenuLineSelected() const
{
    if (menuPane >= 0)
        return panes[(size_t) menuPane]->isLineSelected();
    const auto& indicators = pricePane.getIndicators();
    return std::any_of (indicators.begin(), indicators.end(), [] (const auto& indicator) { return indicator->isLineSelected(); });
}

void QZ_KChart::switchIndicator (const juce::String& name)
{
    const auto formula = findFormula (name);
    if (formula == nullptr || ! canShowFormula (name))
        return;
    if (menuPane < 0)
        pricePane.showFormulaByName (name);
    else if (menuPane < (int) panes.size())
        panes[(size_t) menuPane]->setIndicatorName (name);
    if (formulaTools != nullptr)
        formulaTools->selectTab (formula->isHouseIndicator() ? houseTab : formula->isCommon ? 1 : 0);
    indicatorsChanged();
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
        notes.setText (toText (formula->getDescription()));
        notes.setSize (400, 300);
        runComponentInDialog (notes, "用法注释"_s);
    }
    else if (action == parameters)
        editParameters ({ name });
    else
    {
        formula->isCommon = action == common;
        store().saveCommonFormulas();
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
        for (const auto& pane : alive->panes)
            if (pane->getIndicatorName().equalsIgnoreCase (changed))
                pane->updateView();
        alive->pricePane.relayout (CGraphBasicData::barsChanged);
        alive->legend.updateLegend();
    });
}
