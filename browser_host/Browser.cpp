#include "browser_host/Browser.h"

#include <cstring>
#include <utility>

#include <gtk/gtkx.h>

#include "browser_host/PageFunctions.h"
#include "browser_host/Signals.h"

namespace host
{
namespace
{
constexpr const char* ownLinks = "software://";
constexpr const char* loadAgainLink = "software://again";        // on the page that tells of an error
constexpr const char* ownWorld = "place";                // where the page can't reach the scripts of this host

// A text as a literal of the script language.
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
        {
            literal += c;
        }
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
    auto* window = gtk_plug_new (0);
    // The program takes it out of one window and puts it into another.
    g_signal_connect (window, "delete-event", G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    gtk_container_add (GTK_CONTAINER (window), GTK_WIDGET (view));
    gtk_window_set_default_size (GTK_WINDOW (window), 1920, 1080);           // what it grows by later is black until the page paints it
    gtk_widget_grab_focus (GTK_WIDGET (view));           // else the first Tab only leads into the page
    gtk_widget_realize (window);
    return window;
}

// Ten seconds after painting, the engine gives up its picture of a page whose window hasn't the keyboard. When a part of the page changes just
// then, the next picture is black around that part, and so is what a menu uncovers. So the engine hears that this window has the keyboard.
void keepPicture (GtkWidget* window)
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
      context (makeContext()), view (makeView (context)), window (makeWindow (view)), ground (gtk_css_provider_new()),
      requests (context, program, settings.hostFolder + "/loadError/black_index.html"), keys (view, window, program), film (view, window, program)
{
    keys.onWayBack = [this] { goBack(); };
    keys.showsOthers = [this] { return way.showsOthers(); };
    watchEngine();
    gtk_style_context_add_provider_for_screen (gdk_screen_get_default(), GTK_STYLE_PROVIDER (ground), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    setStyle (settings.style);
    showOutOfSight (window);
    keepPicture (window);
    webkit_web_view_load_uri (view, blankPage);          // so that the first page finds its process running

    program.setWindow (gtk_plug_get_id (GTK_PLUG (window)));
    program.listen ([this] (const std::string& text) { obey (text); }, [this]
    {
        if (! closing)
            gtk_main_quit();
    });
    program.tell ("HWND");
}

Browser::~Browser()
{
    gtk_widget_destroy (window);
    g_clear_object (&wentBackTo);
    g_object_unref (ground);
}

//======================================================================================================================
void Browser::obey (const std::string& text)
{
    struct Command { const char* name; void (*run) (Browser& self, const std::string& value); };
    static constexpr Command commands[]
    {
        { "qzAddress=",     [] (Browser& self, const std::string& value) { self.open (value); } },
        { "qzLoadString=",  [] (Browser& self, const std::string& value)                                 // as a page of the web server
                            { self.open ("https://" + self.settings.hosts.substr (0, self.settings.hosts.find (',')) + "/", value); } },
        { "qzBrowserId=",   [] (Browser& self, const std::string& value) { self.nextId = toNumber (value); } },
        { "qzPlace=",       [] (Browser& self, const std::string& value) { self.way.setPlace (std::atoi (value.c_str())); } },
        { "qzGoBack",       [] (Browser& self, const std::string&) { self.goBack(); } },
        { "qzReload",       [] (Browser& self, const std::string&) { self.loadAgain(); } },
        { "qzNewDay",       [] (Browser& self, const std::string&) { self.carryOut (self.way.followDay (self.getAddress())); } },
        { "qzFetched=",     [] (Browser& self, const std::string& value) { self.requests.answerArrived (value); } },
        { "qzUserInfo=",    [] (Browser& self, const std::string& value) { self.tellPages ("userInfo", value); } },
        { "qzUserEvent=",   [] (Browser& self, const std::string& value) { self.tellPages ("userEvent", value); } },
        { "qzClientData=",  [] (Browser& self, const std::string& value) { self.tellPages ("myStocks", value); } },
        { "qzQuotation=",   [] (Browser& self, const std::string& value) { self.runInPage ("getHQdata", value); } },
        { "qzKData=",       [] (Browser& self, const std::string& value) { self.runInPage ("pushKData", value); } },
        { "qzStyle=",       [] (Browser& self, const std::string& value) { self.setStyle (value); } },
        { "qzShown=",       [] (Browser& self, const std::string& value) { webkit_web_view_set_is_muted (self.view, value != "1"); } },
        { "qzPress=",       [] (Browser& self, const std::string& value)
                            { self.keys.press (toNumber (value), value.ends_with ('+') ? GDK_SHIFT_MASK : 0); } },
        { "qzUnmarkLink",   [] (Browser& self, const std::string&) { self.keys.showFocus (false); } },
        { "qzCopy",         [] (Browser& self, const std::string&) { self.copy(); } },
        { "qzFilmInFront",  [] (Browser& self, const std::string&) { self.film.comeForward(); } },
        { "qzFilmInPage",   [] (Browser& self, const std::string&) { self.film.windowInFront(); } },
        { "qzCloseBrowser", [] (Browser& self, const std::string&) { self.close(); } },
    };
    for (const auto& [name, run] : commands)
        if (text.starts_with (name))
            return run (*this, text.substr (std::strlen (name)));
}

// The page gets the id that the program has announced, so the program can tell what is still said of the former page.
void Browser::open (const std::string& address, const std::string& ownText)
{
    program.setBrowserId (nextId);
    carryOut (way.open (address, ownText));
}

void Browser::setStyle (const std::string& name)
{
    settings.style = name == "white" ? name : "black";
    requests.setStyle (settings.style);
    const std::string colour = settings.style == "white" ? "#ffffff" : "#1d1f23";
    gtk_css_provider_load_from_data (ground, ("window { background: " + colour + " }").c_str(), -1, nullptr);
    GdkRGBA value;
    gdk_rgba_parse (&value, colour.c_str());
    webkit_web_view_set_background_color (view, &value);
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS                     // nothing else fills the window while this process is busy
    gdk_window_set_background_rgba (gtk_widget_get_window (window), &value);
    G_GNUC_END_IGNORE_DEPRECATIONS
    giveStyleToPage();
}

// By the engine's own command, a copy of nothing would empty the clipboard.
void Browser::copy()
{
    webkit_web_view_evaluate_javascript (view, "getSelection().type == 'Range' && document.execCommand ('copy')", -1, ownWorld,
                                         nullptr, nullptr, nullptr, nullptr);
}

void Browser::close()
{
    closing = true;
    webkit_web_view_evaluate_javascript (view, "typeof viewportOnClose == 'function' && viewportOnClose()", -1, nullptr, nullptr, nullptr,
                                         [] (GObject*, GAsyncResult*, gpointer) { gtk_main_quit(); }, nullptr);
}

void Browser::runInPage (const std::string& function, const std::string& argument)
{
    if (argument.empty())
        return;
    const auto script = "typeof " + function + " == 'function' && " + function + " (" + scriptLiteral (argument) + ")";
    webkit_web_view_evaluate_javascript (view, script.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void Browser::tellPages (const char* name, const std::string& value)
{
    if (value.empty())
        return;
    told[name] = value;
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
    checkPageOnShow();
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
            g_set_object (&wentBackTo, webkit_back_forward_list_get_nth_item (webkit_web_view_get_back_forward_list (view), -order.number));
            [[fallthrough]];
        case Order::goBackAgain: return webkit_web_view_go_to_back_forward_list_item (view, wentBackTo);
        case Order::endPage:     return endPage();
        case Order::scroll:      return scrollTo (order.number);
    }
}

void Browser::goBack()
{
    auto* pages = webkit_web_view_get_back_forward_list (view);
    std::vector<std::string> history;
    for (int place = 0; auto* page = webkit_back_forward_list_get_nth_item (pages, place); --place)
        history.push_back (webkit_back_forward_list_item_get_uri (page));
    carryOut (way.goBack (getAddress(), history));
}

void Browser::loadAgain() { carryOut (way.loadAgain (getAddress())); }

static bool isQuestion (GtkWidget* part) { return gtk_widget_get_visible (part); }       // the engine itself uses parts that nobody sees

void Browser::endPage()
{
    gtk_container_forall (GTK_CONTAINER (view), [] (GtkWidget* part, gpointer)
    {
        if (isQuestion (part))
            gtk_widget_destroy (part);
    }, nullptr);
    webkit_web_view_terminate_web_process (view);
}

// Lists get their content after the load, so the page has to grow to the place first.
void Browser::scrollTo (int pixels)
{
    const auto script = "(place => { let tries = 30;"
                        " const go = () => { scrollTo (0, place); if (scrollY + 1 < place && --tries) setTimeout (go, 100) };"
                        " if (place) go () }) (" + std::to_string (pixels) + ")";
    webkit_web_view_evaluate_javascript (view, script.c_str(), -1, ownWorld, nullptr, nullptr, nullptr, nullptr);
}

// The page changes its colours in its place, so an article stays open. One that can't is loaded again with another address.
void Browser::giveStyleToPage()
{
    const auto script = "(name => { if (typeof setStyle == 'function') return setStyle (name);"
                        " const other = location.href.replace (/([?&]style=)(black|white)/, '$1' + name);"
                        "if (other != location.href) location.replace (other) }) (" + scriptLiteral (settings.style) + ")";
    webkit_web_view_evaluate_javascript (view, script.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
}

std::string Browser::getAddress() const
{
    const auto* address = webkit_web_view_get_uri (view);
    return address != nullptr ? address : "";
}

//======================================================================================================================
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
    webkit_user_content_manager_register_script_message_handler_in_world (manager, "place", ownWorld);
    auto* script = webkit_user_script_new_for_world (
        "let later; addEventListener ('scroll', () => { clearTimeout (later);"
        " later = setTimeout (() => webkit.messageHandlers.place.postMessage (Math.round (scrollY) + ' ' + location.href), 100) })",
        WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, ownWorld, nullptr, nullptr);
    webkit_user_content_manager_add_script (manager, script);
    webkit_user_script_unref (script);
}

// PageObject.cpp runs there.
void Browser::pageProcessStarts()
{
    webkit_web_context_set_web_extensions_directory (context, (settings.hostFolder + "/browser_page").c_str());
    GVariantBuilder data;
    g_variant_builder_init (&data, G_VARIANT_TYPE ("a{ss}"));
    for (const auto& [name, value] : told)
        g_variant_builder_add (&data, "{ss}", name.c_str(), value.c_str());
    webkit_web_context_set_web_extensions_initialization_user_data (context,
        g_variant_new ("(sssa{ss})", settings.hosts.c_str(), (settings.folder + "/Page/html").c_str(),
                       (settings.folder + "/wb_storage.bin").c_str(), &data));
}

bool Browser::decide (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
    {
        auto* response = WEBKIT_RESPONSE_POLICY_DECISION (decision);
        way.answered (webkit_uri_response_get_uri (webkit_response_policy_decision_get_response (response)),
                      ! webkit_response_policy_decision_is_main_frame_main_resource (response));
        return false;
    }

    auto* action = webkit_navigation_policy_decision_get_navigation_action (WEBKIT_NAVIGATION_POLICY_DECISION (decision));
    const std::string address = webkit_uri_request_get_uri (webkit_navigation_action_get_request (action));
    if (decideOnLink (address, action, type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION))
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

// False: the page doesn't follow it.
bool Browser::decideOnLink (const std::string& address, WebKitNavigationAction* action, bool isNewWindow)
{
    if (address == loadAgainLink)
    {
        loadAgain();
        return false;
    }
    if (address.starts_with (ownLinks))
    {
        // Such a link stands for a call, but not when a server redirects to it, which may be anybody's.
        if (! way.showsOthers() && ! webkit_navigation_action_is_redirect (action))
            program.tell (address);
        return false;
    }
    if (isNewWindow)
    {
        program.tell ("software://toPopupWindow/" + toOutside (address));
        return false;
    }
    if (const auto inside = toInside (address); inside != address)
    {
        webkit_web_view_load_uri (view, inside.c_str());
        return false;
    }
    return parseAddress (address).scheme != "file" || trusted.isLocalPage (address);
}

void Browser::loadChanged (WebKitLoadEvent event)
{
    if (event == WEBKIT_LOAD_STARTED)
        carryOut (way.began());
    else if (event == WEBKIT_LOAD_COMMITTED)
        carryOut (way.appeared (getAddress()));
    else if (event == WEBKIT_LOAD_FINISHED)
    {
        loadEnded();
        giveStyleToPage();                               // the page may come from before the skin was changed
    }
}

// When the way back leads to another place in the page on show, the engine doesn't tell of a finished load, only this.
void Browser::loadingChanged (GParamSpec*) { callLater<&Browser::loadEnded> (this); }

void Browser::loadEnded()
{
    if (! webkit_web_view_is_loading (view))             // else another load has taken the place of the one that ended
        carryOut (way.ended (getAddress()));
}

bool Browser::loadFailed (WebKitLoadEvent, const char* address, GError* error)
{
    if (g_error_matches (error, WEBKIT_POLICY_ERROR, WEBKIT_POLICY_ERROR_FRAME_LOAD_INTERRUPTED_BY_POLICY_CHANGE))
        carryOut (way.refused());
    else if (! g_error_matches (error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED))
        carryOut (way.failedToLoad (address));
    return true;
}

bool Browser::certificateRefused (const char* address, GTlsCertificate*, GTlsCertificateFlags)
{
    carryOut (way.failedToLoad (address));
    return true;
}

bool Browser::questionAsked (WebKitScriptDialog* dialog)
{
    if (webkit_script_dialog_get_dialog_type (dialog) != WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM)
    {
        callLater<&Browser::checkPageOnShow> (this);     // once the question can be seen
        return false;
    }
    webkit_script_dialog_confirm_set_confirmed (dialog, TRUE);                   // no page keeps the program from showing another
    return true;
}

// A page that hangs or asks something would keep the next one waiting.
void Browser::checkPageOnShow()
{
    if (! webkit_web_view_is_loading (view))
        return;
    bool isHeldUp = ! webkit_web_view_get_is_web_process_responsive (view);
    gtk_container_forall (GTK_CONTAINER (view), [] (GtkWidget* part, gpointer found)
    {
        *static_cast<bool*> (found) |= isQuestion (part);
    }, &isHeldUp);
    if (isHeldUp)
        carryOut (way.heldUp());
}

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
    if (reason != WEBKIT_WEB_PROCESS_TERMINATED_BY_API)
        carryOut (way.processEnded (getAddress(), g_get_monotonic_time() / G_TIME_SPAN_SECOND));
}

void Browser::pageScrolled (WebKitJavascriptResult* result)
{
    char* text = jsc_value_to_string (webkit_javascript_result_get_js_value (result));           // "700 address"
    if (const auto* divider = std::strchr (text, ' '))
        carryOut (way.scrolled (divider + 1, std::atoi (text)));
    g_free (text);
}

bool Browser::mousePressed (GdkEventButton* press)
{
    program.tell ("qzMouseDown=" + std::to_string (press->time));
    return film.isRestOfDoubleClick (*press);
}

// A text copied in the page would leave the clipboard with this host, so the program gets it to keep, unless a clipboard manager will.
void Browser::clipboardChanged (GdkEventOwnerChange* change)
{
    auto* clipboard = gtk_clipboard_get (GDK_SELECTION_CLIPBOARD);
    const bool isOthers = change->owner == nullptr || gdk_window_get_window_type (change->owner) == GDK_WINDOW_FOREIGN;
    if (isOthers || gdk_display_supports_clipboard_persistence (gtk_clipboard_get_display (clipboard)))
        return program.tell ("qzCopied=");
    gtk_clipboard_request_text (clipboard, [] (GtkClipboard*, const char* text, gpointer self)
                                { static_cast<Browser*> (self)->program.tell (std::string ("qzCopied=") + (text != nullptr ? text : "")); }, this);
}
}
