#include "browser_host/Browser.h"

#include <cstring>
#include <utility>

#include <gtk/gtkx.h>

#include "browser_host/PageFunctions.h"

namespace browser_host
{
constexpr const char* mainProgramLinks = "software://";  // each stands for a call of the main program
constexpr const char* loadAgainLink = "software://again";        // on the page that tells of an error
constexpr const char* pageWorld = nullptr;               // where the page's own scripts run
constexpr const char* ownWorld = "place";                // where the page can't reach the scripts of this program

// Writes a text as a JavaScript string, with quotation marks around it. The text may come from outside, and must not add
// anything to the script. So each character that could end the string gets a code, such as \u0022.
static std::string toJavaScript (const std::string& text)
{
    std::string result = "\"";
    for (const char c : text)
    {
        // Control characters, such as the end of a line, come before the blank.
        const bool isControlCharacter = static_cast<unsigned char> (c) < ' ';
        if (c == '"' || c == '\\' || c == '<' || isControlCharacter)
        {
            char code[8];
            g_snprintf (code, sizeof code, "\\u%04x", static_cast<unsigned> (c));
            result += code;
        }
        else
            result += c;
    }
    return result + "\"";
}

static unsigned toNumber (const std::string& text) { return static_cast<unsigned> (std::strtoul (text.c_str(), nullptr, 10)); }

// For pages that leave nothing on the disk and download no files.
static WebKitWebContext* makeWebContext()
{
    auto* context = webkit_web_context_new_ephemeral();
    webkit_web_context_set_cache_model (context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
    g_signal_connect (context, "download-started", G_CALLBACK (+[] (WebKitWebContext*, WebKitDownload* download)
                      { webkit_download_cancel (download); }), nullptr);
    return context;
}

// Makes the view in which WebKit shows a web page. Pages have no context menu, can't print, and get no permissions,
// such as for the camera.
static WebKitWebView* makeWebView (WebKitWebContext* context)
{
    // Hardware acceleration is off at first: FullScreenVideo switches it on while a video fills the screen. The font
    // has Chinese characters.
    auto* preferences = webkit_settings_new_with_settings ("hardware-acceleration-policy", WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER,
        "enable-webgl", FALSE, "enable-page-cache", FALSE, "enable-developer-extras", FALSE, "enable-smooth-scrolling", FALSE,
        "default-font-family", "WenQuanYi Micro Hei", "sans-serif-font-family", "WenQuanYi Micro Hei", "default-charset", "utf-8", nullptr);
    auto* view = WEBKIT_WEB_VIEW (g_object_new (WEBKIT_TYPE_WEB_VIEW, "web-context", context, "settings", preferences, nullptr));
    g_object_unref (preferences);

    // TRUE tells WebKit that the program has dealt with the matter. So WebKit does nothing more.
    const auto doNothing = +[]() -> gboolean { return TRUE; };
    for (const char* unwantedAction : { "context-menu", "print" })
        g_signal_connect (view, unwantedAction, G_CALLBACK (doNothing), nullptr);
    const auto denyPermission = +[] (WebKitWebView*, WebKitPermissionRequest* request) -> gboolean
    {
        webkit_permission_request_deny (request);
        return TRUE;
    };
    g_signal_connect (view, "permission-request", G_CALLBACK (denyPermission), nullptr);
    return view;
}

// Makes the window in which the user sees a web page. It is a "plug": a window that can lie inside a window of another
// program. Here, this is the main program, which has started the browser.
static GtkWidget* makePageWindow (WebKitWebView* view)
{
    constexpr int notInsideAnyWindowYet = 0;
    auto* window = gtk_plug_new (notInsideAnyWindowYet);

    // GTK would delete the window when the main program moves it from one of its own into another. TRUE prevents this.
    g_signal_connect (window, "delete-event", G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    gtk_container_add (GTK_CONTAINER (window), GTK_WIDGET (view));

    // The window is large from the beginning. If it grew later, the new part would be black at first.
    gtk_window_set_default_size (GTK_WINDOW (window), 1920, 1080);

    // Without the focus, the first press of the Tab key would only enter the page, and not lead to a link.
    gtk_widget_grab_focus (GTK_WIDGET (view));

    // GTK creates the real window only now. It isn't visible yet.
    gtk_widget_realize (window);
    return window;
}

// Keeps WebKit from discarding its picture of the page while another window has the keyboard.
static void keepPagePainted (GtkWidget* window)
{
    GdkEventFocus keyboardArrived { .type = GDK_FOCUS_CHANGE, .window = gtk_widget_get_window (window), .send_event = FALSE, .in = TRUE };
    gboolean unusedResult = FALSE;
    g_signal_emit_by_name (window, "focus-in-event", &keyboardArrived, &unusedResult);
}

// Shows the window of a web page where nobody sees it: far outside the screen. Later, the main program takes it into
// one of its own windows.
static void showOutsideScreen (GtkWidget* window)
{
    // With TRUE, the desktop puts no frame around the window. Taken out of a frame, the window might stay hidden.
    gdk_window_set_override_redirect (gtk_widget_get_window (window), TRUE);
    gtk_window_move (GTK_WINDOW (window), -4000, -4000);
    gtk_widget_show_all (window);

    // Waits until the window is really there. Only then may the main program hear of it.
    gdk_display_sync (gtk_widget_get_display (window));
}

// Shows an empty page outside the screen, until the main program takes the window and asks for another page.
Browser::Browser (Settings chosen)
    : settings (std::move (chosen)), webContext (makeWebContext()), webView (makeWebView (webContext)), pageWindow (makePageWindow (webView))
{
    pageKeys.goBack = [this] { goBack(); };
    pageKeys.isForeignPageOnShow = [this] { return navigation.isForeignPageOnShow(); };
    watchWebKit();
    gtk_style_context_add_provider_for_screen (gdk_screen_get_default(), GTK_STYLE_PROVIDER (backgroundStyle),
                                               GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    setSkin (settings.skin);
    showOutsideScreen (pageWindow);
    keepPagePainted (pageWindow);
    webkit_web_view_load_uri (webView, blankPage);
    listenToMainProgram();
}

// Connects this browser with the main program, another process. From now on, the browser carries out the messages of
// the main program. The first message in the other direction says that the window with the web page is ready, so that
// the main program can show this window inside one of its own.
void Browser::listenToMainProgram()
{
    // When the main program ends, the browser ends, too. But if `isClosing`, the page is just running its last script,
    // and close() ends the browser after that.
    const auto mainProgramEnded = [this] { if (! isClosing) gtk_main_quit(); };
    mainProgram.listen ([this] (const std::string& message) { handleMessage (message); }, mainProgramEnded);

    // Each message to the main program carries the id of the page's window, beginning with this one.
    constexpr const char* windowIsReady = "HWND";
    mainProgram.setPageWindow (gtk_plug_get_id (GTK_PLUG (pageWindow)));
    mainProgram.tell (windowIsReady);
}

Browser::~Browser()
{
    gtk_widget_destroy (pageWindow);
    g_object_unref (webContext);
    g_clear_object (&pageToGoBackTo);
    g_object_unref (backgroundStyle);
}

// Carries out a message of the main program: the name of a command, for most commands with a value after it.
void Browser::handleMessage (const std::string& message)
{
    struct Command { const char* name; void (*run) (Browser& self, const std::string& value); };
    static constexpr Command commands[]
    {
        { "qzAddress=",     [] (Browser& self, const std::string& address) { self.open (address); } },
        { "qzLoadString=",  [] (Browser& self, const std::string& content) { self.openContent (content); } },
        { "qzBrowserId=",   [] (Browser& self, const std::string& id) { self.browserIdOfNextPage = toNumber (id); } },
        { "qzPlace=",       [] (Browser& self, const std::string& pixels) { self.navigation.setStartPosition (std::atoi (pixels.c_str())); } },
        { "qzGoBack",       [] (Browser& self, const std::string&) { self.goBack(); } },
        { "qzReload",       [] (Browser& self, const std::string&) { self.loadAgain(); } },
        { "qzNewDay",       [] (Browser& self, const std::string&) { self.perform (self.navigation.beginNewDay (self.getAddress())); } },
        { "qzFetched=",     [] (Browser& self, const std::string& answer) { self.pageRequests.answerArrived (answer); } },
        { "qzUserInfo=",    [] (Browser& self, const std::string& value) { self.sendDataToPages ("userInfo", value); } },
        { "qzUserEvent=",   [] (Browser& self, const std::string& value) { self.sendDataToPages ("userEvent", value); } },
        { "qzClientData=",  [] (Browser& self, const std::string& value) { self.sendDataToPages ("myStocks", value); } },
        { "qzQuotation=",   [] (Browser& self, const std::string& value) { self.callPage ("getHQdata", value); } },
        { "qzKData=",       [] (Browser& self, const std::string& value) { self.callPage ("pushKData", value); } },
        { "qzStyle=",       [] (Browser& self, const std::string& skin) { self.setSkin (skin); } },
        { "qzShown=",       [] (Browser& self, const std::string& isShown) { webkit_web_view_set_is_muted (self.webView, isShown != "1"); } },
        { "qzPress=",       [] (Browser& self, const std::string& key)                   // the number of the key, with a "+" for Shift
                            { self.pageKeys.pressKey (toNumber (key), key.ends_with ('+') ? GDK_SHIFT_MASK : 0); } },
        { "qzUnmarkLink",   [] (Browser& self, const std::string&) { self.pageKeys.unmarkLink(); } },
        { "qzCopy",         [] (Browser& self, const std::string&) { self.copyMarkedText(); } },
        { "qzFilmInFront",  [] (Browser& self, const std::string&) { self.fullScreenVideo.bringForward(); } },
        { "qzFilmInPage",   [] (Browser& self, const std::string&) { self.fullScreenVideo.pageWindowCameForward(); } },
        { "qzCloseBrowser", [] (Browser& self, const std::string&) { self.close(); } },
    };
    for (const auto& [name, run] : commands)
        if (message.starts_with (name))
            return run (*this, message.substr (std::strlen (name)));
}

// Shows a page for the main program. If there is a content, it is shown as if it came from the address.
void Browser::open (const std::string& address, const std::string& content)
{
    mainProgram.setBrowserId (browserIdOfNextPage);
    perform (navigation.open (address, content));
}

// Shows a page that the main program has written.
void Browser::openContent (const std::string& content)
{
    const auto firstHost = settings.trustedHosts.substr (0, settings.trustedHosts.find (','));
    open ("https://" + firstHost + "/", content);
}

// Gives the page the colours of the black or the white skin.
void Browser::setSkin (const std::string& name)
{
    settings.skin = name == "white" ? "white" : "black";
    pageRequests.setSkin (settings.skin);
    setBackground (settings.skin == "white" ? "#ffffff" : "#1d1f23");
    giveSkinToPage();
}

// Sets the colour that the user sees until the page is painted, also while this process is too busy to paint.
void Browser::setBackground (const std::string& colourCode)
{
    gtk_css_provider_load_from_data (backgroundStyle, ("window { background: " + colourCode + " }").c_str(), -1, nullptr);
    GdkRGBA colour;
    gdk_rgba_parse (&colour, colourCode.c_str());
    webkit_web_view_set_background_color (webView, &colour);
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS
    gdk_window_set_background_rgba (gtk_widget_get_window (pageWindow), &colour);
    G_GNUC_END_IGNORE_DEPRECATIONS
}

// WebKit's own command would empty the clipboard if no text is marked.
void Browser::copyMarkedText() { runScript ("getSelection().type == 'Range' && document.execCommand ('copy')", ownWorld); }

// Ends this process. The page may have a function viewportOnClose, which runs before.
void Browser::close()
{
    isClosing = true;
    webkit_web_view_evaluate_javascript (webView, "typeof viewportOnClose == 'function' && viewportOnClose()", -1, nullptr, nullptr, nullptr,
                                         [] (GObject*, GAsyncResult*, gpointer) { gtk_main_quit(); }, nullptr);
}

void Browser::runScript (const std::string& script, const char* world)
{
    webkit_web_view_evaluate_javascript (webView, script.c_str(), -1, world, nullptr, nullptr, nullptr, nullptr);
}

// Calls a function of the page, if the page has a function of that name.
void Browser::callPage (const std::string& function, const std::string& argument)
{
    if (! argument.empty())
        runScript ("typeof " + function + " == 'function' && " + function + " (" + toJavaScript (argument) + ")", pageWorld);
}

// Gives pages data that they can ask for at any time, such as the user's name.
void Browser::sendDataToPages (const char* name, const std::string& value)
{
    if (value.empty())
        return;
    dataForPages[name] = value;
    auto* message = webkit_user_message_new (dataMessage, g_variant_new ("(ss)", name, value.c_str()));
    webkit_web_view_send_message_to_page (webView, message, nullptr, nullptr, nullptr);
}

// Carries out these actions. If the page on show hangs while the next one is to load, it is ended.
void Browser::perform (const BrowserActions& actions)
{
    if (actions.empty())
        return;
    for (const auto& action : actions)
        perform (action);
    endPageIfItBlocksNext();
}

// Carries out an action. PageNavigation has decided on it, which knows what page the user wants to see.
void Browser::perform (const BrowserAction& action)
{
    // If `goBack` hasn't led to the wanted page, `retryGoingBack` tries to reach the same page again.
    switch (action.kind)
    {
        case BrowserAction::tellMainProgram: return mainProgram.tell (action.text);
        case BrowserAction::load:            return load (action.text, action.content);
        case BrowserAction::reload:          return webkit_web_view_reload (webView);
        case BrowserAction::goBack:          return goBackInHistory (action.number);
        case BrowserAction::retryGoingBack:  return webkit_web_view_go_to_back_forward_list_item (webView, pageToGoBackTo);
        case BrowserAction::endPage:         return endPage();
        case BrowserAction::scroll:          return scrollTo (action.number);
    }
}

void Browser::load (const std::string& address, const std::string& content)
{
    if (content.empty())
        webkit_web_view_load_uri (webView, address.c_str());
    else
        webkit_web_view_load_html (webView, content.c_str(), address.c_str());
}

// Goes back by this number of pages. The browser may have to try again when the history has changed, so pageToGoBackTo
// keeps the wanted page.
void Browser::goBackInHistory (int pageCount)
{
    // In the history, the page on show has place 0, and the one before it -1.
    auto* history = webkit_web_view_get_back_forward_list (webView);
    g_set_object (&pageToGoBackTo, webkit_back_forward_list_get_nth_item (history, -pageCount));
    webkit_web_view_go_to_back_forward_list_item (webView, pageToGoBackTo);
}

// The addresses of the page on show and of those before it, the latest one first.
std::vector<std::string> Browser::getHistory() const
{
    auto* history = webkit_web_view_get_back_forward_list (webView);
    std::vector<std::string> addresses;
    for (int place = 0; auto* page = webkit_back_forward_list_get_nth_item (history, place); --place)
        addresses.push_back (webkit_back_forward_list_item_get_uri (page));
    return addresses;
}

// The dialogs in which the page on show asks the user something. WebKit puts them into the web view, beside parts that are never visible.
std::vector<GtkWidget*> Browser::findDialogsOfPage() const
{
    std::vector<GtkWidget*> dialogs;
    gtk_container_forall (GTK_CONTAINER (webView), [] (GtkWidget* part, gpointer found)
    {
        if (gtk_widget_get_visible (part))
            static_cast<std::vector<GtkWidget*>*> (found)->push_back (part);
    }, &dialogs);
    return dialogs;
}

void Browser::endPage()
{
    for (auto* dialog : findDialogsOfPage())
        gtk_widget_destroy (dialog);
    webkit_web_view_terminate_web_process (webView);
}

// Scrolls the page down. Lists get their content only after the page has loaded, so this is tried for three seconds, until the page is long enough.
void Browser::scrollTo (int pixels)
{
    if (pixels == 0)
        return;
    const auto script = "(pixels => {"
                        "    let triesLeft = 30;"
                        "    const scroll = () => {"
                        "        scrollTo (0, pixels);"
                        "        triesLeft -= 1;"
                        "        const isTooShort = pixels - scrollY > 1;"
                        "        if (isTooShort && triesLeft > 0) setTimeout (scroll, 100);"
                        "    };"
                        "    scroll();"
                        "}) (" + std::to_string (pixels) + ")";
    runScript (script, ownWorld);
}

// Gives the web page the colours that the user has chosen for the whole program. They are called a skin, which is
// "black" or "white".
void Browser::giveSkinToPage()
{
    // Some pages have a function setStyle, which changes their colours. Others have the skin in their address, as in
    // "?style=black". They are loaded again from the address with the new skin.
    const auto script = "(skin => {"
                        "    if (typeof setStyle == 'function') return setStyle (skin);"
                        "    const address = location.href.replace (/([?&]style=)(black|white)/, '$1' + skin);"
                        "    if (address != location.href) location.replace (address);"
                        "}) (" + toJavaScript (settings.skin) + ")";

    // In this "world", the script can call functions of the page.
    runScript (script, pageWorld);
}

// The address of the page on show. If the next page has begun to load, WebKit may already name that one.
std::string Browser::getAddress() const
{
    const auto* address = webkit_web_view_get_uri (webView);
    return address != nullptr ? address : "";
}

// Has WebKit call the functions of this class when something happens there.
void Browser::watchWebKit()
{
    connect<&Browser::pageProcessStarts> (webContext, "initialize-web-extensions", this);
    connect<&Browser::decideWhetherToLoad> (webView, "decide-policy", this);
    connect<&Browser::loadChanged> (webView, "load-changed", this);
    connect<&Browser::loadingChanged> (webView, "notify::is-loading", this);
    connect<&Browser::loadFailed> (webView, "load-failed", this);
    connect<&Browser::certificateRefused> (webView, "load-failed-with-tls-errors", this);
    connect<&Browser::responsivenessChanged> (webView, "notify::is-web-process-responsive", this);
    connect<&Browser::dialogOpened> (webView, "script-dialog", this);
    connect<&Browser::pageCalled> (webView, "user-message-received", this);
    connect<&Browser::pageProcessEnded> (webView, "web-process-terminated", this);
    connect<&Browser::mousePressed> (webView, "button-press-event", this);
    connect<&Browser::clipboardChanged> (gtk_clipboard_get (GDK_SELECTION_CLIPBOARD), "owner-change", this);
    watchScrolling();
}

// Has each page tell how far down the user has scrolled.
void Browser::watchScrolling()
{
    auto* manager = webkit_web_view_get_user_content_manager (webView);
    connect<&Browser::pageScrolled> (manager, "script-message-received::scrolled", this);
    webkit_user_content_manager_register_script_message_handler_in_world (manager, "scrolled", ownWorld);
    const auto* source = "let timer;"
                         "const report = () => webkit.messageHandlers.scrolled.postMessage (Math.round (scrollY) + ' ' + location.href);"
                         "addEventListener ('scroll', () => { clearTimeout (timer); timer = setTimeout (report, 100) })";
    runInEachPage (webView, source, ownWorld);
}

// WebKit runs pages in a process of their own, and is about to start a new one. This says which part of this program the
// process has to load, and which data this part gets.
void Browser::pageProcessStarts()
{
    // `trustedHosts` and `folderOfLocalPages` tell which pages are the main program's own. In `keptTextsFile`, pages
    // keep texts that they need when they are opened again.
    auto data = dataForPages;
    data["trustedHosts"] = settings.trustedHosts;
    data["folderOfLocalPages"] = settings.mainProgramFolder + "/Page/html";
    data["keptTextsFile"] = settings.mainProgramFolder + "/wb_storage.bin";

    // WebKit takes the data in a format of its own: "a{ss}" is a list of pairs of texts.
    GVariantBuilder builder;
    g_variant_builder_init (&builder, G_VARIANT_TYPE ("a{ss}"));
    for (const auto& [name, value] : data)
        g_variant_builder_add (&builder, "{ss}", name.c_str(), value.c_str());

    // The process loads the library in this folder.
    webkit_web_context_set_web_extensions_directory (webContext, (settings.ownFolder + "/browser_page").c_str());
    webkit_web_context_set_web_extensions_initialization_user_data (webContext, g_variant_builder_end (&builder));
}

// WebKit asks whether to load a page. False: WebKit decides by itself.
bool Browser::decideWhetherToLoad (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
    {
        serverAnswered (WEBKIT_RESPONSE_POLICY_DECISION (decision));
        return false;
    }
    auto* action = webkit_navigation_policy_decision_get_navigation_action (WEBKIT_NAVIGATION_POLICY_DECISION (decision));
    const std::string address = webkit_uri_request_get_uri (webkit_navigation_action_get_request (action));
    const bool isRedirect = webkit_navigation_action_is_redirect (action);
    const bool opensNewWindow = type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION;
    if (followSpecialLink (address, isRedirect, opensNewWindow) || isForbiddenFile (address))
        webkit_policy_decision_ignore (decision);
    else
        allowPage (decision, address);
    return true;
}

// Lets a page load. Only on trusted pages, videos may start with sound by themselves.
void Browser::allowPage (WebKitPolicyDecision* decision, const std::string& address) const
{
    const auto autoplay = trustedPages.isTrusted (address) ? WEBKIT_AUTOPLAY_ALLOW : WEBKIT_AUTOPLAY_ALLOW_WITHOUT_SOUND;
    auto* policies = webkit_website_policies_new_with_policies ("autoplay", autoplay, nullptr);
    webkit_policy_decision_use_with_policies (decision, policies);
    g_object_unref (policies);
}

// Tells PageNavigation from which server the next page comes, or a frame of the page on show.
void Browser::serverAnswered (WebKitResponsePolicyDecision* response)
{
    const auto* address = webkit_uri_response_get_uri (webkit_response_policy_decision_get_response (response));
    const bool isPage = webkit_response_policy_decision_is_main_frame_main_resource (response);
    if (isPage)
        navigation.serverSentPage (address);
    else
        navigation.serverSentFrame (address);
}

// WebKit, which shows the web pages, is about to follow a link. If it can't do so by itself, this function follows the
// link. False: it is an ordinary link, which is left to WebKit.
bool Browser::followSpecialLink (const std::string& address, bool isRedirect, bool opensNewWindow)
{
    // An error page has this link, with which the user can try again.
    if (address == loadAgainLink)
        loadAgain();

    // "software://..." calls a function of the main program. Foreign web servers mustn't do that, so nothing happens if
    // the link may come from one, as after a redirect.
    else if (address.starts_with (mainProgramLinks))
        callMainProgram (address, isRedirect);

    // The main program shows the page in a new window of its own.
    else if (opensNewWindow)
        mainProgram.tell ("software://toPopupWindow/" + toPublicAddress (address));

    // The main program simulates some web servers. Inside the browser, their addresses begin with "tarnwick://" instead
    // of "https://". toInternalAddress() changes only these addresses.
    else if (const auto internalAddress = toInternalAddress (address); internalAddress != address)
        webkit_web_view_load_uri (webView, internalAddress.c_str());
    else
        return false;
    return true;
}

// WebKit, which shows the web pages, has come a step further in loading one. `navigation` decides what the browser has
// to do then, such as to tell the main program, and perform() does it.
void Browser::loadChanged (WebKitLoadEvent event)
{
    // "Committed" means that the first part of the page has arrived, and takes the place of the page before.
    if (event == WEBKIT_LOAD_STARTED)
        perform (navigation.loadBegan());
    else if (event == WEBKIT_LOAD_COMMITTED)
        perform (navigation.pageAppeared (getAddress()));
    else if (event == WEBKIT_LOAD_FINISHED)
    {
        // Here, too, `navigation` decides what to do, unless the next page is loading already.
        loadEnded();

        // The user may have changed the skin, the colours of the program, while the page was loading.
        giveSkinToPage();
    }
}

// WebKit, which shows the web pages, couldn't load one. `navigation` decides what to do then, such as to try again or
// to show an error page.
bool Browser::loadFailed (WebKitLoadEvent, const char* address, GError* error)
{
    // Interrupted: WebKit has given up a page, mostly because the page on show led to another address at the last
    // moment. If the user wants the page that was given up, `navigation` may request it again.
    const bool isInterrupted = g_error_matches (error, WEBKIT_POLICY_ERROR, WEBKIT_POLICY_ERROR_FRAME_LOAD_INTERRUPTED_BY_POLICY_CHANGE);

    // Cancelled: the browser itself has stopped the load, mostly because the user wants another page by now. This is no
    // failure.
    const bool isCancelled = g_error_matches (error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED);
    if (isInterrupted)
        perform (navigation.loadInterrupted());
    else if (! isCancelled)
        perform (navigation.loadFailed (address));

    // Keeps WebKit from showing an error page of its own.
    return true;
}

// Whether a page wants to ask the user if he really wants to leave it.
static bool asksWhetherToLeave (WebKitScriptDialog* dialog)
{
    return webkit_script_dialog_get_dialog_type (dialog) == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM;
}

// A web page wants to open a dialog. Returns false if WebKit is to show the dialog.
bool Browser::dialogOpened (WebKitScriptDialog* dialog)
{
    // The user may always leave a page, and isn't asked.
    if (asksWhetherToLeave (dialog))
    {
        webkit_script_dialog_confirm_set_confirmed (dialog, TRUE);
        return true;
    }

    // While a page has an open dialog, WebKit doesn't load the next page. If the user is waiting for the next page, the
    // page with the dialog must be ended. This is checked later, as WebKit only opens the dialog after this function.
    callLater<&Browser::endPageIfItBlocksNext> (this);
    return false;
}

// Ends the page on show if it keeps the next page from loading, because it hangs or has opened a dialog.
void Browser::endPageIfItBlocksNext()
{
    if (! isNextPageLoading())
        return;
    const bool isHanging = ! webkit_web_view_get_is_web_process_responsive (webView);
    if (isHanging || ! findDialogsOfPage().empty())
        perform (navigation.endPageThatBlocksNext());
}

// One of the main program's own web pages has called a JavaScript function such as qzClient.reload(). Pages run in
// another process, so the call arrives as a message. Most calls go on to the main program, which carries them out.
bool Browser::pageCalled (WebKitUserMessage* message)
{
    // False: this is another kind of message.
    if (std::strcmp (webkit_user_message_get_name (message), callMessage) != 0)
        return false;

    // The message consists of two texts. With "(&s&s)", they still belong to it, and needn't be freed.
    const char *functionName, *arguments;
    g_variant_get (webkit_user_message_get_parameters (message), "(&s&s)", &functionName, &arguments);
    const std::string function = functionName;

    if (function == "reload")
        webkit_web_view_reload (webView);

    // The message "juceBack" has the main program go back to what it showed before this page.
    else if (function == "closeCurrentPage")
        mainProgram.tell ("juceBack");

    // Any other function is called in the main program, if it has one of this name.
    else if (isForMainProgram (functionName))
        mainProgram.tell ("messageId=" + function + "@;" + arguments);
    return true;
}

// The process that runs the web page has ended. If the page has crashed, it is loaded again.
void Browser::pageProcessEnded (WebKitWebProcessTerminationReason reason)
{
    // After a crash during a full-screen video, WebKit could open no more full-screen videos. So the whole browser
    // ends, and the main program starts it again.
    if (fullScreenVideo.isOpen())
    {
        fullScreenVideo.close();
        return gtk_main_quit();
    }

    // If the page hasn't crashed, the browser itself has ended it, for example because it hung.
    const bool hasCrashed = reason != WEBKIT_WEB_PROCESS_TERMINATED_BY_API;

    // The time in seconds matters because a page that crashes twice within a minute isn't loaded again.
    if (hasCrashed)
        perform (navigation.pageCrashed (getAddress(), g_get_monotonic_time() / G_TIME_SPAN_SECOND));
}

// The user has scrolled. The page tells how many pixels down he is now, and its address: "700 https://...". This is
// remembered, so that he finds the same place when he comes back to the page.
void Browser::pageScrolled (WebKitJavascriptResult* result)
{
    // atoi() reads the number, and stops at the blank.
    char* text = jsc_value_to_string (webkit_javascript_result_get_js_value (result));
    if (const auto* blank = std::strchr (text, ' '))
        perform (navigation.pageScrolled (blank + 1, std::atoi (text)));
    g_free (text);
}

// True: the page doesn't get this press.
bool Browser::mousePressed (GdkEventButton* press)
{
    mainProgram.tell ("qzMouseDown=" + std::to_string (press->time));
    return fullScreenVideo.isRestOfDoubleClick (*press);
}

// Whether the clipboard loses a copied text when this process ends.
static bool isLostAtEnd (const GdkEventOwnerChange& copy)
{
    const bool isFromOtherProgram = copy.owner == nullptr || gdk_window_get_window_type (copy.owner) == GDK_WINDOW_FOREIGN;
    return ! isFromOtherProgram && ! gdk_display_supports_clipboard_persistence (gdk_display_get_default());
}

// The clipboard has new content. If this content would be lost when this process ends, the main program keeps the copied text.
void Browser::clipboardChanged (GdkEventOwnerChange* copy)
{
    if (! isLostAtEnd (*copy))
        return letMainProgramForgetText();
    gtk_clipboard_request_text (gtk_clipboard_get (GDK_SELECTION_CLIPBOARD), [] (GtkClipboard*, const char* text, gpointer self)
                                { static_cast<Browser*> (self)->letMainProgramKeepText (text != nullptr ? text : ""); }, this);
}
}
