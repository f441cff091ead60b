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
    void groupsChanged();
    bool isUsable (const juce::String& id) const;
    bool isStillAwaited() const;
    void selectUsable();                                 // the first entry that may be used
    void showContent();
    int  findHistoryGroup() const;                       // of the ready-made combination on show; -1: it is the user's own
    void request();
    void confirm();
    void restoreDefault();

    // What the user does with his own combinations
    void saveCombination (const SelectStockChoices& wanted, const juce::String& name = {});      // name: typed already, but refused
    void showGroupMenu (const juce::String& id);
    void renameCombination (const juce::String& key, const juce::String& name = {});
    void removeCombination (const Selector_Group& group);
    juce::String askForName (CInputComponent& input, const juce::String& title, const juce::String& typed);      // empty: cancelled

    std::shared_ptr<SelectStockGroupMgr> groups = SelectStockGroupMgr::getShared();
    CSideBarComponentHorizontal sidebar;
    CSelectStockCondition conditions;
    InnerPanel listPanel { *this };
    CExtendSelectStockResult* list = nullptr;
    PoolData data { Pool::oneKey };
    SelectStockChoices used;                             // by the pool on show
    juce::String awaitedEntry;                           // the entry that was on when the page was left, until its combination has been read
    std::vector<CallbackHandle> callbacks;
};
