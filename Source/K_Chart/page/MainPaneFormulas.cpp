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

// Tells why a formula can't be shown in a chart. Some formulas are only made for shares, or only for bars that cover a
// day. The text is empty if the formula can be shown.
static juce::String findReasonAgainst (const std::shared_ptr<CFormula>& formula, CK_Data& barsOfChart)
{
    // This indicator is only made for the check. It never comes into the chart.
    CFormula_Data indicator (barsOfChart);
    indicator.setFormula (formula);
    return getMisfitNotice (indicator);
}

// Shows a formula over the candles (the prices) of the chart: it calculates a curve, or marks some candles. If the
// formula doesn't suit the share, or the period that a candle stands for, the user is told so, and the result is false.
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

// Shows a formula over the candles, which are the prices in the chart. It calculates a curve, or marks some candles.
void CK_MainBlock::replaceFormula (const std::shared_ptr<CFormula>& formula)
{
    // There is only one formula of each type over the candles: a new one takes the place of the former.
    auto* view = findIndicator (formula->formulaType);
    if (view == nullptr)
        view = &addIndicator (formula);
    else
        view->setFormula (formula);

    // The user may have hidden the former indicator. Formulas of other types can't be hidden.
    if (formula->formulaType == formula_types::indicator)
        setIndicatorVisible (*view, true);
    repaint();

    // The title line of the chart names the formula.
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

// Indicators are curves over the prices in the chart. Some don't suit every share, or every period that a bar of the
// chart can stand for. This tells the user if one doesn't suit those that he has just chosen.
void CK_MainBlock::explainUnsuitableIndicator()
{
    // Waits until the present event is over, because another indicator may be about to take the place of this one.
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

// Removes the indicator that the user has selected by a click on its line. Indicators are curves over the prices, such
// as their average. Returns false if none is selected.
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

// Formulas calculate the indicators of the chart, which are curves over the prices. The user has changed, renamed or
// deleted some formulas, and this updates the indicators.
void CK_MainBlock::recheckFormulas()
{
    // This begins with the last one, because some may be removed.
    for (size_t i = indicators.size(); i-- > 0;)
    {
        // If the user has deleted the formula, its indicator goes, too.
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

// Shows or hides an indicator, a curve over the prices such as their average. Its values in the line above the chart
// appear or disappear with it.
void CK_MainBlock::setIndicatorVisible (CFormulaBlock& indicator, bool shouldBeVisible)
{
    indicator.setVisible (shouldBeVisible);

    // The Delete key removes a selected indicator, even a hidden one.
    indicator.setLineSelected (false);
    repaint();
    if (listener != nullptr)
        listener->mainFormulasVisible (shouldBeVisible);
}

bool CK_MainBlock::hasCandlesOfFormula() const
{
    return std::ranges::any_of (indicators, [] (const auto& indicator) { return indicator->getFormula()->hideCandles; });
}
