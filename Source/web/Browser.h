// Browser objects: components that show a web page. The page itself lives in a program of its own (browser_host/), one per
// browser, so a page that breaks never takes the terminal with it.
#pragma once

#include <memory>
#include <set>

#include <juce_gui_basics/juce_gui_basics.h>

struct HostMessage { uint32_t browserId = 0; juce::String text {}; uint64_t window = 0; };       // window: the host's own

struct BrowserListener                                   // owner of a browser
{
    virtual ~BrowserListener() = default;
    virtual void hostMessageArrived (const HostMessage& message) = 0;
    virtual void pageClicked() {}                        // where nothing can be typed
};

class BaseBrowser : public juce::Component
{
public:
    explicit BaseBrowser (uint32_t browserId) : id (browserId) {}

    virtual void loadURL (const juce::String& /*url*/, bool /*force*/ = false) {}       // not forced: not the same address again
    virtual void loadString (const juce::String& /*html*/) {}                           // its relative links lead to the web server
    virtual void reload() {}                                                            // the page that the reader has come to, at his place in it
    // A new day has begun: reloads, unless an article is being read.
    virtual void followDay() {}
    virtual void goBack() {}
    virtual void pressKey (int /*symbol*/, bool /*shift*/ = false) {}                   // as X numbers it
    virtual void unmarkLink() {}                                                        // that Tab has led to: the keys are for others
    virtual void copy() {}                                                              // the text that is marked in the page
    virtual void setPlace (int /*pixels*/) {}                                           // how far down the next address is shown
    virtual int  getPlace() const { return 0; }
    virtual void setHidden (bool shouldBeHidden) { hidden = shouldBeHidden; }           // true: free for another page
    virtual void sendUserInfo (const juce::String& /*json*/) {}                         // data for the page, like the next three
    virtual void sendKData (const juce::String& /*json*/) {}
    virtual void sendQuotation (const juce::String& /*json*/) {}
    virtual void sendClientData (const juce::String& /*codes*/) {}                      // the watch list
    virtual void take (const HostMessage& /*message*/) {}                               // a message of the browser's host
    // False after an address was loaded: the host can't be started.
    virtual bool hasHost() const { return false; }

    virtual bool lacksParts() const { return false; }                                   // something that the page asked for could not be had

    uint32_t getId() const { return id; }
    bool isHidden() const { return hidden; }

    BrowserListener* listener = nullptr;

protected:
    uint32_t id;                                         // its last digit changes with each page, so late answers can be recognised
    bool hidden = false;
};

// Has no host and shows nothing.
class CIEBrowser final : public BaseBrowser
{
public:
    using BaseBrowser::BaseBrowser;
};

class CCefBrowser final : public BaseBrowser, private juce::Timer
{
public:
    explicit CCefBrowser (uint32_t browserId);
    ~CCefBrowser() override;                             // ends its host

    juce::uint32 patience = 60000;                       // milliseconds: a host that says nothing for so long hangs
    bool launchHost();                                   // false: no host could be started. Loading a page does this by itself
    bool isReady() const { return page != nullptr && askedAt == 0; }             // the host answers
    void returnFilm();                                   // from the whole screen into the page
    void closeBrowser() { keepCopied(); send ("qzCloseBrowser"); }               // tells the page and ends the host

    void loadURL (const juce::String& url, bool force = false) override;
    void loadString (const juce::String& html) override;
    void reload() override;
    void followDay() override { send ("qzNewDay"); }
    void goBack() override;
    void pressKey (int symbol, bool shift = false) override { send ("qzPress=" + juce::String (symbol) + (shift ? "+" : "")); }
    void unmarkLink() override { send ("qzUnmarkLink"); }
    void copy() override { send ("qzCopy"); }
    void setPlace (int pixels) override;
    int  getPlace() const override { return place; }
    void setHidden (bool shouldBeHidden) override;
    void sendUserInfo (const juce::String& json) override;
    void sendKData (const juce::String& json) override;
    void sendQuotation (const juce::String& json) override;
    void sendClientData (const juce::String& codes) override;
    void take (const HostMessage& message) override;
    bool hasHost() const override { return host != nullptr; }
    bool lacksParts() const override { return ! missing.empty(); }

    void resized() override { placePage(); }
    void visibilityChanged() override { placePage(); }
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    struct Host;
    struct PlaceWatcher;

    void send (const juce::String& text);
    void show (const juce::String& command);             // an address or a text
    void sendPage (const juce::String& command);
    bool hangs() const;
    void readHost();
    void hostEnded();
    void keepCopied();
    void letFilmCover (bool isRunning);
    void fetch (const juce::String& request);            // a page of the library, for the host
    void placePage();
    void timerCallback() override;

    std::unique_ptr<Host> host;
    std::unique_ptr<juce::Component> page;               // holds the host's window
    std::unique_ptr<PlaceWatcher> placeWatcher;
    uint64_t window = 0;
    juce::String content, userInfo, codes;               // the last ones sent; content: the command that shows the page
    int place = 0;                                       // how far down the reader is in the address that was loaded
    juce::String copied;                                 // the text on the clipboard, if it came from the page
    std::set<juce::String> missing;                      // what the page asked for in vain
    juce::uint32 lastEnd = 0;                            // when a host broke down
    juce::uint32 askedAt = 0;                            // when a page was asked for; 0: the host has answered since
    juce::Array<juce::Rectangle<int>> coveredParts;
    bool filmFillsScreen = false;
    bool isAudible = true;                               // whether the page may sound, as the host was told last

    JUCE_DECLARE_NON_COPYABLE (CCefBrowser)
};
