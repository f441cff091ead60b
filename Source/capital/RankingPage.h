// Pages that rank shares, or sectors with the shares of the chosen one, and find a share or sector in them. They differ in
// where their figures come from, and in the row at their top.
#pragma once

#include <dvex/lookups.h>

#include "RankList/Blocks.h"
#include "RankList/QuotationView.h"
#include "shell/framework/InnerPanel.h"

class RankingView : public CQuotationViewWithResult
{
public:
    using CQuotationViewWithResult::CQuotationViewWithResult;

    // sectorList: where the block was chosen; or empty
    virtual void showAll (const juce::String& blockId, const juce::String& sectorList) = 0;
    virtual void showFound (const std::vector<std::string>& codes, const juce::String& list) = 0;      // members of that list
    std::function<void()> onNothingFound;                // there are no figures of what was searched
    std::function<void()> onKeyboard;                    // the list has it now

    void prepareTitles (std::vector<stTableColumn>& columns) override;           // wide enough for their long titles
    void focusOfChildComponentChanged (FocusChangeType cause) override;

protected:
    void awaitBlock (const juce::String& blockId);       // empty until its rows are here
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
    struct Tables { int sectors, stocks; };
    RankingPage (const PanelContext& context, PanelFactory::Maker makeList, Tables tables);

    RankingView& getSectors() const { return *static_cast<RankingView*> (sectorPanel.get()); }
    RankingView& getStocks() const { return *static_cast<RankingView*> (stockPanel.get()); }
    const juce::String& getBlock() const { return currentBlock; }
    const juce::String& getSearchedCode() const { return searchedCode; }         // empty: no search
    bool showsSectors() const { return isSectorListBlock (currentBlock); }

    void showBlock (const juce::String& blockId);        // ends a search
    enum class SearchIn { currentTab, allTabs };         // a sector may be found on another tab, which is then opened
    void search (const juce::String& code, SearchIn scope);
    virtual void selectTab (const juce::String& blockId);
    virtual void showTab (const juce::String& blockId) = 0;                      // its tab was clicked
    juce::var withListStates (juce::NamedValueSet pageState) const;
    void restoreListStates (const juce::var& pageState);                         // before anything is shown
    virtual void layOutTop (juce::Rectangle<int>) = 0;   // in an area as high as getTopHeight says
    virtual int getTopHeight() const = 0;

private:
    enum class Lists { stocks, both, none };
    bool needsNewLists (const juce::String& blockId) const;
    BaseComponent* getMainInnerPanel() const override;          // the list in use
    void showLists (Lists lists);
    void sectorChosen (const juce::String& code);
    void showFoundSector (const juce::String& code, SearchIn scope);
    void showSectorsOfShare (const std::string& code);
    void showFoundShare (const std::string& code);

    const PanelFactory::Maker makeList;
    const Tables tables;
    InnerPanel sectorPanel { *this }, stockPanel { *this };
    juce::String currentBlock, searchedCode;
    bool isSearchForShare = false;                       // sectors on show are those that the searched share belongs to
    Lists shownLists = Lists::stocks;
    bool usesSectors = true;                             // the keys are for them while both lists are on show, but not during a search
};
