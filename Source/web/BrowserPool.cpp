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

// From now on all pages hear when the user gets a new token or other rights. The hosts for the first pages start already.
void CWebComponentMgr::setParent (juce::Component& mainWindowContent)
{
    parent = &mainWindowContent;
    const auto sendUserToPages = [this]
    {
        for (auto* browser : browsers)
            browser->sendUserInfo (buildUserInfoText());
    };
    tokenRenewals = CUserMgr::getInstance()->keepTokenCallback (sendUserToPages);        // the former token soon opens nothing any more
    newRights = Function_Mgr::getInstance()->keepCallback (sendUserToPages);             // after a sign-in they come later than the page
    while (pool.size() < hostsInAdvance)
    {
        auto& browser = makeBrowser();
        browser.launchHost();
        browser.setHidden (true);
    }
}

MainContent* CWebComponentMgr::getMainContent() const { return dynamic_cast<MainContent*> (parent.getComponent()); }

CCefBrowser& CWebComponentMgr::makeBrowser()
{
    pool.push_back (std::make_unique<CCefBrowser> (nextId));
    nextId += idsPerBrowser;
    return *pool.back();
}

// A hidden browser is free. One whose host answers already comes first.
BaseBrowser* CWebComponentMgr::acquireBrowser()
{
    CCefBrowser* chosen = nullptr;
    for (const auto& browser : pool)
    {
        const bool isBetter = chosen == nullptr || (browser->isReady() && ! chosen->isReady());
        if (browser->isHidden() && isBetter)
            chosen = browser.get();
    }
    if (chosen == nullptr)
        chosen = &makeBrowser();
    chosen->setHidden (false);
    return chosen;
}

// By the id of its present page or of one before.
BaseBrowser* CWebComponentMgr::findBrowser (uint32_t id)
{
    const auto found = std::find_if (browsers.begin(), browsers.end(), [id] (const auto* browser)
    {
        return getFirstId (browser->getId()) == getFirstId (id);
    });
    return found != browsers.end() ? *found : nullptr;
}

// A host's message is for its browser. Those that don't begin with "qz" are for the panel or window around the browser, too.
void CWebComponentMgr::deliver (const HostMessage& message)
{
    auto* browser = findBrowser (message.browserId);
    if (browser == nullptr)
        return;
    const juce::Component::SafePointer<BaseBrowser> alive (browser);
    browser->handleHostMessage (message);
    if (alive == nullptr || browser->listener == nullptr)
        return;
    const bool isAboutFormerPage = browser->getId() != message.browserId, isForBrowserAlone = message.text.startsWith ("qz");
    if (! isAboutFormerPage && ! isForBrowserAlone)
        browser->listener->hostMessageArrived (message);
}

void CWebComponentMgr::addBrowser (BaseBrowser& browser) { browsers.push_back (&browser); }
void CWebComponentMgr::removeBrowser (BaseBrowser& browser) { std::erase (browsers, &browser); }

// The main window takes a key that the page has no use for as if it had been typed there. Windows beside it have no use for keys.
void CWebComponentMgr::passKeyOn (int keyValue, BaseBrowser& browser)
{
    auto* peer = browser.getPeer();
    const bool isInMainWindow = parent != nullptr && peer != nullptr && parent->isParentOf (&browser);
    if (! isInMainWindow)
        return;
    const auto* focused = juce::Component::getCurrentlyFocusedComponent();
    const bool hasPageKeyboard = focused == nullptr || browser.isParentOf (focused);
    if (hasPageKeyboard)
        parent->grabKeyboardFocus();
    peer->handleKeyPress (toKeyPress (keyValue));
}
