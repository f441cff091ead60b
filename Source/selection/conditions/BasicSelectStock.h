// The page 基本面选股: a range, conditions, and the run whose result the panel "SelectStockResult" shows beside it.
#pragma once

#include "selection/conditions/ConditionRange.h"
#include "selection/conditions/ConditionSelected.h"
#include "selection/conditions/ConditionTree.h"
#include "selection/conditions/SelectionRequest.h"
#include "shell/framework/BaseComponent.h"

class CBasicSelectStock : public BaseComponent           // panel "BasicSelectStock"
{
public:
    explicit CBasicSelectStock (const PanelContext& context);
    CBasicSelectStock (const PanelContext& context, combine_condition_mgr& store);
    ~CBasicSelectStock() override;

    void commandArrived (const ComponentCommand& command) override;
    juce::var getPageState() const override;
    void onLoginChanged() override;
    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    void restorePageState (const juce::var& state);
    void onExecuteClicked();
    void executeSelection (bool isPageReopened = false);
    void sendResult();
    void sendToResultList (ComponentCommand command);
    void onClearSelectedClicked();
    void onSaveCombinationClicked();
    void onCombinationNameEntered (const juce::String& name);
    bool isSystemName (const juce::String& name) const;
    std::vector<select_stock_combine_condition> getOwnCombinations() const;
    bool isNameInUse (const juce::String& name) const;
    bool isStored (const select_stock_combine_condition& combination) const;         // perhaps under another name
    juce::String getKeyFor (const juce::String& name) const;
    juce::String getKeyOfOwnGroup() const;
    bool storeCombination (select_stock_combine_condition combination, const juce::String& name);
    void showNotice (const juce::String& text);
    void placeButtons (juce::Rectangle<int> footer);

    combine_condition_mgr& conditionStore;
    CConditionRange rangePanel;
    CConditionStock conditionTree;
    CConditionSelected selectedConditions;
    CFormulaHyperlinkButton saveButton { "保存组合"_s }, clearButton { "清空已选"_s };
    CHvButton executeButton { "执行选股"_s };
    CBasicSelectStockData shareSearch;
    SafePointer<CFixDockCallOutBox> nameBox;
};
