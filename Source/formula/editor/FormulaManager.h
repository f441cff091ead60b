// 公式管理: every formula by category and group, those that the user marked as common, and what can be done with them.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "formula/Formula.h"

// Who opened the window. It may go while the window is open.
struct FormulaMainComponentListener
{
    virtual ~FormulaMainComponentListener() = default;

    virtual void managerClosed() {}                      // not after a choice
    virtual void commonFlagChanged (const CFormula& /*formula*/, bool /*isCommon*/) {}
    virtual void formulasChanged() {}                    // one was added, changed or deleted
    virtual void formulaChosen (const juce::String& /*name*/) {}
    // Shows the formula, or says why not. One that is still being edited is only a preview, which the chart doesn't keep.
    virtual bool previewOnChart (const std::shared_ptr<CFormula>& /*formula*/, juce::String& /*errorText*/) { return false; }
    virtual void formulaEditCancelled() {}               // the preview ends

    JUCE_DECLARE_WEAK_REFERENCEABLE (FormulaMainComponentListener)
};

// chooseTemplate offers only formulas whose text the user may see.
enum class ManagerMode { manage, choose, chooseAndMarkCommon, chooseTemplate };

// Runs the window. Gives a DialogResult, or managerIsOpen when it runs already.
constexpr int managerIsOpen = -2;
int showFormulaManager (FormulaMainComponentListener& listener, ManagerMode mode);

// 引入公式: a formula whose text the user may see, as a template. Null: none was chosen.
std::shared_ptr<CFormula> askTemplateFormula();
