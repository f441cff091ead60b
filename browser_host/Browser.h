// One web view in a window of its own, which the main program puts where the page belongs. This class passes on what happens in WebKit, and carries
// out what the main program says and what follows for the page:
//
//     PageNavigation    what a page goes through until it is complete, and what is done when it doesn't come, hangs or leads elsewhere
//     PageRequests      what it fetches through the main program
//     PageKeys          which keys it gets, and which the main program gets back
//     FullScreenVideo   videos that fill the screen
// A click on an article: loadChanged and loadEnded tell PageNavigation, and the main program hears OnLoadStart, OnLoadShown and OnLoadEnd.
// Escape, also from the main program: goBack asks PageNavigation, which leads to a former page or tells the main program.
//
// What the main program tells its pages begins in handleMessage. It runs a function of the page, or sendDataToPages keeps it for a function of
// qzClient: that function has an entry in PageFunctions.h, and its answer in PageObject.cpp.
#pragma once

#include <map>
#include <string>

#include <webkit2/webkit2.h>

#include "browser_host/Addresses.h"
#include "browser_host/FullScreenVideo.h"
#include "browser_host/MainProgram.h"
#include "browser_host/PageKeys.h"
#include "browser_host/PageNavigation.h"
#include "browser_host/PageRequests.h"

namespace browser_host
{
struct Settings
{
    uint32_t    browserId = 0;
    std::string trustedHosts, skin = "black";
    std::string mainProgramFolder, ownFolder;            // the main program's working directory, and where this program lies
};

class Browser
{
public:
    explicit Browser (Settings settings);
    ~Browser();

private:
    // What the main program says
    void handleMessage (const std::string& message);
    void open (const std::string& address, const std::string& content = {});
    void openContent (const std::string& content);
    void setSkin (const std::string& name);
    void setBackground (const std::string& colourCode);
    void copyMarkedText();
    void close();
    void runScript (const std::string& script, const char* world);
    void callPage (const std::string& function, const std::string& argument);
    void sendDataToPages (const char* name, const std::string& value);

    // What follows for the page
    void perform (const BrowserActions& actions);
    void perform (const BrowserAction& action);
    void load (const std::string& address, const std::string& content);
    void goBackInHistory (int pageCount);
    void goBack();
    void loadAgain();
    void endPage();
    void scrollTo (int pixels);
    void giveSkinToPage();
    std::string getAddress() const;
    std::vector<GtkWidget*> findDialogsOfPage() const;

    // What happens in WebKit
    void watchWebKit();
    void watchScrolling();
    void pageProcessStarts();
    bool decideWhetherToLoad (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    void serverAnswered (WebKitResponsePolicyDecision* response);
    bool followLink (const std::string& address, bool isRedirect, bool opensNewWindow);
    void loadChanged (WebKitLoadEvent event);
    void loadingChanged (GParamSpec*);
    void loadEnded();
    bool loadFailed (WebKitLoadEvent, const char* address, GError* error);
    bool certificateRefused (const char* address, GTlsCertificate*, GTlsCertificateFlags);
    void responsivenessChanged (GParamSpec*) { endPageThatDelaysNext(); }
    bool dialogOpened (WebKitScriptDialog* dialog);
    void endPageThatDelaysNext();
    bool pageCalled (WebKitUserMessage* message);
    void pageProcessEnded (WebKitWebProcessTerminationReason reason);
    void pageScrolled (WebKitJavascriptResult* result);
    bool mousePressed (GdkEventButton* press);
    void clipboardChanged (GdkEventOwnerChange* change);

    Settings settings;
    TrustedPages trustedPages;
    MainProgram mainProgram;
    WebKitWebContext* const webContext;
    WebKitWebView* const webView;
    GtkWidget* const pageWindow;                         // inside one of the main program's
    GtkCssProvider* const backgroundStyle;               // the window's colour until the page paints
    PageNavigation navigation { trustedPages };
    PageRequests pageRequests;
    PageKeys pageKeys;
    FullScreenVideo fullScreenVideo;

    WebKitBackForwardListItem* pageGoneBackTo = nullptr; // the last time; the history may have changed since
    std::map<std::string, std::string> dataForPages;     // what the main program's own pages may know, by name
    uint32_t browserIdOfNextPage = 0;
    bool isClosing = false;                              // this process ends once the page has heard of it
};
}
