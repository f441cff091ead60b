// The windows for formulas that a K-line chart opens: 公式管理 to choose an indicator, and the editor of one that is on show.
#pragma once

#include "K_Chart/page/ChartIndicators.h"
#include "formula/editor/FormulaEditor.h"
#include "formula/editor/FormulaManager.h"

class ChartFormulaWindows final : private FormulaMainComponentListener, private CFormulaEditorComponent::Listener
{
public:
    explicit ChartFormulaWindows (ChartIndicators& chartIndicators) : indicators (chartIndicators) {}

    // Both open once the click or the menu that asked for them is done: its pane may go meanwhile.
    void chooseIndicator();
    void editFormula (const std::shared_ptr<CFormula>& formula);

    std::function<void()> onCommonChanged;

private:
    void commonFlagChanged (const CFormula&, bool) override { onCommonChanged(); }
    void formulaChosen (const juce::String& name) override { indicators.showByName (name); }

    bool isFormulaNameUsed (const juce::String&) override { return false; }      // the editor asks the store itself
    void formulaRenamed (const juce::String&) override { indicators.storeChanged(); }
    void previewFormula (const std::shared_ptr<CFormula>& formula) override;
    void editCancelled() override { indicators.endPreview(); }

    ChartIndicators& indicators;

    JUCE_DECLARE_WEAK_REFERENCEABLE (ChartFormulaWindows)
};
