// Pages that rank shares, or sectors with the shares of the chosen one, and find a share or sector in them.
#pragma once

#include <dvex/lookups.h>

#include "RankList/Blocks.h"
#include "RankList/QuotationView.h"
#include "shell/framework/InnerPanel.h"

// The column for the money that large investors put in during a period that the user has chosen.
inline constexpr auto inflowOfPeriodColumn = "JieduanZiJiLiJingE";

class RankingView : public CQuotationViewWithResult
{
public:
    explicit RankingView (const PanelContext& context);

    virtual void showMembersOf (const juce::String& blockId) = 0;                // all members of the block
    virtual void showFound (const std::vector<std::string>& codes, const juce::String& blockId) = 0;   // only these members
    void clear() { showMembersOf ({}); }
    std::function<void()> onNothingFound;                // there are no figures of what was searched
    std::function<void()> onKeyboardFocus;               // the user's keys are for this list now

    void prepareTitles (std::vector<stTableColumn>& columns) override;           // wide enough for their long titles
    void focusOfChildComponentChanged (FocusChangeType cause) override;

protected:
    virtual std::optional<double> findFigure (const std::string& code, const std::string& columnKey) const = 0;        // that no quote contains
    void showEmptyListFor (const juce::String& blockId);
    void prepareToSortMembersOf (const juce::String& blockId);
    bool isSearching() const { return ! searchResult.empty(); }

    std::vector<std::string> searchResult;               // empty: all members of a block are listed
};

class RankingPage : public BaseComponent
{
public:
    void applyLayoutParams (const juce::var& settings) override;                 // "defaultBlock", "sortTitleId", "WarmPrompt"
    void tabChanged (const TabEvent& tab) override;
    void setVisible (bool shouldBeVisible) override;
    void paint (juce::Graphics& g) override;
    void resized() override;

protected:
    struct ColumnSets { int ofSectors, ofShares; };      // as constants/Columns.h lists them
    RankingPage (const PanelContext& context, PanelFactory::Maker listMaker, ColumnSets columnSets);
    template <typename List> static std::unique_ptr<BaseComponent> makeList (const PanelContext& context) { return std::make_unique<List> (context); }

    RankingView& getSectorList() const { return *static_cast<RankingView*> (sectorPanel.get()); }
    RankingView& getShareList() const { return *static_cast<RankingView*> (sharePanel.get()); }
    const juce::String& getCurrentBlock() const { return blockIdOfTab; }         // of the current tab
    const juce::String& getSearchedCode() const { return searchedCode; }         // empty: no search
    bool isSearching() const { return searchedCode.isNotEmpty(); }
    bool tabHasSectors() const { return isSectorListBlock (blockIdOfTab); }

    void showBlock (const juce::String& blockId);        // ends a search
    enum class SearchIn { currentTab, allTabs };         // a sector may be found on another tab, which is then opened
    void search (const juce::String& code, SearchIn scope);
    virtual void selectTab (const juce::String& blockId);
    virtual void showTab (const juce::String& blockId) = 0;                      // its tab was clicked
    juce::var getFormerState() const { return isMainModule ? getStateToRestore() : juce::var(); }      // as the user left the page; or void
    juce::var withListStates (juce::NamedValueSet pageState) const;
    juce::var getStateOfSectors() const;
    void restoreListStates (const juce::var& pageState);                         // before anything is shown
    virtual void layOutTopRow (juce::Rectangle<int> row) = 0;
    virtual int getTopRowHeight() const = 0;

private:
    enum class Lists { onlyShares, both, none };
    void makeListIn (InnerPanel& panel, const juce::String& listName, int columnSet, const juce::var& pageSettings);
    BaseComponent* getMainInnerPanel() const override;   // the list in use
    void showLists (Lists lists);
    juce::String getSectorOfSelectedShare() const { return getSectorList().getStockCode(); }
    bool isKeyboardInShareList() const { constexpr bool orPartOfIt = true; return getShareList().hasKeyboardFocus (orPartOfIt); }
    void showAllMembers();                               // of the current tab's block
    void showAllSectors();
    void prepareForSectors();
    void showAllShares();
    bool isAlreadyShown (const juce::String& block) const;
    static juce::String findTabOf (const juce::String& sector) { return sectorListOfBlock (sector); }
    static juce::String findBlockOf (const TabEvent& tab) { return blockIdOfListKey (tab.id); }
    bool isCurrentTab (const juce::String& tab) const { return tab == blockIdOfTab; }
    bool hasListFailed() const;
    void useUpperList();
    void focusListInUse();
    void rememberListInUse();
    void sectorSelected (const juce::String& sector);
    void showFoundSector (const juce::String& sector, SearchIn scope);
    void showSectorsOfShare (const std::string& code);
    void showFoundShare (const std::string& code);

    const PanelFactory::Maker listMaker;
    const ColumnSets columnSets;
    InnerPanel sectorPanel { *this }, sharePanel { *this };
    juce::String blockIdOfTab, searchedCode;
    Lists shownLists = Lists::onlyShares;
    bool isSectorListInUse = true;                       // the sectors, while both lists are on show
};
