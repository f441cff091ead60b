#include "web/PageView.h"

#include "constants/Literals.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int patience = 10000, spinnerPause = 300, step = 100;                  // milliseconds
}

PageView::PageView()
{
    setOpaque (true);
    failure.text = "页面加载失败"_s;
    again.onClick = [this] { load (address, true); };
    addChildComponent (spinner);
    addChildComponent (failure);
    addChildComponent (again);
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

void PageView::load (const juce::String& url, bool force)
{
    if (url.isEmpty() || browser == nullptr || (! force && loaded && url == address))
        return;
    loaded = loaded && url == address;
    address = url;
    wait();
    browser->loadURL (url, force);
    if (! browser->hasHost())
        showFailure();
}

void PageView::loadString (const juce::String& html)
{
    if (browser == nullptr)
        return;
    wait();
    browser->loadString (html);
}

void PageView::reload()
{
    if (browser == nullptr)
        return;
    wait();
    browser->reload();
}

void PageView::wait()
{
    retry.cancel();
    waited = 0;
    failed = false;
    failure.setVisible (false);
    again.setVisible (false);
    startTimer (step);
}

void PageView::timerCallback()
{
    waited += step;
    if (! loaded && waited >= spinnerPause && ! spinner.isVisible())
    {
        if (browser != nullptr)
            browser->setVisible (false);                 // it still shows the page before
        spinner.setVisible (true);
        spinner.startLoading();
    }
    if (waited >= patience)
        showFailure();
}

void PageView::hostMessageArrived (const HostMessage& message)
{
    if (message.text == "OnLoadShown" || message.text == "OnLoadEnd" || message.text == "OnLoadError")
    {
        showPage();
        failed = message.text == "OnLoadError";          // the host shows a page that says so
        if (failed)
            retry.schedule();
        else
            retry.resetPause();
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
    failure.setVisible (false);
    again.setVisible (false);
    browser->setVisible (true);
}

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
    failure.setVisible (true);
    again.setVisible (true);
}

void PageView::resized()
{
    const auto area = getLocalBounds();
    if (browser != nullptr)
        browser->setBounds (area);
    spinner.setBounds (area);
    failure.setBounds (area);
    again.setBounds (juce::Rectangle<int> (100, 28).withCentre ({ area.getCentreX(), juce::jmin (area.getCentreY() + 110, area.getBottom() - 20) }));
}

void PageView::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }
