// A list of picked shares with its head: a spinner while the library looks for them, and a word when there are none.
#pragma once

#include "RankList/ResultList.h"
#include "selection/ListKind.h"
#include "selection/PastResults.h"
#include "selection/PoolData.h"
#include "selection/ResultHead.h"
#include "shell/framework/InnerPanel.h"
#include "widgets/SkinColourIds.h"

class CSelectStockResult : public BaseComponent
{
public:
    // The panel "SelectStockResult" is the list for the user's own conditions. Lists of the other kinds belong to their page.
    explicit CSelectStockResult (const PanelContext& context, ListKind kind = ListKind::conditions);
    ~CSelectStockResult() override;

    void refreshList();                                  // a selection has started: its shares are then shown from the top
    void showStocks (const std::vector<std::string>& codes, bool fromTop = false);
    void showFailure();
    void clearResults();

    void keepServerOrder (bool keep);                    // true: shares in the order they are sent in; false: those that rise most first
    std::vector<CallbackHandle> subscribeTo (PoolData& pool);        // shows its shares while the handles are kept

    std::function<void (bool isOn)> onFundsTopChanged;   // the user has clicked 资金Top, which puts the largest purchases first
    void setUpdateTime (const juce::String& time) { head.setUpdateTime (time); }

    CBasicSelectStockHead& getHead() { return head; }
    CQuotationViewWithResult& getShareList() const { return *view; }

    void commandArrived (const ComponentCommand& command) override;
    juce::var getPageState() const override;             // order and place in the result of the user's conditions, and what he removed from it
    void showWarmPrompt (std::function<void()> onClick) override { view->showWarmPrompt (std::move (onClick)); }

    bool keyPressed (const juce::KeyPress& key) override;
    void resized() override;

protected:
    const ListKind kind;

private:
    struct TableWithRemovableShares;

    BaseComponent* getMainInnerPanel() const override { return isSelectionRunning() ? nullptr : view; }
    void showTable();
    std::unique_ptr<BaseComponent> makeTable (const PanelContext& context);
    void selectionStarted (bool isPageReopened);
    void selectionEnded (const ComponentCommand& command);
    void showInFormerOrder();
    juce::Array<juce::var> findRemovedCodes() const;
    bool isSelectionRunning() const { return coverWhileLoading.isVisible(); }
    bool showsShares() const { return ! isSelectionRunning() && view->getModel().getNumRows() > 0; }
    void uncoverList();
    void showRows (const std::vector<std::string>& codes);
    void updateCount();
    void saveToGroup();
    void saveAsLastResult();

    CBasicSelectStockHead head;
    struct Cover : juce::Component
    {
        void paint (juce::Graphics& g) override { g.fillAll (findColour (skin::window::background)); }
    };
    Cover coverWhileLoading;                             // over the rows while a selection runs
    Loading_Component spinner;
    InnerPanel tablePanel { *this };
    CQuotationViewWithResult* view = nullptr;

    bool isNextListShownFromTop = true;                  // false: it is the same result, updated by the server
    bool isListYetToBeRestored = false;                  // the user has come back to the page, and his selection runs once more
    std::vector<std::string> foundCodes;                 // by the user's conditions; the list lacks those that he removed
    bool hasResultToWrite = false;                       // for 查看上次结果, once the next selection starts
};

// What a pool of funds says of a share.
struct FundsRecord
{
    enum Buyer { seats = 1, mainForce = 2, executives = 4 };

    double amount = 0.0;
    int    buyers = 0;
    bool   isInStrategy = false;                         // a strategy picks it, too: its code is orange
};
using FundsTable = std::map<juce::String, FundsRecord>;  // by code

class CExtendSelectStockResult : public CSelectStockResult
{
public:
    using CSelectStockResult::CSelectStockResult;

    void setFundsType (int type);                        // for fundsRevealed: whose purchases the list shows
    void offerPastResults (std::function<PastResultsSource()> getSource);
    void showFundsStocks (const FundsTable& newPurchases, const std::vector<std::string>& codes);

private:
    void showHistoryButton();
    bool fillPurchaseCell (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& cell) const;

    std::function<PastResultsSource()> getPastResultsSource;
    int fundsType = -1;
    juce::String historyButtonText = "历史表现"_s;
    FundsTable purchases;
};

void openPastResults (const PastResultsSource& source, const juce::String& title);       // of a pool, with a tip on which shares they contain
