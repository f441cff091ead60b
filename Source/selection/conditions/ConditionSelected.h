// 已选条件: what a selection asks, the newest condition first, and how the conditions go together.
#pragma once

#include "selection/conditions/ConditionFrame.h"
#include "selection/conditions/Conditions.h"
#include "widgets/CallOutBox.h"
#include "widgets/Toggles.h"

class CSelectedListItem : public juce::Component         // a condition: its group with a cross, and what it says
{
public:
    CSelectedListItem (const st_condition& condition, juce::Colour textColour);
    ~CSelectedListItem() override;

    std::function<void()> onDelete;
    std::function<void (juce::Rectangle<int> screenArea)> onClick;

    void resized() override;
    void mouseEnter (const juce::MouseEvent&) override;  // also over its parts
    void mouseExit (const juce::MouseEvent&) override;

private:
    std::unique_ptr<COffButton> groupChip;
    CHvButton description;
};

class CConditionSelected : public CBaseConditionCom
{
public:
    CConditionSelected();
    ~CConditionSelected() override;

    const std::vector<st_condition>& getConditions() const { return conditions; }            // in the order in which they were added
    void addOrReplace (const st_condition& condition);   // replaces the one of its name
    void addList (const std::vector<st_condition>& added);
    void clear();

    bool isAllSatisfy() const { return allButton.getToggleState(); }
    bool isIncludeST() const { return stYesButton.getToggleState(); }
    void setOptions (bool includeST, bool allSatisfy);

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    void showConditions();
    void placeRows();
    void scrollTo (const juce::String& name);
    int getRowTop (const juce::String& name) const;
    void remove (const juce::String& name);
    void edit (const st_condition& condition, juce::Rectangle<int> descriptionOnScreen);

    std::vector<st_condition> conditions;
    std::vector<std::unique_ptr<CSelectedListItem>> rows;
    juce::Viewport viewport;
    juce::Component rowArea;

    juce::Label satisfyLabel, stLabel;
    CRadioButton allButton { 1001, true, "全部满足"_s }, anyButton { 1001, false, "任一满足"_s };
    CRadioButton stYesButton { 1002, false, "是"_s }, stNoButton { 1002, true, "否"_s };
    SafePointer<CFixDockCallOutBox> callOut;
};
