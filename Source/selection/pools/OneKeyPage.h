// 一箭三雕: combinations of signals, ready-made ones and the user's own, and the shares that meet the one on show.
#pragma once

#include "selection/PoolData.h"
#include "selection/ResultList.h"
#include "selection/pools/Combinations.h"
#include "shell/framework/Sidebar.h"

class CInputComponent;

class CYIJianSanDiao : public BaseComponent
{
public:
    explicit CYIJianSanDiao (const PanelContext& context);
    ~CYIJianSanDiao() override;

    void applyLayoutParams (const juce::var& settings) override;
    void reloadData() override;
    juce::var getPageState() const override;
    void showWarmPrompt (std::function<void()> onClick) override { list->showWarmPrompt (std::move (onClick)); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return list; }
    bool chooseEntry (const juce::String& id);           // false: the user has no right to it
    void showEntries();
    bool isUsable (const juce::String& id) const;
    bool canEntryToSelectArrive() const;
    void selectFirstUsableEntry();
    void showOrHideControls();
    static constexpr int noPastResults = -1;             // the user's own combinations have none
    int  findPastResultsNumber() const;                  // of the ready-made combination on show
    void requestShares();
    void confirm();
    void restoreDefault();

    // What the user does with his own combinations
    void saveCombination (const SelectStockChoices& wanted, const juce::String& name = {});      // name: typed already, but refused
    void showSavedCombination (const SelectStockChoices& saved, const juce::String& entry);
    void showGroupMenu (const juce::String& id);
    void renameCombination (const juce::String& key, const juce::String& name = {});
    void removeCombination (const Selector_Group& group);
    juce::String askForName (CInputComponent& input, const juce::String& title, const juce::String& typed);      // empty: cancelled

    std::shared_ptr<SelectStockGroupMgr> combinations = SelectStockGroupMgr::getShared();
    CSideBarComponentHorizontal sidebar;
    CSelectStockCondition conditions;
    InnerPanel listPanel { *this };
    CExtendSelectStockResult* list = nullptr;
    PoolData shares { Pool::signalCombination };
    SelectStockChoices shownConditions;                  // which the listed shares meet
    juce::String entryToSelect;                          // its shares are requested already, but the sidebar has yet to select it
    std::vector<CallbackHandle> callbacks;
};
