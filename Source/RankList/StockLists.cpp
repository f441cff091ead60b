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
bool reactsToTabs (int tableType) { return tableType == 2 || tableType == 27; }          // lists of other types ignore clicks on their tabs
juce::String findTabOfSector (const juce::String& code) { return listKeyOfBlockId (sectorListOfBlock (code)); }
juce::String findBlockOfTab (const juce::String& tabId) { return blockIdOfListKey (tabId); }
void removeSectorNames (CTabBarComponent& tabs) { tabs.restoreTabTexts(); }
}

// Shows the list that the page file names, or the one that the user saw last on this page.
void StockListComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    showInitialList();
    if (tabBar != nullptr)
        prepareTabs();
}

// Prepares the tabs above the list. A click on some of them opens a menu of sectors, also when the tab is the current one.
void StockListComponent::prepareTabs()
{
    tabBar->reportsClicksOnCurrentTab = true;
    if (isReopened())
        showSectorOnTab();                               // the sector whose shares the user saw when he left the page
    tabOfShownList = tabBar->getCurrentTabName();
}

// Writes the name of the listed sector on the tab for its kind: industries, concepts or regions.
void StockListComponent::showSectorOnTab()
{
    const auto sector = findBlock (getShownBlock());
    const juce::String code (sector.code);
    const auto tabId = findTabOfSector (code);           // stays the same, whatever the user reads on the tab
    if (tabId.isEmpty())
        return;
    tabBar->selectTabByName (tabId);
    tabBar->renameCurrentTab (juce::String (sector.name));   // changes only the text that the user reads
    lastSectorOfTab[tabId] = code;
}

// Lists the shares that belong to the clicked tab. On some tabs, the user chooses a sector first.
void StockListComponent::tabChanged (const TabEvent& tab)
{
    if (! reactsToTabs (tableType) || tab.id.isEmpty())
        return;
    if (const auto* sectorTab = findRow (sectorTabs, &SectorTab::id, tab.id))
        return sectorTabChosen (tab, sectorTab->type);
    removeSectorNames (tab.bar);                         // The former tab may bear the name of the sector that the user chose there.
    tabOfShownList = tab.id;
    setBlock (findBlockOfTab (tab.id));
}

// Lets the user choose a sector from a menu. If he only goes back to this tab, its last sector is listed again.
void StockListComponent::sectorTabChosen (const TabEvent& tab, v1::eBlockType type)
{
    if (isGoingBackToTab)
        showSector (lastSectorOfTab[tab.id]);
    else
        openSectorMenu (tab, type);
}

bool StockListComponent::selectPreviousTab()
{
    const juce::ScopedValueSetter<bool> duringThisCall (isGoingBackToTab, true);
    return CQuotationViewBase::selectPreviousTab();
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

// Lists the members of a sector, and writes its name on the current tab. If no sector was chosen, the user comes back to the tab before.
void StockListComponent::showSector (const juce::String& code)
{
    takeKeyboardFromMenu();
    if (code.isEmpty())
        return undoTabClick();
    tabOfShownList = tabBar->getCurrentTabName();        // This name is fixed, unlike the text that the user reads on the tab.
    lastSectorOfTab[tabOfShownList] = code;
    tabBar->restoreTabTexts();
    tabBar->renameCurrentTab (findName (code));          // changes only the text
    setBlock (code);
}

// The user has clicked a tab, but chosen no sector there: goes back to the former tab, whose shares are still listed.
void StockListComponent::undoTabClick()
{
    const bool isFormerTabCurrent = tabBar->getCurrentTabName() == tabOfShownList;
    if (isFormerTabCurrent)
        return;
    tabBar->setListener (nullptr);                       // Otherwise the tab bar would call tabChanged, which loads the shares again.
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

// Lists the members of an index or sector that was chosen on the page. While the page opens, a list that is there already stays.
void StockListComponent::showLinkedStock (const juce::String& code, const juce::String&)
{
    const bool hasList = ! model->getRequest().blockId.empty();
    if (hasList && isPageOpening())
        return;
    showMembers (code);
}

// Lists the members of an index or sector, unless they are on show: then the list stays as the user sees it. Shares have no members.
void StockListComponent::showMembers (const juce::String& code)
{
    if (! showsBlock (code) && code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex())
        setBlock (code);
}

// Selects an index that was chosen in another panel of the page, and opens the list of indices that contains it.
void HuShenIndexComponent::showLinkedStock (const juce::String& code, const juce::String& sourceList)
{
    if (keepsFormerSelection())                          // The page is just being opened again, and looks as the user left it.
        return;
    if (sourceList.isNotEmpty())
    {
        setBlock (sourceList, code);                     // lists what sourceList contains, and selects the index
        selectTabOfList();
    }
    else if (model->rowOfCode (code.toStdString()) != noRow)
        selectStock (code);
}
