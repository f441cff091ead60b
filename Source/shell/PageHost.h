// The page on show: built from its page file, with its tab, its place in the history and the state it was left in.
#pragma once

#include "shell/BackQueue.h"
#include "shell/PageTabs.h"
#include "shell/framework/PageArea.h"
#include "shell/framework/PageCommands.h"

struct PageOpening
{
    juce::String      file {};
    ComponentParams   params {};
    juce::var         openingOptions {};                 // for instance which view the page begins with
    juce::StringArray openedFrom {};                     // the menu entries that led there
    bool              fromHistory = false;               // true: going back, which adds nothing to the history
};

class PageHost final : public PageArea, private LabelPageComponent::Listener, private CBackQueue::Listener
{
public:
    explicit PageHost (LabelPageComponent& tabs);
    ~PageHost() override;

    void openPage (const PageOpening& wanted);           // the one way to switch pages
    void openFirstPage();
    bool goBack();                                       // false: the home page is on show and nothing lies behind it
    void closeOtherPages();                              // takes them out of the history, too
    void closePagesUnless (const std::function<bool (const juce::String& file)>& isAllowed);

    juce::String getCurrentFile() const { return backQueue.getCurrentPage().pageFile; }
    bool isShowing (const juce::String& file) const { return ! hasFailed() && getCurrentFile() == file; }
    bool canGoBack() const { return backQueue.hasFormerPages() || ! isHomePage (getCurrentFile()); }
    void setShownCode (const juce::String& code);        // the page follows another security: going back finds that one

    BaseComponent* getMainPanel() const { return getContent().findActiveComponent(); }
    ComponentParams getParamsOfShownPage() const;        // of the main panel; the default security when it shows none
    bool isStockPageShown() const { return isStockDetailPage (getCurrentFile()); }           // the page of one security
    std::optional<StockView> getStockView() const;       // of the stock page; none: another page is on show

    std::function<void()> onHistoryChanged;              // canGoBack() may have changed

private:
    void buildAndShow (const PageOpening& page);
    void keepStateOfShownPage();
    void openDefaultPage();
    void forgetStateOfHomePage();
    bool openFormerPage();                               // false: there is none

    juce::String getStockName() override;
    juce::String getWebTitle() override;
    void openPageByFile (const juce::String& file) override;
    void pageClosed (bool wasShown) override;
    bool openVisitedPage (const PageRecord& page) override;

    LabelPageComponent& tabs;
    CBackQueue backQueue;
    juce::String shownFile;                              // of the page on show; empty: its state isn't to be kept
    ComponentParams shownParams;                         // what the page was opened with, and the security chosen since

    JUCE_DECLARE_NON_COPYABLE (PageHost)
};
