#include "web/BrowserPool.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/MainContent.h"
#include "web/UserData.h"

namespace
{
constexpr size_t hostsInAdvance = 2;

// Numbers of the keys as the host tells them: characters as they are, function keys from 0xffbe.
constexpr int firstFunctionKey = 0xffbe;

juce::KeyPress toKeyPress (int keyValue)
{
    if (keyValue >= firstFunctionKey)
        return juce::KeyPress (juce::KeyPress::F1Key + keyValue - firstFunctionKey);
    return juce::KeyPress (keyValue, juce::ModifierKeys(), static_cast<juce::juce_wchar> (keyValue));
}
}

JUCE_IMPLEMENT_SINGLETON (CWebComponentMgr)

CWebComponentMgr::~CWebComponentMgr()
{
    pool.clear();
    clearSingletonInstance();
}

// From now on all pages are told when the user gets a new token or other rights. Browsers for the first pages are made in advance.
void CWebComponentMgr::setParent (juce::Component& mainWindowContent)
{
    parent = &mainWindowContent;
    const auto sendUserToPages = [this]
    {
        for (auto* browser : browsers)
            browser->sendUserInfo (buildUserInfoText());
    };
    tokenRenewals = CUserMgr::getInstance()->subscribeToNewTokens (sendUserToPages);
    newRights = Function_Mgr::getInstance()->subscribeToNewRights (sendUserToPages);     // after a sign-in they come later than the page

    while (pool.size() < hostsInAdvance)
    {
        auto& browser = makeBrowser();
        browser.launchHost();
        browser.setHidden (true);                        // free for a panel
    }
}

MainContent* CWebComponentMgr::getMainContent() const { return dynamic_cast<MainContent*> (parent.getComponent()); }

CCefBrowser& CWebComponentMgr::makeBrowser()
{
    pool.push_back (std::make_unique<CCefBrowser> (nextId));
    nextId += idsPerBrowser;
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
        chosen = &makeBrowser();
    chosen->setHidden (false);
    return chosen;
}

// Finds a browser by the id of its present page, or of a former one.
BaseBrowser* CWebComponentMgr::findBrowser (uint32_t id)
{
    const auto found = std::find_if (browsers.begin(), browsers.end(), [id] (const auto* browser)
    {
        return getFirstIdOfBrowser (browser->getId()) == getFirstIdOfBrowser (id);
    });
    return found != browsers.end() ? *found : nullptr;
}

// Hands a host's message to its browser. If the message doesn't begin with "qz", the panel or window around the browser gets it, too.
void CWebComponentMgr::deliver (const HostMessage& message)
{
    auto* browser = findBrowser (message.browserId);
    if (browser == nullptr)
        return;
    const juce::Component::SafePointer<BaseBrowser> alive (browser);
    browser->handleHostMessage (message);                // may close the browser's window
    if (alive == nullptr || browser->listener == nullptr)
        return;

    // A browser takes another id with each page, and is found by its former ones, too.
    const bool isAboutFormerPage = browser->getId() != message.browserId;
    const bool isForBrowserAlone = message.text.startsWith ("qz");
    if (! isAboutFormerPage && ! isForBrowserAlone)
        browser->listener->hostMessageArrived (message);
}

void CWebComponentMgr::addBrowser (BaseBrowser& browser) { browsers.push_back (&browser); }
void CWebComponentMgr::removeBrowser (BaseBrowser& browser) { std::erase (browsers, &browser); }

// For a key that the page has no use for: the main window takes it as if it had been typed there. Other windows have no use for keys.
void CWebComponentMgr::passKeyOn (int keyValue, BaseBrowser& browser)
{
    auto* peer = browser.getPeer();
    const bool isInMainWindow = parent != nullptr && peer != nullptr && parent->isParentOf (&browser);
    if (! isInMainWindow)
        return;

    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    const bool isKeyboardInPage = focused == nullptr || browser.isParentOf (focused);
    if (isKeyboardInPage)
        parent->grabKeyboardFocus();
    peer->handleKeyPress (toKeyPress (keyValue));
}
