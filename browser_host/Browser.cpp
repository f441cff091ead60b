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
constexpr const char* programLinks = "software://";      // each stands for a call of the program
constexpr const char* loadAgainLink = "software://again";        // on the page that tells of an error
constexpr const char* pageWorld = nullptr;               // where the page's own scripts run
constexpr const char* hostWorld = "place";               // where the page can't reach the scripts of this host

// A text as JavaScript writes it, with quotation marks around it. No sign in it can end it early.
std::string scriptLiteral (const std::string& text)
{
    std::string literal = "\"";
    for (const char c : text)
        if (c == '"' || c == '\\' || c == '<' || static_cast<unsigned char> (c) < ' ')
        {
            char code[8];
            g_snprintf (code, sizeof code, "\\u%04x", static_cast<unsigned> (c));
            literal += code;
        }
        else
            literal += c;
    return literal + "\"";
}

unsigned toNumber (const std::string& text) { return static_cast<unsigned> (std::strtoul (text.c_str(), nullptr, 10)); }

WebKitWebContext* makeContext()
{
    auto* context = webkit_web_context_new_ephemeral();  // nothing that the engine keeps stays on the disk
    webkit_web_context_set_cache_model (context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
    g_signal_connect (context, "download-started", G_CALLBACK (+[] (WebKitWebContext*, WebKitDownload* download)
                      { webkit_download_cancel (download); }), nullptr);
    return context;
}

WebKitWebView* makeView (WebKitWebContext* context)
{
    auto* preferences = webkit_settings_new_with_settings ("hardware-acceleration-policy", WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER,
        "enable-webgl", FALSE, "enable-page-cache", FALSE, "enable-developer-extras", FALSE, "enable-smooth-scrolling", FALSE,
        "default-font-family", "WenQuanYi Micro Hei", "sans-serif-font-family", "WenQuanYi Micro Hei", "default-charset", "utf-8", nullptr);
    auto* view = WEBKIT_WEB_VIEW (g_object_new (WEBKIT_TYPE_WEB_VIEW, "web-context", context, "settings", preferences, nullptr));
    g_object_unref (preferences);
    g_object_unref (context);                            // the view holds it
    for (const char* unwanted : { "context-menu", "print" })
        g_signal_connect (view, unwanted, G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    g_signal_connect (view, "permission-request", G_CALLBACK (+[] (WebKitWebView*, WebKitPermissionRequest* request) -> gboolean
                      { webkit_permission_request_deny (request); return TRUE; }), nullptr);
    return view;
}

GtkWidget* makeWindow (WebKitWebView* view)
{
    auto* window = gtk_plug_new (0);                     // a window that the program puts into one of its own
    // When the program moves it from one of its windows into another, the toolkit wants to delete it, but must not.
    g_signal_connect (window, "delete-event", G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    gtk_container_add (GTK_CONTAINER (window), GTK_WIDGET (view));
    gtk_window_set_default_size (GTK_WINDOW (window), 1920, 1080);           // what it grows by later is black until the page paints it
    gtk_widget_grab_focus (GTK_WIDGET (view));           // else the first Tab only leads into the page
    gtk_widget_realize (window);
    return window;
}

// Ten seconds after painting, the engine gives up its picture of a page whose window hasn't the keyboard. When a part of the page changes just
// then, the next picture is black around that part, and so is what a menu uncovers. So the engine hears that this window has the keyboard.
void letEngineKeepPicture (GtkWidget* window)
{
    GdkEventFocus event { GDK_FOCUS_CHANGE, gtk_widget_get_window (window), FALSE, TRUE };
    gboolean isUsed = FALSE;
    g_signal_emit_by_name (window, "focus-in-event", &event, &isUsed);
}

// Until the program takes the window into one of its own, it is out of sight, and no window manager may put a frame around it: taken
// out of a frame, it might stay hidden.
void showOutOfSight (GtkWidget* window)
{
    gdk_window_set_override_redirect (gtk_widget_get_window (window), TRUE);
    gtk_window_move (GTK_WINDOW (window), -4000, -4000);
    gtk_widget_show_all (window);
    gdk_display_sync (gtk_widget_get_display (window));  // it is there, and shown, before the program hears of it
}
}

Browser::Browser (Settings chosen)
    : settings (std::move (chosen)), trusted (settings.hosts, settings.folder + "/Page/html"), program (settings.browserId),
      context (makeContext()), view (makeView (context)), window (makeWindow (view)), background (gtk_css_provider_new()),
      requests (context, program, settings.hostFolder + "/loadError/black_index.html"), keys (view, window, program), film (view, window, program)
{
    keys.escapePressed = [this] { goBack(); };
    keys.showsForeignPage = [this] { return navigation.showsForeignPage(); };
    watchEngine();
    gtk_style_context_add_provider_for_screen (gdk_screen_get_default(), GTK_STYLE_PROVIDER (background), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    setSkin (settings.skin);
    showOutOfSight (window);
    letEngineKeepPicture (window);
    webkit_web_view_load_uri (view, blankPage);          // so that the first page finds its process running

    program.setWindow (gtk_plug_get_id (GTK_PLUG (window)));
    const auto programEnded = [this]
    {
        if (! isClosing)
            gtk_main_quit();
    };
    program.listen ([this] (const std::string& text) { obey (text); }, programEnded);
    program.tell ("HWND");                               // the window is ready to be put into one of the program's
}

Browser::~Browser()
{
    gtk_widget_destroy (window);
    g_clear_object (&pageGoneBackTo);
    g_object_unref (background);
}

//======================================================================================================================
// Carries out what the program says: the name of a command, and mostly a value behind it.
void Browser::obey (const std::string& text)
{
    struct Command { const char* name; void (*run) (Browser& self, const std::string& value); };
    static constexpr Command commands[]
    {
        { "qzAddress=",     [] (Browser& self, const std::string& value) { self.open (value); } },
        { "qzLoadString=",  [] (Browser& self, const std::string& value)                                 // as a page of the web server
                            { self.open ("https://" + self.settings.hosts.substr (0, self.settings.hosts.find (',')) + "/", value); } },
        { "qzBrowserId=",   [] (Browser& self, const std::string& value) { self.idOfNextPage = toNumber (value); } },
        { "qzPlace=",       [] (Browser& self, const std::string& value) { self.navigation.openNextAt (std::atoi (value.c_str())); } },
        { "qzGoBack",       [] (Browser& self, const std::string&) { self.goBack(); } },
        { "qzReload",       [] (Browser& self, const std::string&) { self.loadAgain(); } },
        { "qzNewDay",       [] (Browser& self, const std::string&) { self.carryOut (self.navigation.beginNewDay (self.getAddress())); } },
        { "qzFetched=",     [] (Browser& self, const std::string& value) { self.requests.answerArrived (value); } },
        { "qzUserInfo=",    [] (Browser& self, const std::string& value) { self.tellPages ("userInfo", value); } },
        { "qzUserEvent=",   [] (Browser& self, const std::string& value) { self.tellPages ("userEvent", value); } },
        { "qzClientData=",  [] (Browser& self, const std::string& value) { self.tellPages ("myStocks", value); } },
        { "qzQuotation=",   [] (Browser& self, const std::string& value) { self.callPage ("getHQdata", value); } },
        { "qzKData=",       [] (Browser& self, const std::string& value) { self.callPage ("pushKData", value); } },
        { "qzStyle=",       [] (Browser& self, const std::string& value) { self.setSkin (value); } },
        { "qzShown=",       [] (Browser& self, const std::string& isShown) { webkit_web_view_set_is_muted (self.view, isShown != "1"); } },
        { "qzPress=",       [] (Browser& self, const std::string& value)
                            { self.keys.press (toNumber (value), value.ends_with ('+') ? GDK_SHIFT_MASK : 0); } },
        { "qzUnmarkLink",   [] (Browser& self, const std::string&) { self.keys.unmarkLink(); } },
        { "qzCopy",         [] (Browser& self, const std::string&) { self.copy(); } },
        { "qzFilmInFront",  [] (Browser& self, const std::string&) { self.film.bringForward(); } },
        { "qzFilmInPage",   [] (Browser& self, const std::string&) { self.film.pageWindowCameForward(); } },
        { "qzCloseBrowser", [] (Browser& self, const std::string&) { self.close(); } },
    };
    for (const auto& [name, run] : commands)
        if (text.starts_with (name))
            return run (*this, text.substr (std::strlen (name)));
}

// The page gets the id that the program has announced, so the program can tell what is still said of the former page.
void Browser::open (const std::string& address, const std::string& ownText)
{
    program.setBrowserId (idOfNextPage);
    carryOut (navigation.open (address, ownText));
}

void Browser::setSkin (const std::string& name)
{
    settings.skin = name == "white" ? name : "black";
    requests.setSkin (settings.skin);
    const std::string colour = settings.skin == "white" ? "#ffffff" : "#1d1f23";
    gtk_css_provider_load_from_data (background, ("window { background: " + colour + " }").c_str(), -1, nullptr);
    GdkRGBA value;
    gdk_rgba_parse (&value, colour.c_str());
    webkit_web_view_set_background_color (view, &value);
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS                     // nothing else fills the window while this process is busy
    gdk_window_set_background_rgba (gtk_widget_get_window (window), &value);
    G_GNUC_END_IGNORE_DEPRECATIONS
    giveSkinToPage();
}

// The engine has a command of its own for this. But that one would empty the clipboard when no text is marked in the page.
void Browser::copy() { runScript ("getSelection().type == 'Range' && document.execCommand ('copy')", hostWorld); }

// This process ends. The page may have a function for that, which runs first.
void Browser::close()
{
    isClosing = true;
    webkit_web_view_evaluate_javascript (view, "typeof viewportOnClose == 'function' && viewportOnClose()", -1, nullptr, nullptr, nullptr,
                                         [] (GObject*, GAsyncResult*, gpointer) { gtk_main_quit(); }, nullptr);
}

void Browser::runScript (const std::string& script, const char* world)
{
    webkit_web_view_evaluate_javascript (view, script.c_str(), -1, world, nullptr, nullptr, nullptr, nullptr);
}

// Calls a function of the page, if it has one of that name.
void Browser::callPage (const std::string& function, const std::string& argument)
{
    if (! argument.empty())
        runScript ("typeof " + function + " == 'function' && " + function + " (" + scriptLiteral (argument) + ")", pageWorld);
}

// Data that pages can ask for at any time, such as the user's name. Each process that runs pages has a copy of them.
void Browser::tellPages (const char* name, const std::string& value)
{
    if (value.empty())
        return;
    dataForPages[name] = value;
    webkit_web_view_send_message_to_page (view, webkit_user_message_new (dataMessage, g_variant_new ("(ss)", name, value.c_str())),
                                          nullptr, nullptr, nullptr);
}

//======================================================================================================================
void Browser::carryOut (const Orders& orders)
{
    if (orders.empty())
        return;
    for (const auto& order : orders)
        carryOut (order);
    leavePageThatHangs();
}

void Browser::carryOut (const Order& order)
{
    switch (order.kind)
    {
        case Order::tell:        return program.tell (order.text);
        case Order::load:
            return order.content.empty() ? webkit_web_view_load_uri (view, order.text.c_str())
                                         : webkit_web_view_load_html (view, order.content.c_str(), order.text.c_str());
        case Order::loadAgain:   return webkit_web_view_reload (view);
        case Order::goBack:
            g_set_object (&pageGoneBackTo, webkit_back_forward_list_get_nth_item (webkit_web_view_get_back_forward_list (view), -order.number));
            [[fallthrough]];
        case Order::goBackAgain: return webkit_web_view_go_to_back_forward_list_item (view, pageGoneBackTo);
        case Order::endPage:     return endPage();
        case Order::scroll:      return scrollTo (order.number);
    }
}

void Browser::goBack()
{
    auto* pages = webkit_web_view_get_back_forward_list (view);
    std::vector<std::string> history;                    // the page on show, and those before it
    for (int place = 0; auto* page = webkit_back_forward_list_get_nth_item (pages, place); --place)
        history.push_back (webkit_back_forward_list_item_get_uri (page));
    carryOut (navigation.goBack (getAddress(), history));
}

void Browser::loadAgain() { carryOut (navigation.loadAgain (getAddress())); }

// A page asks something in a widget above it. The engine also has widgets there that nobody sees.
static bool isQuestion (GtkWidget* part) { return gtk_widget_get_visible (part); }

// Ends the process that runs the page, which may hang, and takes away what the page asks.
void Browser::endPage()
{
    gtk_container_forall (GTK_CONTAINER (view), [] (GtkWidget* part, gpointer)
    {
        if (isQuestion (part))
            gtk_widget_destroy (part);
    }, nullptr);
    webkit_web_view_terminate_web_process (view);
}

// Lists get their content only after the page has loaded. So this is tried for three seconds, until the page is long enough.
void Browser::scrollTo (int pixels)
{
    const auto script = "(place => { let tries = 30;"
                        " const go = () => { scrollTo (0, place); if (scrollY + 1 < place && --tries) setTimeout (go, 100) };"
                        " if (place) go () }) (" + std::to_string (pixels) + ")";
    runScript (script, hostWorld);
}

// Most pages have a function that changes their colours, and stay as they are otherwise. All others name the skin in their address, and are loaded
// again with the other one.
void Browser::giveSkinToPage()
{
    const auto script = "(name => { if (typeof setStyle == 'function') return setStyle (name);"
                        " const other = location.href.replace (/([?&]style=)(black|white)/, '$1' + name);"
                        "if (other != location.href) location.replace (other) }) (" + scriptLiteral (settings.skin) + ")";
    runScript (script, pageWorld);
}

// Of the page on show, or already of the next one.
std::string Browser::getAddress() const
{
    const auto* address = webkit_web_view_get_uri (view);
    return address != nullptr ? address : "";
}

//======================================================================================================================
// Lets the functions of this class hear what happens in the web engine.
void Browser::watchEngine()
{
    connect<&Browser::pageProcessStarts> (context, "initialize-web-extensions", this);
    connect<&Browser::decide> (view, "decide-policy", this);
    connect<&Browser::loadChanged> (view, "load-changed", this);
    connect<&Browser::loadingChanged> (view, "notify::is-loading", this);
    connect<&Browser::loadFailed> (view, "load-failed", this);
    connect<&Browser::certificateRefused> (view, "load-failed-with-tls-errors", this);
    connect<&Browser::responsivenessChanged> (view, "notify::is-web-process-responsive", this);
    connect<&Browser::questionAsked> (view, "script-dialog", this);
    connect<&Browser::pageCalls> (view, "user-message-received", this);
    connect<&Browser::pageProcessEnded> (view, "web-process-terminated", this);
    connect<&Browser::mousePressed> (view, "button-press-event", this);
    connect<&Browser::clipboardChanged> (gtk_clipboard_get (GDK_SELECTION_CLIPBOARD), "owner-change", this);

    auto* manager = webkit_web_view_get_user_content_manager (view);
    connect<&Browser::pageScrolled> (manager, "script-message-received::place", this);
    webkit_user_content_manager_register_script_message_handler_in_world (manager, "place", hostWorld);
    // The page tells how far down it is once the reader has stopped scrolling.
    auto* script = webkit_user_script_new_for_world (
        "let later; addEventListener ('scroll', () => { clearTimeout (later);"
        " later = setTimeout (() => webkit.messageHandlers.place.postMessage (Math.round (scrollY) + ' ' + location.href), 100) })",
        WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, hostWorld, nullptr, nullptr);
    webkit_user_content_manager_add_script (manager, script);
    webkit_user_script_unref (script);
}

// The engine starts a process that runs pages. A library of this host is loaded there, which lets pages call the program. It gets the trusted hosts,
// the folder of local pages, the file for texts that pages keep, and all that pages may know.
void Browser::pageProcessStarts()
{
    webkit_web_context_set_web_extensions_directory (context, (settings.hostFolder + "/browser_page").c_str());
    GVariantBuilder data;
    g_variant_builder_init (&data, G_VARIANT_TYPE ("a{ss}"));
    for (const auto& [name, value] : dataForPages)
        g_variant_builder_add (&data, "{ss}", name.c_str(), value.c_str());
    webkit_web_context_set_web_extensions_initialization_user_data (context,
        g_variant_new ("(sssa{ss})", settings.hosts.c_str(), (settings.folder + "/Page/html").c_str(),
                       (settings.folder + "/wb_storage.bin").c_str(), &data));
}

// The engine asks before it loads anything, and once more when a server has answered. True: the decision was made here.
bool Browser::decide (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
    {
        serverAnswered (WEBKIT_RESPONSE_POLICY_DECISION (decision));
        return false;
    }

    auto* action = webkit_navigation_policy_decision_get_navigation_action (WEBKIT_NAVIGATION_POLICY_DECISION (decision));
    const std::string address = webkit_uri_request_get_uri (webkit_navigation_action_get_request (action));
    if (mayFollowLink (address, action, type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION))
    {
        // Films of trusted pages may start by themselves with sound, all others only without.
        auto* policies = webkit_website_policies_new_with_policies ("autoplay",
            trusted.isTrusted (address) ? WEBKIT_AUTOPLAY_ALLOW : WEBKIT_AUTOPLAY_ALLOW_WITHOUT_SOUND, nullptr);
        webkit_policy_decision_use_with_policies (decision, policies);
        g_object_unref (policies);
    }
    else
    {
        webkit_policy_decision_ignore (decision);
    }
    return true;
}

void Browser::serverAnswered (WebKitResponsePolicyDecision* response)
{
    const auto* address = webkit_uri_response_get_uri (webkit_response_policy_decision_get_response (response));
    if (webkit_response_policy_decision_is_main_frame_main_resource (response))
        navigation.pageAnswered (address);
    else
        navigation.frameAnswered (address);
}

// False: the page on show stays. Some links call the program instead, others are loaded from here by another address.
bool Browser::mayFollowLink (const std::string& address, WebKitNavigationAction* action, bool isNewWindow)
{
    if (address == loadAgainLink)
    {
        loadAgain();
        return false;
    }
    if (address.starts_with (programLinks))
    {
        const bool isFromServer = webkit_navigation_action_is_redirect (action);                 // which may be anybody's
        if (! navigation.showsForeignPage() && ! isFromServer)
            program.tell (address);
        return false;
    }
    if (isNewWindow)
    {
        program.tell ("software://toPopupWindow/" + toWebAddress (address));
        return false;
    }
    const auto libraryAddress = toLibraryAddress (address);              // for the program's own servers, which don't exist in the web
    if (libraryAddress != address)
    {
        webkit_web_view_load_uri (view, libraryAddress.c_str());
        return false;
    }
    return parseAddress (address).scheme != "file" || trusted.isLocalPage (address);
}

void Browser::loadChanged (WebKitLoadEvent event)
{
    if (event == WEBKIT_LOAD_STARTED)
        carryOut (navigation.loadBegan());
    else if (event == WEBKIT_LOAD_COMMITTED)
        carryOut (navigation.pageAppeared (getAddress()));
    else if (event == WEBKIT_LOAD_FINISHED)
    {
        loadEnded();
        giveSkinToPage();                                // the page may come from before the skin was changed
    }
}

// When the way back leads to another place in the page on show, the engine doesn't tell of a finished load, only this.
void Browser::loadingChanged (GParamSpec*) { callLater<&Browser::loadEnded> (this); }

void Browser::loadEnded()
{
    const bool hasAnotherBegun = webkit_web_view_is_loading (view);
    if (! hasAnotherBegun)
        carryOut (navigation.loadEnded (getAddress()));
}

// True: the engine needn't tell of the error.
bool Browser::loadFailed (WebKitLoadEvent, const char* address, GError* error)
{
    const bool isNoPage = g_error_matches (error, WEBKIT_POLICY_ERROR, WEBKIT_POLICY_ERROR_FRAME_LOAD_INTERRUPTED_BY_POLICY_CHANGE);
    const bool isReplaced = g_error_matches (error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED);
    if (isNoPage)
        carryOut (navigation.loadRefused());
    else if (! isReplaced)
        carryOut (navigation.loadFailed (address));
    return true;
}

bool Browser::certificateRefused (const char* address, GTlsCertificate*, GTlsCertificateFlags)
{
    carryOut (navigation.loadFailed (address));
    return true;
}

// A page asks the reader something. True: that was answered here.
bool Browser::questionAsked (WebKitScriptDialog* dialog)
{
    const bool isWhetherToLeave = webkit_script_dialog_get_dialog_type (dialog) == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM;
    if (isWhetherToLeave)
        webkit_script_dialog_confirm_set_confirmed (dialog, TRUE);               // no page keeps the program from showing another
    else
        callLater<&Browser::leavePageThatHangs> (this);     // once the question can be seen
    return isWhetherToLeave;
}

// A page that hangs or asks something would keep the next one waiting. So it is ended.
void Browser::leavePageThatHangs()
{
    if (! webkit_web_view_is_loading (view))
        return;
    bool isWaitingForPage = ! webkit_web_view_get_is_web_process_responsive (view);
    gtk_container_forall (GTK_CONTAINER (view), [] (GtkWidget* part, gpointer found)
    {
        *static_cast<bool*> (found) |= isQuestion (part);
    }, &isWaitingForPage);
    if (isWaitingForPage)
        carryOut (navigation.shownPageHangs());
}

// One of the program's own pages has called a function of the object qzClient.
bool Browser::pageCalls (WebKitUserMessage* message)
{
    if (std::strcmp (webkit_user_message_get_name (message), callMessage) != 0)
        return false;

    const char *function, *arguments;
    g_variant_get (webkit_user_message_get_parameters (message), "(&s&s)", &function, &arguments);
    if (std::strcmp (function, "reload") == 0)
        webkit_web_view_reload (view);
    else if (std::strcmp (function, "closeCurrentPage") == 0)
        program.tell ("juceBack");
    else if (const auto* known = findPageFunction (function); known != nullptr && known->answer == Answer::program)
        program.tell ("messageId=" + std::string (function) + "@;" + arguments);
    return true;
}

void Browser::pageProcessEnded (WebKitWebProcessTerminationReason reason)
{
    if (film.isOpen())
    {
        film.close();
        return gtk_main_quit();                          // the engine would never fill the screen again: the program starts another host
    }
    const bool wasEndedHere = reason == WEBKIT_WEB_PROCESS_TERMINATED_BY_API;
    if (! wasEndedHere)
        carryOut (navigation.processBroke (getAddress(), g_get_monotonic_time() / G_TIME_SPAN_SECOND));
}

// The page says how many pixels the reader has scrolled down, and its address: "700 https://..."
void Browser::pageScrolled (WebKitJavascriptResult* result)
{
    char* text = jsc_value_to_string (webkit_javascript_result_get_js_value (result));
    if (const auto* divider = std::strchr (text, ' '))
        carryOut (navigation.pageScrolled (divider + 1, std::atoi (text)));
    g_free (text);
}

bool Browser::mousePressed (GdkEventButton* press)
{
    program.tell ("qzMouseDown=" + std::to_string (press->time));
    return film.isRestOfDoubleClick (*press);
}

// The clipboard loses a text that was copied in the page when this process ends. So the program keeps that text. An empty one means that there is
// nothing to keep: another program has copied something since, or a clipboard manager keeps all texts.
void Browser::clipboardChanged (GdkEventOwnerChange* change)
{
    auto* clipboard = gtk_clipboard_get (GDK_SELECTION_CLIPBOARD);
    const bool isOfOtherProgram = change->owner == nullptr || gdk_window_get_window_type (change->owner) == GDK_WINDOW_FOREIGN;
    const auto hasManager = [clipboard] { return gdk_display_supports_clipboard_persistence (gtk_clipboard_get_display (clipboard)) != FALSE; };
    if (isOfOtherProgram || hasManager())
        return program.tell ("qzCopied=");
    gtk_clipboard_request_text (clipboard, [] (GtkClipboard*, const char* text, gpointer self)
                                { static_cast<Browser*> (self)->program.tell (std::string ("qzCopied=") + (text != nullptr ? text : "")); }, this);
}
}
