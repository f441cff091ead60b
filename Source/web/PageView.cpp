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

// Loads a page. If it is on show already, nothing happens. With reloadIfShown, it is loaded again, and stays on show meanwhile.
void PageView::load (const juce::String& url, bool reloadIfShown)
{
    const bool isOnShow = isPageOnShow && url == openedAddress;
    if (url.isEmpty() || browser == nullptr || (isOnShow && ! reloadIfShown))
        return;
    isPageOnShow = isOnShow;                             // a former page doesn't count any more
    openedAddress = url;
    startWaiting();
    browser->loadURL (url, reloadIfShown);               // starts the host, the process that shows pages, if there is none
    if (! browser->hasHost())
        showFailure();
}

void PageView::loadString (const juce::String& html)
{
    if (browser == nullptr)
        return;
    startWaiting();
    browser->loadString (html);
}

// Loads the failed page again. If a link had led the user there, only the browser's host knows the address. Without a host, the opened page loads.
void PageView::tryAgain()
{
    const bool hasHost = browser != nullptr && browser->hasHost();
    if (! hasHost)
        return loadOpenedAddress();
    startWaiting();
    browser->reload();
}

void PageView::startWaiting()
{
    retry.cancel();
    waitingTime = 0;
    failed = false;
    failureNotice.setVisible (false);
    loadAgainButton.setVisible (false);
    startTimer (waitingStep);
}

// Counts the time while a page loads. A spinner soon hides the former page, but a page that is only loaded again stays on show. After ten seconds,
// loading has failed in both cases.
void PageView::timerCallback()
{
    waitingTime += waitingStep;
    if (! isPageOnShow && waitingTime >= waitWithoutSpinner && ! spinner.isVisible())
    {
        if (browser != nullptr)
            browser->setVisible (false);
        spinner.setVisible (true);
        spinner.startLoading();
    }
    if (waitingTime >= longestWait)
        showFailure();
}

// The browser's host tells what has become of the page.
void PageView::hostMessageArrived (const HostMessage& message)
{
    if (message.text == "OnLoadShown" || message.text == "OnLoadEnd")            // The page can be seen, or is complete.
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
        showFailure();
        retry.cancel();                                  // The page has broken its host twice. Only the user can load it again.
    }
}

void PageView::showPage()
{
    stopTimer();
    retry.cancel();                                      // The page may have come after it had counted as failed.
    isPageOnShow = true;
    spinner.stopLoading();
    spinner.setVisible (false);
    failureNotice.setVisible (false);
    loadAgainButton.setVisible (false);
    browser->setVisible (true);
}

// Says that the page can't be loaded, and offers a button to load it again. After a pause, the program tries by itself.
void PageView::showFailure()
{
    stopTimer();
    retry.schedule();
    isPageOnShow = false;
    failed = true;
    spinner.stopLoading();
    spinner.setVisible (false);
    if (browser != nullptr)
        browser->setVisible (false);
    failureNotice.setVisible (true);
    loadAgainButton.setVisible (true);
}

void PageView::resized()
{
    const auto area = getLocalBounds();
    if (browser != nullptr)
        browser->setBounds (area);
    spinner.setBounds (area);
    failureNotice.setBounds (area);

    // The button lies below the text of the notice. In a low panel it moves up, so that it can be seen.
    const int belowText = area.getCentreY() + 110;
    const int lowestPlace = area.getBottom() - 20;
    const juce::Rectangle<int> buttonSize (100, 28);
    loadAgainButton.setBounds (buttonSize.withCentre ({ area.getCentreX(), juce::jmin (belowText, lowestPlace) }));
}

void PageView::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
