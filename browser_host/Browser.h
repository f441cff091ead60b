// One web view in a window of its own, which the main program puts where the page belongs. This class passes on what happens in WebKit, and carries
// out what the main program says. What pages may ask of the main program is listed in PageFunctions.h and answered in PageObject.cpp.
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
#include "browser_host/Signals.h"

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
    void handleMessage (const std::string& message), sendDataToPages (const char* name, const std::string& value);
    void open (const std::string& address, const std::string& content = {}), openContent (const std::string& content);
    void listenToMainProgram(), copyMarkedText(), close(), setSkin (const std::string& name), setBackground (const std::string& colourCode);
    void runScript (const std::string& script, const char* world), callPage (const std::string& function, const std::string& argument);

    // What follows for the page
    void perform (const BrowserActions& actions), perform (const BrowserAction& action);
    void load (const std::string& address, const std::string& content), goBackInHistory (int pageCount), endPage(), scrollTo (int pixels);
    void goBack() { perform (navigation.goBack (getAddress(), getHistory())); }          // from the first page to the main program
    std::vector<std::string> getHistory() const;
    void loadAgain() { perform (navigation.loadAgain (getAddress())); }
    std::string getAddress() const;
    std::vector<GtkWidget*> findDialogsOfPage() const;

    // What happens in WebKit
    void watchWebKit(), watchScrolling(), pageProcessStarts(), giveSkinToPage();
    bool decideWhetherToLoad (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    bool followSpecialLink (const std::string& address, bool isRedirect, bool opensNewWindow);
    // Passes a link on to the main program, unless it may come from a foreign server.
    void callMainProgram (const std::string& link, bool isRedirect)
    { if (! isRedirect && ! navigation.isForeignPageOnShow()) mainProgram.tell (link); }
    bool isForbiddenFile (const std::string& link) const { return parseAddress (link).scheme == "file" && ! trustedPages.isLocalPage (link); }
    void allowPage (WebKitPolicyDecision* decision, const std::string& address) const;
    void serverAnswered (WebKitResponsePolicyDecision* response), loadChanged (WebKitLoadEvent event), endPageIfItBlocksNext();
    // WebKit has begun or stopped to load. This alone tells of the end when the user goes back to another place in the same page.
    void loadingChanged (GParamSpec*) { callLater<&Browser::loadEnded> (this); }
    bool isNextPageLoading() const { return webkit_web_view_is_loading (webView); }
    void loadEnded() { if (! isNextPageLoading()) perform (navigation.loadEnded (getAddress())); }
    bool loadFailed (WebKitLoadEvent, const char* address, GError* error);
    bool certificateRefused (const char* address, GTlsCertificate*, GTlsCertificateFlags) { perform (navigation.loadFailed (address)); return true; }
    void responsivenessChanged (GParamSpec*) { endPageIfItBlocksNext(); }
    bool dialogOpened (WebKitScriptDialog* dialog), pageCalled (WebKitUserMessage* message), mousePressed (GdkEventButton* press);
    void pageProcessEnded (WebKitWebProcessTerminationReason reason), pageScrolled (WebKitJavascriptResult* result);
    void clipboardChanged (GdkEventOwnerChange* copy);
    void letMainProgramKeepText (const std::string& text) { mainProgram.tell ("qzCopied=" + text); }
    void letMainProgramForgetText() { letMainProgramKeepText (""); }

    Settings settings;
    TrustedPages trustedPages { settings.trustedHosts, settings.mainProgramFolder + "/Page/html" };
    MainProgram mainProgram { settings.browserId };
    WebKitWebContext* const webContext;
    WebKitWebView* const webView;
    GtkWidget* const pageWindow;                         // inside one of the main program's
    GtkCssProvider* const backgroundStyle = gtk_css_provider_new();      // the window's colour until the page paints
    PageNavigation navigation { trustedPages };
    PageRequests pageRequests { webContext, mainProgram, settings.ownFolder + "/loadError/black_index.html" };
    PageKeys pageKeys { webView, pageWindow, mainProgram };
    FullScreenVideo fullScreenVideo { webView, pageWindow, mainProgram };

    WebKitBackForwardListItem* pageToGoBackTo = nullptr; // kept for another attempt
    std::map<std::string, std::string> dataForPages;     // what the main program's own pages may know, by name
    uint32_t browserIdOfNextPage = 0;
    bool isClosing = false;                              // this process ends once the page has heard of it
};
}
