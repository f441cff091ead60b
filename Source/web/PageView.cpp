#include "web/PageView.h"

#include "constants/Literals.h"
#include "widgets/SkinColourIds.h"

namespace
{
// In milliseconds
constexpr int longestWait = 10000, waitWithoutSpinner = 300, waitingStep = 100;
}

PageView::PageView()
{
    setOpaque (true);
    failureNotice.text = "页面加载失败"_s;
    loadAgainButton.onClick = [this] { loadOpenedAddress(); };
    addChildComponent (spinner);
    addChildComponent (failureNotice);
    addChildComponent (loadAgainButton);
}

void PageView::setBrowser (BaseBrowser* newBrowser)
{
    if (browser != nullptr)
        removeChildComponent (browser);
    browser = newBrowser;
    isPageOnShow = false;
    retry.cancel();
    if (browser != nullptr)
        addChildComponent (browser);
    resized();
}

// Loads a web page. If it is on show already, it is loaded again only with `loadAlways`.
void PageView::load (const juce::String& url, Loading loading)
{
    if (url.isEmpty() || browser == nullptr)
        return;
    if (url != openedAddress)
        isPageOnShow = false;
    if (isPageOnShow && loading == loadUnlessShown)
        return;
    openedAddress = url;
    startWaiting();
    browser->loadURL (url, loading);

    // The browser needs a separate program to show pages. If that can't be started, there is no use in waiting.
    if (! browser->isRunning())
        showFailure();
}

void PageView::loadString (const juce::String& html)
{
    if (browser == nullptr)
        return;
    startWaiting();
    browser->loadString (html);
}

// Loads the page again after it has failed.
void PageView::tryAgain()
{
    if (browser == nullptr || ! browser->isRunning())
        return loadOpenedAddress();
    startWaiting();
    browser->reload();
}

void PageView::startWaiting()
{
    retry.cancel();
    waitingTime = 0;
    failed = false;
    setFailureVisible (false);
    startTimer (waitingStep);
}

// Shows a spinner while the user has to wait for a page, and a notice if the page doesn't come.
void PageView::timerCallback()
{
    waitingTime += waitingStep;
    if (waitingTime >= longestWait)
        showFailure();
    else if (waitingTime >= waitWithoutSpinner && ! isPageOnShow)
        showSpinner();
}

// The browser tells what has become of the page, or of its host, the program that shows the page.
void PageView::hostMessageArrived (const HostMessage& message)
{
    if (message.text == page_events::visible || message.text == page_events::complete)
    {
        showPage();
        failed = false;
        retry.resetPause();
    }
    else if (message.text == "OnLoadError")
    {
        showPage();                                      // The host shows a page that reports the error.
        failed = true;
        retry.schedule();
    }
    else if (message.text == "OnHostEnded")
    {
        showFailure();                                   // sets failed, too
        retry.cancel();                                  // The browser has given up on this page. Only the user can load it again.
    }
}

void PageView::showPage()
{
    stopWaiting();
    retry.cancel();                                      // The page may have come after it had counted as failed.
    isPageOnShow = true;
    setFailureVisible (false);
    browser->setVisible (true);
}

// Says that the page can't be loaded, and offers a button to load it again. After a pause, the program tries by itself.
void PageView::showFailure()
{
    stopWaiting();
    retry.schedule();
    isPageOnShow = false;
    failed = true;
    if (browser != nullptr)
        browser->setVisible (false);
    setFailureVisible (true);
}

void PageView::resized()
{
    const auto area = getLocalBounds();
    if (browser != nullptr)
        browser->setBounds (area);
    spinner.setBounds (area);
    failureNotice.setBounds (area);
    const int belowText = area.getCentreY() + 110;
    const int lowestVisiblePlace = area.getBottom() - 20;
    const juce::Rectangle<int> buttonSize (100, 28);
    loadAgainButton.setBounds (buttonSize.withCentre ({ area.getCentreX(), juce::jmin (belowText, lowestVisiblePlace) }));
}

void PageView::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
