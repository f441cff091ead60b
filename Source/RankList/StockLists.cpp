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
        tabBar->reportsClicksOnCurrentTab = true;        // opens the sector menu again
        showSectorOnTab();
        tabOfList = tabBar->getCurrentTabName();
    }
}

// The user has come back to a list that he had left on a sector: the tab for industries, concepts or regions has the sector's name again.
void StockListComponent::showSectorOnTab()
{
    v1::stBlock block;
    if (! isReopened() || ! v1::QZdata_GetBlockInfo (model->getRequest().blockId, block))
        return;
    const juce::String code (block.code);
    const auto tabId = listKeyOfBlockId (sectorListOfBlock (code));
    if (tabId.isEmpty())                                 // the block is a board or an index
        return;
    tabBar->selectTabByName (tabId);
    tabBar->renameCurrentTab (juce::String (block.name));
    lastSectorOfTab[tabId] = code;
}

// The user has clicked on a tab. Those for industries, concepts and regions open a menu of these sectors. All others show the shares of a board.
void StockListComponent::tabChanged (const TabEvent& tab)
{
    const bool followsTabs = std::ranges::find (tableTypesThatFollowTabs, tableType) != std::end (tableTypesThatFollowTabs);
    if (! followsTabs || tab.id.isEmpty())
        return;

    const auto* tabOfSectors = findRow (sectorTabs, &SectorTab::id, tab.id);
    if (tabOfSectors != nullptr && returnsToFormerTab)
        return showSector (lastSectorOfTab[tab.id]);     // Escape was pressed: the sector is wanted that was listed there
    if (tabOfSectors != nullptr)
        return openSectorMenu (tab, tabOfSectors->type);

    tab.bar.restoreTabTexts();                           // a tab may still have the name of a sector
    tabOfList = tab.id;
    setBlock (blockIdOfListKey (tab.id));
}

// Escape leads back to the former tab. If this tab has the name of a sector, the sector is listed again, and no menu opens.
bool StockListComponent::keyPressed (const juce::KeyPress& key)
{
    if (key.getKeyCode() != juce::KeyPress::escapeKey)
        return CQuotationViewBase::keyPressed (key);
    const juce::ScopedValueSetter<bool> duringThisKey (returnsToFormerTab, true);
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

// Lists the members of a sector, and writes its name on the current tab. Without a code, the user has closed the menu of sectors and chosen none.
void StockListComponent::showSector (const juce::String& code)
{
    if (isShowing())
        getTable().getView().grabKeyboardFocus();
    if (tabBar == nullptr)
        return;
    if (code.isEmpty())
        return selectTabOfList();

    tabBar->restoreTabTexts();
    tabBar->renameCurrentTab (findName (code));
    tabOfList = tabBar->getCurrentTabName();
    lastSectorOfTab[tabOfList] = code;
    setBlock (code);
}

// The click that opened a menu of sectors has selected its tab. As long as no sector is chosen, the list still belongs to the former one.
void StockListComponent::selectTabOfList()
{
    if (tabBar->getCurrentTabName() == tabOfList)
        return;
    tabBar->setListener (nullptr);                       // the list is there already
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

// Lists the members of an index or sector that another panel has chosen. What the page was opened with doesn't replace the list of its settings.
void StockListComponent::showLinkedStock (const juce::String& code, const juce::String&)
{
    const bool isChosenInPanel = ! isFromOpeningPage (lastCommand);
    const bool hasListOfSettings = ! model->getRequest().blockId.empty();
    if (isChosenInPanel || ! hasListOfSettings)
        showMembers (code);
}

// Lists the members of an index or sector, unless they are on show: then the list stays as the user sees it. Shares have no members.
void StockListComponent::showMembers (const juce::String& code)
{
    if (! showsBlock (code) && code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex())
        setBlock (code);
}

// Selects the index that another panel has chosen, or that the page was opened with. sourceList is the list of indices where it was chosen.
void HuShenIndexComponent::showLinkedStock (const juce::String& code, const juce::String& sourceList)
{
    const bool isAsUserLeftIt = isReopened() && isFromOpeningPage (lastCommand);
    if (isAsUserLeftIt)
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
