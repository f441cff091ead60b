// Browsers of the page panels. Starting a host takes time, so two wait from the start, and a closed panel leaves its browser here.
#pragma once

#include <vector>

#include "QZ_Common/CallbackList.h"
#include "web/Browser.h"

class MainContent;

class CWebComponentMgr
{
public:
    ~CWebComponentMgr();

    void setParent (juce::Component& mainWindowContent); // starts two browsers in advance
    MainContent* getMainContent() const;                 // null before setParent, and after the main window has gone

    BaseBrowser* acquireBrowser();                       // until releaseBrowser
    void releaseBrowser (BaseBrowser& browser);
    BaseBrowser* findBrowser (uint32_t pageId);
    void deliver (const HostMessage& message);           // to the browser, then to its listener

    void addBrowser (BaseBrowser& browser);              // every browser, also those of windows, while it lives
    void removeBrowser (BaseBrowser& browser);
    void giveKeyToMainWindow (int keyNumber, const BaseBrowser& browser);        // a key that the page had no use for

    JUCE_DECLARE_SINGLETON (CWebComponentMgr, true)

private:
    CWebComponentMgr() = default;
    void keepPagesInformedOfUser();
    void startBrowsersInAdvance();
    CCefBrowser& addBrowserToPool();

    juce::Component::SafePointer<juce::Component> parent;
    std::vector<std::unique_ptr<CCefBrowser>> pool;
    std::vector<BaseBrowser*> browsers;                  // all, also those of windows
    CallbackHandle tokenRenewals, newRights;
    uint32_t nextBrowserId = 1000000;
};
