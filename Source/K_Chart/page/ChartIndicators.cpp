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

// The indicators of a chart, curves that are calculated from prices, are saved. This adds those that are hidden at
// present (the user may have no right to them now) to those on show, so that they stay saved.
juce::StringArray addHiddenIndicators (const juce::StringArray& saved, const juce::StringArray& shown,
                                       const std::function<bool (const juce::String&)>& isHidden)
{
    // Each keeps its place in the list. If the list has become shorter, it comes to the end.
    auto all = shown;
    for (int place = 0; place < saved.size(); ++place)
        if (isHidden (saved[place]) && ! all.contains (saved[place]))
            all.insert (place, saved[place]);
    return all;
}

ChartIndicators::ChartIndicators (CK_MainBlock& pane, Listener& chart) : pricePane (pane), listener (chart) { pricePane.indicatorListener = this; }
ChartIndicators::~ChartIndicators() { pricePane.closeIndicators(); }            // they report to this object

// Tells whether the user may see an indicator, a curve that is calculated from prices, or a group of indicators.
bool ChartIndicators::canShow (const juce::String& name)
{
    // Some are only for users with an account. A visitor has none, and is asked to sign in. The text tells for what.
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

// Names all indicators on show, the curves that are calculated from prices: first those over the candles, which show
// the prices themselves, and then those in the panes below, from the top.
juce::StringArray ChartIndicators::getNames() const
{
    // The user can hide an indicator over the candles by the Tab key.
    juce::StringArray names;
    for (const auto& indicator : pricePane.getIndicators())
        if (indicator->isVisible())
            names.add (indicator->getIndicatorName());
    for (const auto& pane : panes)
        names.add (pane->getIndicatorName());
    return names;
}

// Adds a pane to the chart, below the candles and all other panes. It shows an indicator: a curve that the formula
// calculates from prices or volumes. Returns null if there is no formula, or no room for a pane.
CFormulaBlock* ChartIndicators::addPane (const std::shared_ptr<CFormula>& formula)
{
    const bool hasRoom = (int) panes.size() < PaneLayout::maxPanes;
    if (formula == nullptr || ! hasRoom)
        return nullptr;

    auto pane = std::make_unique<CFormulaBlock>();
    pane->lite = isInSmallChart;
    pane->listener = this;
    pane->onClose = [this] (CFormulaBlock& closed) { removePane (closed); saveShownIndicators(); };

    // Only indicators over the candles share the range of the prices. This pane has a range of its own.
    pane->attachFormula (pricePane.getData(), formula, /*pricePaneRange*/ nullptr);
    pane->setBarStyles (pricePane.getCandleStyles());
    pricePane.getParentComponent()->addAndMakeVisible (*pane);
    panes.push_back (std::move (pane));

    // The chart gives all panes new places.
    listener.panesChanged();
    return panes.back().get();
}

// Removes one of the panes below the prices of a chart. Each of them shows a curve computed from the prices.
void ChartIndicators::removePane (const CFormulaBlock& pane)
{
    const auto found = std::ranges::find_if (panes, [&pane] (const auto& candidate) { return candidate.get() == &pane; });
    if (found == panes.end())
        return;

    // If the pane shows the preview of a formula that the user is writing, the preview ends, too.
    if (runningPreview && runningPreview->pane == &pane)
        runningPreview.reset();

    // The pane lives until the chart knows that it is gone.
    const auto removedPane = std::move (*found);
    panes.erase (found);
    listener.panesChanged();
}

void ChartIndicators::reducePanesTo (int count) { while ((int) panes.size() > count) removePane (*panes.back()); }

// Sets how many panes there are below the prices of the chart. Each shows an indicator, a curve that is calculated from
// the prices. New panes get usual indicators that aren't on show yet.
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

        // No pane was added, as there is no formula of this name.
        if (addedPane == nullptr)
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

// Selects a pane of the chart: that of the prices, or one with an indicator below them. The next indicator that the
// user chooses comes there. Null: no pane is selected any more.
void ChartIndicators::selectPane (const juce::Component* selectedPane)
{
    pricePane.setActive (selectedPane == &pricePane);
    for (const auto& pane : panes)
        pane->setSelected (pane.get() == selectedPane);
}

// Tells how far 估值顶底 and 估值方位 look back, two indicators that say whether a share is cheap or dear. The answer is a text
// such as "1年" (one year).
juce::String ChartIndicators::getValuationRange() const
{
    // It is the same in all panes, so the first one with such an indicator tells it.
    for (const auto& pane : panes)
        if (isValuation (pane->getIndicatorName()))
            return pane->getRangeText();
    return juce::String::fromUTF8 (CFormulaBlock::defaultRange);
}

void ChartIndicators::setRangeInAllPanes (const juce::String& chosen) { for (const auto& pane : panes) pane->setRangeText (chosen); }

// Usage records tell which pages the user has looked at, and for how long. An indicator, a curve on the chart, counts
// like a page: it is entered when it is shown, and closed when it goes. Small charts aren't recorded.
void ChartIndicators::indicatorChanged (const juce::String& name, bool isShownNow)
{
    auto* usage = UsageRecords::getInstance();
    if (isInSmallChart || usage == nullptr)
        return;
    if (! isShownNow)
        return usage->closePage (name);
    usage->enterPage (name);

    // The record also names the share of this chart.
    usage->recordStockOnShow ({ pricePane.getData().getCode(), pricePane.getData().getName() });
}

// Marks of a selection or of trading always go over the candles, an indicator made for them only if the user has selected no pane below.
bool ChartIndicators::goesOverCandles (const CFormula& formula) const
{
    const bool marksCandles = formula.formulaType == formula_types::selection || formula.formulaType == formula_types::trading;
    return marksCandles || (formula.onMainChart && findSelected() == nullptr);
}

// Finds the indicator on the chart whose place a new one takes. An indicator is a curve that a formula calculates from
// prices. Null: the new one replaces none.
CFormulaBlock* ChartIndicators::findIndicatorToReplace (const CFormula& formula) const
{
    // Over the candles, which show the prices, there is one indicator of each type.
    if (goesOverCandles (formula))
        return pricePane.findIndicator (formula.formulaType);

    // Below them, each indicator has a pane. The selected pane is taken, or else the lowest.
    if (auto* selectedPane = findSelected())
        return selectedPane;
    return panes.empty() ? nullptr : panes.back().get();
}

// Shows an indicator, a curve that a formula calculates from prices, on the chart. It lies over the candles, which show
// the prices, or in a pane below them. Returns its pane; null: it can't be shown.
juce::Component* ChartIndicators::showWhereItBelongs (const std::shared_ptr<CFormula>& formula)
{
    // Some formulas only work if each bar of the chart stands for an hour. The chart then changes to that.
    if (needsHourBars (*formula))
        listener.periodNeeded (hourBars);
    if (goesOverCandles (*formula))
        return pricePane.setFormula (formula) ? &pricePane : nullptr;

    // Below the candles, it takes the place of another indicator. If there is none, it gets a new pane.
    auto* usedPane = findIndicatorToReplace (*formula);
    if (usedPane == nullptr)
        return addPane (formula);
    usedPane->setFormula (formula);
    return usedPane;
}

// Shows the indicator that the user has chosen, a curve that a formula calculates from prices, and returns its pane.
// Null: he may not see it, or it isn't made for the share or the period of the chart.
juce::Component* ChartIndicators::showChosen (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr || ! canShow (nameOf (*formula)))
        return nullptr;

    // The chart may show a preview of a formula that the user is still writing. It ends now.
    endPreview();
    auto* pane = showWhereItBelongs (formula);
    if (pane != nullptr)
        saveShownIndicators();
    return pane;
}

// Shows a formula in the chart, for instance one that draws the average price of ten days. Its pane becomes the
// selected one, so that the next formula comes into the same pane. Returns false if the formula can't be shown.
bool ChartIndicators::showAndSelect (const std::shared_ptr<CFormula>& formula)
{
    const auto* pane = showChosen (formula);
    if (pane != nullptr)
        selectPane (pane);
    return pane != nullptr;
}

void ChartIndicators::showByName (const juce::String& name) { showChosen (findFormula (name)); }

// Shows an indicator, a curve that a formula calculates from prices, in a pane of the chart: that of the candles, which
// show the prices, or one below, counted from 0. False: there is no such pane or formula, or the user may not see it.
bool ChartIndicators::showIn (int pane, const juce::String& name)
{
    const auto formula = findFormula (name);
    if (formula == nullptr || pane >= (int) panes.size() || ! canShow (name))
        return false;

    // This ends the preview of a formula that the user is still writing. If it had a pane of its own, that goes, and
    // showBelow() adds a new one.
    endPreview();
    if (pane == candles)
        pricePane.setFormula (formula);
    else
        showBelow ((size_t) pane, formula);
    saveShownIndicators();
    return true;
}

// Shows a formula, which computes a curve from the prices, in one of the panes below them. The panes are counted from
// 0. If there is none of this number, a new pane is added.
void ChartIndicators::showBelow (size_t paneNumber, const std::shared_ptr<CFormula>& formula)
{
    if (paneNumber < panes.size())
        panes[paneNumber]->setFormula (formula);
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

    // The program records how long each indicator is on show, and also each group.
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

    // Arrange the chart as the list says.
    showSavedIndicators();
}

// The user has changed or deleted formulas, which compute curves from the prices. The chart shows the curves as they
// are now. Those whose formula was deleted disappear.
void ChartIndicators::reloadFormulas()
{
    // What the chart shows is saved only when all are up to date.
    const juce::ScopedValueSetter<bool> pauseUntilAllAreReloaded (isSavingPaused, true);

    // The curves that are drawn over the prices.
    pricePane.recheckFormulas();

    // Those in the panes below, from the last pane to the first, because panes may be removed on the way.
    for (size_t i = panes.size(); i-- > 0;)
    {
        const bool hasFormula = panes[i]->reloadFormula();
        if (! hasFormula)
            removePane (*panes[i]);
    }
}

// Shows a formula in the chart while the user is still writing it. It may take the place of another one until the
// preview ends. Returns false if the formula can't be shown.
bool ChartIndicators::preview (const CFormula& draft)
{
    // Some formulas are only for users with an account. A visitor is asked to sign in.
    if (! canShow (nameOf (draft)))
        return false;
    endPreview();

    // The chart gets a copy, because the user goes on changing the draft.
    const auto formula = draft.clone();

    // The formula whose place the new one takes will be shown again when the preview ends. Null: there is none.
    const auto replacedFormula = getFormulaOf (findIndicatorToReplace (*formula));
    auto* pane = showWhereItBelongs (formula);
    if (pane == nullptr)
        return false;
    runningPreview = Preview { .formula = formula, .pane = pane, .replacedFormula = replacedFormula };
    return true;
}

// Ends the preview of a formula that the user is writing.
void ChartIndicators::endPreview()
{
    if (runningPreview)
        bringBackReplaced (*std::exchange (runningPreview, std::nullopt));
}

// The chart no longer shows the preview of a formula that the user was writing. The formula whose place it took is
// shown again, unless there was none or the user has deleted it.
void ChartIndicators::bringBackReplaced (const Preview& ended)
{
    // The preview was never saved as a part of the chart, so nothing has to be saved now.
    const juce::ScopedValueSetter<bool> pauseSaving (isSavingPaused, true);

    // The formula is looked up by its name, because the user may have changed or deleted it. Null: there is none.
    const auto replacedFormula = findStored (ended.replacedFormula);

    // The preview was either in a pane below the prices, or drawn over the prices themselves (pricePane).
    if (replacedFormula == nullptr)
        removePreview (ended);
    else if (auto* paneBelow = asPaneBelow (ended.pane))
        paneBelow->setFormula (replacedFormula);
    else
        pricePane.setFormula (replacedFormula);
}

// Removes the preview of a formula that the user was writing. If it was in a pane below the prices, the whole pane
// goes. Otherwise, it was drawn over the candles, which show the prices.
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

// Names the indicators on show, curves that formulas calculate from prices, as they are to be saved for the next time.
juce::StringArray ChartIndicators::getNamesToSave (const std::vector<std::unique_ptr<CFormulaBlock>>& shown) const
{
    juce::StringArray names;
    for (const auto& indicator : shown)
    {
        // While the user writes a formula, he may see a preview of it. Then the formula that it has replaced is saved.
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

// Shows saved indicators. Those whose formulas are no longer made for the candles move to panes below them.
void ChartIndicators::restore (const SavedIndicators& indicators)
{
    saved = indicators;
    moveSavedToSuitablePanes();
    showSavedIndicators();
}

// Saved indicators, curves that are calculated from prices, are in two lists: those over the candles, which show the
// prices, and those in panes below. This moves an indicator to the second list if it needs a pane of its own by now.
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

// Shows the indicators that were saved for this chart, as far as the user may see them at present. Indicators are
// curves computed from the prices. They are calculated anew, because the user's rights may have changed.
void ChartIndicators::showSavedIndicators()
{
    endPreview();

    // Until all are shown, nothing is saved. Otherwise, the missing ones would be forgotten.
    const juce::ScopedValueSetter<bool> pauseUntilAllAreShown (isSavingPaused, true);
    showSavedOverCandles();
    showSavedBelow();
    calculateAnew();
}

// Draws the saved indicators over the candles, as far as the user may see them, and removes all others there. Candles
// show the prices of a share, and indicators are curves computed from these, such as an average.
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

// Shows the saved indicators in panes below the prices, one in each. Indicators are curves that a formula computes from
// the prices. Those that the user may not see, or whose formula is gone, get no pane.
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

    // Panes that show the right indicator already stay as they are.
    reducePanesTo ((int) wanted.size());
    for (size_t i = 0; i < wanted.size(); ++i)
    {
        const bool isOnShow = i < panes.size() && panes[i]->getFormulaName() == wanted[i]->getName();
        if (! isOnShow)
            showBelow (i, wanted[i]);
    }
}
