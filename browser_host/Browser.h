// One web view in a window of its own, which the program puts where the page belongs. This class passes on what happens in the web
// engine, and carries out what the program says and what follows for the page:
//
//     PageNavigation    what a page goes through until it is complete, and what is done when it doesn't come, hangs or leads elsewhere
//     PageRequests      what it fetches through the program
//     PageKeys          which keys it gets, and which the program gets back
//     FilmScreen        films that fill the screen
//
// A click on an article: decide, loadChanged and loadEnded tell PageNavigation, and the program hears OnLoadStart, OnLoadShown and OnLoadEnd.
// Escape, from PageKeys or from the program as qzGoBack: goBack asks PageNavigation, which leads to a former page or tells the program.
//
// What the program tells its pages begins with a row in obey. It runs a function of the page, or tellPages keeps it for a function of qzClient:
// that one has a row in PageFunctions.h, and its answer in PageObject.cpp.
#pragma once

#include <map>
#include <string>

#include <webkit2/webkit2.h>

#include "browser_host/Addresses.h"
#include "browser_host/FilmScreen.h"
#include "browser_host/PageKeys.h"
#include "browser_host/PageNavigation.h"
#include "browser_host/PageRequests.h"
#include "browser_host/Program.h"

namespace browser_host
{
struct Settings
{
    uint32_t    browserId = 0;
    std::string hosts, skin = "black";
    std::string folder, hostFolder;                      // the program's working directory, and where the host lies
};

class Browser
{
public:
    explicit Browser (Settings settings);
    ~Browser();

private:
    // What the program says
    void obey (const std::string& text);
    void open (const std::string& address, const std::string& ownText = {});
    void setSkin (const std::string& name);
    void copy();
    void close();
    void runScript (const std::string& script, const char* world);
    void callPage (const std::string& function, const std::string& argument);
    void tellPages (const char* name, const std::string& value);

    // What follows for the page
    void carryOut (const Orders& orders);
    void carryOut (const Order& order);
    void goBack();
    void loadAgain();
    void endPage();
    void scrollTo (int pixels);
    void giveSkinToPage();
    std::string getAddress() const;

    // What happens in the web engine
    void watchEngine();
    void pageProcessStarts();
    bool decide (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    void serverAnswered (WebKitResponsePolicyDecision* response);
    bool mayFollowLink (const std::string& address, WebKitNavigationAction* action, bool isNewWindow);
    void loadChanged (WebKitLoadEvent event);
    void loadingChanged (GParamSpec*);
    void loadEnded();
    bool loadFailed (WebKitLoadEvent, const char* address, GError* error);
    bool certificateRefused (const char* address, GTlsCertificate*, GTlsCertificateFlags);
    void responsivenessChanged (GParamSpec*) { leavePageThatHangs(); }
    bool questionAsked (WebKitScriptDialog* dialog);
    void leavePageThatHangs();
    bool pageCalls (WebKitUserMessage* message);
    void pageProcessEnded (WebKitWebProcessTerminationReason reason);
    void pageScrolled (WebKitJavascriptResult* result);
    bool mousePressed (GdkEventButton* press);
    void clipboardChanged (GdkEventOwnerChange* change);

    Settings settings;
    TrustedPlaces trusted;
    Program program;
    WebKitWebContext* const context;
    WebKitWebView* const view;
    GtkWidget* const window;                             // inside one of the program's
    GtkCssProvider* const background;                     // the window's colour until the page paints
    PageNavigation navigation { trusted };
    PageRequests requests;
    PageKeys keys;
    FilmScreen film;

    WebKitBackForwardListItem* pageGoneBackTo = nullptr; // the last time
    std::map<std::string, std::string> dataForPages;     // what the program's own pages may know, by name
    uint32_t idOfNextPage = 0;                           // of the browser, from the next page on
    bool isClosing = false;                              // the host ends once the page has heard of it
};
}
