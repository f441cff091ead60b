// One web view in a window of its own, which the program puts where the page belongs. Does what the program tells it, and
// reports what happens in the page.
#pragma once

#include <map>
#include <string>

#include <webkit2/webkit2.h>

#include "browser_host/Addresses.h"
#include "platform/host_channel/HostChannel.h"

namespace host
{
struct Settings
{
    uint32_t    browserId = 0;
    std::string hosts, style = "black";
    std::string folder, hostFolder;                      // the program's working directory, and where the host lies
};

class Browser
{
public:
    explicit Browser (Settings settings);
    ~Browser();

private:
    bool readChannel();                                  // false: the program has gone
    void flushSoon();
    void send (const std::string& text);
    void carryOut (const std::string& text);

    void load (const std::string& address, const std::string& text = {});       // text: for ownText
    void moveTo (WebKitBackForwardListItem* former);
    void openTarget();
    void endLeftPage();
    void open (const std::string& address);              // the way back stays
    void reload();
    void followDay();
    void goBack();
    void runInPage (const std::string& function, const std::string& argument);
    void giveToPage (const std::string& text);
    void giveStyleToPage();
    void setStyle (const std::string& name);
    void showError (const std::string& address);
    std::string readErrorPage() const;
    void answer (WebKitURISchemeRequest* request, const std::string& body);
    void finishRequest (const std::string& text);

    // Signals of the web engine
    void prepareProcess (WebKitWebContext* context);
    void pageRequested (WebKitURISchemeRequest* request);
    void judge (WebKitResponsePolicyDecision* decision);
    bool decide (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    void loadChanged (WebKitLoadEvent event);
    bool loadFailed (const char* address, GError* error);
    bool messageArrived (WebKitUserMessage* message);
    void pageProcessEnded (WebKitWebProcessTerminationReason reason);
    void askForKeys();
    void showFocus (bool isShown);
    void pressKey (unsigned keyValue, unsigned modifiers);                   // for a page that was clicked
    void watchPlace();
    void placeChanged (const std::string& text);
    void returnToPlace();
    bool giveToPage (GdkEventKey& press);
    bool keyPressed (const GdkEventKey& key);
    void watchFilms();
    bool isRestOfDoubleClick (const GdkEventButton& press);
    void openStage();
    void closeStage();
    void keepFilmInFrontAfterClicks (GtkWidget* widget);

    Settings settings;
    TrustedPlaces places;
    platform::HostChannel channel { platform::hostDescriptor };
    bool flushing = false;
    bool closing = false;                                // the host ends once the page has heard of it

    GtkWidget* plug = nullptr;
    GtkWidget* stage = nullptr;                          // the view's own window while a film fills the screen
    const GtkWidget* pressedIn = nullptr;                // the view's window at the latest press of a mouse button,
    guint32 lastPress = 0;                               // and when that was
    guint32 lastKey = 0;                                 // when the latest key was pressed that the page got
    WebKitWebView* view = nullptr;
    GtkCssProvider* ground = gtk_css_provider_new();
    std::string baseAddress;                             // the last one that the program asked for
    std::string ownText;                                 // shown at baseAddress, in place of what the server has
    WebKitBackForwardListItem* target = nullptr;         // the former page that was gone back to last; null: baseAddress
    std::map<std::string, int> scrolled;                 // by address: how far down the reader was
    bool returning = false;                              // the page on its way opens where the reader was
    std::string userInfo, userEvent, myStocks;
    std::map<unsigned, WebKitURISchemeRequest*> requests;   // waiting for the program
    unsigned lastRequest = 0;
    bool isOwn = true;                                   // the page on show is the program's, and all frames that were ever in it
    bool nextIsOwn = false;                              // the same for the page on its way
    bool leaving = false;                                // the program wants another page than the one on show
    bool arriving = false;                               // a page's load has begun, but nothing of it shows yet
    bool started = false;                                // a load runs
    bool showsError = false;                             // in place of the page
    std::string failedAddress;
    gint64 lastCrash = 0;
};
}
