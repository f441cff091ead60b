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
bool hasSelection (const juce::var& listState) { return readText (listState, "Code").isNotEmpty(); }
void setSelection (juce::var& listState, const juce::String& code) { listState.getDynamicObject()->setProperty ("Code", code); }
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

// Empties the list, and prepares it for the members of a block. They will be sorted as the list is now.
void RankingView::showEmptyListFor (const juce::String& blockId)
{
    setBlock (juce::String());                           // no block: the list becomes empty
    model->setRequestedBlock (blockId.toStdString());
}

// The library sorts only whole blocks. So what the list picks from this block is sorted like all shares, or like all sectors of their kind.
void RankingView::prepareToSortMembersOf (const juce::String& blockId)
{
    setBlockToSort (isSectorListBlock (blockId) ? blockId : juce::String (AllSharesBlock));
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

// Builds a page that ranks shares. The page has tabs, and most tabs show a list of shares. The other tabs show a list
// of sectors (groups of shares, such as an industry), and below it the shares of the sector that the user selects.
void RankingPage::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    makeListIn (sectorPanel, "_sectors", columnSets.ofSectors, settings);
    makeListIn (sharePanel, "_stocks", columnSets.ofShares, settings);

    for (auto* list : { &getSectorList(), &getShareList() })
    {
        // If a search finds nothing, the page says so in place of the lists.
        list->onNothingFound = [this] { showLists (Lists::none); };

        // When the user begins to work in one of the lists, remember which one.
        list->onKeyboardFocus = [this] { rememberListInUse(); };
    }

    // A selected sector fills the list of shares. A selected share is also shown in the panels beside this page.
    getSectorList().rowSelectedHook = [this] (const juce::String& code, const juce::String&) { sectorSelected (code); };
    showSelectionInOtherPanels (*this, getShareList());

    // The list of sectors stays hidden until a tab with sectors is shown.
    showLists (Lists::onlyShares);

    // During a search, the user can click the current tab to see its whole list again. So the tab bar must report this
    // click, although the tab stays the same.
    if (tabBar != nullptr)
        tabBar->reportsClicksOnCurrentTab = true;

    // Each tab lists a block, which is a group of shares or sectors. The page begins with the tab of the default block.
    blockIdOfTab = toBlockId (settings["defaultBlock"].toString());
}

// A page has a list of shares, and a list of sectors (groups of shares, such as an industry). This makes one of the two
// lists in its panel. `columnSet` is the number of a set of columns: there is one set for shares, and one for sectors.
void RankingPage::makeListIn (InnerPanel& panel, const juce::String& listName, int columnSet, const juce::var& pageSettings)
{
    // The first columns stay in place when the user scrolls sideways. The setting "columnIdStartScroll" tells how many
    // columns do so, although its name sounds like the id of a column.
    constexpr int usualFixedColumns = 3;
    const auto numFixedColumns = pageSettings.getProperty ("columnIdStartScroll", usualFixedColumns);

    // The list is told by which column it is sorted at first (sortTitleId), whether it warns of risks (WarmPrompt), and
    // which set of columns it has (QuotationViewType).
    const auto listSettings = makeObject ({ { "sortTitleId", pageSettings["sortTitleId"] }, { "WarmPrompt", pageSettings["WarmPrompt"] },
                                            { "columnIdStartScroll", numFixedColumns }, { "QuotationViewType", columnSet } });

    // The list doesn't react to other panels of the program. This page tells it what to show.
    panel.followsOtherPanels = false;
    panel.show ({ .componentName = getComponentName() + listName, .pageTitle = getPageTitle() }, listSettings, listMaker);
}

// Remembers whether the user works in the list of sectors or in that of shares.
void RankingPage::rememberListInUse()
{
    if (! isSearching())
        isSectorListInUse = getSectorList().hasKeyboardFocus (true);
}

// Shows the lists of the tab that the user has clicked. The keyboard then works in the upper list.
void RankingPage::tabChanged (const TabEvent& tab)
{
    const auto blockOfTab = findBlockOf (tab);
    if (blockOfTab.isEmpty())
        return;
    if (! isAlreadyShown (blockOfTab))
        showTab (blockOfTab);
    useUpperList();
}

// The user's keys are for the sectors, or for the shares where no sectors are listed.
void RankingPage::useUpperList() { isSectorListInUse = true; if (hasKeyboardFocus (true)) focusListInUse(); }

bool RankingPage::isAlreadyShown (const juce::String& block) const { return block == blockIdOfTab && ! isSearching() && ! hasListFailed(); }
bool RankingPage::hasListFailed() const { return getShareList().hasFailed() || (tabHasSectors() && getSectorList().hasFailed()); }
void RankingPage::focusListInUse() { findPanelForKeyboard().grabKeyboardFocus(); }

// The list that the user's keys are for. During a search, this is always the list of shares.
BaseComponent* RankingPage::getMainInnerPanel() const
{
    if (shownLists == Lists::none)
        return nullptr;
    const bool areKeysForSectors = shownLists == Lists::both && ! isSearching() && isSectorListInUse;
    return areKeysForSectors ? sectorPanel.get() : sharePanel.get();
}

// Marks the tab of this block. The lists stay as they are.
void RankingPage::selectTab (const juce::String& blockId)
{
    blockIdOfTab = blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (listKeyOfBlockId (blockId));
}

// Adds what both lists need in order to look the same when the user comes back.
juce::var RankingPage::withListStates (juce::NamedValueSet pageState) const
{
    pageState.set ("Sectors", getStateOfSectors());
    pageState.set ("Stocks", getShareList().getListState());
    pageState.set ("UsesSectors", isSectorListInUse);
    return makeObject (pageState);
}

// The state of the list of sectors. If the user has selected only a share, the sector of the selected share counts as selected.
juce::var RankingPage::getStateOfSectors() const
{
    auto state = getSectorList().getListState();
    const bool isOnlyShareSelected = hasSelection (getShareList().getListState()) && ! hasSelection (state);
    if (isOnlyShareSelected)
        setSelection (state, getSectorOfSelectedShare());
    return state;
}

void RankingPage::restoreListStates (const juce::var& pageState)
{
    getSectorList().restoreListState (pageState["Sectors"]);
    getShareList().restoreListState (pageState["Stocks"]);
    isSectorListInUse = readBool (pageState, "UsesSectors", true);
}

// Lists all members of a block, which is a group of shares or of sectors, such as industries. If the page shows the
// result of a search, the search ends.
void RankingPage::showBlock (const juce::String& blockId)
{
    const bool wasKeyboardInShareList = isKeyboardInShareList();

    // An empty searchedCode means that there is no search.
    searchedCode = {};
    blockIdOfTab = blockId;
    if (blockIdOfTab.isEmpty())
        return;
    showAllMembers();

    // During a search, the user's keys work in the list of shares. Now that the search has ended, they work again in
    // the list that he used before: that of the shares or that of the sectors.
    if (wasKeyboardInShareList)
        focusListInUse();
}

void RankingPage::showAllMembers()
{
    if (tabHasSectors())
        showAllSectors();
    else
        showAllShares();
}

void RankingPage::showAllSectors() { prepareForSectors(); getSectorList().showMembersOf (blockIdOfTab); }

// Shows both lists. That of the shares is empty until a sector is selected.
void RankingPage::prepareForSectors() { getShareList().clear(); showLists (Lists::both); }

void RankingPage::showAllShares() { showLists (Lists::onlyShares); getShareList().showMembersOf (blockIdOfTab); }

// Lists the shares of the selected sector. If the user has searched for a share, only this share stays listed.
void RankingPage::sectorSelected (const juce::String& sector)
{
    const bool isFoundShareListed = isSearching() && ! isSector (searchedCode);
    if (isFoundShareListed || sector.isEmpty())
        return;
    if (! getShareList().showsBlock (sector))
        getShareList().showMembersOf (toBlockId (sector));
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

// Shows a sector that the user has searched for, on the tab that contains the sector. If only the current tab is searched, the sector must be there.
void RankingPage::showFoundSector (const juce::String& sector, SearchIn scope)
{
    const auto tab = findTabOf (sector);
    if (tab.isEmpty() || (! isCurrentTab (tab) && scope == SearchIn::currentTab))
        return showLists (Lists::none);
    if (! isCurrentTab (tab))
        selectTab (tab);
    prepareForSectors();
    getSectorList().showFound ({ sector.toStdString() }, tab);
}

// Shows this share, and above it those of its sectors that are on the current tab. If there are none, the share isn't shown either.
void RankingPage::showSectorsOfShare (const std::string& code)
{
    std::vector<v1::stBlock> sectorsOfShare;
    v1::QZdata_getRelationBlockWithObj (code, sectorsOfShare);
    std::vector<std::string> sectorsOnTab;
    for (const auto& sector : sectorsOfShare)
    {
        const bool isOnTab = sectorListOfBlock (juce::String (sector.code)) == blockIdOfTab;
        if (isOnTab)
            sectorsOnTab.push_back (sector.code);
    }
    if (sectorsOnTab.empty())
        return showLists (Lists::none);
    showLists (Lists::both);
    getSectorList().showFound (sectorsOnTab, blockIdOfTab);
    getShareList().showFound ({ code }, AllSharesBlock);
}

// Shows only this share, if it is in the list of the current tab.
void RankingPage::showFoundShare (const std::string& code)
{
    const auto sharesOnTab = findBlock (blockIdOfTab).members;
    const bool isFound = std::ranges::find (sharesOnTab, code) != sharesOnTab.end();
    if (! isFound)
        return showLists (Lists::none);
    showLists (Lists::onlyShares);
    getShareList().showFound ({ code }, blockIdOfTab);
}

// The base class makes both lists visible. If the tab shows only shares, the list of sectors is hidden again.
void RankingPage::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    if (shouldBeVisible && sharePanel)
        showLists (shownLists);
}

// A page ranks shares, and on some tabs also sectors (groups of shares, such as an industry). This shows both lists,
// only that of the shares, or none if a search has found nothing.
void RankingPage::showLists (Lists lists)
{
    const bool hadLists = shownLists != Lists::none;
    shownLists = lists;

    // The panels beside this page show the selected share. Without a share, they become empty.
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
