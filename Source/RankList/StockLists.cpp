#include "RankList/StockLists.h"

#include <dvex/lookups.h>

#include "QZ_Common/Securities.h"
#include "RankList/Blocks.h"
#include "RankList/SectorMenu.h"
#include "constants/ConstantText.h"
#include "constants/Tables.h"
#include "widgets/TabBars.h"

namespace
{
struct SectorTab { ConstantText id; v1::eBlockType type; };

constexpr SectorTab sectorTabs[] = { { "hangye", v1::eBlockType::industry }, { "gainian", v1::eBlockType::conceptBlock },
                                     { "diyu", v1::eBlockType::region } };
constexpr int tableTypesThatFollowTabs[] = { 2, 27 };    // lists of other types ignore clicks on their tabs
}

void StockListComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    showInitialBlock();
    if (tabBar != nullptr)
    {
        tabBar->reportsClicksOnCurrentTab = true;        // Such a click opens the menu of sectors again.
        showSectorOnTab();
        tabOfShownList = tabBar->getCurrentTabName();
    }
}

// The user has come back to a list that he had left on a sector. The tab for industries, concepts or regions has the name of this sector again.
void StockListComponent::showSectorOnTab()
{
    if (! isReopened())
        return;
    const auto shownBlock = findBlock (juce::String (model->getRequest().blockId));
    const juce::String code (shownBlock.code);
    const auto allSectorsOfThisKind = sectorListOfBlock (code);          // the block of all industries, for example
    const auto tabId = listKeyOfBlockId (allSectorsOfThisKind);          // "hangye" for industries
    if (tabId.isEmpty())                                 // The list shows a board, and no sector.
        return;
    tabBar->selectTabByName (tabId);
    tabBar->renameCurrentTab (juce::String (shownBlock.name));
    lastSectorOfTab[tabId] = code;
}

// The user has clicked on a tab. Those for industries, concepts and regions open a menu of these sectors. All others show the shares of a board.
void StockListComponent::tabChanged (const TabEvent& tab)
{
    const bool followsTabs = std::ranges::find (tableTypesThatFollowTabs, tableType) != std::end (tableTypesThatFollowTabs);
    if (! followsTabs || tab.id.isEmpty())
        return;

    const auto* tabOfSectors = findRow (sectorTabs, &SectorTab::id, tab.id);
    if (tabOfSectors != nullptr && isEscapePressed)
        return showSector (lastSectorOfTab[tab.id]);     // Escape leads back to the sector that was listed on this tab.
    if (tabOfSectors != nullptr)
        return openSectorMenu (tab, tabOfSectors->type);

    tab.bar.restoreTabTexts();                           // Another tab may still have the name of a sector.
    tabOfShownList = tab.id;
    setBlock (blockIdOfListKey (tab.id));
}

// Escape leads back to the former tab. tabChanged has to know this key: on a tab for sectors, a click would open a menu instead.
bool StockListComponent::keyPressed (const juce::KeyPress& key)
{
    if (key.getKeyCode() != juce::KeyPress::escapeKey)
        return CQuotationViewBase::keyPressed (key);     // This list may be deleted meanwhile, as Delete opens dialogs.
    const juce::ScopedValueSetter<bool> duringThisKey (isEscapePressed, true);
    return CQuotationViewBase::keyPressed (key);
}

void StockListComponent::openSectorMenu (const TabEvent& tab, v1::eBlockType type)
{
    std::vector<v1::stBlock> sectors;
    v1::QZdata_GetBlockInfoWithType (type, sectors);
    showSectorMenu (sectors, tab.bar.getTabScreenBounds (tab.index).getTopLeft(),
                    [self = SafePointer<StockListComponent> (this)] (const juce::String& code)
    {
        if (self != nullptr)
            self->showSector (code);
    });
}

// Lists the members of a sector, and writes its name on the current tab. An empty code: the user has closed the menu of sectors without a choice.
void StockListComponent::showSector (const juce::String& code)
{
    if (isShowing())
        getTable().getView().grabKeyboardFocus();        // The menu had the keyboard.
    if (code.isEmpty())
        return goBackToTabOfShownList();

    tabOfShownList = tabBar->getCurrentTabName();        // "hangye" for industries, whatever the user reads on the tab
    lastSectorOfTab[tabOfShownList] = code;
    tabBar->restoreTabTexts();
    tabBar->renameCurrentTab (findName (code));
    setBlock (code);
}

// The user has clicked on a tab for sectors, but chosen none from its menu. The tab of the shares that are listed is turned on again.
void StockListComponent::goBackToTabOfShownList()
{
    if (tabBar->getCurrentTabName() == tabOfShownList)
        return;
    tabBar->setListener (nullptr);                       // The tab needn't tell this list to show its shares.
    tabBar->selectPreviousTab();
    tabBar->setListener (this);
}

void StockListComponent::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::stockChosen))
        showLinkedStock (command.getText ("Code"), command.getText ("SourceLinkage"));
    else if (command.is (HubCommand::selectSector))
        showMembers (command.getText ("BlockPath"));
}

// Lists the members of an index or sector that another panel has chosen. What the page was opened with counts only if the settings name no list.
void StockListComponent::showLinkedStock (const juce::String& code, const juce::String&)
{
    const bool isChosenInPanel = ! isFromOpeningPage (lastCommand);
    const bool hasListFromSettings = ! model->getRequest().blockId.empty();
    if (isChosenInPanel || ! hasListFromSettings)
        showMembers (code);
}

// Lists the members of an index or sector, unless they are on show: then the list stays as the user sees it. Shares have no members.
void StockListComponent::showMembers (const juce::String& code)
{
    if (! showsBlock (code) && code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex())
        setBlock (code);
}

// Selects the index that another panel has chosen, or that the page was opened with. sourceList is the list in which the index was chosen. A page
// that the user comes back to stays on the index that he left selected.
void HuShenIndexComponent::showLinkedStock (const juce::String& code, const juce::String& sourceList)
{
    const bool isPageComingBack = isReopened() && isFromOpeningPage (lastCommand);
    if (isPageComingBack)
        return;
    if (sourceList.isNotEmpty())
    {
        const auto blockId = toBlockId (sourceList);
        setBlock (blockId, code);
        if (tabBar != nullptr)
            tabBar->selectTabByName (listKeyOfBlockId (blockId));
    }
    else if (model->rowOfCode (code.toStdString()) >= 0)
        selectStock (code);
}
