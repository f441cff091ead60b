// Where a page shows: its browser, the spinner until there is something to see, and what to do when it doesn't come.
#pragma once

#include "QZ_Common/Renewal.h"
#include "web/Browser.h"
#include "widgets/Buttons.h"
#include "widgets/Placeholders.h"

// What a browser tells of its page.
namespace page_events { inline constexpr auto loading = "OnLoadStart", visible = "OnLoadShown", complete = "OnLoadEnd", closeRequested = "juceBack"; }

class PageView final : public juce::Component, private juce::Timer
{
public:
    PageView();

    void setBrowser (BaseBrowser* browser);              // not owned; null: none
    void load (const juce::String& url, Loading loading = loadUnlessShown);
    void loadString (const juce::String& html);
    void hostMessageArrived (const HostMessage& message);
    bool hasFailed() const { return failed || (browser != nullptr && browser->hasIncompletePage()); }  // the user is told, here or by the page itself
    bool isLoaded() const { return isPageOnShow; }       // perhaps the page is loading again

    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    void loadOpenedAddress() { load (openedAddress, loadAlways); }
    void tryAgain();
    void startWaiting();
    void stopWaiting() { stopTimer(), spinner.stopLoading(); }
    void setFailureVisible (bool visible) { failureNotice.setVisible (visible), loadAgainButton.setVisible (visible); }
    void showSpinner() { if (browser != nullptr) browser->setVisible (false); spinner.startLoading(); }
    void showFailure();
    void showPage();
    void timerCallback() override;

    BaseBrowser* browser = nullptr;
    Loading_Component spinner;
    emptyData_Component failureNotice;
    CHvButton loadAgainButton { "重新加载"_s };
    juce::String openedAddress;                          // from which links may have led the user on
    Renewal retry { [this] { tryAgain(); } };
    bool isPageOnShow = false, failed = false;
    int waitingTime = 0;                                 // milliseconds since the page was asked for
};
