#include "browser_host/Browser.h"

#include <cstring>
#include <utility>

#include <gtk/gtkx.h>

#include "browser_host/PageFunctions.h"
#include "browser_host/Signals.h"

namespace browser_host
{
namespace
{
constexpr const char* mainProgramLinks = "software://";  // each stands for a call of the main program
constexpr const char* loadAgainLink = "software://again";        // on the page that tells of an error
constexpr const char* pageWorld = nullptr;               // where the page's own scripts run
constexpr const char* ownWorld = "place";                // where the page can't reach the scripts of this program

// Writes a text as a JavaScript string, with quotation marks around it. All signs that could end the string or the script have codes.
std::string toJavaScript (const std::string& text)
{
    std::string result = "\"";
    for (const char c : text)
        if (c == '"' || c == '\\' || c == '<' || static_cast<unsigned char> (c) < ' ')
        {
            char code[8];
            g_snprintf (code, sizeof code, "\\u%04x", static_cast<unsigned> (c));
            result += code;
        }
        else
            result += c;
    return result + "\"";
}

unsigned toNumber (const std::string& text) { return static_cast<unsigned> (std::strtoul (text.c_str(), nullptr, 10)); }

// For pages that leave nothing on the disk and download no files.
WebKitWebContext* makeWebContext()
{
    auto* context = webkit_web_context_new_ephemeral();
    webkit_web_context_set_cache_model (context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
    g_signal_connect (context, "download-started", G_CALLBACK (+[] (WebKitWebContext*, WebKitDownload* download)
                      { webkit_download_cancel (download); }), nullptr);
    return context;
}

// The view that shows the page. Pages have no context menu, can't print, and get no permissions, such as for the camera.
WebKitWebView* makeWebView (WebKitWebContext* context)
{
    auto* preferences = webkit_settings_new_with_settings ("hardware-acceleration-policy", WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER,
        "enable-webgl", FALSE, "enable-page-cache", FALSE, "enable-developer-extras", FALSE, "enable-smooth-scrolling", FALSE,
        "default-font-family", "WenQuanYi Micro Hei", "sans-serif-font-family", "WenQuanYi Micro Hei", "default-charset", "utf-8", nullptr);
    auto* view = WEBKIT_WEB_VIEW (g_object_new (WEBKIT_TYPE_WEB_VIEW, "web-context", context, "settings", preferences, nullptr));
    g_object_unref (preferences);

    for (const char* unwantedAction : { "context-menu", "print" })
        g_signal_connect (view, unwantedAction, G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    g_signal_connect (view, "permission-request", G_CALLBACK (+[] (WebKitWebView*, WebKitPermissionRequest* request) -> gboolean
                      { webkit_permission_request_deny (request); return TRUE; }), nullptr);
    return view;
}

// The window of the page. The main program puts it into one of its own windows.
GtkWidget* makePageWindow (WebKitWebView* view)
{
    auto* window = gtk_plug_new (0);
    // GTK would delete the window when the main program moves it from one of its windows into another.
    g_signal_connect (window, "delete-event", G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    gtk_container_add (GTK_CONTAINER (window), GTK_WIDGET (view));
    gtk_window_set_default_size (GTK_WINDOW (window), 1920, 1080);       // large, because a window that grows is black there at first
    gtk_widget_grab_focus (GTK_WIDGET (view));           // otherwise the first press of Tab would only enter the page
    gtk_widget_realize (window);
    return window;
}

// Tells WebKit that the window has the keyboard, which the main program keeps most of the time. Otherwise, WebKit would forget its picture of the
// page after ten seconds, and parts of the page would turn black when others change.
void pretendToHaveKeyboard (GtkWidget* window)
{
    GdkEventFocus event { GDK_FOCUS_CHANGE, gtk_widget_get_window (window), FALSE, TRUE };
    gboolean unusedResult = FALSE;
    g_signal_emit_by_name (window, "focus-in-event", &event, &unusedResult);
}

// Shows the window outside the screen, until the main program takes it into one of its own. No window manager may put a frame around it: a window
// that is taken out of a frame might stay hidden.
void showOutsideScreen (GtkWidget* window)
{
    gdk_window_set_override_redirect (gtk_widget_get_window (window), TRUE);
    gtk_window_move (GTK_WINDOW (window), -4000, -4000);
    gtk_widget_show_all (window);
    gdk_display_sync (gtk_widget_get_display (window));  // the window exists before the main program hears of it
}
}

// Shows an empty page in a window of its own. At the end, the main program hears of this window, and takes it into one of its own windows.
Browser::Browser (Settings chosen)
    : settings (std::move (chosen)), trustedPages (settings.trustedHosts, settings.mainProgramFolder + "/Page/html"),
      mainProgram (settings.browserId), webContext (makeWebContext()), webView (makeWebView (webContext)), pageWindow (makePageWindow (webView)),
      backgroundStyle (gtk_css_provider_new()), pageRequests (webContext, mainProgram, settings.ownFolder + "/loadError/black_index.html"),
      pageKeys (webView, pageWindow, mainProgram), fullScreenVideo (webView, pageWindow, mainProgram)
{
    pageKeys.onEscape = [this] { goBack(); };
    pageKeys.isForeignPageOnShow = [this] { return navigation.isForeignPageOnShow(); };
    watchWebKit();
    gtk_style_context_add_provider_for_screen (gdk_screen_get_default(), GTK_STYLE_PROVIDER (backgroundStyle),
                                               GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    setSkin (settings.skin);
    showOutsideScreen (pageWindow);
    pretendToHaveKeyboard (pageWindow);
    webkit_web_view_load_uri (webView, blankPage);       // starts the process that runs pages, so that the first page comes sooner

    mainProgram.setPageWindow (gtk_plug_get_id (GTK_PLUG (pageWindow)));
    mainProgram.listen ([this] (const std::string& message) { handleMessage (message); }, [this] { if (! isClosing) gtk_main_quit(); });
    mainProgram.tell ("HWND");                           // the main program can now take the window into one of its own
}

Browser::~Browser()
{
    gtk_widget_destroy (pageWindow);
    g_object_unref (webContext);
    g_clear_object (&pageGoneBackTo);
    g_object_unref (backgroundStyle);
}

//======================================================================================================================
// Carries out a message of the main program: the name of a command, for most commands with a value after it.
void Browser::handleMessage (const std::string& message)
{
    struct Command { const char* name; void (*run) (Browser& self, const std::string& value); };
    static constexpr Command commands[]
    {
        { "qzAddress=",     [] (Browser& self, const std::string& address) { self.open (address); } },
        { "qzLoadString=",  [] (Browser& self, const std::string& content) { self.openContent (content); } },
        { "qzBrowserId=",   [] (Browser& self, const std::string& id) { self.browserIdOfNextPage = toNumber (id); } },
        { "qzPlace=",       [] (Browser& self, const std::string& pixels)
                            { self.navigation.setScrollPositionOfNextPage (std::atoi (pixels.c_str())); } },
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

// Shows a content that the main program has written, as if it came from the first of its web servers.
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

// Sets the colour that the user sees until the page is painted. GTK fills the window with it, WebKit fills the web view, and the X server fills both
// while this process is too busy to paint.
void Browser::setBackground (const std::string& colourCode)
{
    gtk_css_provider_load_from_data (backgroundStyle, ("window { background: " + colourCode + " }").c_str(), -1, nullptr);
    GdkRGBA colour;
    gdk_rgba_parse (&colour, colourCode.c_str());
    webkit_web_view_set_background_color (webView, &colour);
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS                     // there is no newer function for the X server's part
    gdk_window_set_background_rgba (gtk_widget_get_window (pageWindow), &colour);
    G_GNUC_END_IGNORE_DEPRECATIONS
}

// Copies the text that the user has marked in the page. WebKit's own command would empty the clipboard if no text is marked.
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

// Gives pages data that they can ask for at any time, such as the user's name. Each process that runs pages has a copy: this sends the data to the
// present process, and keeps them for later ones.
void Browser::sendDataToPages (const char* name, const std::string& value)
{
    if (value.empty())
        return;
    dataForPages[name] = value;
    auto* message = webkit_user_message_new (dataMessage, g_variant_new ("(ss)", name, value.c_str()));
    webkit_web_view_send_message_to_page (webView, message, nullptr, nullptr, nullptr);
}

//======================================================================================================================
// Carries out what PageNavigation has decided. If another page is to come, the page on show may hang and keep that one waiting.
void Browser::perform (const BrowserActions& actions)
{
    if (actions.empty())
        return;
    for (const auto& action : actions)
        perform (action);
    endPageThatDelaysNext();
}

void Browser::perform (const BrowserAction& action)
{
    switch (action.kind)
    {
        case BrowserAction::tellMainProgram: return mainProgram.tell (action.text);
        case BrowserAction::load:            return load (action.text, action.content);
        case BrowserAction::reload:          return webkit_web_view_reload (webView);
        case BrowserAction::goBack:          return goBackInHistory (action.number);
        case BrowserAction::goBackAgain:     return webkit_web_view_go_to_back_forward_list_item (webView, pageGoneBackTo);
        case BrowserAction::endPage:         return endPage();
        case BrowserAction::scroll:          return scrollTo (action.number);
    }
}

// Loads the page at an address. If there is a content, it is shown as if it came from there.
void Browser::load (const std::string& address, const std::string& content)
{
    if (content.empty())
        webkit_web_view_load_uri (webView, address.c_str());
    else
        webkit_web_view_load_html (webView, content.c_str(), address.c_str());
}

// Goes back by this number of pages. The page to which this leads is remembered: if something stops it, WebKit is asked for the same page again.
void Browser::goBackInHistory (int pageCount)
{
    auto* history = webkit_web_view_get_back_forward_list (webView);
    g_set_object (&pageGoneBackTo, webkit_back_forward_list_get_nth_item (history, -pageCount));
    webkit_web_view_go_to_back_forward_list_item (webView, pageGoneBackTo);
}

// Leads to the page before, or from the first page back to what the main program showed before.
void Browser::goBack()
{
    auto* history = webkit_web_view_get_back_forward_list (webView);
    std::vector<std::string> addresses;                  // of the page on show and those before it, which have the places 0, -1, -2 and so on
    for (int place = 0; auto* page = webkit_back_forward_list_get_nth_item (history, place); --place)
        addresses.push_back (webkit_back_forward_list_item_get_uri (page));
    perform (navigation.goBack (getAddress(), addresses));
}

void Browser::loadAgain() { perform (navigation.loadAgain (getAddress())); }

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

// Ends the process that runs the page, which may hang, and closes the page's dialogs.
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

// Gives the page the colours of the skin, by its function setStyle, or by loading its address again with the name of the skin.
void Browser::giveSkinToPage()
{
    const auto script = "(skin => {"
                        "    if (typeof setStyle == 'function') return setStyle (skin);"
                        "    const address = location.href.replace (/([?&]style=)(black|white)/, '$1' + skin);"
                        "    if (address != location.href) location.replace (address);"
                        "}) (" + toJavaScript (settings.skin) + ")";
    runScript (script, pageWorld);
}

// The address of the page on show. If the next page has begun to load, WebKit may already name that one.
std::string Browser::getAddress() const
{
    const auto* address = webkit_web_view_get_uri (webView);
    return address != nullptr ? address : "";
}

//======================================================================================================================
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

// Has each page call pageScrolled when the user has stopped scrolling.
void Browser::watchScrolling()
{
    auto* manager = webkit_web_view_get_user_content_manager (webView);
    connect<&Browser::pageScrolled> (manager, "script-message-received::place", this);
    webkit_user_content_manager_register_script_message_handler_in_world (manager, "place", ownWorld);
    const auto* source = "let timer;"
                         "const report = () => webkit.messageHandlers.place.postMessage (Math.round (scrollY) + ' ' + location.href);"
                         "addEventListener ('scroll', () => { clearTimeout (timer); timer = setTimeout (report, 100) })";
    auto* script = webkit_user_script_new_for_world (source, WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START,
                                                     ownWorld, nullptr, nullptr);
    webkit_user_content_manager_add_script (manager, script);
    webkit_user_script_unref (script);
}

// WebKit starts a process that runs pages. There it loads our library, which lets pages call the main program. The library is told which pages may do
// that, where pages keep texts, and what they may know.
void Browser::pageProcessStarts()
{
    webkit_web_context_set_web_extensions_directory (webContext, (settings.ownFolder + "/browser_page").c_str());
    const auto folderOfLocalPages = settings.mainProgramFolder + "/Page/html";
    const auto fileOfKeptTexts = settings.mainProgramFolder + "/wb_storage.bin";
    GVariantBuilder data;
    g_variant_builder_init (&data, G_VARIANT_TYPE ("a{ss}"));
    for (const auto& [name, value] : dataForPages)
        g_variant_builder_add (&data, "{ss}", name.c_str(), value.c_str());
    webkit_web_context_set_web_extensions_initialization_user_data (webContext,
        g_variant_new ("(sssa{ss})", settings.trustedHosts.c_str(), folderOfLocalPages.c_str(), fileOfKeptTexts.c_str(), &data));
}

// WebKit asks whether to load a page, and once more when a server has answered. True: the question is answered here; false: WebKit decides by itself.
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
    if (! followLink (address, isRedirect, opensNewWindow))
    {
        webkit_policy_decision_ignore (decision);
        return true;
    }

    // Videos of trusted pages may start by themselves with sound, all others only without.
    const auto autoplay = trustedPages.isTrusted (address) ? WEBKIT_AUTOPLAY_ALLOW : WEBKIT_AUTOPLAY_ALLOW_WITHOUT_SOUND;
    auto* policies = webkit_website_policies_new_with_policies ("autoplay", autoplay, nullptr);
    webkit_policy_decision_use_with_policies (decision, policies);
    g_object_unref (policies);
    return true;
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

// A page is to be loaded. True: WebKit loads it from this address. Some addresses call the main program instead. Those of web servers that the main
// program simulates are replaced by internal ones, for which WebKit asks the main program: "https://web.x.test/a" by "tarnwick://web.x.test/a".
bool Browser::followLink (const std::string& address, bool isRedirect, bool opensNewWindow)
{
    if (address == loadAgainLink)
    {
        loadAgain();
        return false;
    }
    if (address.starts_with (mainProgramLinks))
    {
        // Only the main program's own pages may call it. A redirect could come from any server.
        if (! isRedirect && ! navigation.isForeignPageOnShow())
            mainProgram.tell (address);
        return false;
    }
    if (opensNewWindow)
    {
        mainProgram.tell ("software://toPopupWindow/" + toPublicAddress (address));
        return false;
    }

    const auto internalAddress = toInternalAddress (address);
    const bool mustBeReplaced = internalAddress != address;
    if (mustBeReplaced)
    {
        webkit_web_view_load_uri (webView, internalAddress.c_str());
        return false;
    }
    const bool isFile = parseAddress (address).scheme == "file";
    return ! isFile || trustedPages.isLocalPage (address);
}

void Browser::loadChanged (WebKitLoadEvent event)
{
    if (event == WEBKIT_LOAD_STARTED)
        perform (navigation.loadBegan());
    else if (event == WEBKIT_LOAD_COMMITTED)
        perform (navigation.pageAppeared (getAddress()));
    else if (event == WEBKIT_LOAD_FINISHED)
    {
        loadEnded();
        giveSkinToPage();                                // the user may have changed the skin while the page was loading
    }
}

// WebKit has begun or stopped to load. This alone tells of the end when the user goes back to another place in the same page.
void Browser::loadingChanged (GParamSpec*) { callLater<&Browser::loadEnded> (this); }

void Browser::loadEnded()
{
    const bool isNextPageLoading = webkit_web_view_is_loading (webView);
    if (! isNextPageLoading)
        perform (navigation.loadEnded (getAddress()));
}

// A page couldn't be loaded. The result is true, so that WebKit shows no error page of its own.
bool Browser::loadFailed (WebKitLoadEvent, const char* address, GError* error)
{
    const bool isInterrupted = g_error_matches (error, WEBKIT_POLICY_ERROR, WEBKIT_POLICY_ERROR_FRAME_LOAD_INTERRUPTED_BY_POLICY_CHANGE);
    const bool isCancelled = g_error_matches (error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED);
    if (isInterrupted)
        perform (navigation.loadInterrupted());
    else if (! isCancelled)
        perform (navigation.loadFailed (address));
    return true;
}

bool Browser::certificateRefused (const char* address, GTlsCertificate*, GTlsCertificateFlags)
{
    perform (navigation.loadFailed (address));
    return true;
}

// The page asks the user something. True: the question is answered here, and no dialog shows. If the next page is loading already, it would have to
// wait until the user closes the dialog. So the page on show is ended.
bool Browser::dialogOpened (WebKitScriptDialog* dialog)
{
    const bool asksWhetherToLeave = webkit_script_dialog_get_dialog_type (dialog) == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM;
    if (asksWhetherToLeave)
        webkit_script_dialog_confirm_set_confirmed (dialog, TRUE);
    else
        callLater<&Browser::endPageThatDelaysNext> (this);       // as soon as the dialog shows
    return asksWhetherToLeave;
}

// Ends the page on show if it keeps the next page waiting, because it hangs or has opened a dialog.
void Browser::endPageThatDelaysNext()
{
    const bool isNextPageLoading = webkit_web_view_is_loading (webView);
    if (! isNextPageLoading)
        return;
    const bool isHanging = ! webkit_web_view_get_is_web_process_responsive (webView);
    if (isHanging || ! findDialogsOfPage().empty())
        perform (navigation.shownPageHangs());
}

// One of the main program's own pages has called a function of the object qzClient. Most calls go on to the main program.
bool Browser::pageCalled (WebKitUserMessage* message)
{
    if (std::strcmp (webkit_user_message_get_name (message), callMessage) != 0)
        return false;

    const char *name, *arguments;
    g_variant_get (webkit_user_message_get_parameters (message), "(&s&s)", &name, &arguments);
    const std::string function = name;
    const auto* knownFunction = findPageFunction (name);
    if (function == "reload")
        webkit_web_view_reload (webView);
    else if (function == "closeCurrentPage")
        mainProgram.tell ("juceBack");
    else if (knownFunction != nullptr && knownFunction->answer == Answer::isSent)
        mainProgram.tell ("messageId=" + function + "@;" + arguments);
    return true;
}

// The process that runs the page has ended. It may have broken down.
void Browser::pageProcessEnded (WebKitWebProcessTerminationReason reason)
{
    if (fullScreenVideo.isOpen())
    {
        // WebKit could never fill the screen again in this process. The main program starts another one.
        fullScreenVideo.close();
        return gtk_main_quit();
    }
    const bool wasEndedByBrowser = reason == WEBKIT_WEB_PROCESS_TERMINATED_BY_API;
    if (! wasEndedByBrowser)
        perform (navigation.processBroke (getAddress(), g_get_monotonic_time() / G_TIME_SPAN_SECOND));
}

// The page tells how many pixels the user has scrolled down, and its address: "700 https://..."
void Browser::pageScrolled (WebKitJavascriptResult* result)
{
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

// The clipboard loses a text that was copied in the page when this process ends, so the main program gets a copy of it. An empty text says that no
// copy is needed: another program has copied something since, or a clipboard manager keeps all texts.
void Browser::clipboardChanged (GdkEventOwnerChange* change)
{
    auto* clipboard = gtk_clipboard_get (GDK_SELECTION_CLIPBOARD);
    const bool isFromOtherProgram = change->owner == nullptr || gdk_window_get_window_type (change->owner) == GDK_WINDOW_FOREIGN;
    if (isFromOtherProgram || gdk_display_supports_clipboard_persistence (gtk_clipboard_get_display (clipboard)))
        return mainProgram.tell ("qzCopied=");
    gtk_clipboard_request_text (clipboard, [] (GtkClipboard*, const char* text, gpointer self)
    {
        static_cast<Browser*> (self)->mainProgram.tell (std::string ("qzCopied=") + (text != nullptr ? text : ""));
    }, this);
}
}
