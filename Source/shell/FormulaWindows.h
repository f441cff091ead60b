// 公式管理 as the frame opens it: the K-line chart shows what is chosen there and follows what changes.
#pragma once

#include "formula/editor/FormulaManager.h"
#include "shell/PageHost.h"

class FormulaWindows final : private FormulaMainComponentListener
{
public:
    explicit FormulaWindows (PageHost& pageHost) : pages (pageHost) {}

    void openFormulaManager();

private:
    void managerClosed() override;
    void commonFlagChanged (const CFormula& formula, bool isCommon) override;
    void formulasChanged() override;
    bool previewOnChart (const std::shared_ptr<CFormula>& formula, juce::String& errorText) override;
    void formulaEditCancelled() override { managerClosed(); }

    PageHost& pages;

    JUCE_DECLARE_WEAK_REFERENCEABLE (FormulaWindows)
};
