// The price pane's indicators over the candles.
#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/page/MainPane.h"
#include "QZ_Common/MessageThread.h"
#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "widgets/Bubble.h"

CFormulaBlock* CK_MainBlock::findIndicator (int formulaType) const
{
    const auto found = std::ranges::find (indicators, formulaType, [] (const auto& indicator) { return indicator->getFormulaType(); });
    return found != indicators.end() ? found->get() : nullptr;
}

// Tells why a formula can't be shown in a chart. The text is empty if it can.
static juce::String findReasonAgainst (const std::shared_ptr<CFormula>& formula, CK_Data& barsOfChart)
{
    CFormula_Data indicator (barsOfChart);
    indicator.setFormula (formula);
    return getMisfitNotice (indicator);
}

// Shows a formula over the candles. False: it isn't made for the security or the period of the chart, and the user is told so.
bool CK_MainBlock::setFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return false;
    const auto reasonAgainst = findReasonAgainst (formula, *data);
    if (reasonAgainst.isEmpty())
        replaceFormula (formula);
    else
        showBubbleOver (*this, reasonAgainst);
    return reasonAgainst.isEmpty();
}

// Shows a formula over the candles, in place of the one of the same type.
void CK_MainBlock::replaceFormula (const std::shared_ptr<CFormula>& formula)
{
    auto* view = findIndicator (formula->formulaType);
    if (view == nullptr)
        view = &addIndicator (formula);
    else
        view->setFormula (formula);
    if (formula->formulaType == formula_types::indicator)                        // the user may have hidden it; other types are always visible
        setIndicatorVisible (*view, true);
    repaint();
    updateTitle (*view);
}

// The title line above the candles names the formulas over them, and tells their values.
void CK_MainBlock::updateTitle (CFormulaBlock& indicator)
{
    if (listener != nullptr)
        listener->mainFormulaShown (indicator.getData());
}

// Adds a layer that shows a formula over the candles, and returns it.
CFormulaBlock& CK_MainBlock::addIndicator (const std::shared_ptr<CFormula>& formula)
{
    auto created = std::make_unique<CFormulaBlock>();
    created->overlay = true;
    created->listener = indicatorListener;
    created->attachFormula (*data, formula, valueRange.get());
    created->setBarStyles (candleView->styles);
    created->setScaleType (candleView->scaleType);
    addAndMakeVisible (*created);

    auto& indicator = *indicators.emplace_back (std::move (created));
    indicator.getData().changed.add ([this, &indicator] (int) { updateTitle (indicator); });
    resized();
    return indicator;
}

// Tells the user if an indicator over the candles doesn't suit the security or the period. It waits a moment: another may be about to replace it.
void CK_MainBlock::explainUnsuitableIndicator()
{
    callLater (*this, [this]
    {
        for (const auto& indicator : indicators)
        {
            const auto notice = getMisfitNotice (indicator->getData());
            if (notice.isNotEmpty() && isShowing())
                return showBubbleOver (*this, notice);
        }
    });
}

void CK_MainBlock::closeIndicators() { indicators.clear(); }

void CK_MainBlock::showFormulaByName (const juce::String& name) { setFormula (CFormulaMgr::getInstance()->getFormula (name.toStdString())); }

// Takes a formula off the candles. The listener removes its title.
void CK_MainBlock::removeIndicator (const CFormulaBlock& unwanted)
{
    const int formulaType = unwanted.getFormulaType();
    std::erase_if (indicators, [&unwanted] (const auto& indicator) { return indicator.get() == &unwanted; });
    repaint();
    if (listener != nullptr)
        listener->mainFormulaRemoved (formulaType);
}

void CK_MainBlock::removeFormula (int formulaType) { if (const auto* indicator = findIndicator (formulaType)) removeIndicator (*indicator); }

// Removes the indicator whose line the user has clicked. False: none is selected.
bool CK_MainBlock::removeSelectedIndicator()
{
    const auto selected = std::ranges::find_if (indicators, [] (const auto& indicator) { return indicator->isLineSelected(); });
    if (selected == indicators.end())
        return false;
    removeIndicator (**selected);
    return true;
}

void CK_MainBlock::deselectIndicators()
{
    for (auto& indicator : indicators)
        indicator->setLineSelected (false);
}

// The user has changed, renamed or deleted formulas. Those over the candles are shown as they are now, and deleted ones go.
void CK_MainBlock::recheckFormulas()
{
    for (size_t i = indicators.size(); i-- > 0;)         // from the last one, as some go
    {
        const bool hasFormula = indicators[i]->reloadFormula();
        if (hasFormula)
            updateTitle (*indicators[i]);
        else
            removeIndicator (*indicators[i]);
    }
}

void CK_MainBlock::toggleIndicators()
{
    if (auto* indicator = findIndicator (formula_types::indicator))
        setIndicatorVisible (*indicator, ! indicator->isVisible());
}

// Shows or hides the indicator over the candles, together with its values in the title line.
void CK_MainBlock::setIndicatorVisible (CFormulaBlock& indicator, bool shouldBeVisible)
{
    indicator.setVisible (shouldBeVisible);
    indicator.setLineSelected (false);
    repaint();
    if (listener != nullptr)
        listener->mainFormulasVisible (shouldBeVisible);
}

bool CK_MainBlock::hasCandlesOfFormula() const
{
    return std::ranges::any_of (indicators, [] (const auto& indicator) { return indicator->getFormula()->hideCandles; });
}
