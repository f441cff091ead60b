#include "capital/RankingPage.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "RankList/ColumnTitles.h"
#include "RankList/GroupedLists.h"
#include "constants/Blocks.h"
#include "constants/Columns.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int gapHeight = 20;                            // between the lists
}

// A list of shares or sectors. Some of its columns show figures that no quote contains: the list gets them from findFigure.
RankingView::RankingView (const PanelContext& context) : CQuotationViewWithResult (context)
{
    model->valueProvider = [this] (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item)
    {
        const auto figure = findFigure (code, columnKey);
        if (figure)
            item.texts = { juce::String (*figure, 2) };  // without decimals, the toolkit keeps six digits
        return figure.has_value();
    };
}

// Empties the list, and remembers which block it has to show. The figures that give its order are still on their way.
void RankingView::emptyUntilRanked (const juce::String& blockId)
{
    auto next = model->getRequest();
    next.blockId = blockId.toStdString();
    CQuotationViewWithResult::setBlock ({});
    model->prepareRequest (next);
}

// Rows that are listed from now on are sorted by this field. Those on show stay where they are.
void RankingView::setOrderOfNextRows (int fieldId, bool descending)
{
    auto next = model->getRequest();
    next.sortField = fieldId;
    next.descending = descending;
    model->prepareRequest (next);
}

// Columns about money flows and margin trading are as wide as their long titles.
void RankingView::prepareTitles (std::vector<stTableColumn>& columns)
{
    constexpr int borderAndArrow = 24;
    CQuotationViewWithResult::prepareTitles (columns);
    const auto titleFont = makeYaHeiFont (17.0f);
    for (auto& column : columns)
    {
        const int category = columnCategoryOfKey (column.key);
        const bool hasLongTitle = category == fundFlowColumn || category == marginColumn || column.key == inflowOfPeriodColumn;
        if (hasLongTitle)
            column.width = std::max (column.width, getTextWidth (titleFont, column.title) + borderAndArrow);
    }
}

// The page hears that this list has got the keyboard.
void RankingView::focusOfChildComponentChanged (FocusChangeType cause)
{
    CQuotationViewWithResult::focusOfChildComponentChanged (cause);
    if (hasKeyboardFocus (true))
        onKeyboardFocus();
}

//======================================================================================================================
RankingPage::RankingPage (const PanelContext& context, PanelFactory::Maker make, Tables tableTypes)
    : BaseComponent (context), makeList (std::move (make)), tables (tableTypes) {}

// Makes both lists of the page: the sectors, and below them the shares of the chosen sector. Most tabs show only shares.
void RankingPage::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    makeListIn (sectorPanel, settings);
    makeListIn (sharePanel, settings);
    getSectorList().rowSelectedHook = [this] (const juce::String& code, const juce::String&) { sectorChosen (code); };
    showSelectionInPanelsLinkedTo (*this, getShareList());
    showLists (Lists::onlyShares);
    if (tabBar != nullptr)
        tabBar->reportsClicksOnCurrentTab = true;
    currentBlock = toBlockId (settings["defaultBlock"].toString());
}

// Makes the list of sectors or that of shares, in the panel for it.
void RankingPage::makeListIn (InnerPanel& panel, const juce::var& settings)
{
    const bool isForSectors = &panel == &sectorPanel;
    const auto listSettings = makeObject ({ { "sortTitleId", settings["sortTitleId"] },
                                            { "WarmPrompt", settings["WarmPrompt"] },
                                            { "columnIdStartScroll", settings.getProperty ("columnIdStartScroll", 3) },
                                            { "QuotationViewType", isForSectors ? tables.sectors : tables.shares } });
    panel.followsCommands = false;                       // this page tells its lists what to show
    panel.show ({ .componentName = getComponentName() + (isForSectors ? "_sectors" : "_stocks"), .groupName = getGroupName() },
                listSettings, makeList);

    auto& list = *static_cast<RankingView*> (panel.get());
    list.onNothingFound = [this] { showLists (Lists::none); };
    list.onKeyboardFocus = [this, isForSectors]
    {
        if (searchedCode.isEmpty())                      // during a search the shares get the keys, whatever the user prefers
            prefersSectors = isForSectors;
    };
}

// Whether a click on the tab of this block changes anything: it leads to another list, ends a search, or tries a failed list again.
bool RankingPage::needsNewLists (const juce::String& blockId) const
{
    const bool hasListFailed = getShareList().hasFailed() || (showsSectors() && getSectorList().hasFailed());
    return blockId != currentBlock || searchedCode.isNotEmpty() || hasListFailed;
}

// The user has clicked a tab, perhaps the one that is open already.
void RankingPage::tabChanged (const TabEvent& tab)
{
    const auto block = blockIdOfListKey (tab.id);
    if (block.isEmpty())
        return;
    if (needsNewLists (block))
        showTab (block);
    prefersSectors = true;                               // if the tab has sectors, arrow keys move in their list first
    if (hasKeyboardFocus (true))
        findInnermostMainPanel().grabKeyboardFocus();
}

// The list that gets the keys. During a search it is always that of the shares.
BaseComponent* RankingPage::getMainInnerPanel() const
{
    if (shownLists == Lists::none)
        return nullptr;
    const bool canChooseList = shownLists == Lists::both && searchedCode.isEmpty();
    return canChooseList && prefersSectors ? sectorPanel.get() : sharePanel.get();
}

void RankingPage::selectTab (const juce::String& blockId)
{
    currentBlock = blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (listKeyOfBlockId (blockId));
}

// Adds how the user left both lists, so that they look the same when he comes back to the page.
juce::var RankingPage::withListStates (juce::NamedValueSet pageState) const
{
    const auto sectors = getSectorList().getListState();
    const auto shares = getShareList().getListState();
    const bool isOnlyShareMarked = readText (shares, "Code").isNotEmpty() && readText (sectors, "Code").isEmpty();
    if (isOnlyShareMarked)                               // then its sector is marked, too, when the page opens again
        sectors.getDynamicObject()->setProperty ("Code", getSectorList().getStockCode());
    pageState.set ("Sectors", sectors);
    pageState.set ("Stocks", shares);
    pageState.set ("UsesSectors", prefersSectors);
    return makeObject (pageState);
}

void RankingPage::restoreListStates (const juce::var& pageState)
{
    getSectorList().restoreListState (pageState["Sectors"]);
    getShareList().restoreListState (pageState["Stocks"]);
    prefersSectors = readBool (pageState, "UsesSectors", true);
}

// Ends a search, and lists all members of the block. If they are sectors, the list of shares below stays empty until the user chooses one.
void RankingPage::showBlock (const juce::String& blockId)
{
    const bool wasKeyboardWithShares = getShareList().hasKeyboardFocus (true);
    searchedCode = {};
    isSearchForShare = false;
    currentBlock = blockId;
    if (currentBlock.isEmpty())
        return;
    if (showsSectors())
    {
        getShareList().showNothing();
        showLists (Lists::both);
        getSectorList().showAll (currentBlock);
    }
    else
    {
        showLists (Lists::onlyShares);
        getShareList().showAll (currentBlock);
    }
    if (wasKeyboardWithShares)                           // a search had given it to them; now it may be for the sectors again
        findInnermostMainPanel().grabKeyboardFocus();
}

// The lower list shows the shares of the sector that was chosen in the upper one. During a search for a share it shows only this share.
void RankingPage::sectorChosen (const juce::String& code)
{
    if (! isSearchForShare && code.isNotEmpty() && ! getShareList().showsBlock (code))
        getShareList().showAll (toBlockId (code), currentBlock);
}

// The user has searched for this share or sector.
void RankingPage::search (const juce::String& code, SearchIn scope)
{
    if (code.isEmpty())
        return;
    searchedCode = code;
    isSearchForShare = ! findSecurity (code).isIndex();
    if (! isSearchForShare)
        showFoundSector (code, scope);
    else if (showsSectors())
        showSectorsOfShare (code.toStdString());
    else
        showFoundShare (code.toStdString());
}

// Shows only this sector. Its shares follow when its row is chosen. If the sector belongs to another tab, that tab may be opened.
void RankingPage::showFoundSector (const juce::String& code, SearchIn scope)
{
    const auto listOfSector = sectorListOfBlock (code);
    const bool isOnThisTab = listOfSector == currentBlock;
    if (listOfSector.isEmpty() || (! isOnThisTab && scope == SearchIn::currentTab))
        return showLists (Lists::none);
    if (! isOnThisTab)
        selectTab (listOfSector);
    getShareList().showNothing();
    showLists (Lists::both);
    getSectorList().showFound ({ code.toStdString() }, listOfSector);
}

// Shows this share, and above it those sectors of the current tab to which the share belongs.
void RankingPage::showSectorsOfShare (const std::string& code)
{
    std::vector<v1::stBlock> allSectors;
    v1::QZdata_getRelationBlockWithObj (code, allSectors);
    std::vector<std::string> sectorsOnTab;
    for (const auto& sector : allSectors)
        if (sectorListOfBlock (juce::String (sector.code)) == currentBlock)
            sectorsOnTab.push_back (sector.code);
    if (sectorsOnTab.empty())
        return showLists (Lists::none);
    showLists (Lists::both);
    getSectorList().showFound (sectorsOnTab, currentBlock);
    getShareList().showFound ({ code }, AllSharesBlock);
}

// Shows only this share, if the list of the current tab has it.
void RankingPage::showFoundShare (const std::string& code)
{
    const auto members = findBlock (currentBlock).members;
    if (std::ranges::find (members, code) == members.end())
        return showLists (Lists::none);
    showLists (Lists::onlyShares);
    getShareList().showFound ({ code }, currentBlock);
}

//======================================================================================================================
void RankingPage::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);         // this shows both lists, even if only one is in use
    if (shouldBeVisible && sharePanel)
        showLists (shownLists);
}

// Shows both lists, only that of the shares, or none if a search has found nothing.
void RankingPage::showLists (Lists lists)
{
    const bool listsDisappear = lists == Lists::none && shownLists != Lists::none;
    shownLists = lists;
    if (listsDisappear)
        postOpenStockCommand ({ .sender = getComponentName() });                 // names no share: panels beside this page become empty, too
    sectorPanel->setVisible (isVisible() && lists == Lists::both);
    sharePanel->setVisible (isVisible() && lists != Lists::none);
    resized();
    repaint();
}

// Fills the gap between the lists. If a search has found nothing, there are no lists, and the page says so.
void RankingPage::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (shownLists == Lists::none)
    {
        auto lowerHalf = getLocalBounds().withTrimmedTop (getHeight() / 2);
        g.setColour (getSkinColour (skin::window::flat));
        g.setFont (makeYaHeiFont (20.0f));
        drawText (g, "暂无搜索结果"_s, lowerHalf.removeFromTop (30), juce::Justification::centred);
    }
    else if (shownLists == Lists::both)
    {
        g.setColour (getSkinColour (skin::pageTabs::strip));
        g.fillRect (0, sectorPanel->getBottom(), getWidth(), gapHeight);
    }
}

void RankingPage::resized()
{
    auto area = getLocalBounds();
    layOutTop (area.removeFromTop (getTopHeight()));
    if (tabBar != nullptr)
        tabBar->setBounds (tabBar->isAboveContent() ? area.removeFromTop (tabBar->height) : area.removeFromBottom (tabBar->height));

    if (! sectorPanel || ! sharePanel)                   // the lists aren't made yet
        return;
    if (shownLists == Lists::both)
    {
        sectorPanel.setBounds (area.removeFromTop ((area.getHeight() - gapHeight) / 2));
        area.removeFromTop (gapHeight);
    }
    sharePanel.setBounds (area);
}
