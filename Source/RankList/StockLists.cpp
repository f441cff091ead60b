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

// If the list shows the shares of a sector, writes the name of the sector on a tab, and makes this tab the current one.
// There is a tab for each kind of sector: industries, regions, and concepts such as a new technology.
void StockListComponent::showSectorOnTab()
{
    const auto sector = findBlock (getShownBlock());
    const juce::String code (sector.code);
    const auto tabId = findTabOfSector (code);
    if (tabId.isEmpty())
        return;

    // Only the text on the tab changes, not its id.
    tabBar->selectTabByName (tabId);
    tabBar->renameCurrentTab (juce::String (sector.name));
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

// Lists the shares of the sector that the user has chosen from the menu of a tab, and writes the sector's name on the
// tab. If he has closed the menu without a choice, `code` is empty, and the previous tab becomes the current one again.
void StockListComponent::showSector (const juce::String& code)
{
    takeKeyboardFromMenu();
    if (code.isEmpty())
        return undoTabClick();

    // The program knows each tab by a name that stays the same. The sector is remembered under this name.
    tabOfShownList = tabBar->getCurrentTabName();
    lastSectorOfTab[tabOfShownList] = code;

    // The text that the user reads on the tab becomes the name of the sector. All other tabs get their usual text.
    tabBar->restoreTabTexts();
    tabBar->renameCurrentTab (findName (code));
    setBlock (code);
}

// The user has clicked a tab that opens a menu, but chosen nothing from it.
// Goes back to the tab that was the current one before. Its shares are still listed.
void StockListComponent::undoTabClick()
{
    const bool isFormerTabCurrent = tabBar->getCurrentTabName() == tabOfShownList;
    if (isFormerTabCurrent)
        return;

    // With a listener, the tab bar would call tabChanged, which loads the shares again.
    tabBar->setListener (nullptr);
    tabBar->selectPreviousTab();
    tabBar->setListener (this);
}

// A security or a sector was chosen in another panel of the page, or the page opens with a security. "SourceLinkage" names
// the list in which the security was found.
void StockListComponent::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::stockChosen))
        showLinkedStock (command.getText ("Code"), command.getText ("SourceLinkage"));
    else if (command.is (HubCommand::selectSector))
        showMembers (command.getText ("BlockPath"));
}

// Called when a security was chosen elsewhere on the page. If it is an index or a sector, this list shows its members,
// which are the shares that it consists of.
void StockListComponent::showLinkedStock (const juce::String& code, const juce::String&)
{
    // When the page opens, it names a security itself. If this list has shares already, it keeps them then.
    const bool hasList = ! model->getRequest().blockId.empty();
    if (hasList && isPageOpening())
        return;

    // If the security is a single share, it has no members, and showMembers() does nothing.
    showMembers (code);
}

// Lists the members of an index or sector, unless they are on show: then the list stays as the user sees it. Shares have no members.
void StockListComponent::showMembers (const juce::String& code)
{
    if (! showsBlock (code) && code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex())
        setBlock (code);
}

// An index, such as that of a whole market, was chosen elsewhere on the page: this list selects the same index.
// `sourceList` names the list in which the index was found. It may be empty.
void HuShenIndexComponent::showLinkedStock (const juce::String& code, const juce::String& sourceList)
{
    // When the user comes back to the page, this list selects the index that he had selected here last time. The security
    // that the page names on opening doesn't change that.
    if (keepsFormerSelection())
        return;

    // Open the same list of indices here. If it isn't known, look for the index in the present list.
    if (sourceList.isNotEmpty())
    {
        setBlock (sourceList, code);
        selectTabOfList();
    }
    else if (model->rowOfCode (code.toStdString()) != noRow)
        selectStock (code);
}
