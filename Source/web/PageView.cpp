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
    loadAgainButton.onClick = [this] { load (address, true); };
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

// With force, a page that is on show already loads again.
void PageView::load (const juce::String& url, bool force)
{
    const bool isOnShow = loaded && url == address;
    if (url.isEmpty() || browser == nullptr || (isOnShow && ! force))
        return;
    loaded = isOnShow;                                   // it stays on show while it loads again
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

void PageView::reload()
{
    if (browser == nullptr)
        return;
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

// While a page loads: a spinner takes the place of the page before, unless the new one is quick. One that doesn't come at all has failed.
void PageView::timerCallback()
{
    waitingTime += waitingStep;
    if (! loaded && waitingTime >= waitWithoutSpinner && ! spinner.isVisible())
    {
        if (browser != nullptr)
            browser->setVisible (false);                 // it still shows the page before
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
    const int belowNotice = juce::jmin (area.getCentreY() + 110, area.getBottom() - 20);
    loadAgainButton.setBounds (juce::Rectangle<int> (100, 28).withCentre ({ area.getCentreX(), belowNotice }));
}

void PageView::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
