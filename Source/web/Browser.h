// Components that show a web page. Each page lives in a program of its own (browser_host/), so that it can't break the terminal.
#pragma once

#include <memory>
#include <optional>
#include <set>

#include <juce_gui_basics/juce_gui_basics.h>

struct HostMessage { uint32_t pageId = 0; juce::String text {}; uint64_t window = 0; };          // window: the host's own

// The pages of browser 400 have the ids 400 to 409 in turn. So late messages about the former page can be told from messages about the present page.
inline constexpr uint32_t pageIdsPerBrowser = 10;
inline uint32_t toBrowserId (uint32_t pageId) { return pageId / pageIdsPerBrowser * pageIdsPerBrowser; }
inline uint32_t getNextPageId (uint32_t pageId) { return toBrowserId (pageId) + (pageId + 1) % pageIdsPerBrowser; }

// Calls a function when a component moves, changes its size or its window, is shown or hidden, also together with what holds it.
class PlaceWatcher final : public juce::ComponentMovementWatcher
{
public:
    PlaceWatcher (juce::Component& watched, std::function<void()> functionToCall)
        : ComponentMovementWatcher (&watched), placeChanged (std::move (functionToCall)) {}

    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized (bool, bool) override { placeChanged(); }
    void componentPeerChanged() override { placeChanged(); }
    void componentVisibilityChanged() override { placeChanged(); }

private:
    const std::function<void()> placeChanged;
};

enum Loading { loadUnlessShown, loadAlways };

struct BrowserListener                                   // owner of a browser
{
    virtual ~BrowserListener() = default;
    virtual void hostMessageArrived (const HostMessage& message) = 0;
    virtual void pageClicked() {}                        // where nothing can be typed
};

class BaseBrowser : public juce::Component
{
public:
    explicit BaseBrowser (uint32_t browserId) : pageId (browserId) {}

    virtual void loadURL (const juce::String& /*url*/, Loading /*loading*/ = loadUnlessShown) {}
    virtual void loadString (const juce::String& /*html*/) {}                           // its relative links lead to the web server
    virtual void reload() {}                                                            // the page that the reader has come to, at his place in it
    virtual void reloadForNewDay() {}                                                   // unless an article is being read
    virtual void goBack() {}
    virtual void pressKey (int /*symbol*/, bool /*shift*/ = false) {}                   // as X numbers it
    virtual void unmarkLink() {}                                                        // that Tab has led to: the keys are for others
    virtual void copy() {}                                                              // the text that is marked in the page
    virtual void setScrollPositionOfNextPage (int /*pixels*/) {}                 // how far down the next address is shown
    virtual int  getScrollPosition() const { return 0; }
    virtual void setHidden (bool shouldBeHidden) { hidden = shouldBeHidden; }           // true: free for another page
    virtual void sendUserInfo (const juce::String& /*json*/) {}                         // data for the page, like the next three
    virtual void sendKData (const juce::String& /*json*/) {}
    virtual void sendQuotation (const juce::String& /*json*/) {}
    virtual void sendClientData (const juce::String& /*codes*/) {}                      // the watch list
    virtual void handleHostMessage (const HostMessage& /*message*/) {}
    virtual bool isRunning() const { return false; }             // false after an address was loaded: its host can't be started
    virtual bool hasIncompletePage() const { return false; }     // something that the page asked for could not be had
    uint32_t getPageId() const { return pageId; }
    uint32_t getBrowserId() const { return toBrowserId (pageId); }
    bool isHidden() const { return hidden; }

    BrowserListener* listener = nullptr;

protected:
    uint32_t pageId;                                     // of the page on show
    bool hidden = false;
};

// Has no host and shows nothing.
struct CIEBrowser final : BaseBrowser { using BaseBrowser::BaseBrowser; };

class CCefBrowser final : public BaseBrowser, private juce::Timer
{
public:
    explicit CCefBrowser (uint32_t browserId);
    ~CCefBrowser() override;                             // ends its host

    juce::uint32 longestSilence = 60000;                 // milliseconds: a host that says nothing for so long hangs
    bool launchHost();                                   // false: no host could be started. Loading a page does this by itself
    bool isReady() const { return embeddedPage != nullptr && ! waitingForPageSince; }
    void returnVideoToPage() { if (videoFillsScreen) send ("qzFilmInPage"); }
    void closeBrowser() { keepCopiedText(); send ("qzCloseBrowser"); }           // tells the page and ends the host

    void loadURL (const juce::String& url, Loading loading = loadUnlessShown) override;
    void loadString (const juce::String& html) override;
    void reload() override;
    void reloadForNewDay() override { send ("qzNewDay"); }
    void goBack() override { send ("qzGoBack"); }
    void pressKey (int symbol, bool shift = false) override { send ("qzPress=" + juce::String (symbol) + (shift ? "+" : "")); }
    void unmarkLink() override { send ("qzUnmarkLink"); }
    void copy() override { send ("qzCopy"); }
    void setScrollPositionOfNextPage (int pixels) override;
    int  getScrollPosition() const override { return scrollPosition; }
    void setHidden (bool shouldBeHidden) override;
    void sendUserInfo (const juce::String& json) override;
    void sendKData (const juce::String& json) override { send ("qzKData=" + json); }
    void sendQuotation (const juce::String& json) override { send ("qzQuotation=" + json); }
    void sendClientData (const juce::String& codes) override;
    void handleHostMessage (const HostMessage& message) override;
    bool isRunning() const override { return host != nullptr; }
    bool hasIncompletePage() const override { return ! missingFiles.empty(); }

    void resized() override { placePage(); }
    void visibilityChanged() override { placePage(); }
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override { sendSkin(); }

private:
    struct Host;
    struct EmbeddedPage;

    void send (const juce::String& text) { sendBytes (text.toStdString()); }
    void sendBytes (const std::string& message);
    void show (const juce::String& newPageCommand);
    void sendPageCommand (const juce::String& command);
    void sendSkin();
    void startWaitingForPage() { if (host != nullptr && ! waitingForPageSince) waitingForPageSince = juce::Time::getMillisecondCounter(); }
    void stopWaitingForPage() { waitingForPageSince = {}; }
    void stopWaitingFor (uint32_t page) { if (page == pageId) stopWaitingForPage(); }
    bool isHostHanging() const;
    bool hasUnsentMessages() const;
    void readHostMessages();
    void endHost();
    void replaceHost();
    bool hasCrashedWithinMinute() const { return latestCrash && juce::Time::getMillisecondCounter() - *latestCrash <= 60'000; }
    void restorePage();
    void handleUserAction (const juce::String& action, const juce::String& value);
    void embedPageWindow (uint64_t window);
    void keepCopiedText();
    bool isClipboardTextFromPage() const { return copiedText.isNotEmpty() && ! isHostHanging(); }        // a hanging host doesn't tell of other texts
    void setVideoFillsScreen (bool fillsScreen);
    void fetchFile (const juce::String& request);
    void askSimulatedServer (const std::string& server, const std::string& path, const juce::String& url, const std::string& number);
    void sendFile (const juce::String& url, const std::string& number, const std::string& content, bool exists);
    void placePage();
    void removePageFromSight();
    void showEmbeddedPage();
    bool isPageInSight() const;
    void uncoverMenus();
    void keepMenusUncovered();
    void timerCallback() override;

    std::unique_ptr<Host> host;
    uint64_t pageWindow = 0;                             // the host's window, as X knows it
    juce::String pageCommand, userInfo, watchListCodes;  // the last ones sent; pageCommand: what has the host show its page
    int scrollPosition = 0;                              // how far down the reader is in the address that was loaded
    juce::String copiedText;                             // on the clipboard, if it came from the page
    std::set<juce::String> missingFiles;                 // addresses that the page asked for in vain
    std::optional<juce::uint32> latestCrash;             // of a host
    std::optional<juce::uint32> waitingForPageSince;     // when a page was asked for; none: the host has answered since
    juce::Array<juce::Rectangle<int>> partsCutOut;       // of the page's window, where other components are to be seen
    bool videoFillsScreen = false;
    bool isPageMuted = false;                            // as long as the page is out of sight
    PlaceWatcher placeWatcher { *this, [this] { placePage(); } };        // the page's window knows nothing of the components around it
    std::unique_ptr<EmbeddedPage> embeddedPage;          // holds the page's window; goes first, while all other members are there
};
