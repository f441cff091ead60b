// The price pane's indicators over the candles.
#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/page/MainPane.h"
#include "QZ_Common/MessageThread.h"
#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "widgets/Bubble.h"

CFormulaBlock* CK_MainBlock::findIndicator (int formulaType) const
{
    const auto found = std::find_if (indicators.begin(), indicators.end(), [formulaType] (auto& one)
    {
        return one->getFormulaType() == formulaType;
    });
    return found != indicators.end() ? found->get() : nullptr;
}

// An indicator that doesn't suit the security or period is refused, and the one on show stays.
bool CK_MainBlock::setFormula (const std::shared_ptr<CFormula>& formula)
{
    if (formula == nullptr)
        return false;

    CFormula_Data candidate (*data);
    candidate.setFormula (formula);
    if (const auto notice = getIndicatorNotice (candidate); notice.isNotEmpty())
        return showBubbleOver (*this, notice), false;

    auto* indicator = findIndicator (formula->formulaType);
    if (indicator != nullptr)
        indicator->setFormula (formula);
    else
    {
        auto made = std::make_unique<CFormulaBlock>();
        made->overlay = true;
        made->listener = indicatorListener;
        made->attachFormula (*data, formula, range.get());
        made->setBarStyles (view->styles);
        made->setScaleType (view->scaleType);
        addAndMakeVisible (*made);
        indicator = indicators.emplace_back (std::move (made)).get();
        indicator->getData().changed.add ([this, indicator] (int)    // more figures came
        {
            if (listener != nullptr)
                listener->mainFormulaShown (indicator->getData());
        });
        resized();
    }
    if (formula->formulaType == formula_types::indicator)
        showIndicators (*indicator, true);               // the former indicator may have been hidden
    repaint();
    if (listener != nullptr)
        listener->mainFormulaShown (indicator->getData());
    return true;
}

// Later, because an indicator that changed the period to its own is about to take the misfit's place.
void CK_MainBlock::tellMisfit()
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

bool CK_MainBlock::removeSelectedIndicator()
{
    const auto selected = std::find_if (indicators.begin(), indicators.end(), [] (auto& one) { return one->isLineSelected(); });
    if (selected == indicators.end())
        return false;
    removeIndicator (**selected);
    return true;
}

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
        showIndicators (*indicator, ! indicator->isVisible());
}

void CK_MainBlock::showIndicators (CFormulaBlock& indicator, bool shouldBeVisible)
{
    indicator.setVisible (shouldBeVisible);
    indicator.selectLine (false);
    repaint();
    if (listener != nullptr)
        listener->mainFormulasVisible (shouldBeVisible);
}

bool CK_MainBlock::hidesCandles() const
{
    return std::any_of (indicators.begin(), indicators.end(), [] (auto& one)
    {
        return one->getFormula() != nullptr && one->getFormula()->hideCandles;
    });
}
