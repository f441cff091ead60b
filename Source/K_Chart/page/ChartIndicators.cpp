#include "K_Chart/page/ChartIndicators.h"

#include "K_Chart/indicators/IndicatorRights.h"
#include "K_Chart/page/PaneLayout.h"
#include "QZ_Common/UsageRecords.h"
#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "formula/FormulaStore.h"

namespace
{
constexpr const char* usualIndicators[] { "VOL", "MACD", "DMA", "KDJ", "RSI", "CCI", "BIAS", "DMI" };         // one for each pane below the candles
static_assert (std::size (usualIndicators) == PaneLayout::maxPanes);

// The usual indicator for the pane of that number. If it is on show already, the next of the usual ones that isn't.
juce::String chooseUsualIndicator (size_t pane, const juce::StringArray& shown)
{
    for (size_t i = 0; i < std::size (usualIndicators); ++i)
    {
        const juce::String name = usualIndicators[(pane + i) % std::size (usualIndicators)];
        if (! shown.contains (name))
            return name;
    }
    return usualIndicators[pane];
}

CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
juce::String nameOf (const CFormula& formula) { return juce::String (formula.getName()); }
std::shared_ptr<CFormula> findFormula (const juce::String& name) { return store().getFormula (name.toStdString()); }

bool isValuation (const juce::String& name) { return name == "估值顶底"_s || name == "估值方位"_s; }

// Whether the chart can't show this indicator now, but perhaps later: the user has no right to it, or the store couldn't read its files.
bool isOutOfReach (const juce::String& name)
{
    const bool mayComeBack = ! store().hasReadAll() && findFormula (name) == nullptr;
    return mayComeBack || ! mayShowIndicator (name);
}
}

// The user's list of indicators: those on show, and in their old places those that are hidden from him at present.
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

// Whether the user may see an indicator or a group of indicators. A visitor is asked to sign in for what isn't for visitors.
bool ChartIndicators::canShow (const juce::String& name)
{
    if (needsSignIn (name))
        listener.signInNeeded ("K线图指标-"_s + name);
    return mayShowIndicator (name);
}

// Names of the indicators over the candles, also while they are hidden.
juce::StringArray ChartIndicators::getMainNames() const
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
    for (const auto* list : { &pricePane.getIndicators(), &panes })
        for (const auto& indicator : *list)
            if (indicator->isVisible())                  // the Tab key hides those over the candles
                names.add (indicator->getIndicatorName());
    return names;
}

// Adds a pane with this indicator below the others. False: there is no such formula, or no room.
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
    if (runningPreview && runningPreview->paneBelow == &pane)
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

// Sets how many panes there are below the candles. New ones show usual indicators that aren't on show yet.
void ChartIndicators::setPaneCount (int wanted)
{
    const int count = juce::jlimit (0, PaneLayout::maxPanes, wanted);
    if (count == (int) panes.size())
        return;

    reducePanesTo (count);
    while ((int) panes.size() < count)
    {
        const auto name = chooseUsualIndicator (panes.size(), getNames());
        if (! addPane (findFormula (name)))              // the store lacks it
            break;
    }
    keepShownAsChoice();
}

// The pane below the candles that the user has selected. Null: none is.
CFormulaBlock* ChartIndicators::findSelected() const
{
    const auto found = std::find_if (panes.begin(), panes.end(), [] (const auto& pane) { return pane->isSelected(); });
    return found != panes.end() ? found->get() : nullptr;
}

// The next indicator that the user chooses comes into the selected pane: that of the candles or one below. Null: none is selected.
void ChartIndicators::select (const juce::Component* selected)
{
    pricePane.setActive (selected == &pricePane);
    for (const auto& pane : panes)
        pane->setSelected (pane.get() == selected);
}

// How far the valuation indicators 估值顶底 and 估值方位 look back, as the first pane with one of them says ("1年"). Without one: the usual text.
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

// An indicator came on show, or it went. Usage records tell how long it was there, and with which security. Small charts have none.
void ChartIndicators::indicatorChanged (const juce::String& name, bool isShownNow)
{
    auto* usage = UsageRecords::getInstance();
    if (isLite || usage == nullptr)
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

// The indicator whose place a formula takes: over the candles that of its type, else that of the selected or the lowest pane. Null: none.
CFormulaBlock* ChartIndicators::findIndicatorToReplace (const CFormula& formula) const
{
    if (goesOverCandles (formula))
        return pricePane.findIndicator (formula.formulaType);
    auto* selectedPane = findSelected();
    if (selectedPane != nullptr || panes.empty())
        return selectedPane;
    return panes.back().get();
}

// Shows a formula where it belongs, and returns the pane: that of the candles or one below. Null: it doesn't suit the candles.
juce::Component* ChartIndicators::place (const std::shared_ptr<CFormula>& formula)
{
    if (nameOf (*formula) == "小时策略"_s)               // is made for bars of an hour
        listener.periodNeeded (hourBars);

    if (goesOverCandles (*formula))
        return pricePane.setFormula (formula) ? &pricePane : nullptr;

    auto* pane = findIndicatorToReplace (*formula);
    if (pane != nullptr)
    {
        pane->setFormula (formula);
        return pane;
    }
    addPane (formula);
    return panes.back().get();
}

// Returns the pane that shows the formula now. Null: the user may not see it, or it doesn't suit the candles.
juce::Component* ChartIndicators::showInItsPane (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr || ! canShow (nameOf (*formula)))
        return nullptr;
    endPreview();
    auto* pane = place (formula);
    if (pane != nullptr)
        keepShownAsChoice();
    return pane;
}

bool ChartIndicators::showAndSelect (const std::shared_ptr<CFormula>& formula)
{
    const auto* pane = showInItsPane (formula);
    if (pane != nullptr)
        select (pane);
    return pane != nullptr;
}

bool ChartIndicators::showByName (const juce::String& name) { return show (findFormula (name)); }

// Shows an indicator over the `candles`, or in the pane of that number below. False: the user may not see it, or one of them doesn't exist.
bool ChartIndicators::showIn (int pane, const juce::String& name)
{
    const auto formula = findFormula (name);
    if (formula == nullptr || pane >= (int) panes.size() || ! canShow (name))
        return false;
    endPreview();                                        // takes its pane away if that was there for the preview only
    if (pane == candles)
        pricePane.setFormula (formula);
    else if (pane < (int) panes.size())
        panes[(size_t) pane]->setFormula (formula);
    keepShownAsChoice();
    return true;
}

// Shows a ready group of indicators in place of all panes. The first one that is made for the candles goes over them.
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

    constexpr bool isShownNow = true;
    indicatorChanged (group, isShownNow);                // usage records count a group like an indicator
    keepShownAsChoice();
    return true;
}

// Formulas were changed, renamed or deleted.
void ChartIndicators::storeChanged()
{
    endPreview();
    reloadFormulas();
    keepShownAsChoice();                                 // under their new names
    restore (choice);                                    // an indicator may have moved from the candles to a pane of its own
}

// Each indicator shows the present form of its formula, and those whose formula was deleted go.
void ChartIndicators::reloadFormulas()
{
    const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
    pricePane.recheckFormulas();
    for (size_t i = panes.size(); i-- > 0;)
        if (! panes[i]->reloadFormula())
            removePane (*panes[i]);
}

// Shows a formula that is still being written, and remembers what endPreview() has to bring back in its place.
bool ChartIndicators::preview (const CFormula& formula)
{
    if (! canShow (nameOf (formula)))
        return false;
    endPreview();

    const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
    const auto copy = formula.clone();                   // the editor empties its own formula at the next error in the text
    const auto* replaced = findIndicatorToReplace (*copy);
    const auto replacedFormula = replaced != nullptr ? replaced->getFormula() : nullptr;
    auto* pane = place (copy);
    if (pane == nullptr)
        return false;
    auto* paneBelow = dynamic_cast<CFormulaBlock*> (pane);                       // null: the preview is over the candles
    runningPreview = Preview { .paneBelow = paneBelow, .formula = copy, .replacedFormula = replacedFormula };
    return true;
}

// Brings back the formula whose place a preview has taken. Without such a formula, the preview only goes.
void ChartIndicators::endPreview()
{
    if (! runningPreview)
        return;
    const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
    const auto ended = *runningPreview;
    runningPreview.reset();

    std::shared_ptr<CFormula> formula;
    if (ended.replacedFormula != nullptr)                // the user may have saved a newer one meanwhile, or deleted it
        formula = store().getFormula (ended.replacedFormula->getName());
    const bool isOverCandles = ended.paneBelow == nullptr;
    if (isOverCandles && formula != nullptr)
        pricePane.setFormula (formula);
    else if (isOverCandles)
        pricePane.removeFormula (ended.formula->formulaType);
    else if (formula != nullptr)
        ended.paneBelow->setFormula (formula);
    else
        removePane (*ended.paneBelow);
}

// The names of indicators on show, as the user has chosen them. In place of a preview, the formula that it has replaced counts.
juce::StringArray ChartIndicators::getChosenNames (const std::vector<std::unique_ptr<CFormulaBlock>>& shown) const
{
    juce::StringArray names;
    for (const auto& indicator : shown)
    {
        const bool isPreview = runningPreview && indicator->getFormula() == runningPreview->formula;
        const auto chosenFormula = isPreview ? runningPreview->replacedFormula : indicator->getFormula();
        if (chosenFormula != nullptr)
            names.add (nameOf (*chosenFormula));
    }
    return names;
}

// What is on show becomes the user's choice. What he may not see at present stays chosen, and so does what the store couldn't read.
void ChartIndicators::keepShownAsChoice()
{
    if (isChoiceLocked)
        return;
    const auto main = getChosenNames (pricePane.getIndicators());
    const auto below = getChosenNames (panes);
    choice = { mergeIndicators (choice.main, main, isOutOfReach), mergeIndicators (choice.below, below, isOutOfReach) };
    listener.indicatorsChosen();
}

// Shows what the user chose formerly. Since then he may have given an indicator that was over the candles a pane of its own.
void ChartIndicators::restore (Choice newChoice)
{
    choice = std::move (newChoice);
    for (const auto& name : juce::StringArray (choice.main))                     // a copy, as names may go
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

// Shows what the user has chosen, as far as his rights allow it now.
void ChartIndicators::showChoice()
{
    endPreview();
    const juce::ScopedValueSetter<bool> locked (isChoiceLocked, true);
    showChoiceOverCandles();
    showChoiceBelow();
    pricePane.getData().changed.call (CGraphBasicData::barsChanged);             // the user's own formulas may read others that came or went
}

// Removes the indicators over the candles that aren't chosen or no longer allowed, and adds those that are missing.
void ChartIndicators::showChoiceOverCandles()
{
    for (const auto& name : getMainNames())
    {
        const bool mayStay = choice.main.contains (name) && mayShowIndicator (name);
        const auto formula = findFormula (name);
        if (! mayStay && formula != nullptr)
            pricePane.removeFormula (formula->formulaType);                      // there is one of each type over the candles
    }
    for (const auto& name : choice.main)
        if (mayShowIndicator (name) && ! getMainNames().contains (name))
            pricePane.showFormulaByName (name);
}

// One pane below the candles for each chosen indicator that exists and is allowed, in their order.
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
