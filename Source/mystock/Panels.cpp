#include "mystock/Panels.h"

#include "mystock/BatchOperation.h"
#include "mystock/ChooseGroup.h"
#include "mystock/Dialogs.h"
#include "mystock/GroupTabs.h"
#include "mystock/MyStockList.h"
#include "mystock/MyStockManager.h"
#include "mystock/SearchHistory.h"
#include "mystock/StockImport.h"

void registerMyStockPanels (PanelFactory& factory)
{
    connectWatchLists();
    factory.add<MyStockComponent> ("MyStockList");
}

// Offers the watch lists to all other panels, which know nothing of this folder.
void connectWatchLists()
{
    auto& lists = getWatchLists();
    const auto manager = [] { return CMyStockMgr::getInstance(); };
    lists.getGroups = [manager]
    {
        std::vector<GroupName> names;
        for (const auto& group : manager()->getGroups())
            names.push_back (group.name);
        return names;
    };
    lists.getGroupStocks = [manager] (const GroupName& group) { return manager()->getGroupStocks (group); };
    lists.isMyStock = [manager] (const juce::String& code) { return manager()->isMyStock (code); };
    lists.isInGroup = [manager] (const juce::String& code, const GroupName& group) { return manager()->isInGroup (code, group); };
    // For a single code, the answer also tells whether the group had it before.
    lists.addStocks = [manager] (const juce::StringArray& codes, const GroupName& group)
    {
        return codes.size() == 1 ? manager()->addStock (codes[0], group) : manager()->addStocks (codes, group);
    };
    lists.removeStocks = [manager] (const juce::StringArray& codes, const GroupName& group)
    {
        return codes.size() == 1 ? manager()->removeStock (codes[0], group) : manager()->removeStocks (codes, group);
    };

    constexpr bool includeDefault = true;                // 自选股, which can be chosen, but not renamed or deleted
    lists.manageGroups = [] { ChooseBlockPanel::getInstance()->showPanel (! includeDefault); };
    lists.chooseGroup = []
    {
        auto* panel = ChooseBlockPanel::getInstance();
        return panel->showPanel (includeDefault) ? panel->getSelectedGroupName() : GroupName();
    };
    lists.openBatchOperation = [] (const juce::StringArray& codes, const juce::StringArray& selected, const GroupName& group)
    {
        auto* panel = BatchOperationPanel::getInstance();
        panel->setStocks (codes, selected, group);
        const bool canRemove = group.text.isNotEmpty();  // the codes are from a group, not from another list
        panel->showPanel (canRemove);
    };
    lists.showAddStockDialog = showAddStockDialog;
    lists.showStockSelectDialog = showStockSelectDialog;
    lists.showHistoryRiseFallDialog = showHistoryRiseFallDialog;
    lists.makeTabBar = [] (TabBarListener* listener, bool withAddButton)
    {
        return std::make_unique<CMyStockTabBarComponent> (listener, withAddButton);
    };
}

// At the end of the program, after all panels are gone.
void closeWatchLists()
{
    StockImport::deleteInstance();
    BatchOperationPanel::deleteInstance();
    ChooseBlockPanel::deleteInstance();
    KeyboardSpiritHistory::deleteInstance();
    CMyStockMgr::deleteInstance();
}
