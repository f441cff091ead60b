#include "web/BrowserPool.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/MainContent.h"
#include "web/UserData.h"

namespace
{
constexpr size_t browsersInAdvance = 2;

// The program that shows a web page reports keys for which the page has no use. Letters and digits come as characters,
// and function keys, such as F5, by their numbers in the window system X11. This makes such a key one of the toolkit.
juce::KeyPress toKeyPress (int keyNumber)
{
    constexpr int numberOfF1 = 0xffbe;
    if (keyNumber >= numberOfF1)
        return juce::KeyPress (juce::KeyPress::F1Key + keyNumber - numberOfF1);
    const auto character = static_cast<juce::juce_wchar> (keyNumber);
    return juce::KeyPress (keyNumber, juce::ModifierKeys(), character);
}
}

JUCE_IMPLEMENT_SINGLETON (CWebComponentMgr)

CWebComponentMgr::~CWebComponentMgr()
{
    pool.clear();                                        // Each browser calls removeBrowser when it is destroyed.
    clearSingletonInstance();
}

// Prepares for web pages as soon as there is a main window.
void CWebComponentMgr::setParent (juce::Component& mainWindowContent)
{
    parent = &mainWindowContent;
    keepPagesInformedOfUser();
    startBrowsersInAdvance();
}

// From now on, all web pages learn of each change of the user's rights, and of the secret text that proves who he is.
void CWebComponentMgr::keepPagesInformedOfUser()
{
    const auto sendUserToPages = [this]
    {
        for (auto* browser : browsers)
            browser->sendUserInfo (buildUserInfoText());
    };
    tokenRenewals = CUserMgr::getInstance()->subscribeToNewTokens (sendUserToPages);
    newRights = Function_Mgr::getInstance()->subscribeToNewRights (sendUserToPages);
}

// Starting a browser takes time, so some are started in advance. They stay hidden until a page needs a browser.
void CWebComponentMgr::startBrowsersInAdvance()
{
    while (pool.size() < browsersInAdvance)
    {
        auto& browser = addBrowserToPool();
        browser.launchHost();
        browser.setHidden (true);
    }
}

MainContent* CWebComponentMgr::getMainContent() const { return dynamic_cast<MainContent*> (parent.getComponent()); }

// Adds a browser to the pool. Browser 1000000 is followed by 1000010: the numbers between them are the ids of its pages.
CCefBrowser& CWebComponentMgr::addBrowserToPool()
{
    pool.push_back (std::make_unique<CCefBrowser> (nextBrowserId));
    nextBrowserId += pageIdsPerBrowser;
    return *pool.back();
}

// A browser for a panel: a free one, preferably with a host that is ready to load a page. If none is free, a new one is made.
BaseBrowser* CWebComponentMgr::acquireBrowser()
{
    CCefBrowser* chosen = nullptr;
    for (const auto& browser : pool)
    {
        const bool isFree = browser->isHidden();
        const bool isBetterThanChosen = chosen == nullptr || (browser->isReady() && ! chosen->isReady());
        if (isFree && isBetterThanChosen)
            chosen = browser.get();
    }
    if (chosen == nullptr)
        chosen = &addBrowserToPool();
    chosen->setHidden (false);
    return chosen;
}

// Makes a browser free for another panel.
void CWebComponentMgr::releaseBrowser (BaseBrowser& browser)
{
    browser.listener = nullptr;
    browser.setHidden (true);
}

// Finds the browser to which a page belongs, also if the browser shows another page by now.
BaseBrowser* CWebComponentMgr::findBrowser (uint32_t pageId)
{
    const auto browserId = toBrowserId (pageId);
    for (auto* browser : browsers)
        if (browser->getBrowserId() == browserId)
            return browser;
    return nullptr;
}

// Gives a message about a web page to the browser of that page, and then to the browser's listener, which is the panel
// or window around it.
void CWebComponentMgr::deliver (const HostMessage& message)
{
    const juce::Component::SafePointer<BaseBrowser> browser (findBrowser (message.pageId));
    if (browser == nullptr)
        return;
    browser->handleHostMessage (message);

    // The message may have destroyed the browser, or the browser may show another page by now.
    const bool isPageOpen = browser != nullptr && browser->getPageId() == message.pageId;

    // Messages that begin with "qz" are meant for the browser alone.
    const bool isForBrowserAlone = message.text.startsWith ("qz");
    if (isPageOpen && ! isForBrowserAlone && browser->listener != nullptr)
        browser->listener->hostMessageArrived (message);
}

void CWebComponentMgr::addBrowser (BaseBrowser& browser) { browsers.push_back (&browser); }
void CWebComponentMgr::removeBrowser (BaseBrowser& browser) { std::erase (browsers, &browser); }

// Gives a key that has no effect in the web page to the main window around the page.
void CWebComponentMgr::giveKeyToMainWindow (int keyNumber, const BaseBrowser& browser)
{
    const bool isInMainWindow = parent != nullptr && parent->isParentOf (&browser);
    auto* window = isInMainWindow ? parent->getPeer() : nullptr;
    if (window == nullptr)
        return;
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();       // may be null while the page has the keyboard
    const bool isKeyboardInPage = focused == nullptr || browser.isParentOf (focused);
    if (isKeyboardInPage)
        parent->grabKeyboardFocus();
    window->handleKeyPress (toKeyPress (keyNumber));
}
