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
constexpr int tableTypesWithTabs[] = { 2, 27 };          // lists of other types ignore clicks on their tabs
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

// A list that the user left on a sector comes back with the sector's name on its tab: industries, concepts or regions.
void StockListComponent::showSectorOnTab()
{
    v1::stBlock block;
    if (! isReopened() || ! v1::QZdata_GetBlockInfo (model->getBlock().blockId, block))
        return;
    const bool isSector = block.code.starts_with ("QZ");
    const auto listOfSector = isSector ? sectorListOfBlock (juce::String (block.code)) : juce::String();
    for (const auto& [tabId, type] : sectorTabs)
        if (listOfSector == blockIdOfListKey (tabId))
        {
            tabBar->selectTabByName (tabId);
            tabBar->renameCurrentTab (juce::String (block.name));
            lastSectorOfTab[tabId] = juce::String (block.code);
        }
}

// The tabs for industries, concepts and regions open a menu of these sectors. All others show the shares of their board.
void StockListComponent::tabChanged (const TabEvent& tab)
{
    const bool hasTabs = std::ranges::find (tableTypesWithTabs, tableType) != std::end (tableTypesWithTabs);
    if (tab.id.isEmpty() || ! hasTabs)
        return;

    const bool hasSectorMenu = findRow (sectorTabs, &SectorTab::id, tab.id) != nullptr;
    if (hasSectorMenu && returnsToFormerTab)
        return showSector (lastSectorOfTab[tab.id]);
    if (hasSectorMenu)
        return openSectorMenu (tab);

    tab.bar.restoreTabTexts();
    tabOfList = tab.id;
    setBlock (blockIdOfListKey (tab.id));
}

// Escape leads back to the former tab. If it stands for a sector, that one is listed again, and its menu stays closed.
bool StockListComponent::keyPressed (const juce::KeyPress& key)
{
    if (key.getKeyCode() != juce::KeyPress::escapeKey)
        return CQuotationViewBase::keyPressed (key);
    const juce::ScopedValueSetter<bool> duringThisKey (returnsToFormerTab, true);
    return CQuotationViewBase::keyPressed (key);
}

void StockListComponent::openSectorMenu (const TabEvent& tab)
{
    std::vector<v1::stBlock> blocks;
    v1::QZdata_GetBlockInfoWithType (findRow (sectorTabs, &SectorTab::id, tab.id)->type, blocks);
    showSectorMenu (blocks, tab.bar.getTabScreenBounds (tab.index).getTopLeft(),
                    [self = SafePointer<StockListComponent> (this)] (const juce::String& code)
    {
        if (self != nullptr)
            self->showSector (code);
    });
}

// Lists the members of a sector, whose name its tab gets. Without a code, the user has closed the menu of sectors and chosen none.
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
    if (command.getFunctionNo() == HubCommand::stockChosen)
        showLinkedStock (command.getText ("Code"), command.getText ("SourceLinkage"));
    else if (command.getFunctionNo() == HubCommand::selectSector)
        showMembers (command.getText ("BlockPath"));
}

// Another panel has chosen an index or a sector: its members are listed. What the page was opened with doesn't replace the list that its
// settings ask for.
void StockListComponent::showLinkedStock (const juce::String& code, const juce::String&)
{
    const bool hasListOfSettings = ! model->getBlock().blockId.empty();
    if (! isFromOpeningPage (lastCommand) || ! hasListOfSettings)
        showMembers (code);
}

// Lists the members of an index or sector, unless they are on show: then the list stays as the user sees it. Shares have no members.
void StockListComponent::showMembers (const juce::String& code)
{
    if (! showsBlock (code) && code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex())
        setBlock (code);
}

// Selects the index that was chosen elsewhere on the page, in the list that it was chosen from.
void HuShenIndexComponent::showLinkedStock (const juce::String& code, const juce::String& sourceBlock)
{
    const bool isAsUserLeftIt = isReopened() && isFromOpeningPage (lastCommand);
    if (isAsUserLeftIt)
        return;
    if (sourceBlock.isNotEmpty())
    {
        setBlock (sourceBlock, code);
        if (tabBar != nullptr)
            tabBar->selectTabByName (listKeyOfBlockId (findBlockId (sourceBlock)));
    }
    else if (model->rowOfCode (code.toStdString()) >= 0)
        selectStock (code);
}
