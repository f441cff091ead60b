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

bool isSector (const juce::String& code) { return findSecurity (code).isIndex(); }             // sectors are quoted like indices
}

// A list of shares or sectors. Some columns show figures that quotes don't contain: each kind of list finds these figures itself.
RankingView::RankingView (const PanelContext& context) : CQuotationViewWithResult (context)
{
    model->valueProvider = [this] (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& cell)
    {
        const auto figure = findFigure (code, columnKey);
        if (figure)
            cell.texts = { juce::String (*figure, 2) };
        return figure.has_value();
    };
}

// Empties the list while the figures by which it will be ranked are on their way. Meanwhile, the model keeps the block that the list will show.
void RankingView::emptyUntilFiguresArrive (const juce::String& blockId)
{
    auto requestForLater = model->getRequest();
    requestForLater.blockId = blockId.toStdString();
    setBlock ({});
    model->prepareRequest (requestForLater);
}

// New rows will be sorted by this field. The rows on show stay where they are.
void RankingView::sortNewRowsBy (int fieldId, bool descending)
{
    auto requestForLater = model->getRequest();
    requestForLater.sortField = fieldId;
    requestForLater.descending = descending;
    model->prepareRequest (requestForLater);
}

// The library sorts only whole blocks. So what the list picks from this block is sorted like all shares, or like all sectors of their kind.
void RankingView::sortLikeMembersOf (const juce::String& blockId)
{
    sortLikeBlock (isSectorListBlock (blockId) ? blockId : juce::String (AllSharesBlock));
}

// Makes the columns about money flows and margin trading wide enough for their long titles.
void RankingView::prepareTitles (std::vector<stTableColumn>& columns)
{
    constexpr int borderAndSortArrow = 24;
    CQuotationViewWithResult::prepareTitles (columns);
    const auto titleFont = makeYaHeiFont (17.0f);
    for (auto& column : columns)
    {
        const int category = columnCategoryOfKey (column.key);
        const bool isAboutMoneyFlows = category == fundFlowColumn || column.key == inflowOfPeriodColumn;
        if (isAboutMoneyFlows || category == marginColumn)
            column.width = std::max (column.width, getTextWidth (titleFont, column.title) + borderAndSortArrow);
    }
}

// Tells the page when the user begins to work in this list.
void RankingView::focusOfChildComponentChanged (FocusChangeType cause)
{
    CQuotationViewWithResult::focusOfChildComponentChanged (cause);
    if (hasKeyboardFocus (true))
        onKeyboardFocus();
}

//======================================================================================================================
RankingPage::RankingPage (const PanelContext& context, PanelFactory::Maker maker, ColumnSets sets)
    : BaseComponent (context), listMaker (std::move (maker)), columnSets (sets) {}

// Makes both lists of the page: the sectors, and below them the shares of the chosen sector. Most tabs show only shares.
void RankingPage::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    makeListIn (sectorPanel, "_sectors", columnSets.ofSectors, settings);
    makeListIn (sharePanel, "_stocks", columnSets.ofShares, settings);
    getSectorList().rowSelectedHook = [this] (const juce::String& code, const juce::String&) { sectorChosen (code); };
    showSelectionInPanelsLinkedTo (*this, getShareList());
    showLists (Lists::onlyShares);
    if (tabBar != nullptr)
        tabBar->reportsClicksOnCurrentTab = true;        // Such a click ends a search.
    currentBlock = toBlockId (settings["defaultBlock"].toString());
}

// Makes the list of sectors or that of shares.
void RankingPage::makeListIn (InnerPanel& panel, const juce::String& nameEnding, int columnSet, const juce::var& pageSettings)
{
    const auto listSettings = makeObject ({ { "sortTitleId", pageSettings["sortTitleId"] },
                                            { "WarmPrompt", pageSettings["WarmPrompt"] },
                                            { "columnIdStartScroll", pageSettings.getProperty ("columnIdStartScroll", 3) },
                                            { "QuotationViewType", columnSet } });
    panel.followsCommands = false;                       // The page tells its lists what to show.
    panel.show ({ .componentName = getComponentName() + nameEnding, .groupName = getGroupName() }, listSettings, listMaker);

    auto& list = *static_cast<RankingView*> (panel.get());
    list.onNothingFound = [this] { showLists (Lists::none); };
    list.onKeyboardFocus = [this]
    {
        if (searchedCode.isEmpty())                      // A search doesn't change where the user works afterwards.
            userWorksInSectors = getSectorList().hasKeyboardFocus (true);
    };
}

// The user has clicked a tab. A click on the current tab ends a search, or asks again for a list that could not be had.
void RankingPage::tabChanged (const TabEvent& tab)
{
    const auto blockOfTab = blockIdOfListKey (tab.id);
    if (blockOfTab.isEmpty())
        return;

    const bool isOtherTab = blockOfTab != currentBlock;
    const bool isSearching = searchedCode.isNotEmpty();
    const bool hasListFailed = getShareList().hasFailed() || (tabHasSectors() && getSectorList().hasFailed());
    if (isOtherTab || isSearching || hasListFailed)
        showTab (blockOfTab);
    userWorksInSectors = true;                           // A tab begins with its sectors, if it has any.
    if (hasKeyboardFocus (true))
        findInnermostMainPanel().grabKeyboardFocus();
}

// The list that the user's keys are for. During a search, this is always the list of shares.
BaseComponent* RankingPage::getMainInnerPanel() const
{
    if (shownLists == Lists::none)
        return nullptr;
    const bool areKeysForSectors = shownLists == Lists::both && searchedCode.isEmpty() && userWorksInSectors;
    return areKeysForSectors ? sectorPanel.get() : sharePanel.get();
}

// Marks the tab of this block. The lists stay as they are.
void RankingPage::selectTab (const juce::String& blockId)
{
    currentBlock = blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (listKeyOfBlockId (blockId));
}

// Adds the order, place and selected row of both lists, and in which list the user works. So they look the same when he comes back to the page.
juce::var RankingPage::withListStates (juce::NamedValueSet pageState) const
{
    const auto stateOfSectors = getSectorList().getListState();
    const auto stateOfShares = getShareList().getListState();

    // A list keeps only what the user has selected himself. But a share that he has selected is listed again only if its sector is selected, too.
    const bool isShareKept = readText (stateOfShares, "Code").isNotEmpty();
    const bool isSectorKept = readText (stateOfSectors, "Code").isNotEmpty();
    if (isShareKept && ! isSectorKept)
        stateOfSectors.getDynamicObject()->setProperty ("Code", getSectorList().getStockCode());
    pageState.set ("Sectors", stateOfSectors);
    pageState.set ("Stocks", stateOfShares);
    pageState.set ("UsesSectors", userWorksInSectors);
    return makeObject (pageState);
}

void RankingPage::restoreListStates (const juce::var& pageState)
{
    getSectorList().restoreListState (pageState["Sectors"]);
    getShareList().restoreListState (pageState["Stocks"]);
    userWorksInSectors = readBool (pageState, "UsesSectors", true);
}

// Ends a search, and lists all members of the block. If these are sectors, the list selects the first one, and its shares follow below.
void RankingPage::showBlock (const juce::String& blockId)
{
    const bool wereKeysForShares = getShareList().hasKeyboardFocus (true);
    searchedCode = {};
    currentBlock = blockId;
    if (currentBlock.isEmpty())
        return;
    if (tabHasSectors())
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

    // A search gives the keyboard to the shares. Now it may be for the sectors again.
    if (wereKeysForShares)
        findInnermostMainPanel().grabKeyboardFocus();
}

// The lower list shows the shares of the sector that was chosen in the upper one. During a search for a share it shows only this share.
void RankingPage::sectorChosen (const juce::String& code)
{
    const bool isSearchingShare = searchedCode.isNotEmpty() && ! isSector (searchedCode);
    if (! isSearchingShare && code.isNotEmpty() && ! getShareList().showsBlock (code))
        getShareList().showAll (toBlockId (code));
}

// Shows the share or sector that the user has searched for.
void RankingPage::search (const juce::String& code, SearchIn scope)
{
    searchedCode = code;
    if (isSector (code))
        showFoundSector (code, scope);
    else if (tabHasSectors())
        showSectorsOfShare (code.toStdString());
    else
        showFoundShare (code.toStdString());
}

// Shows only this sector. The list selects the sector, and its shares follow below. A search in all tabs opens the tab that has the sector.
void RankingPage::showFoundSector (const juce::String& code, SearchIn scope)
{
    const auto blockOfItsTab = sectorListOfBlock (code);         // Each kind of sectors, such as the industries, has a tab.
    const bool isOnCurrentTab = blockOfItsTab == currentBlock;
    const bool isFound = blockOfItsTab.isNotEmpty() && (isOnCurrentTab || scope == SearchIn::allTabs);
    if (! isFound)
        return showLists (Lists::none);
    if (! isOnCurrentTab)
        selectTab (blockOfItsTab);
    getShareList().showNothing();
    showLists (Lists::both);
    getSectorList().showFound ({ code.toStdString() }, blockOfItsTab);
}

// Shows this share, and above it those sectors of the current tab to which the share belongs.
void RankingPage::showSectorsOfShare (const std::string& code)
{
    std::vector<v1::stBlock> sectorsOfShare;
    v1::QZdata_getRelationBlockWithObj (code, sectorsOfShare);
    std::vector<std::string> sectorsOnTab;
    for (const auto& sector : sectorsOfShare)
    {
        const bool isOnTab = sectorListOfBlock (juce::String (sector.code)) == currentBlock;
        if (isOnTab)
            sectorsOnTab.push_back (sector.code);
    }
    if (sectorsOnTab.empty())
        return showLists (Lists::none);
    showLists (Lists::both);
    getSectorList().showFound (sectorsOnTab, currentBlock);
    getShareList().showFound ({ code }, AllSharesBlock);
}

// Shows only this share, if it is in the list of the current tab.
void RankingPage::showFoundShare (const std::string& code)
{
    const auto sharesOnTab = findBlock (currentBlock).members;
    const bool isFound = std::ranges::find (sharesOnTab, code) != sharesOnTab.end();
    if (! isFound)
        return showLists (Lists::none);
    showLists (Lists::onlyShares);
    getShareList().showFound ({ code }, currentBlock);
}

// The base class makes both lists visible. If the tab shows only shares, the list of sectors is hidden again.
void RankingPage::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    if (shouldBeVisible && sharePanel)
        showLists (shownLists);
}

// Shows both lists, only that of the shares, or none. Without lists, the panels beside this page, which show the selected share, are empty, too.
void RankingPage::showLists (Lists lists)
{
    const bool hadLists = shownLists != Lists::none;
    shownLists = lists;
    if (hadLists && lists == Lists::none)
        postOpenStockCommand ({ .sender = getComponentName(), .code = {} });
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
    layOutTopRow (area.removeFromTop (getTopRowHeight()));
    if (tabBar != nullptr)
        tabBar->setBounds (tabBar->isAboveContent() ? area.removeFromTop (tabBar->height) : area.removeFromBottom (tabBar->height));
    if (shownLists == Lists::both)
    {
        sectorPanel.setBounds (area.removeFromTop ((area.getHeight() - gapHeight) / 2));
        area.removeFromTop (gapHeight);
    }
    sharePanel.setBounds (area);
}
