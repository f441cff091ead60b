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

// Over the candles there is one formula of each type: an indicator, marks of a selection, marks of trading. The new one takes the place
// of the former. If it doesn't suit the security or the period, the user is told so, and the former one stays (false).
bool CK_MainBlock::setFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return false;

    CFormula_Data candidate (*data);
    candidate.setFormula (formula);
    if (const auto notice = getIndicatorNotice (candidate); notice.isNotEmpty())
    {
        showBubbleOver (*this, notice);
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
    indicator.getData().changed.add ([this, &indicator] (int)                    // more figures came
    {
        if (listener != nullptr)
            listener->mainFormulaShown (indicator.getData());
    });
    resized();
    return indicator;
}

// Says why an indicator shows nothing for another security or period. Not at once: 小时策略 changes the period itself before it takes
// the place of such an indicator, and nothing needs to be said then.
void CK_MainBlock::explainUnsuitableIndicator()
{
    callLater (*this, [this]
    {
        for (const auto& indicator : indicators)
            if (const auto notice = getMisfitNotice (indicator->getData()); notice.isNotEmpty() && isShowing())
                return showBubbleOver (*this, notice);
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

// Whose line the user has clicked. False: none is selected.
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
    for (size_t i = indicators.size(); i-- > 0;)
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
    indicator.selectLine (false);
    repaint();
    if (listener != nullptr)
        listener->mainFormulasVisible (shouldBeVisible);
}

// Some formulas draw candles of their own.
bool CK_MainBlock::hidesCandles() const
{
    return std::ranges::any_of (indicators, [] (auto& one) { return one->getFormula() != nullptr && one->getFormula()->hideCandles; });
}
