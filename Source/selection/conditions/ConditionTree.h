// 选股条件: the conditions to choose from, by group, and the user's combinations as the last one.
#pragma once

#include "selection/conditions/ConditionFrame.h"
#include "selection/conditions/ConditionStore.h"
#include "widgets/CallOutBox.h"
#include "widgets/TreeList.h"

inline const auto combinationGroup = "组合条件"_s;

struct TreeSelection { juce::String parentText {}; bool isOpen = false; juce::String text {}; };

class CConditionStock : public CBaseConditionCom, private CTreeList::CListener, private juce::Timer
{
public:
    explicit CConditionStock (combine_condition_mgr& conditionStore);
    ~CConditionStock() override;

    std::function<void (const st_condition& condition)> onConditionChosen;       // with its values
    std::function<void (const select_stock_combine_condition& combination)> onCombinationChosen;

    using Entries = std::map<juce::String, select_stock_combine_condition, KeyOrder>;
    const std::map<juce::String, Entries, KeyOrder>& getGroups() const { return groups; }
    static bool isCombinationGroup (const juce::String& key) { return withoutOrderNumber (key) == combinationGroup; }

    void showCombinations (const juce::String& savedCombination = {});           // after the store has changed
    TreeSelection getSelection() const;
    void restoreSelection (const TreeSelection& marked);

    bool keyPressed (const juce::KeyPress& key) override;
    void resized() override;

private:
    void build();
    void select (const juce::String& groupText, const juce::String& entryText = {}, bool isGroupOpen = true);
    const select_stock_combine_condition* findEntry (const CTreeListItem& item) const;
    void choose (const CTreeListItem& item);
    void showParameterBox (const st_condition& condition, const CTreeListItem& entry);
    void showMenu (const CTreeListItem& item);
    void removeCombination (const juce::String& name);
    void itemClicked (const juce::MouseEvent& event, CTreeListItem& item) override;
    void itemUnderMouseChanged() override;
    void timerCallback() override;

    combine_condition_mgr& store;
    std::map<juce::String, Entries, KeyOrder> groups;
    CTreeList tree;
    SafePointer<CFixDockCallOutBox> parameterCallOut;
    std::unique_ptr<CTipBar> tip;
};
