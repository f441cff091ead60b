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
    loadAgainButton.onClick = [this] { loadAgain(); };
    addChildComponent (spinner);
    addChildComponent (failureNotice);
    addChildComponent (loadAgainButton);
}

PageView::~PageView() { setBrowser (nullptr); }

void PageView::setBrowser (BaseBrowser* newBrowser)
{
    if (browser != nullptr)
        removeChildComponent (browser);
    browser = newBrowser;
    loaded = false;
    retry.cancel();
    if (browser != nullptr)
        addChildComponent (browser);
    resized();
}

// Loads the page, unless it is on show already. With force it loads again then, and stays on show meanwhile.
void PageView::load (const juce::String& url, bool force)
{
    const bool isOnShow = loaded && url == address;
    if (url.isEmpty() || browser == nullptr || (isOnShow && ! force))
        return;
    loaded = isOnShow;
    address = url;
    startWaiting();
    browser->loadURL (url, force);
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

// After a failure, the browser's host loads the page to which the user had gone on. Without a host, all begins anew with the address.
void PageView::tryAgain()
{
    const bool hasHost = browser != nullptr && browser->hasHost();
    if (! hasHost)
        return loadAgain();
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

// While a page loads: unless it is quick, a spinner takes the place of the former page. A page that takes too long has failed.
void PageView::timerCallback()
{
    waitingTime += waitingStep;
    const bool needsSpinner = ! loaded && waitingTime >= waitWithoutSpinner;
    if (needsSpinner && ! spinner.isVisible())
    {
        if (browser != nullptr)
            browser->setVisible (false);                 // it still shows the former page
        spinner.setVisible (true);
        spinner.startLoading();
    }
    if (waitingTime >= longestWait)
        showFailure();
}

void PageView::hostMessageArrived (const HostMessage& message)
{
    if (message.text == "OnLoadShown" || message.text == "OnLoadEnd")
    {
        showPage();
        failed = false;
        retry.resetPause();
    }
    else if (message.text == "OnLoadError")
    {
        showPage();                                      // the host's own page, which says that there was an error
        failed = true;
        retry.schedule();
    }
    else if (message.text == "OnHostEnded")
    {
        showFailure();
        retry.cancel();                                  // a page that ends its host again and again stays away
    }
}

void PageView::showPage()
{
    stopTimer();
    retry.cancel();                                      // a page that came late mustn't load again while it is read
    loaded = true;
    spinner.stopLoading();
    spinner.setVisible (false);
    failureNotice.setVisible (false);
    loadAgainButton.setVisible (false);
    browser->setVisible (true);
}

// The user can load the page again. The program tries it, too, after a pause.
void PageView::showFailure()
{
    stopTimer();
    retry.schedule();
    loaded = false;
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

    const juce::Rectangle<int> button (100, 28);
    const int belowNotice = area.getCentreY() + 110;
    const int lowestPlace = area.getBottom() - 20;       // in a low panel
    loadAgainButton.setBounds (button.withCentre ({ area.getCentreX(), juce::jmin (belowNotice, lowestPlace) }));
}

void PageView::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
