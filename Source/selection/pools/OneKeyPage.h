// 一箭三雕: combinations of signals, built-in ones and the user's own, and the shares that meet the selected combination.
#pragma once

#include "selection/ListPanel.h"
#include "selection/PoolData.h"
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
    void showWarmPrompt (std::function<void()> onClick) override { results->showWarmPrompt (std::move (onClick)); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return results; }
    void showMenuLater (const juce::String& id);
    void createConditions();
    void createShareList();
    void restoreState (const juce::var& state);
    void showEntries();
    void selectEntryOfLastVisit();
    bool mayComeLater (const juce::String& id) const;
    juce::String getShownEntry() const;
    void selectFirstUsableEntry();
    void selectEntry (const juce::String& id);
    void selectEntryAndKeepConditions (const juce::String& id);
    bool openEntry (const juce::String& id);
    void showMenuOnRightClick (const juce::MouseEvent& click);
    bool showIfUsable (const juce::String& selectedId);  // false: it is gone, or the user has no right to it
    bool isUsable (const juce::String& id) const;
    void showOrHideControls();
    void showSelectedCombination();
    void requestShares();
    void saveCombination (const SelectStockChoices& wanted, const juce::String& suggestedName = {});
    void sendToServer (const juce::String& name, const SelectStockChoices& wanted);
    void askForOtherName (const juce::String& refusedName, const SelectStockChoices& wanted, const juce::String& reason);
    void showRefusal (const juce::String& reason, const std::function<void()>& tryAgain);
    void showSavedCombination (const SelectStockChoices& saved, const juce::String& entry);
    void selectNewCombination (const juce::String& entry, const SelectStockChoices& itsConditions);
    bool hasCombinationWith (const SelectStockChoices& wanted) const;
    void showGroupMenu (const juce::String& id);
    void renameCombination (const juce::String& key, const juce::String& suggestedName = {});
    void removeCombination (const juce::String& key);
    juce::String askForName (CInputComponent& input, const juce::String& title); // empty: cancelled

    std::shared_ptr<SelectStockGroupMgr> combinations = SelectStockGroupMgr::getShared();
    CSideBarComponentHorizontal sidebar;
    CSelectStockCondition conditionPanel;
    InnerPanel listPanel { *this };
    CExtendSelectStockResult* results = nullptr;
    PoolData sharesFromServer { Pool::signalCombination };
    SelectStockChoices conditionsOfListedShares;         // the user may have chosen others since
    juce::String entryToSelectLater;                     // of the last visit: selected once the sidebar has it; empty from then on
    bool keepsConditions = false;                        // while an entry is selected whose conditions are shown already
    std::vector<CallbackHandle> subscriptions;
};
