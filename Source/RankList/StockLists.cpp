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
bool followsTabs (int tableType) { return std::ranges::find (tableTypesThatFollowTabs, tableType) != std::end (tableTypesThatFollowTabs); }
}

void StockListComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    showInitialBlock();
    if (tabBar != nullptr)
    {
        tabBar->reportsClicksOnCurrentTab = true;        // Such a click opens the menu of sectors again.
        if (isReopened())
            showSectorOnTab();
        tabOfShownList = tabBar->getCurrentTabName();
    }
}

// Writes the name of the listed sector on the tab for its kind: industries, concepts or regions.
void StockListComponent::showSectorOnTab()
{
    const auto sector = findBlock (juce::String (model->getRequest().blockId));
    const juce::String code (sector.code);
    const auto tabId = listKeyOfBlockId (sectorListOfBlock (code));
    const bool isSector = tabId.isNotEmpty();
    if (! isSector)
        return;
    tabBar->selectTabByName (tabId);
    tabBar->renameCurrentTab (juce::String (sector.name));
    lastSectorOfTab[tabId] = code;
}

// Lists the shares that belong to a tab. Some tabs let the user choose a sector first.
void StockListComponent::tabChanged (const TabEvent& tab)
{
    if (! followsTabs (tableType) || tab.id.isEmpty())
        return;
    if (const auto* sectorTab = findRow (sectorTabs, &SectorTab::id, tab.id))
        return sectorTabChosen (tab, sectorTab->type);
    tab.bar.restoreTabTexts();
    tabOfShownList = tab.id;
    setBlock (blockIdOfListKey (tab.id));
}

// Opens a menu of sectors, or lists the former sector again if the user goes back to this tab.
void StockListComponent::sectorTabChosen (const TabEvent& tab, v1::eBlockType type)
{
    if (isGoingBack)
        showSector (lastSectorOfTab[tab.id]);
    else
        openSectorMenu (tab, type);
}

bool StockListComponent::selectPreviousTab()
{
    const juce::ScopedValueSetter<bool> duringThisCall (isGoingBack, true);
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

// Lists the members of a sector, and writes its name on the current tab. An empty code: the user has closed the menu of sectors without a choice.
void StockListComponent::showSector (const juce::String& code)
{
    if (isShowing())
        getTable().getView().grabKeyboardFocus();        // The menu had the keyboard.
    if (code.isEmpty())
        return undoTabClick();
    tabOfShownList = tabBar->getCurrentTabName();        // "hangye" for industries, whatever the user reads on the tab
    lastSectorOfTab[tabOfShownList] = code;
    tabBar->restoreTabTexts();
    tabBar->renameCurrentTab (findName (code));
    setBlock (code);
}

// Goes back to the former tab if the user has chosen no sector from a menu. The shares of that tab are still listed, so they needn't load again.
void StockListComponent::undoTabClick()
{
    const bool wasOtherTabClicked = tabBar->getCurrentTabName() != tabOfShownList;
    if (! wasOtherTabClicked)
        return;
    tabBar->setListener (nullptr);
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

// Lists the members of an index or sector that was chosen on the page.
void StockListComponent::showLinkedStock (const juce::String& code, const juce::String&)
{
    const bool hasList = ! model->getRequest().blockId.empty();
    const bool keepsList = hasList && isFromOpeningPage (lastCommand);
    if (! keepsList)
        showMembers (code);
}

// Lists the members of an index or sector, unless they are on show: then the list stays as the user sees it. Shares have no members.
void StockListComponent::showMembers (const juce::String& code)
{
    if (! showsBlock (code) && code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex())
        setBlock (code);
}

// Selects the index that the user has chosen in another list. If he only comes back to the page, the index that he left selected stays.
void HuShenIndexComponent::showLinkedStock (const juce::String& code, const juce::String& sourceList)
{
    const bool isPageComingBack = isReopened() && isFromOpeningPage (lastCommand);
    if (isPageComingBack)
        return;
    if (sourceList.isNotEmpty())
        openList (sourceList, code);
    else if (model->rowOfCode (code.toStdString()) >= 0)
        selectStock (code);
}

void HuShenIndexComponent::openList (const juce::String& name, const juce::String& codeToSelect)
{
    const auto blockId = toBlockId (name);
    setBlock (blockId, codeToSelect);
    if (tabBar != nullptr)
        tabBar->selectTabByName (listKeyOfBlockId (blockId));
}
