#include "web/BrowserPool.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/MainContent.h"
#include "web/UserData.h"

namespace
{
constexpr uint32_t idsOfBrowser = 10;
constexpr int waitingHosts = 2;

// Numbers of the keys as the host tells them: characters as they are, function keys from 0xffbe.
constexpr int firstFunctionKey = 0xffbe;

juce::KeyPress toKeyPress (int value)
{
    if (value >= firstFunctionKey)
        return juce::KeyPress (juce::KeyPress::F1Key + value - firstFunctionKey);
    return juce::KeyPress (value, juce::ModifierKeys(), static_cast<juce::juce_wchar> (value));
}
}

JUCE_IMPLEMENT_SINGLETON (CWebComponentMgr)

CWebComponentMgr::~CWebComponentMgr()
{
    pool.clear();
    clearSingletonInstance();
}

void CWebComponentMgr::setParent (juce::Component& mainWindowContent)
{
    parent = &mainWindowContent;
    const auto tellPages = [this]
    {
        for (auto* browser : browsers)
            browser->sendUserInfo (buildUserInfoText());
    };
    tokenRenewals = CUserMgr::getInstance()->keepTokenCallback (tellPages);      // the former token soon opens nothing any more
    newRights = Function_Mgr::getInstance()->keepCallback (tellPages);           // after a sign-in they come later than the page
    for (auto waiting = static_cast<int> (pool.size()); waiting < waitingHosts; ++waiting)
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
    nextId += idsOfBrowser;
    return *pool.back();
}

BaseBrowser* CWebComponentMgr::acquireBrowser()
{
    CCefBrowser* chosen = nullptr;
    for (const auto& browser : pool)
        if (browser->isHidden() && (chosen == nullptr || (browser->isReady() && ! chosen->isReady())))
            chosen = browser.get();
    if (chosen == nullptr)
        chosen = &makeBrowser();
    chosen->setHidden (false);
    return chosen;
}

BaseBrowser* CWebComponentMgr::findBrowser (uint32_t id)
{
    const auto found = std::find_if (browsers.begin(), browsers.end(), [id] (const auto* browser)
    {
        return browser->getId() / idsOfBrowser == id / idsOfBrowser;
    });
    return found != browsers.end() ? *found : nullptr;
}

void CWebComponentMgr::deliver (const HostMessage& message)
{
    auto* browser = findBrowser (message.browserId);
    if (browser == nullptr)
        return;
    const juce::Component::SafePointer<BaseBrowser> alive (browser);
    browser->take (message);
    if (alive != nullptr && browser->listener != nullptr && browser->getId() == message.browserId && ! message.text.startsWith ("qz"))
        browser->listener->hostMessageArrived (message); // a message with another id speaks of the page before
}

void CWebComponentMgr::addBrowser (BaseBrowser& browser) { browsers.push_back (&browser); }
void CWebComponentMgr::removeBrowser (BaseBrowser& browser) { std::erase (browsers, &browser); }

// The main window takes it as if it had been typed there. Windows beside it have no use for keys.
void CWebComponentMgr::passKeyOn (int keyValue, BaseBrowser& browser)
{
    auto* peer = browser.getPeer();
    if (parent == nullptr || peer == nullptr || ! parent->isParentOf (&browser))
        return;
    if (auto* focused = juce::Component::getCurrentlyFocusedComponent(); focused == nullptr || browser.isParentOf (focused))
        parent->grabKeyboardFocus();
    peer->handleKeyPress (toKeyPress (keyValue));
}
