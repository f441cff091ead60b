// How the user comes to indicators besides the menus: the tabs below the chart, 公式管理, and the formula editor.
#pragma once

#include "K_Chart/indicators/IndicatorTabs.h"
#include "K_Chart/page/ChartIndicators.h"
#include "formula/editor/FormulaEditor.h"
#include "formula/editor/FormulaManager.h"

class IndicatorChooser final : private CK_FormulaTools::Listener, private FormulaMainComponentListener, private CFormulaEditorComponent::Listener
{
public:
    explicit IndicatorChooser (ChartIndicators& chartIndicators) : indicators (chartIndicators) {}

    // The strip. Small charts create none; the other calls do nothing there.
    CK_FormulaTools& createTabs();
    CK_FormulaTools* getTabs() const { return tabs.get(); }
    void updateTabs() { if (tabs != nullptr) tabs->updateTabs(); }               // marks what is on show
    void refreshTabs() { if (tabs != nullptr) tabs->refreshTabs(); }             // after the common list changed
    void selectTab (int index);
    void selectTabOf (const CFormula& formula);
    int getSelectedTab() const { return tabs != nullptr ? tabs->getSelectedIndex() : 0; }
    std::function<void()> saveSelectedTab;               // set by the chart

    void show (const juce::String& name);                // an indicator or a combination of them
    void groupChosen (const juce::String& group) override;

    // Both windows open once the click or the menu that asked for them is done: its pane may go while they are open.
    void chooseIndicator() override;
    void editFormula (const std::shared_ptr<CFormula>& formula);

private:
    juce::StringArray getShownFormulaNames() override { return indicators.getNames(); }
    void formulaChosen (const juce::String& name, bool) override { indicators.showByName (name); }
    void tabChosen() override { saveSelectedTab(); }

    void commonFlagChanged (const CFormula&, bool) override { refreshTabs(); }
    void formulaChosen (const juce::String& name) override { indicators.showByName (name); }

    bool isFormulaNameUsed (const juce::String&) override { return false; }      // the editor asks the store itself
    void formulaRenamed (const juce::String&) override { indicators.updateFormulas(); refreshTabs(); }
    void previewFormula (const std::shared_ptr<CFormula>& formula) override;
    void editCancelled() override { indicators.endPreview(); }

    ChartIndicators& indicators;
    std::unique_ptr<CK_FormulaTools> tabs;

    JUCE_DECLARE_WEAK_REFERENCEABLE (IndicatorChooser)
};
