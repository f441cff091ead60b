#include "K_Chart/page/ChartIndicators.h"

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

bool ChartIndicators::canShow (const juce::String& name)
{
    if (needsSignIn (name))
        listener.signInNeeded ("K线图指标-"_s + name);
    return mayShowIndicator (name);
}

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
            if (indicator->isVisible())                  // else the user hid it by Tab
                names.add (indicator->getIndicatorName());
    return names;
}

// ---------------------------------------------------------------------------------------------------------------------
// Panes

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
        changedByUser();
    };
    pane->attachFormula (pricePane.getData(), formula, nullptr);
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
    if (borrowed && borrowed->pane == &pane)
        borrowed.reset();
    const auto removed = std::move (*found);             // deleted once the other panes are in place
    panes.erase (found);
    listener.panesChanged();
}

void ChartIndicators::removeLastPanes (int remaining)
{
    while ((int) panes.size() > remaining)
        removePane (*panes.back());
}

void ChartIndicators::setPaneCount (int count)
{
    count = juce::jlimit (0, PaneLayout::maxPanes, count);
    if (count == (int) panes.size())
        return;
    removeLastPanes (count);
    while ((int) panes.size() < count)
        if (! addPane (findFormula (chooseDefault (panes.size(), getNames()))))
            break;
    changedByUser();
}

CFormulaBlock* ChartIndicators::findSelected() const
{
    const auto found = std::find_if (panes.begin(), panes.end(), [] (const auto& pane) { return pane->isSelected(); });
    return found != panes.end() ? found->get() : nullptr;
}

void ChartIndicators::select (const CFormulaBlock* selected)
{
    pricePane.setActive (selected == nullptr);
    for (const auto& pane : panes)
        pane->setSelected (pane.get() == selected);
}

void ChartIndicators::deselectAll()
{
    pricePane.setActive (false);
    for (const auto& pane : panes)
        pane->setSelected (false);
}

juce::String ChartIndicators::findValuationPanes() const
{
    for (const auto& pane : panes)
        if (isValuation (pane->getIndicatorName()))
            return pane->getRangeText();
    return juce::String::fromUTF8 (CFormulaBlock::defaultRange);
}

void ChartIndicators::rangeChosen (const juce::String& chosen)
{
    for (const auto& pane : panes)
        pane->setRangeText (chosen);
}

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

// ---------------------------------------------------------------------------------------------------------------------
// Choosing indicators

std::optional<CFormulaBlock*> ChartIndicators::place (const std::shared_ptr<CFormula>& formula)
{
    if (nameOf (*formula) == "小时策略"_s)
        listener.periodNeeded (hourBars);
    auto* pane = findSelected();
    const bool marksCandles = formula->formulaType == formula_types::selection || formula->formulaType == formula_types::trading;
    if (marksCandles || (pane == nullptr && formula->onMainChart))
        return pricePane.setFormula (formula) ? std::optional<CFormulaBlock*> (nullptr) : std::nullopt;
    if (pane == nullptr && panes.empty())
        addPane (formula);
    else
        (pane != nullptr ? pane : panes.back().get())->setFormula (formula);
    return pane != nullptr ? pane : panes.back().get();
}

bool ChartIndicators::show (const std::shared_ptr<CFormula>& formula, bool selects)
{
    if (formula == nullptr || ! canShow (nameOf (*formula)))
        return false;
    endPreview();
    const auto pane = place (formula);
    if (! pane)
        return false;
    if (selects)
        select (*pane);
    changedByUser();
    return true;
}

bool ChartIndicators::showByName (const juce::String& name) { return show (findFormula (name)); }

bool ChartIndicators::showIn (int pane, const juce::String& name)
{
    const auto formula = findFormula (name);
    if (formula == nullptr || pane >= (int) panes.size() || ! canShow (name))
        return false;
    endPreview();
    if (pane < 0)
        pricePane.setFormula (formula);
    else if (pane < (int) panes.size())                  // else it was the preview's own pane, which is gone
        panes[(size_t) pane]->setFormula (formula);
    changedByUser();
    return true;
}

bool ChartIndicators::showGroup (const juce::String& group)
{
    if (! canShow (group))
        return false;
    endPreview();
    removeLastPanes (0);
    bool onPricePane = false;
    for (const auto& formula : store().getFormulasOfGroup (group.toStdString()))
        if (canShow (nameOf (*formula)))
        {
            if (formula->onMainChart && ! std::exchange (onPricePane, true))
                pricePane.setFormula (formula);
            else
                addPane (formula);
        }
    indicatorChanged (group, true);
    changedByUser();
    return true;
}

void ChartIndicators::storeChanged()
{
    endPreview();
    {
        const juce::ScopedValueSetter<bool> restoring (isRestoring, true);
        pricePane.recheckFormulas();
        for (size_t i = panes.size(); i-- > 0;)
            if (! panes[i]->reloadFormula())
                removePane (*panes[i]);
    }
    changedByUser();                                     // takes over new names
    restore (choice);
}

// ---------------------------------------------------------------------------------------------------------------------
// Formulas that are still being written

bool ChartIndicators::preview (const CFormula& formula)
{
    if (! canShow (nameOf (formula)))
        return false;
    endPreview();

    const juce::ScopedValueSetter<bool> restoring (isRestoring, true);
    const auto copy = formula.clone();                   // the next error in the editor would empty the original
    std::vector<std::pair<const CFormulaBlock*, std::shared_ptr<CFormula>>> before;        // all that place() may replace
    for (const auto& pane : panes)
        before.emplace_back (pane.get(), pane->getFormula());
    for (const auto& indicator : pricePane.getIndicators())
        if (indicator->getFormulaType() == copy->formulaType)
            before.emplace_back (nullptr, indicator->getFormula());
    const auto shownIn = place (copy);
    if (! shownIn)
        return false;

    Preview taken { *shownIn, copy->formulaType };
    for (const auto& [pane, former] : before)
        if (pane == taken.pane)
            taken.former = former;
    borrowed = taken;
    return true;
}

void ChartIndicators::endPreview()
{
    if (! borrowed)
        return;
    const juce::ScopedValueSetter<bool> restoring (isRestoring, true);
    const auto ended = *std::exchange (borrowed, std::nullopt);
    const auto former = ended.former != nullptr ? store().getFormula (ended.former->getName()) : nullptr;        // as it is stored now
    if (ended.pane == nullptr)
    {
        if (former != nullptr)
            pricePane.setFormula (former);
        else
            pricePane.removeFormula (ended.formulaType);
        return;
    }
    for (const auto& pane : panes)
        if (pane.get() == ended.pane)
            return former != nullptr ? pane->setFormula (former) : removePane (*pane);
}

// ---------------------------------------------------------------------------------------------------------------------
// What the user made, and what his rights leave of it

void ChartIndicators::changedByUser()
{
    if (isRestoring)
        return;
    juce::StringArray main, below;
    const auto add = [this] (juce::StringArray& names, const CFormulaBlock& indicator, bool isBorrowed)
    {
        if (! isBorrowed)
            names.add (indicator.getIndicatorName());
        else if (borrowed->former != nullptr)            // what the preview replaced counts
            names.add (nameOf (*borrowed->former));
    };
    for (const auto& indicator : pricePane.getIndicators())
        add (main, *indicator, borrowed && borrowed->pane == nullptr && borrowed->formulaType == indicator->getFormulaType());
    for (const auto& pane : panes)
        add (below, *pane, borrowed && borrowed->pane == pane.get());

    const auto isHidden = [] (const juce::String& name)
    {
        return ! mayShowIndicator (name) || (! store().hasReadAll() && findFormula (name) == nullptr);
    };
    choice = { mergeIndicators (choice.main, main, isHidden), mergeIndicators (choice.below, below, isHidden) };
    listener.indicatorsChosen();
}

void ChartIndicators::restore (Choice newChoice)
{
    choice = std::move (newChoice);
    for (const auto& name : juce::StringArray (choice.main))
        if (const auto formula = findFormula (name); formula != nullptr && formula->formulaType == formula_types::indicator && ! formula->onMainChart)
        {
            choice.main.removeString (name);             // the user has given it a pane of its own since
            choice.below.addIfNotAlreadyThere (name);
        }
    rightsChanged();
}

void ChartIndicators::rightsChanged()
{
    endPreview();
    const juce::ScopedValueSetter<bool> restoring (isRestoring, true);
    for (const auto& name : getMainNames())
        if (! mayShowIndicator (name) || ! choice.main.contains (name))
            if (const auto formula = findFormula (name))
                pricePane.removeFormula (formula->formulaType);
    for (const auto& name : choice.main)
        if (mayShowIndicator (name) && ! getMainNames().contains (name))
            pricePane.showFormulaByName (name);

    juce::StringArray wanted;
    for (const auto& name : choice.below)
        if (mayShowIndicator (name) && findFormula (name) != nullptr && wanted.size() < PaneLayout::maxPanes)
            wanted.add (name);
    removeLastPanes (wanted.size());
    for (int i = 0; i < wanted.size(); ++i)
        if (i >= (int) panes.size())
            addPane (findFormula (wanted[i]));
        else if (panes[(size_t) i]->getIndicatorName() != wanted[i])
            panes[(size_t) i]->setIndicatorName (wanted[i]);

    pricePane.getData().changed.call (CGraphBasicData::barsChanged);             // the user's own formulas may read others that came or went
}
