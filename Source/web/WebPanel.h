// The panel that shows a web page, and gives this page what it asks for: the user, the watch list, bars and prices.
#pragma once

#include "QZ_Common/CallbackList.h"
#include "shell/framework/BaseComponent.h"
#include "shell/framework/PageCommands.h"
#include "web/PageView.h"
#include "web/WebRequests.h"

class Web_Component : public BaseComponent, public Web_Base, private BrowserListener
{
public:
    explicit Web_Component (const PanelContext& context);
    ~Web_Component() override;

    void setUrlTemplate (const juce::String& url);       // with #stock#, #token#, ...
    juce::String getWebPageTitle() const { return pageTitle; }

    void applyLayoutParams (const juce::var& settings) override;
    void commandArrived (const ComponentCommand& command) override;
    void setStockCode (const juce::String& code) override;
    juce::String getStockCode() const override { return params.code; }
    juce::String getStockName() const override;
    bool hasFailed() const override { return view.hasFailed(); }
    void reloadData() override;
    bool wantsMinimizeButton() const override { return minimizeMode != noMinimizeButton; }
    void tabChanged (const TabEvent& tab) override;

    juce::var getPageState() const override;
    bool keyPressed (const juce::KeyPress& key) override;
    void focusLost (FocusChangeType) override;
    void lookAndFeelChanged() override;
    void resized() override;

    // Requests of the page
    void setStockLinkage (const juce::String& code) override;
    void toKPage (const juce::String& code, const juce::StringArray& codes) override;
    void toTimePage (const juce::String& code, const juce::StringArray& codes) override;
    void setBrowserTitle (const juce::String& title) override;
    void forbidKeyboardSearch() override { returnLeadsToFields = true; }
    void setStateWithBack (const juce::String& state) override { stateKeptByPage = state; }
    void loadLink (const juce::String& address) override { view.load (address); }
    void onClose() override { leave(); }

private:
    void hostMessageArrived (const HostMessage& message) override;
    void pageClicked() override;
    bool isAboutStock() const;                           // then Page Down leads to the next one
    bool isList() const;
    bool isForPage (const juce::KeyPress& key) const;
    bool isListLineMarked() const;
    bool canMarkLink() const { return hasKeyboardFocus (false); }
    bool canOpenLink() const { return isLinkMarked || isListLineMarked(); }
    bool canLeavePage() const { return view.isLoaded() && ! isUserLeaving; }
    bool hasFieldsToTypeIn() const { return isMainModule && returnLeadsToFields; }
    bool showNeighbourStock (int step);
    void sendToPage (const juce::KeyPress& key);
    void showPage (Loading loading = loadUnlessShown);
    void loadPage (const juce::String& address, Loading loading);
    juce::var findLastVisit() const;
    bool hasPageSwitchedTo (const juce::String& code) const;
    void showChosenStock (const ComponentCommand& command);
    void userChanged();
    bool isPageOpen() const { return shownAddress.isNotEmpty(); }
    void leavePage();
    void forgetFormerPage();
    bool mayArticleBeOpen() const { return urlTemplate.contains ("#staysAtSignIn#"); }
    void rememberPageSwitchTo (const juce::String& code);
    void watchListChanged();
    bool showInChartBeside (StockView chart, const juce::String& code);          // false: there is none
    void leave();
    void goBackInMainWindow();
    void goBackByEscape();
    void letUserType();
    void showInOtherPanels (const juce::String& code);

    PageView view;
    BaseBrowser* browser = nullptr;                      // of the pool
    juce::String urlTemplate, pageTitle, shownAddress;
    juce::String userOfPage;                             // the user who has the page on show
    juce::String stateKeptByPage;                        // goes back to the page as "state" of its address
    juce::var stateToRestore { getStateToRestore() };    // from getPageState, for the first page that loads
    juce::StringArray tabUrls;
    int64_t dayOfPage = 0;                               // when the page was loaded
    bool isUserLeaving = false;
    bool returnLeadsToFields = false;                    // where the user can type
    bool hasPressedEscape = false;                       // since the page was loaded
    bool isLinkMarked = false;                           // Tab has led to a link, which Return opens
    bool mustShowPageLater = false;                      // then the panel loads its page
    CallbackHandle watchListCallback;
    PlaceWatcher placeWatcher { *this, [this] { if (mustShowPageLater) showPage(); } };
};
