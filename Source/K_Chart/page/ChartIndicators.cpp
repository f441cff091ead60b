#include "K_Chart/page/ChartIndicators.h"

#include <array>

#include "K_Chart/indicators/IndicatorRights.h"
#include "K_Chart/page/PaneLayout.h"
#include "QZ_Common/UsageRecords.h"
#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "formula/FormulaStore.h"

namespace
{
constexpr std::array usualIndicators { "VOL", "MACD", "DMA", "KDJ", "RSI", "CCI", "BIAS", "DMI" };            // one for each pane below the candles
static_assert (usualIndicators.size() == PaneLayout::maxPanes);

// Chooses the indicator for a new pane of the chart. An indicator is a curve that is calculated from prices or volumes.
// Each pane has a usual one. If it is on show already, the next usual one that isn't takes its place.
juce::String chooseUsualIndicator (size_t pane, const juce::StringArray& shown)
{
    // Put the usual indicator of this pane first.
    auto candidates = usualIndicators;
    std::ranges::rotate (candidates, candidates.begin() + pane);

    // If all are on show already, the pane gets its usual one nevertheless.
    const auto isNew = [&shown] (const char* name) { return ! shown.contains (name); };
    const auto newIndicator = std::ranges::find_if (candidates, isNew);
    return newIndicator != candidates.end() ? *newIndicator : candidates.front();
}

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
juce::String nameOf (const CFormula& formula) { return juce::String (formula.getName()); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }
std::shared_ptr<CFormula> findStored (const std::shared_ptr<CFormula>& old) { return old ? store().getFormula (old->getName()) : nullptr; }
std::shared_ptr<CFormula> getFormulaOf (const CFormulaBlock* indicator) { return indicator != nullptr ? indicator->getFormula() : nullptr; }
CFormulaBlock* asPaneBelow (juce::Component* pane) { return dynamic_cast<CFormulaBlock*> (pane); }      // null: the pane of the candles

bool needsHourBars (const CFormula& formula) { return nameOf (formula) == "小时策略"_s; }
bool isValuation (const juce::String& name) { return name == "估值顶底"_s || name == "估值方位"_s; }

bool needsOwnPane (const juce::String& name)
{
    const auto formula = findFormula (name);
    return formula != nullptr && formula->formulaType == formula_types::indicator && ! formula->onMainChart;
}

// Whether the chart can't show this indicator now, but perhaps later: the user has no right to it, or the store couldn't read its files.
bool isHiddenAtPresent (const juce::String& name)
{
    const bool mayComeBack = ! store().hasReadAll() && findFormula (name) == nullptr;
    return mayComeBack || ! mayShowIndicator (name);
}
}

// Adds the saved indicators that are hidden at present to those on show. They keep their places in the list.
juce::StringArray addHiddenIndicators (const juce::StringArray& saved, const juce::StringArray& shown,
                                       const std::function<bool (const juce::String&)>& isHidden)
{
    auto all = shown;
    for (int place = 0; place < saved.size(); ++place)
        if (isHidden (saved[place]) && ! all.contains (saved[place]))
            all.insert (place, saved[place]);
    return all;
}

ChartIndicators::ChartIndicators (CK_MainBlock& pane, Listener& chart) : pricePane (pane), listener (chart) { pricePane.indicatorListener = this; }
ChartIndicators::~ChartIndicators() { pricePane.closeIndicators(); }            // they report to this object

// Whether the user may see an indicator or a group of indicators. A visitor is asked to sign in if only users with an account may see it.
bool ChartIndicators::canShow (const juce::String& name)
{
    if (needsSignIn (name))
        listener.signInNeeded ("K线图指标-"_s + name);
    return mayShowIndicator (name);
}

juce::StringArray ChartIndicators::getNamesOverCandles() const
{
    juce::StringArray names;
    for (const auto& indicator : pricePane.getIndicators())
        names.add (indicator->getIndicatorName());
    return names;
}

// Names of all indicators on show: those over the candles, then those in the panes below from the top.
juce::StringArray ChartIndicators::getNames() const
{
    juce::StringArray names;
    for (const auto& indicator : pricePane.getIndicators())
        if (indicator->isVisible())                      // the user can hide it by the Tab key
            names.add (indicator->getIndicatorName());
    for (const auto& pane : panes)
        names.add (pane->getIndicatorName());
    return names;
}

// Adds a pane with this indicator below the others, and returns it. Null: there is no such formula, or no room for a pane.
CFormulaBlock* ChartIndicators::addPane (const std::shared_ptr<CFormula>& formula)
{
    const bool hasRoom = (int) panes.size() < PaneLayout::maxPanes;
    if (formula == nullptr || ! hasRoom)
        return nullptr;

    auto pane = std::make_unique<CFormulaBlock>();
    pane->lite = isInSmallChart;
    pane->listener = this;
    pane->onClose = [this] (CFormulaBlock& closed) { removePane (closed); saveShownIndicators(); };
    pane->attachFormula (pricePane.getData(), formula, /*pricePaneRange*/ nullptr);              // the pane has a range of values of its own
    pane->setBarStyles (pricePane.getCandleStyles());
    pricePane.getParentComponent()->addAndMakeVisible (*pane);
    panes.push_back (std::move (pane));
    listener.panesChanged();
    return panes.back().get();
}

void ChartIndicators::removePane (const CFormulaBlock& pane)
{
    const auto found = std::ranges::find_if (panes, [&pane] (const auto& candidate) { return candidate.get() == &pane; });
    if (found == panes.end())
        return;
    if (runningPreview && runningPreview->pane == &pane)
        runningPreview.reset();
    const auto removedPane = std::move (*found);         // lives until the chart knows that the pane is gone
    panes.erase (found);
    listener.panesChanged();
}

void ChartIndicators::reducePanesTo (int count) { while ((int) panes.size() > count) removePane (*panes.back()); }

// Sets how many panes there are below the candles. New panes show usual indicators that aren't on show yet.
void ChartIndicators::setPaneCount (int wantedCount)
{
    const int count = juce::jlimit (0, PaneLayout::maxPanes, wantedCount);
    if (count == (int) panes.size())
        return;

    reducePanesTo (count);
    while ((int) panes.size() < count)
    {
        const auto name = chooseUsualIndicator (panes.size(), getNames());
        const auto* addedPane = addPane (findFormula (name));
        if (addedPane == nullptr)                        // there is no formula of this name
            break;
    }
    saveShownIndicators();
}

// The pane below the candles that the user has selected. Null: none is.
CFormulaBlock* ChartIndicators::findSelected() const
{
    const auto found = std::find_if (panes.begin(), panes.end(), [] (const auto& pane) { return pane->isSelected(); });
    return found != panes.end() ? found->get() : nullptr;
}

// Selects the pane of the candles or one below: the next indicator that the user chooses comes there. Null: no pane is selected any more.
void ChartIndicators::selectPane (const juce::Component* selectedPane)
{
    pricePane.setActive (selectedPane == &pricePane);
    for (const auto& pane : panes)
        pane->setSelected (pane.get() == selectedPane);
}

// How far the valuation indicators 估值顶底 and 估值方位 look back, for instance "1年". It is the same in all panes.
juce::String ChartIndicators::getValuationRange() const
{
    for (const auto& pane : panes)
        if (isValuation (pane->getIndicatorName()))
            return pane->getRangeText();
    return juce::String::fromUTF8 (CFormulaBlock::defaultRange);
}

void ChartIndicators::setRangeInAllPanes (const juce::String& chosen) { for (const auto& pane : panes) pane->setRangeText (chosen); }

// Usage records treat an indicator like a page: they tell how long it was on show, and with which security. Small charts aren't recorded.
void ChartIndicators::indicatorChanged (const juce::String& name, bool isShownNow)
{
    auto* usage = UsageRecords::getInstance();
    if (isInSmallChart || usage == nullptr)
        return;
    if (! isShownNow)
        return usage->closePage (name);
    usage->enterPage (name);
    usage->recordStockOnShow ({ pricePane.getData().getCode(), pricePane.getData().getName() });
}

// Marks of a selection or of trading always go over the candles, an indicator made for them only if the user has selected no pane below.
bool ChartIndicators::goesOverCandles (const CFormula& formula) const
{
    const bool marksCandles = formula.formulaType == formula_types::selection || formula.formulaType == formula_types::trading;
    return marksCandles || (formula.onMainChart && findSelected() == nullptr);
}

// The indicator that a formula replaces. Over the candles, it is the one of the same type; below them, the selected or else the lowest. Null: none.
CFormulaBlock* ChartIndicators::findIndicatorToReplace (const CFormula& formula) const
{
    if (goesOverCandles (formula))
        return pricePane.findIndicator (formula.formulaType);
    if (auto* selectedPane = findSelected())
        return selectedPane;
    return panes.empty() ? nullptr : panes.back().get();
}

// Shows a formula over the candles, or in a pane below them, where it may replace another one. Returns the pane; null: it can't be shown.
juce::Component* ChartIndicators::showWhereItBelongs (const std::shared_ptr<CFormula>& formula)
{
    if (needsHourBars (*formula))
        listener.periodNeeded (hourBars);
    if (goesOverCandles (*formula))
        return pricePane.setFormula (formula) ? &pricePane : nullptr;
    auto* usedPane = findIndicatorToReplace (*formula);
    if (usedPane == nullptr)
        return addPane (formula);
    usedPane->setFormula (formula);
    return usedPane;
}

// Shows a formula that the user has chosen, and returns its pane. Null: he may not see it, or it isn't made for the chart's security or period.
juce::Component* ChartIndicators::showChosen (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr || ! canShow (nameOf (*formula)))
        return nullptr;
    endPreview();
    auto* pane = showWhereItBelongs (formula);
    if (pane != nullptr)
        saveShownIndicators();
    return pane;
}

// Shows a formula, and selects its pane, so that the next formula comes into the same pane. False: the formula can't be shown.
bool ChartIndicators::showAndSelect (const std::shared_ptr<CFormula>& formula)
{
    const auto* pane = showChosen (formula);
    if (pane != nullptr)
        selectPane (pane);
    return pane != nullptr;
}

void ChartIndicators::showByName (const juce::String& name) { showChosen (findFormula (name)); }

// Shows an indicator in a pane: number -1 (candles) is the pane of the candles, and 0, 1, ... are those below it. False: it can't be shown there.
bool ChartIndicators::showIn (int pane, const juce::String& name)
{
    const auto formula = findFormula (name);
    if (formula == nullptr || pane >= (int) panes.size() || ! canShow (name))
        return false;
    endPreview();
    if (pane == candles)
        pricePane.setFormula (formula);
    else
        showBelow ((size_t) pane, formula);
    saveShownIndicators();
    return true;
}

// Shows a formula in a pane below the candles, or in a new pane if there is none of this number.
void ChartIndicators::showBelow (size_t pane, const std::shared_ptr<CFormula>& formula)
{
    if (pane < panes.size())
        panes[pane]->setFormula (formula);
    else
        addPane (formula);
}

// Shows a group of indicators, which are curves that are calculated from prices or volumes. They take the place of all
// panes below the candles of the chart. Returns false if the user has no right to see the group.
bool ChartIndicators::showGroup (const juce::String& group)
{
    if (! canShow (group))
        return false;

    // Remove the panes, and a formula that the user is still writing, which may be on show as a preview.
    endPreview();
    reducePanesTo (0);

    // The first indicator that is made for the candles goes over them. Each of the others gets a pane below.
    bool areCandlesFree = true;
    for (const auto& formula : store().getFormulasOfGroup (group.toStdString()))
    {
        if (! canShow (nameOf (*formula)))
            continue;
        if (formula->onMainChart && areCandlesFree)
        {
            pricePane.setFormula (formula);
            areCandlesFree = false;
        }
        else
            addPane (formula);
    }

    // A group has a usage record, too, like each indicator.
    indicatorChanged (group, /*isShownNow*/ true);
    saveShownIndicators();
    return true;
}

// The user has changed, renamed or deleted formulas, from which the chart calculates its indicators. This brings the
// indicators on show, and the saved list of them, in line with the present formulas.
void ChartIndicators::updateFormulas()
{
    // A formula that the user is still writing may be on show as a preview.
    endPreview();

    // Give the indicators on show their present formulas. Those whose formula was deleted go.
    reloadFormulas();

    // The saved list gets the new names, and loses the deleted indicators.
    saveShownIndicators();

    // An indicator lies over the candles, which show the prices, or in a pane below. If a changed formula now needs a
    // pane, move its indicator there in the saved list.
    moveSavedToSuitablePanes();
    showSavedIndicators();
}

// Shows the present form of each indicator's formula. Indicators whose formula was deleted go.
void ChartIndicators::reloadFormulas()
{
    const juce::ScopedValueSetter<bool> pauseUntilAllAreReloaded (isSavingPaused, true);
    pricePane.recheckFormulas();
    for (size_t i = panes.size(); i-- > 0;)              // from the last pane, as panes may go
    {
        const bool hasFormula = panes[i]->reloadFormula();
        if (! hasFormula)
            removePane (*panes[i]);
    }
}

// Shows a formula that the user is still writing. False: the formula can't be shown.
bool ChartIndicators::preview (const CFormula& draft)
{
    if (! canShow (nameOf (draft)))
        return false;
    endPreview();

    const auto formula = draft.clone();
    const auto formulaBefore = getFormulaOf (findIndicatorToReplace (*formula));
    auto* pane = showWhereItBelongs (formula);
    if (pane == nullptr)
        return false;
    runningPreview = Preview { .formula = formula, .pane = pane, .replacedFormula = formulaBefore };
    return true;
}

// Ends the preview of a formula that the user is writing.
void ChartIndicators::endPreview()
{
    if (runningPreview)
        bringBackReplaced (*std::exchange (runningPreview, std::nullopt));
}

// Shows the formula again that a preview has replaced, unless the user has deleted it.
void ChartIndicators::bringBackReplaced (const Preview& ended)
{
    const juce::ScopedValueSetter<bool> pauseSaving (isSavingPaused, true);
    const auto replacedFormula = findStored (ended.replacedFormula);
    if (replacedFormula == nullptr)
        removePreview (ended);
    else if (auto* paneBelow = asPaneBelow (ended.pane))
        paneBelow->setFormula (replacedFormula);
    else
        pricePane.setFormula (replacedFormula);
}

// Removes a formula that was shown as a preview. If it has a pane of its own below the candles, the pane goes, too.
void ChartIndicators::removePreview (const Preview& ended)
{
    if (const auto* paneBelow = asPaneBelow (ended.pane))
        removePane (*paneBelow);
    else
        removeFromCandles (ended.formula);
}

// Removes a formula from the candles, which have only one formula of each type.
void ChartIndicators::removeFromCandles (const std::shared_ptr<CFormula>& formula)
{
    if (formula != nullptr)
        pricePane.removeFormula (formula->formulaType);
}

// The names to save for indicators on show. A preview isn't saved: the formula that it has replaced counts.
juce::StringArray ChartIndicators::getNamesToSave (const std::vector<std::unique_ptr<CFormulaBlock>>& shown) const
{
    juce::StringArray names;
    for (const auto& indicator : shown)
    {
        const bool isPreview = runningPreview && indicator->getFormula() == runningPreview->formula;
        const auto formula = isPreview ? runningPreview->replacedFormula : indicator->getFormula();
        if (formula != nullptr)
            names.add (nameOf (*formula));
    }
    return names;
}

// Replaces saved indicators by those that are on show now. Those that the user may not see at present stay saved, too.
static void updateSaved (juce::StringArray& saved, const juce::StringArray& shown) { saved = addHiddenIndicators (saved, shown, isHiddenAtPresent); }

// Saves which indicators are on show.
void ChartIndicators::saveShownIndicators()
{
    if (isSavingPaused)
        return;
    updateSaved (saved.overCandles, getNamesToSave (pricePane.getIndicators()));
    updateSaved (saved.below, getNamesToSave (panes));
    listener.savedIndicatorsChanged();
}

// Shows the indicators that were saved with the chart: some over its candles (the prices), others in panes below.
void ChartIndicators::restore (const SavedIndicators& indicators)
{
    saved = indicators;

    // Since then, the user may have edited the formula of an indicator over the candles, and chosen a separate pane for
    // the indicator. Then the indicator moves to a pane.
    moveSavedToSuitablePanes();
    showSavedIndicators();
}

// The saved indicators are in two lists: those over the candles, and those below. Moves an indicator to the second list if it needs its own pane now.
void ChartIndicators::moveSavedToSuitablePanes()
{
    juce::StringArray overCandles;
    for (const auto& name : saved.overCandles)
        if (needsOwnPane (name))
            saved.below.addIfNotAlreadyThere (name);
        else
            overCandles.add (name);
    saved.overCandles = overCandles;
}

// Shows the saved indicators that the user may see, and calculates them anew, as his rights may have changed.
void ChartIndicators::showSavedIndicators()
{
    endPreview();
    const juce::ScopedValueSetter<bool> pauseUntilAllAreShown (isSavingPaused, true);
    showSavedOverCandles();
    showSavedBelow();
    calculateAnew();
}

// Shows the saved indicators over the candles, and removes all others there.
void ChartIndicators::showSavedOverCandles()
{
    juce::StringArray wanted;
    for (const auto& name : saved.overCandles)
        if (mayShowIndicator (name))
            wanted.add (name);

    for (const auto& name : getNamesOverCandles())
        if (! wanted.contains (name))
            removeFromCandles (findFormula (name));
    for (const auto& name : wanted)
        if (! getNamesOverCandles().contains (name))
            pricePane.showFormulaByName (name);
}

// Gives each saved indicator that the user may see a pane below the candles, in their order.
void ChartIndicators::showSavedBelow()
{
    std::vector<std::shared_ptr<CFormula>> wanted;
    for (const auto& name : saved.below)
    {
        const auto formula = findFormula (name);
        const bool hasRoom = (int) wanted.size() < PaneLayout::maxPanes;
        if (formula != nullptr && hasRoom && mayShowIndicator (name))
            wanted.push_back (formula);
    }

    reducePanesTo ((int) wanted.size());
    for (size_t i = 0; i < wanted.size(); ++i)
    {
        const bool isOnShow = i < panes.size() && panes[i]->getFormulaName() == wanted[i]->getName();
        if (! isOnShow)
            showBelow (i, wanted[i]);
    }
}
