#include "K_Chart/page/ChartIndicators.h"

#include <map>

#include "K_Chart/indicators/IndicatorRights.h"
#include "K_Chart/page/PaneLayout.h"
#include "QZ_Common/UsageRecords.h"
#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "formula/FormulaStore.h"

namespace
{
constexpr const char* defaultPanes[] { "VOL", "MACD", "DMA", "KDJ", "RSI", "CCI", "BIAS", "DMI" };
static_assert (std::size (defaultPanes) == PaneLayout::maxPanes);

// The usual indicator of that pane, or the next one that isn't on show yet.
juce::String chooseDefault (size_t pane, const juce::StringArray& shown)
{
    for (size_t i = 0; i < std::size (defaultPanes); ++i)
        if (const juce::String name = defaultPanes[(pane + i) % std::size (defaultPanes)]; ! shown.contains (name))
            return name;
    return defaultPanes[pane];
}

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
juce::String nameOf (const CFormula& formula) { return juce::String (formula.getName()); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }

bool isValuation (const juce::String& name) { return name == "估值顶底"_s || name == "估值方位"_s; }
}

// The user's list of indicators: those on show, and in their old places those that he may not see at present.
juce::StringArray mergeIndicators (const juce::StringArray& before, const juce::StringArray& shown,
                                   const std::function<bool (const juce::String&)>& isHidden)
{
    auto merged = shown;
    for (int i = 0; i < before.size(); ++i)
        if (isHidden (before[i]) && ! merged.contains (before[i]))
            merged.insert (std::min (i, merged.size()), before[i]);
    return merged;
}

ChartIndicators::ChartIndicators (CK_MainBlock& mainPane, juce::Component& paneParent, Listener& chart)
    : pricePane (mainPane), parent (paneParent), listener (chart)
{
    pricePane.indicatorListener = this;
}

ChartIndicators::~ChartIndicators()
{
    pricePane.closeIndicators();                         // they report to this object
}

// Also for a combination of indicators. A visitor is asked to sign in for what isn't for visitors.
bool ChartIndicators::canShow (const juce::String& name)
{
    if (needsSignIn (name))
        listener.signInNeeded ("K线图指标-"_s + name);
    return mayShowIndicator (name);
}

// Of the indicators over the candles.
juce::StringArray ChartIndicators::getMainNames() const
{
    juce::StringArray names;
    for (const auto& indicator : pricePane.getIndicators())
        names.add (indicator->getIndicatorName());
    return names;
}

juce::StringArray ChartIndicators::getNames() const
{
    juce::StringArray names;
    for (const auto* list : { &pricePane.getIndicators(), &panes })
        for (const auto& indicator : *list)
            if (indicator->isVisible())                  // Tab hides those over the candles
                names.add (indicator->getIndicatorName());
    return names;
}

// Below the others. False: there is no such formula, or no room.
bool ChartIndicators::addPane (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr || (int) panes.size() >= PaneLayout::maxPanes)
        return false;
    auto pane = std::make_unique<CFormulaBlock>();
    pane->lite = isLite;
    pane->listener = this;
    pane->onClose = [this] (CFormulaBlock& closed)
    {
        removePane (closed);
        keepShownAsChoice();
    };
    pane->attachFormula (pricePane.getData(), formula, nullptr);                 // null: its values have a range of their own
    pane->setBarStyles (pricePane.getCandleStyles());
    parent.addAndMakeVisible (*pane);
    panes.push_back (std::move (pane));
    listener.panesChanged();
    panes.back()->updateView();
    return true;
}

void ChartIndicators::removePane (const CFormulaBlock& pane)
{
    const auto found = std::find_if (panes.begin(), panes.end(), [&pane] (const auto& one) { return one.get() == &pane; });
    if (found == panes.end())
        return;
    if (runningPreview && runningPreview->pane == &pane)
        runningPreview.reset();
    const auto removed = std::move (*found);             // deleted once the other panes are in place
    panes.erase (found);
    listener.panesChanged();
}

void ChartIndicators::reducePanesTo (int count)
{
    while ((int) panes.size() > count)
        removePane (*panes.back());
}

// Below the candles. New panes show usual indicators that aren't on show yet.
void ChartIndicators::setPaneCount (int count)
{
    count = juce::jlimit (0, PaneLayout::maxPanes, count);
    if (count == (int) panes.size())
        return;
    reducePanesTo (count);
    while ((int) panes.size() < count)
        if (! addPane (findFormula (chooseDefault (panes.size(), getNames()))))
            break;
    keepShownAsChoice();
}

CFormulaBlock* ChartIndicators::findSelected() const
{
    const auto found = std::find_if (panes.begin(), panes.end(), [] (const auto& pane) { return pane->isSelected(); });
    return found != panes.end() ? found->get() : nullptr;
}

// The selected pane gets the next formula.
void ChartIndicators::select (const CFormulaBlock* selected)
{
    pricePane.setActive (selected == overCandles);
    for (const auto& pane : panes)
        pane->setSelected (pane.get() == selected);
}

void ChartIndicators::deselectAll()
{
    pricePane.setActive (false);
    for (const auto& pane : panes)
        pane->setSelected (false);
}

// How far 估值顶底 and 估值方位 look back: the text that the first pane with one of them shows ("1年"), or the usual one.
juce::String ChartIndicators::findValuationPanes() const
{
    for (const auto& pane : panes)
        if (isValuation (pane->getIndicatorName()))
            return pane->getRangeText();
    return juce::String::fromUTF8 (CFormulaBlock::defaultRange);
}

// The user chose in one valuation pane how far it looks back: the others follow.
void ChartIndicators::rangeChosen (const juce::String& chosen)
{
    for (const auto& pane : panes)
        pane->setRangeText (chosen);
}

// For the usage records, which tell how long an indicator was on show, and with which security.
void ChartIndicators::indicatorChanged (const juce::String& name, bool started)
{
    auto* usage = QZBuriedMgr::getInstance();
    if (isLite || usage == nullptr)
        return;
    if (! started)
        return usage->closePage (name);
    usage->enterPage (name);
    usage->setStockInfo ({ pricePane.getData().getCode(), pricePane.getData().getName() });
}

// Marks of a selection or of trading go over the candles. Any other formula goes into the selected pane, and without one to where it
// belongs: over the candles or into the lowest pane. None: the price pane has refused it.
std::optional<CFormulaBlock*> ChartIndicators::place (const std::shared_ptr<CFormula>& formula)
{
    if (nameOf (*formula) == "小时策略"_s)
        listener.periodNeeded (hourBars);

    auto* selectedPane = findSelected();
    const bool marksCandles = formula->formulaType == formula_types::selection || formula->formulaType == formula_types::trading;
    if (marksCandles || (selectedPane == nullptr && formula->onMainChart))
        return pricePane.setFormula (formula) ? std::optional (overCandles) : std::nullopt;

    if (selectedPane == nullptr && panes.empty())
    {
        addPane (formula);
        return panes.back().get();
    }
    auto* pane = selectedPane != nullptr ? selectedPane : panes.back().get();
    pane->setFormula (formula);
    return pane;
}

// Returns the pane, or overCandles. None: the user may not see the indicator, or the price pane has refused it.
std::optional<CFormulaBlock*> ChartIndicators::showInItsPane (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr || ! canShow (nameOf (*formula)))
        return std::nullopt;
    endPreview();
    const auto pane = place (formula);
    if (pane)
        keepShownAsChoice();
    return pane;
}

bool ChartIndicators::showAndSelect (const std::shared_ptr<CFormula>& formula)
{
    const auto pane = showInItsPane (formula);
    if (pane)
        select (*pane);
    return pane.has_value();
}

bool ChartIndicators::showByName (const juce::String& name) { return show (findFormula (name)); }

// In the pane of that number, from the top, or over the `candles`. False: the user may not see it, or there is no such indicator or pane.
bool ChartIndicators::showIn (int pane, const juce::String& name)
{
    const auto formula = findFormula (name);
    if (formula == nullptr || pane >= (int) panes.size() || ! canShow (name))
        return false;
    endPreview();
    const bool isPaneGone = pane >= (int) panes.size();                          // it was there for the preview only
    if (pane == candles)
        pricePane.setFormula (formula);
    else if (! isPaneGone)
        panes[(size_t) pane]->setFormula (formula);
    keepShownAsChoice();
    return true;
}

// Shows a ready combination of indicators in place of all panes. The first one that is made for the candles goes over them.
bool ChartIndicators::showGroup (const juce::String& group)
{
    if (! canShow (group))
        return false;
    endPreview();
    reducePanesTo (0);

    bool hasOneOverCandles = false;
    for (const auto& formula : store().getFormulasOfGroup (group.toStdString()))
    {
        if (! canShow (nameOf (*formula)))
            continue;
        if (formula->onMainChart && ! hasOneOverCandles)
        {
            pricePane.setFormula (formula);
            hasOneOverCandles = true;
        }
        else
            addPane (formula);
    }

    indicatorChanged (group, true);                      // started: the combination has a usage record of its own
    keepShownAsChoice();
    return true;
}

// Formulas were changed, renamed or deleted: each indicator shows its present form, and those without a formula go.
void ChartIndicators::storeChanged()
{
    endPreview();
    {
        const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
        pricePane.recheckFormulas();
        for (size_t i = panes.size(); i-- > 0;)
            if (! panes[i]->reloadFormula())
                removePane (*panes[i]);
    }
    keepShownAsChoice();                                 // under their new names
    restore (choice);                                    // a formula may have moved from the candles to a pane of its own
}

// Shows a formula that is still being written, and remembers what endPreview() has to bring back in its place.
bool ChartIndicators::preview (const CFormula& formula)
{
    if (! canShow (nameOf (formula)))
        return false;
    endPreview();

    const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
    const auto copy = formula.clone();                   // the editor empties its own formula at the next error in the text
    std::map<const CFormulaBlock*, std::shared_ptr<CFormula>> formulasBefore;    // by pane: place() replaces one of them
    for (const auto& pane : panes)
        formulasBefore[pane.get()] = pane->getFormula();
    for (const auto& indicator : pricePane.getIndicators())
        if (indicator->getFormulaType() == copy->formulaType)
            formulasBefore[overCandles] = indicator->getFormula();

    const auto pane = place (copy);
    if (pane)
        runningPreview = Preview { .pane = *pane, .formulaType = copy->formulaType, .replacedFormula = formulasBefore[*pane] };
    return pane.has_value();
}

// Brings back the formula whose place a preview has taken. Without such a formula, the preview only goes.
void ChartIndicators::endPreview()
{
    if (! runningPreview)
        return;
    const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
    const auto ended = *runningPreview;
    runningPreview.reset();

    // The user may have saved or deleted that formula meanwhile: what the store has now counts.
    const auto formula = ended.replacedFormula != nullptr ? store().getFormula (ended.replacedFormula->getName()) : nullptr;
    if (ended.pane == overCandles && formula != nullptr)
        pricePane.setFormula (formula);
    else if (ended.pane == overCandles)
        pricePane.removeFormula (ended.formulaType);
    else if (formula != nullptr)
        ended.pane->setFormula (formula);
    else
        removePane (*ended.pane);
}

// What is on show becomes the user's choice. In place of a preview, the formula that it has replaced counts. What he may not see at
// present stays chosen, and so does what the store couldn't read.
void ChartIndicators::keepShownAsChoice()
{
    if (isChoiceLocked)
        return;

    juce::StringArray main, below;
    const auto addName = [this] (juce::StringArray& names, const CFormulaBlock& indicator, bool isPreview)
    {
        if (! isPreview)
            names.add (indicator.getIndicatorName());
        else if (runningPreview->replacedFormula != nullptr)
            names.add (nameOf (*runningPreview->replacedFormula));
    };
    const bool hasPreviewOverCandles = runningPreview && runningPreview->pane == overCandles;
    for (const auto& indicator : pricePane.getIndicators())
        addName (main, *indicator, hasPreviewOverCandles && runningPreview->formulaType == indicator->getFormulaType());
    for (const auto& pane : panes)
        addName (below, *pane, runningPreview && runningPreview->pane == pane.get());

    const auto isOutOfReach = [] (const juce::String& name)
    {
        const bool mayComeBack = ! store().hasReadAll() && findFormula (name) == nullptr;
        return mayComeBack || ! mayShowIndicator (name);
    };
    choice = { mergeIndicators (choice.main, main, isOutOfReach), mergeIndicators (choice.below, below, isOutOfReach) };
    listener.indicatorsChosen();
}

// Shows what the user chose formerly. Since then he may have changed an indicator over the candles so that it has a pane of its own.
void ChartIndicators::restore (Choice newChoice)
{
    choice = std::move (newChoice);
    const auto formerMain = choice.main;
    for (const auto& name : formerMain)
    {
        const auto formula = findFormula (name);
        const bool hasPaneOfItsOwn = formula != nullptr && formula->formulaType == formula_types::indicator && ! formula->onMainChart;
        if (hasPaneOfItsOwn)
        {
            choice.main.removeString (name);
            choice.below.addIfNotAlreadyThere (name);
        }
    }
    showChoice();
}

// What the user has chosen, as far as his rights allow it now.
void ChartIndicators::showChoice()
{
    endPreview();
    const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
    showChoiceOverCandles();
    showChoiceBelow();
    pricePane.getData().changed.call (CGraphBasicData::barsChanged);             // the user's own formulas may read others that came or went
}

// Removes what isn't chosen or no longer allowed, and adds what is missing.
void ChartIndicators::showChoiceOverCandles()
{
    for (const auto& name : getMainNames())
        if (! mayShowIndicator (name) || ! choice.main.contains (name))
            if (const auto formula = findFormula (name))
                pricePane.removeFormula (formula->formulaType);                  // only one of each type is on show there
    for (const auto& name : choice.main)
        if (mayShowIndicator (name) && ! getMainNames().contains (name))
            pricePane.showFormulaByName (name);
}

// One pane for each chosen indicator that exists and is allowed, in their order.
void ChartIndicators::showChoiceBelow()
{
    juce::StringArray wanted;
    for (const auto& name : choice.below)
        if (mayShowIndicator (name) && findFormula (name) != nullptr && wanted.size() < PaneLayout::maxPanes)
            wanted.add (name);

    reducePanesTo (wanted.size());
    for (int i = 0; i < wanted.size(); ++i)
        if (i >= (int) panes.size())
            addPane (findFormula (wanted[i]));
        else if (panes[(size_t) i]->getIndicatorName() != wanted[i])
            panes[(size_t) i]->setIndicatorName (wanted[i]);
}
