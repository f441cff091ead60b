// What pages ask of the program. The host has already turned away what the page had no right to ask.
#pragma once

#include <optional>

#include <juce_core/juce_core.h>

#include "QZ_Common/CallbackList.h"
#include "web/PageMarket.h"

class MainContent;

// The action's name and arguments. Lists are joined by "@".
struct PageRequest
{
    juce::String action {};
    juce::StringArray arguments {};

    static std::optional<PageRequest> parse (const juce::String& text);
    const juce::String& operator[] (int index) const { return arguments[index]; }            // empty: not given
    juce::StringArray list (int index) const;
};

// Part of every panel and window that shows a page. What is the same for all of them is done here.
class Web_Base
{
public:
    Web_Base();
    virtual ~Web_Base() = default;

    PageMarket marketData;                               // for the owner's browser

    bool handlePageRequest (const juce::String& text);   // a request or a "software://" link; false: neither, or incomplete

    // Requests that windows answer in their own way
    virtual void toTimePage (const juce::String& code, const juce::StringArray& codes);
    virtual void toKPage (const juce::String& code, const juce::StringArray& codes);
    virtual void setStockLinkage (const juce::String& /*code*/) {}
    virtual void toUserCenter (const juce::String& path);
    virtual void toGrowthClass (const juce::String& path);
    virtual void toExpertAnalysis (const juce::String& path);
    virtual void toMessageCenter() {}
    virtual void toRegister();
    virtual void toLogin();
    virtual void setStyleWithUserCenter (int /*style*/) {}
    virtual void setBrowserTitle (const juce::String& /*title*/) {}
    virtual void SSO_WeChat (bool /*success*/, const juce::String& /*data*/) {}
    virtual void onClose() {}
    virtual void forbidKeyboardSearch() {}
    virtual void setHasUnsentText (bool /*hasText*/) {}  // true: something is typed that closing would lose
    virtual void setStateWithBack (const juce::String& /*state*/) {}             // what the page wants to find when the user comes back to it
    virtual void loadLink (const juce::String& /*address*/) {}                   // in the page's own place

    void createBuried (const juce::String& page, const juce::String& details);   // a usage record, closed by the next one or by endUsageRecord

protected:
    void newPageShown() { isPageOfFormerUser = false; }  // a new page has taken the place of the one before
    void endUsageRecord();

private:
    bool followLink (const juce::String& link);
    void userLeaves();
    void giveUpUnsentText() { setHasUnsentText (false); }                        // the next page may take its place

    bool isPageOfFormerUser = false;                     // until the next page is there
    CallbackHandle userChangeCallback;
    juce::String recordedPage;                           // of the usage records
};

MainContent* findMainContent();                          // of the main window; null: there is none

void openInBrowserOrDialog (const juce::String& address);        // the user's own browser, for hosts that it can reach
