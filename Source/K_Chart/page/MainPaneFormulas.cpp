// The price pane's indicators over the candles.
#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/page/MainPane.h"
#include "QZ_Common/MessageThread.h"
#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "widgets/Bubble.h"

CFormulaBlock* CK_MainBlock::findIndicator (int formulaType) const
{
    const auto found = std::ranges::find_if (indicators, [formulaType] (auto& one) { return one->getFormulaType() == formulaType; });
    return found != indicators.end() ? found->get() : nullptr;
}

// Shows a formula over the candles. There is one of each type: an indicator, marks of a selection, marks of trading. The new one takes the
// place of the former. False: it doesn't suit the security or the period. Then the user is told so, and the former one stays.
bool CK_MainBlock::setFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return false;

    CFormula_Data candidate (*data);
    candidate.setFormula (formula);
    const auto reasonAgainst = getIndicatorNotice (candidate);
    if (reasonAgainst.isNotEmpty())
    {
        showBubbleOver (*this, reasonAgainst);
        return false;
    }

    auto* indicator = findIndicator (formula->formulaType);
    if (indicator != nullptr)
        indicator->setFormula (formula);
    else
        indicator = &addIndicator (formula);
    if (formula->formulaType == formula_types::indicator)
        setIndicatorVisible (*indicator, true);          // the user may have hidden the former one
    repaint();
    if (listener != nullptr)
        listener->mainFormulaShown (indicator->getData());
    return true;
}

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
    indicator.getData().changed.add ([this, &indicator] (int)                    // more figures to calculate with have come
    {
        if (listener != nullptr)
            listener->mainFormulaShown (indicator.getData());
    });
    resized();
    return indicator;
}

// Tells the user why an indicator shows nothing for the new security or period. Not at once: it may be about to be replaced, as 小时策略
// changes the period before it takes the place of another indicator.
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

void CK_MainBlock::showFormulaByName (const juce::String& name)
{
    setFormula (CFormulaMgr::getInstance()->getFormula (name.toStdString()));
}

void CK_MainBlock::removeIndicator (const CFormulaBlock& indicator)
{
    const int type = indicator.getFormulaType();
    std::erase_if (indicators, [&indicator] (auto& one) { return one.get() == &indicator; });
    repaint();
    if (listener != nullptr)
        listener->mainFormulaRemoved (type);
}

void CK_MainBlock::removeFormula (int formulaType)
{
    if (const auto* indicator = findIndicator (formulaType))
        removeIndicator (*indicator);
}

// Removes the indicator whose line the user has clicked. False: none is selected.
bool CK_MainBlock::removeSelectedIndicator()
{
    const auto selected = std::find_if (indicators.begin(), indicators.end(), [] (auto& one) { return one->isLineSelected(); });
    if (selected == indicators.end())
        return false;
    removeIndicator (**selected);
    return true;
}

// Formulas were changed, renamed or deleted: indicators show their present form, and those without a formula go.
void CK_MainBlock::recheckFormulas()
{
    for (size_t i = indicators.size(); i-- > 0;)         // from the last one, as some go
        if (! indicators[i]->reloadFormula())
            removeIndicator (*indicators[i]);
        else if (listener != nullptr)
            listener->mainFormulaShown (indicators[i]->getData());
}

void CK_MainBlock::toggleIndicators()
{
    if (auto* indicator = findIndicator (formula_types::indicator))
        setIndicatorVisible (*indicator, ! indicator->isVisible());
}

// The title line shows or hides the indicator's values, too.
void CK_MainBlock::setIndicatorVisible (CFormulaBlock& indicator, bool shouldBeVisible)
{
    indicator.setVisible (shouldBeVisible);
    indicator.setLineSelected (false);
    repaint();
    if (listener != nullptr)
        listener->mainFormulasVisible (shouldBeVisible);
}

// Some formulas draw candles of their own.
bool CK_MainBlock::hidesCandles() const
{
    return std::ranges::any_of (indicators, [] (auto& one) { return one->getFormula() != nullptr && one->getFormula()->hideCandles; });
}
