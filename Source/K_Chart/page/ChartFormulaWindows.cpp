#include "K_Chart/page/ChartFormulaWindows.h"

void ChartFormulaWindows::chooseIndicator()
{
    juce::MessageManager::callAsync ([alive = juce::WeakReference<ChartFormulaWindows> (this)]
    {
        if (alive != nullptr)
            showFormulaManager (*alive, ManagerMode::chooseAndMarkCommon);
    });
}

void ChartFormulaWindows::editFormula (const std::shared_ptr<CFormula>& formula)
{
    juce::MessageManager::callAsync ([alive = juce::WeakReference<ChartFormulaWindows> (this), formula]
    {
        if (alive != nullptr)
            showFormulaEditorDialog ({ .formula = formula }, *alive);
    });
}

void ChartFormulaWindows::previewFormula (const std::shared_ptr<CFormula>& formula)
{
    if (! indicators.preview (*formula))
        showTipDialog (TipKind::failure, { .heading = "预览失败"_s, .message = "K线图现在不能显示该公式！"_s });
}
