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
constexpr int stockTableTypes[] = { 2, 27 };             // lists of other types ignore their tabs
}

void StockListComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    showInitialBlock();
    if (tabBar != nullptr)
    {
        tabBar->reportsClicksOnCurrentTab = true;        // opens the sector menu again
        showSectorOnTab();
        shownTab = tabBar->getCurrentTabName();
    }
}

// A page that was left on a sector comes back with the sector's name on its tab.
void StockListComponent::showSectorOnTab()
{
    v1::stBlock block;
    if (! isReopened() || ! v1::QZdata_GetBlockInfo (model->getBlock().blockId, block))
        return;
    for (const auto& [id, type] : sectorTabs)
        if (block.code.starts_with ("QZ") && sectorListOfBlock (juce::String (block.code)) == blockIdOfListKey (id))
        {
            tabBar->selectTabByName (id);
            tabBar->renameCurrentTab (juce::String (block.name));
            sectors[id] = juce::String (block.code);
        }
}

void StockListComponent::tabChanged (const TabEvent& tab)
{
    if (tab.id.isEmpty() || std::ranges::find (stockTableTypes, tableType) == std::end (stockTableTypes))
        return;
    if (findRow (sectorTabs, &SectorTab::id, tab.id) != nullptr)
        return goesBack ? showSector (sectors[tab.id]) : openSectorMenu (tab);

    tab.bar.restoreTabTexts();
    shownTab = tab.id;
    setBlock (blockIdOfListKey (tab.id));
}

// Escape leads back to the former tab, where the sector is shown again and not its menu.
bool StockListComponent::keyPressed (const juce::KeyPress& key)
{
    if (key.getKeyCode() != juce::KeyPress::escapeKey)
        return CQuotationViewBase::keyPressed (key);
    const juce::ScopedValueSetter<bool> back (goesBack, true);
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

void StockListComponent::showSector (const juce::String& code)
{
    if (isShowing())
        getTable().getView().grabKeyboardFocus();
    if (tabBar == nullptr)
        return;
    if (code.isEmpty())
    {
        if (tabBar->getCurrentTabName() != shownTab)     // nothing chosen: the list still belongs to the former tab
        {
            tabBar->setListener (nullptr);
            tabBar->selectPreviousTab();
            tabBar->setListener (this);
        }
        return;
    }

    tabBar->restoreTabTexts();
    tabBar->renameCurrentTab (findName (code));
    shownTab = tabBar->getCurrentTabName();
    sectors[shownTab] = code;
    setBlock (code);
}

void StockListComponent::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() == HubCommand::stockChosen)
        showLinkedStock (command.getText ("Code"), command.getText ("SourceLinkage"));
    else if (command.getFunctionNo() == HubCommand::selectSector)
        showMembers (command.getText ("BlockPath"));
}

void StockListComponent::showLinkedStock (const juce::String& code, const juce::String&)
{
    // The page's own security, told when it opens, must not replace the list that the page asks for.
    if (lastCommand.getSender().isNotEmpty() || model->getBlock().blockId.empty())
        showMembers (code);
}

void StockListComponent::showMembers (const juce::String& code)
{
    // A page that comes back names the index on show once more: the list stays where it was left.
    if (! showsBlock (code) && code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex())
        setBlock (code);
}

void HuShenIndexComponent::showLinkedStock (const juce::String& code, const juce::String& sourceLinkage)
{
    if (isReopened() && lastCommand.getSender().isEmpty())
        return;                                          // what the page was opened with, told once more when it comes back
    if (sourceLinkage.isNotEmpty())
    {
        setBlock (sourceLinkage, code);
        if (tabBar != nullptr)
            tabBar->selectTabByName (listKeyOfBlockId (findBlockId (sourceLinkage)));
    }
    else if (model->rowOfCode (code.toStdString()) >= 0)
        selectStock (code);
}
