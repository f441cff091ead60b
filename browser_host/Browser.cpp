#include "browser_host/Browser.h"

#include <cstring>
#include <utility>

#include <glib-unix.h>
#include <gtk/gtkx.h>

#include "browser_host/PageFunctions.h"

namespace host
{
namespace
{
constexpr const char* ownLinks = "software://";
constexpr const char* loadAgain = "software://again";    // link on the page that tells of an error
constexpr const char* errorPage = "tarnwick://error/";   // address of the page that tells of an error
constexpr const char* placeWorld = "place";              // where the page can't reach the script that watches it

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

bool isValue (const std::string& text, const char* key, std::string& value)
{
    if (! text.starts_with (key))
        return false;
    value = text.substr (std::strlen (key));
    return true;
}

const char* contentTypeOf (const std::string& path, const std::string& body)
{
    constexpr std::pair<const char*, const char*> types[] { { ".css", "text/css" }, { ".js", "text/javascript" }, { ".json", "application/json" },
                                                            { ".png", "image/png" }, { ".jpg", "image/jpeg" }, { ".svg", "image/svg+xml" },
                                                            { ".webm", "video/webm" }, { ".mp4", "video/mp4" } };
    for (const auto& [ending, type] : types)
        if (path.ends_with (ending))
            return type;
    return body.starts_with ('{') || body.starts_with ('[') ? "application/json" : "text/html";
}

// For comparisons: a page is the same in either skin.
std::string withoutStyle (std::string address)
{
    for (const char* value : { "style=black", "style=white" })
        if (const auto place = address.find (value); place != std::string::npos)
            address.erase (place, std::strlen (value));
    return address;
}

std::string addressOf (WebKitWebView* view)
{
    const auto* address = webkit_web_view_get_uri (view);
    return address != nullptr ? address : "";
}
}

Browser::Browser (Settings chosen) : settings (std::move (chosen)), places (settings.hosts, settings.folder + "/Page/html")
{
    auto* context = webkit_web_context_new_ephemeral();  // nothing that the engine keeps stays on the disk
    webkit_web_context_set_cache_model (context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
    g_signal_connect (context, "initialize-web-extensions", G_CALLBACK (+[] (WebKitWebContext* c, Browser* self) { self->prepareProcess (c); }), this);
    g_signal_connect (context, "download-started", G_CALLBACK (+[] (WebKitWebContext*, WebKitDownload* download) { webkit_download_cancel (download); }), nullptr);
    webkit_web_context_register_uri_scheme (context, libraryScheme, [] (WebKitURISchemeRequest* request, gpointer self)
                                            { static_cast<Browser*> (self)->pageRequested (request); }, this, nullptr);
    auto* security = webkit_web_context_get_security_manager (context);
    webkit_security_manager_register_uri_scheme_as_secure (security, libraryScheme);
    webkit_security_manager_register_uri_scheme_as_cors_enabled (security, libraryScheme);

    auto* preferences = webkit_settings_new_with_settings ("hardware-acceleration-policy", WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER,
        "enable-webgl", FALSE, "enable-page-cache", FALSE, "enable-developer-extras", FALSE, "enable-smooth-scrolling", FALSE,
        "default-font-family", "WenQuanYi Micro Hei", "sans-serif-font-family", "WenQuanYi Micro Hei", "default-charset", "utf-8", nullptr);
    view = WEBKIT_WEB_VIEW (g_object_new (WEBKIT_TYPE_WEB_VIEW, "web-context", context, "settings", preferences, nullptr));
    watchPlace();
    watchFilms();
    g_object_unref (preferences);
    g_object_unref (context);                            // the view holds it
    gtk_style_context_add_provider_for_screen (gdk_screen_get_default(), GTK_STYLE_PROVIDER (ground), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);

    g_signal_connect (view, "user-message-received", G_CALLBACK (+[] (WebKitWebView*, WebKitUserMessage* m, Browser* self) -> gboolean { return self->messageArrived (m); }), this);
    g_signal_connect (view, "load-changed", G_CALLBACK (+[] (WebKitWebView*, WebKitLoadEvent e, Browser* self) { self->loadChanged (e); }), this);
    g_signal_connect (view, "load-failed", G_CALLBACK (+[] (WebKitWebView*, WebKitLoadEvent, char* address, GError* error, Browser* self) -> gboolean
                      { return self->loadFailed (address, error); }), this);
    g_signal_connect (view, "load-failed-with-tls-errors", G_CALLBACK (+[] (WebKitWebView*, char* address, GTlsCertificate*, GTlsCertificateFlags, Browser* self) -> gboolean
                      { return self->loadFailed (address, nullptr); }), this);
    g_signal_connect (view, "decide-policy", G_CALLBACK (+[] (WebKitWebView*, WebKitPolicyDecision* d, WebKitPolicyDecisionType t, Browser* self) -> gboolean
                      { return self->decide (d, t); }), this);
    g_signal_connect (view, "web-process-terminated", G_CALLBACK (+[] (WebKitWebView*, WebKitWebProcessTerminationReason reason, Browser* self) { self->pageProcessEnded (reason); }), this);

    g_signal_connect (view, "notify::is-web-process-responsive", G_CALLBACK (+[] (WebKitWebView*, GParamSpec*, Browser* self) { self->endLeftPage(); }), this);
    g_signal_connect (view, "script-dialog", G_CALLBACK (+[] (WebKitWebView*, WebKitScriptDialog* dialog, Browser* self) -> gboolean
    {
        if (webkit_script_dialog_get_dialog_type (dialog) != WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM)
        {
            g_idle_add ([] (gpointer browser) -> gboolean { static_cast<Browser*> (browser)->endLeftPage(); return G_SOURCE_REMOVE; }, self);
            return FALSE;
        }
        webkit_script_dialog_confirm_set_confirmed (dialog, TRUE);               // no page keeps the program from showing another
        return TRUE;
    }), this);
    g_signal_connect (view, "context-menu", G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    g_signal_connect (view, "print", G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);
    g_signal_connect (view, "permission-request", G_CALLBACK (+[] (WebKitWebView*, WebKitPermissionRequest* request) -> gboolean
                      { webkit_permission_request_deny (request); return TRUE; }), nullptr);
    g_signal_connect (view, "button-press-event", G_CALLBACK (+[] (GtkWidget*, GdkEventButton* press, Browser* self) -> gboolean
    {
        self->send ("qzMouseDown=" + std::to_string (press->time));
        return self->isRestOfDoubleClick (*press);
    }), this);

    // Only once the page has the click, which may lead to a field.
    g_signal_connect (view, "button-release-event", G_CALLBACK (+[] (GtkWidget*, GdkEvent*, Browser* self) -> gboolean
    {
        g_idle_add ([] (gpointer browser) -> gboolean { static_cast<Browser*> (browser)->askForKeys(); return G_SOURCE_REMOVE; }, self);
        return FALSE;
    }), this);
    keepFilmInFrontAfterClicks (GTK_WIDGET (view));
    g_signal_connect (view, "enter-fullscreen", G_CALLBACK (+[] (WebKitWebView*, Browser* self) -> gboolean { self->openStage(); return FALSE; }), this);

    // A text copied in the page would leave the clipboard with this host, so the program gets it to keep, unless a clipboard manager will.
    g_signal_connect (gtk_clipboard_get (GDK_SELECTION_CLIPBOARD), "owner-change", G_CALLBACK (+[] (GtkClipboard* clipboard, GdkEventOwnerChange* change, Browser* self)
    {
        const bool isOthers = change->owner == nullptr || gdk_window_get_window_type (change->owner) == GDK_WINDOW_FOREIGN;
        if (isOthers || gdk_display_supports_clipboard_persistence (gtk_clipboard_get_display (clipboard)))
            return self->send ("qzCopied=");
        gtk_clipboard_request_text (clipboard, [] (GtkClipboard*, const char* text, gpointer browser)
                                    { static_cast<Browser*> (browser)->send (std::string ("qzCopied=") + (text != nullptr ? text : "")); }, self);
    }), this);

    plug = gtk_plug_new (0);
    g_signal_connect (plug, "key-press-event", G_CALLBACK (+[] (GtkWidget* window, GdkEventKey* key, Browser* self) -> gboolean
    {
        // The page gets each key first. Only Escape, the way back, never goes to a page that hangs or isn't the program's own.
        const bool isWayBack = key->keyval == GDK_KEY_Escape && (! self->isOwn || ! webkit_web_view_get_is_web_process_responsive (self->view));
        const bool isUsed = (! isWayBack && self->giveToPage (*key)) || self->keyPressed (*key);

        // The window itself moves among the buttons of a page's question. To the page it would give an unused key once more, as a new one, without end.
        return isUsed || gtk_window_get_focus (GTK_WINDOW (window)) == GTK_WIDGET (self->view);
    }), this);
    g_signal_connect (plug, "delete-event", G_CALLBACK (+[]() -> gboolean { return TRUE; }), nullptr);   // the program takes it out of one window and puts it into another
    keepFilmInFrontAfterClicks (plug);
    gtk_container_add (GTK_CONTAINER (plug), GTK_WIDGET (view));
    gtk_window_set_default_size (GTK_WINDOW (plug), 1920, 1080);             // what it grows by later is black until the page paints it
    gtk_widget_grab_focus (GTK_WIDGET (view));           // else the first Tab only leads into the page

    // Until the program takes this window into one of its own, it is out of sight, and no window manager may put a frame around
    // it: taken out of a frame, it might stay hidden.
    gtk_widget_realize (plug);
    setStyle (settings.style);
    gdk_window_set_override_redirect (gtk_widget_get_window (plug), TRUE);
    gtk_window_move (GTK_WINDOW (plug), -4000, -4000);
    gtk_widget_show_all (plug);

    g_unix_fd_add (channel.getDescriptor(), static_cast<GIOCondition> (G_IO_IN | G_IO_HUP | G_IO_ERR), [] (int, GIOCondition, gpointer self) -> gboolean
    {
        if (static_cast<Browser*> (self)->readChannel())
            return G_SOURCE_CONTINUE;
        if (! static_cast<Browser*> (self)->closing)
            gtk_main_quit();
        return G_SOURCE_REMOVE;
    }, this);
    webkit_web_view_load_uri (view, blankPage);          // so that the first page finds its process running
    gdk_display_sync (gtk_widget_get_display (plug));    // the window is there, and shown, before the program hears of it
    send ("HWND");
}

Browser::~Browser()
{
    if (stage != nullptr)
        gtk_widget_destroy (stage);
    gtk_widget_destroy (plug);
    g_clear_object (&target);
    g_object_unref (ground);
}

static void moveView (WebKitWebView* view, GtkWidget* to)
{
    g_object_ref (view);
    gtk_container_remove (GTK_CONTAINER (gtk_widget_get_parent (GTK_WIDGET (view))), GTK_WIDGET (view));
    gtk_container_add (GTK_CONTAINER (to), GTK_WIDGET (view));
    gtk_widget_grab_focus (GTK_WIDGET (view));
    g_object_unref (view);
}

// The click that lets a film fill the screen brings something else under the mouse, where a second one would stop the film.
bool Browser::isRestOfDoubleClick (const GdkEventButton& press)
{
    guint longest = 0;
    g_object_get (gtk_settings_get_default(), "gtk-double-click-time", &longest, nullptr);
    const bool isSoon = press.time - std::exchange (lastPress, press.time) < longest;
    auto* place = gtk_widget_get_parent (GTK_WIDGET (view));
    return std::exchange (pressedIn, place) != place && isSoon;
}

// A window inside the program's can't fill the screen, and the engine waits until it does. Without its accelerated painting
// it leaves a film black there.
void Browser::openStage()
{
    if (stage != nullptr)
        return;
    stage = gtk_window_new (GTK_WINDOW_TOPLEVEL);
    g_signal_connect (stage, "window-state-event", G_CALLBACK (+[] (GtkWidget*, GdkEventWindowState* event, Browser* self) -> gboolean
    {
        if ((event->changed_mask & ~event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN) != 0)
            g_idle_add ([] (gpointer browser) -> gboolean { static_cast<Browser*> (browser)->closeStage(); return G_SOURCE_REMOVE; }, self);
        return FALSE;
    }), this);
    g_signal_connect (stage, "delete-event", G_CALLBACK (+[] (GtkWidget* window) -> gboolean { gtk_window_unfullscreen (GTK_WINDOW (window)); return TRUE; }), nullptr);
    g_signal_connect (stage, "key-press-event", G_CALLBACK (+[] (GtkWidget* window, GdkEventKey* key) -> gboolean
    {
        if (key->keyval != GDK_KEY_Escape)
            return FALSE;
        gtk_window_unfullscreen (GTK_WINDOW (window));   // without waiting for the page, which may hang
        return TRUE;
    }), nullptr);
    keepFilmInFrontAfterClicks (stage);
    webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (view), WEBKIT_HARDWARE_ACCELERATION_POLICY_ALWAYS);
    moveView (view, stage);
    gtk_widget_show (stage);
    send ("qzFilm=1");
}

// The second half of a double click on a film's button may come just before the film covers the program's window. The window manager then
// brings that one forward, with the keyboard. Whichever widget hears of this click, the film is to have both.
void Browser::keepFilmInFrontAfterClicks (GtkWidget* widget)
{
    gtk_widget_add_events (widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK);
    g_signal_connect (widget, "button-release-event", G_CALLBACK (+[] (GtkWidget*, GdkEventButton* release, Browser* self) -> gboolean
    {
        if (self->stage != nullptr)
            gtk_window_present_with_time (GTK_WINDOW (self->stage), release->time);
        return FALSE;
    }), this);
}

void Browser::closeStage()
{
    if (stage == nullptr)
        return;
    moveView (view, plug);
    gtk_widget_destroy (std::exchange (stage, nullptr));

    // The stage must be gone before the program puts the page's window on top again. Otherwise some window managers give the
    // keyboard to another window.
    gdk_display_sync (gtk_widget_get_display (plug));
    send ("qzFilm=0");

    // The engine breaks down when a page changes its size while accelerated painting ends. So that painting ends only once the page
    // has answered: by then it has its size here.
    gtk_container_check_resize (GTK_CONTAINER (plug));
    webkit_web_view_evaluate_javascript (view, "0", -1, nullptr, nullptr, nullptr, [] (GObject* page, GAsyncResult*, gpointer self)
    {
        if (static_cast<Browser*> (self)->stage == nullptr)      // else the film fills the screen again
            webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (WEBKIT_WEB_VIEW (page)), WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    }, this);
}

//======================================================================================================================
bool Browser::readChannel()
{
    std::vector<platform::ChannelMessage> arrived;
    const bool open = channel.receive (arrived);
    for (const auto& message : arrived)
        carryOut (message.text);
    return open;
}

void Browser::send (const std::string& text)
{
    channel.send ({ settings.browserId, gtk_plug_get_id (GTK_PLUG (plug)), text });
    flushSoon();
}

void Browser::flushSoon()
{
    if (flushing || ! channel.flush())
        return;
    flushing = true;
    g_unix_fd_add (channel.getDescriptor(), G_IO_OUT, [] (int, GIOCondition, gpointer self) -> gboolean
                   { return static_cast<Browser*> (self)->flushing = static_cast<Browser*> (self)->channel.flush(); }, this);
}

void Browser::carryOut (const std::string& text)
{
    std::string value;
    if (isValue (text, "qzFetched=", value))
        finishRequest (value);
    else if (isValue (text, "qzUserInfo=", value))
        giveToPage (text), userInfo = value;
    else if (isValue (text, "qzUserEvent=", value))
        giveToPage (text), userEvent = value;
    else if (isValue (text, "qzClientData=", value))
        giveToPage (text), myStocks = value;
    else if (isValue (text, "qzQuotation=", value))
        runInPage ("getHQdata", value);
    else if (isValue (text, "qzKData=", value))
        runInPage ("pushKData", value);
    else if (isValue (text, "qzAddress=", value))
        load (value);
    else if (isValue (text, "qzLoadString=", value))
        load ("https://" + settings.hosts.substr (0, settings.hosts.find (',')) + "/", value);      // a page of the web server
    else if (isValue (text, "qzShown=", value))
        webkit_web_view_set_is_muted (view, value != "1");
    else if (isValue (text, "qzPress=", value))
        pressKey (static_cast<unsigned> (std::strtoul (value.c_str(), nullptr, 10)), value.ends_with ('+') ? GDK_SHIFT_MASK : 0);
    else if (text == "qzUnmarkLink")
        showFocus (false);
    else if (text == "qzCopy")                           // by the engine's own command, a copy of nothing would empty the clipboard
        webkit_web_view_evaluate_javascript (view, "getSelection().type == 'Range' && document.execCommand ('copy')", -1, placeWorld, nullptr, nullptr, nullptr, nullptr);
    else if (isValue (text, "qzPlace=", value))          // how far down the next address opens
        scrolled = { { {}, std::atoi (value.c_str()) } };
    else if (isValue (text, "qzStyle=", value))
        setStyle (value);
    else if (isValue (text, "qzBrowserId=", value))
    {
        webkit_web_view_stop_loading (view);
        started = false;                                 // so that the end of this load isn't told any more
        if (const auto id = static_cast<uint32_t> (std::strtoul (value.c_str(), nullptr, 10)); id / 10 == settings.browserId / 10)
            settings.browserId = id;
    }
    else if (text == "qzFilmInFront" && stage != nullptr)
        gtk_window_present (GTK_WINDOW (stage));         // some window managers would leave the keyboard to the program, where Escape closes its window
    else if (text == "qzFilmInPage" && stage != nullptr)
        gtk_window_unfullscreen (GTK_WINDOW (stage));
    else if (text == "qzGoBack")
        goBack();
    else if (text == "qzReload")
        reload();
    else if (text == "qzNewDay")
        followDay();
    else if (text == "qzCloseBrowser")
    {
        closing = true;
        webkit_web_view_evaluate_javascript (view, "typeof viewportOnClose == 'function' && viewportOnClose()", -1, nullptr, nullptr, nullptr,
                                             [] (GObject*, GAsyncResult*, gpointer) { gtk_main_quit(); }, nullptr);
    }
}

//======================================================================================================================
void Browser::load (const std::string& address, const std::string& text)
{
    baseAddress = toInside (address);
    ownText = text;
    const int place = scrolled[{}];
    scrolled = { { withoutStyle (baseAddress), place } };
    send ("qzPlace=" + std::to_string (place));          // the program may still have the place of the page before
    moveTo (nullptr);
}

// To a former page or, without one, to what the program asked for, whatever the page on show does.
void Browser::moveTo (WebKitBackForwardListItem* former)
{
    g_set_object (&target, former);
    returning = former != nullptr || scrolled[withoutStyle (baseAddress)] > 0;
    leaving |= addressOf (view) != blankPage;
    arriving = false;
    started = false;                                     // else the end of the former load would use up `returning`
    openTarget();
    endLeftPage();
}

void Browser::openTarget()
{
    if (target == nullptr)
        return open (baseAddress);
    showsError = false;
    webkit_web_view_go_to_back_forward_list_item (view, target);
}

// A page that hangs, or has a question open, would keep the next one waiting. One that isn't the program's own could also stop the
// next one, or lead elsewhere. So the process of such a page ends.
void Browser::endLeftPage()
{
    if (! leaving || ! webkit_web_view_is_loading (view))        // the way back can also lead to a place in the same page, which stays
        return;
    bool stays = ! isOwn || ! webkit_web_view_get_is_web_process_responsive (view);
    gtk_container_forall (GTK_CONTAINER (view), [] (GtkWidget* part, gpointer found)
    {
        if (! gtk_widget_get_visible (part))             // a part that only the engine uses, not a question
            return;
        *static_cast<bool*> (found) = true;
        gtk_widget_destroy (part);
    }, &stays);
    if (! stays)
        return;
    leaving = false;
    isOwn = true;
    webkit_web_view_terminate_web_process (view);
    openTarget();
}

void Browser::open (const std::string& address)
{
    showsError = false;
    if (! ownText.empty() && address == baseAddress)
        webkit_web_view_load_html (view, ownText.c_str(), address.c_str());
    else if (places.isPage (address))
        webkit_web_view_load_uri (view, address.c_str());
    else
        showError (address);
}

// Loads again what the reader has come to, and returns to his place there. While a page is on its way, the engine's own function would
// load the one before.
void Browser::reload()
{
    returning = true;
    const auto address = addressOf (view);
    if (showsError)
        open (failedAddress);
    else if (address.empty() || address == blankPage || (leaving && target == nullptr))
        open (baseAddress);                              // while a load begins anew, the view names the page before it, or none
    else if (webkit_web_view_is_loading (view))
        open (address);
    else
        webkit_web_view_reload (view);
}

// An article that is being read stays. The page behind it is loaded again on the way back.
void Browser::followDay()
{
    if (withoutStyle (addressOf (view)) == withoutStyle (baseAddress))
        reload();
}

// Back to the former page, past those that told of an error and those that aren't the program's own, which can lengthen the way without
// end; from the address that the program asked for, back to the program.
void Browser::goBack()
{
    auto* pages = webkit_web_view_get_back_forward_list (view);
    if (target != nullptr && leaving && ! arriving && webkit_web_view_is_loading (view) && webkit_back_forward_list_get_current_item (pages) != target)
        return;                                          // the user asks once more, while the page on show hangs
    if (auto* shown = webkit_back_forward_list_get_current_item (pages);
        started && arriving && ! leaving && isOwn && shown != nullptr && addressOf (view) == webkit_back_forward_list_item_get_uri (shown))
        return moveTo (shown);                           // a link's page is still on its way: the one on show stays
    const auto present = showsError ? failedAddress : addressOf (view);
    const auto isPassed = [&] (const std::string& address) { return address == errorPage || address == present || (places.isTrusted (baseAddress) && ! places.isTrusted (address)); };
    WebKitBackForwardListItem* former = nullptr;
    int place = 0;
    do
        former = webkit_back_forward_list_get_nth_item (pages, --place);
    while (former != nullptr && isPassed (webkit_back_forward_list_item_get_uri (former)));

    if (baseAddress.empty() || withoutStyle (present).starts_with (withoutStyle (baseAddress)) || former == nullptr)
        return send ("juceBack");
    moveTo (former);
}

void Browser::runInPage (const std::string& function, const std::string& argument)
{
    if (argument.empty())
        return;
    const auto script = "typeof " + function + " == 'function' && " + function + " (" + scriptLiteral (argument) + ")";
    webkit_web_view_evaluate_javascript (view, script.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void Browser::giveToPage (const std::string& text)
{
    webkit_web_view_send_message_to_page (view, webkit_user_message_new (dataMessage, g_variant_new ("(s)", text.c_str())), nullptr, nullptr, nullptr);
}

void Browser::setStyle (const std::string& name)
{
    settings.style = name == "white" ? name : "black";
    const std::string colour = settings.style == "white" ? "#ffffff" : "#1d1f23";
    gtk_css_provider_load_from_data (ground, ("window { background: " + colour + " }").c_str(), -1, nullptr);   // until the page paints
    GdkRGBA value;
    gdk_rgba_parse (&value, colour.c_str());
    webkit_web_view_set_background_color (view, &value);
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS                     // nothing else fills the window while this process is busy
    gdk_window_set_background_rgba (gtk_widget_get_window (plug), &value);
    G_GNUC_END_IGNORE_DEPRECATIONS
    giveStyleToPage();
}

// The page changes its colours in its place, so an article stays open. One that can't is loaded again with another address.
void Browser::giveStyleToPage()
{
    const auto script = "(name => { if (typeof setStyle == 'function') return setStyle (name); const other = location.href.replace (/([?&]style=)(black|white)/, '$1' + name);"
                        "if (other != location.href) location.replace (other) }) (" + scriptLiteral (settings.style) + ")";
    webkit_web_view_evaluate_javascript (view, script.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void Browser::showError (const std::string& address)
{
    failedAddress = address;
    started = false;
    showsError = true;
    webkit_web_view_load_uri (view, errorPage);
    send ("OnLoadError");
}

std::string Browser::readErrorPage() const
{
    char* text = nullptr;
    const auto file = settings.hostFolder + "/loadError/black_index.html";
    std::string page (g_file_get_contents (file.c_str(), &text, nullptr, nullptr) ? text : "<meta charset=utf-8>页面加载失败");
    g_free (text);
    constexpr const char* styleKey = "#style#";
    if (const auto place = page.find (styleKey); place != std::string::npos)
        page.replace (place, std::strlen (styleKey), settings.style);
    return page;
}

//======================================================================================================================
void Browser::prepareProcess (WebKitWebContext* context)
{
    const auto folder = settings.hostFolder + "/browser_page";
    webkit_web_context_set_web_extensions_directory (context, folder.c_str());
    webkit_web_context_set_web_extensions_initialization_user_data (context, g_variant_new ("(ssssss)", settings.hosts.c_str(), (settings.folder + "/Page/html").c_str(),
        (settings.folder + "/wb_storage.bin").c_str(), userInfo.c_str(), userEvent.c_str(), myStocks.c_str()));
}

// The program gets the page from the library: "number;address" goes out, "number;1;content" or "number;0;" comes back.
void Browser::pageRequested (WebKitURISchemeRequest* request)
{
    if (std::strcmp (webkit_uri_scheme_request_get_uri (request), errorPage) == 0)
        return answer (request, readErrorPage());
    requests[++lastRequest] = WEBKIT_URI_SCHEME_REQUEST (g_object_ref (request));
    send ("qzFetch=" + std::to_string (lastRequest) + ";" + toOutside (webkit_uri_scheme_request_get_uri (request)));
}

void Browser::answer (WebKitURISchemeRequest* request, const std::string& body)
{
    auto* bytes = g_bytes_new (body.data(), body.size());
    auto* stream = g_memory_input_stream_new_from_bytes (bytes);
    const auto path = parseAddress (webkit_uri_scheme_request_get_uri (request)).rest;
    webkit_uri_scheme_request_finish (request, stream, static_cast<gint64> (body.size()), contentTypeOf (path.substr (0, path.find_first_of ("?#")), body));
    g_object_unref (stream);
    g_bytes_unref (bytes);
}

void Browser::finishRequest (const std::string& text)
{
    const auto found = requests.find (static_cast<unsigned> (std::strtoul (text.c_str(), nullptr, 10)));
    const auto divider = text.find (';');
    if (found == requests.end() || divider + 2 >= text.size())
        return;
    auto* request = found->second;
    requests.erase (found);

    if (text[divider + 1] == '1')
    {
        answer (request, text.substr (divider + 3));
    }
    else
    {
        auto* error = g_error_new_literal (g_quark_from_static_string ("library"), 1, "no answer");
        webkit_uri_scheme_request_finish_error (request, error);
        g_error_free (error);
    }
    g_object_unref (request);
}

// Each document of a server comes by here before it can call the program. The view's address may already be that of the next page.
void Browser::judge (WebKitResponsePolicyDecision* decision)
{
    const std::string address = webkit_uri_response_get_uri (webkit_response_policy_decision_get_response (decision));
    const bool own = places.isTrusted (address) || address == errorPage;
    if (webkit_response_policy_decision_is_main_frame_main_resource (decision))
        nextIsOwn = own;
    else if (! own)
        isOwn = false;
}

bool Browser::decide (WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
    {
        judge (WEBKIT_RESPONSE_POLICY_DECISION (decision));
        return false;
    }
    auto* action = webkit_navigation_policy_decision_get_navigation_action (WEBKIT_NAVIGATION_POLICY_DECISION (decision));
    const std::string address = webkit_uri_request_get_uri (webkit_navigation_action_get_request (action));

    if (address == loadAgain)
        reload();
    else if (address.starts_with (ownLinks))
    {
        // Such a link stands for a call, but not when a server redirects to it, which may be anybody's.
        if (isOwn && ! webkit_navigation_action_is_redirect (action))
            send (address);
    }
    else if (type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION)
        send ("software://toPopupWindow/" + toOutside (address));
    else if (const auto inside = toInside (address); inside != address)
        webkit_web_view_load_uri (view, inside.c_str());
    else if (const auto scheme = parseAddress (address).scheme; scheme != "file" || places.isLocalPage (address))
    {
        // Films of trusted pages may start by themselves with sound, all others only without.
        auto* policies = webkit_website_policies_new_with_policies ("autoplay", places.isTrusted (address) ? WEBKIT_AUTOPLAY_ALLOW : WEBKIT_AUTOPLAY_ALLOW_WITHOUT_SOUND, nullptr);
        webkit_policy_decision_use_with_policies (decision, policies);
        g_object_unref (policies);
        return true;
    }

    webkit_policy_decision_ignore (decision);
    return true;
}

void Browser::loadChanged (WebKitLoadEvent event)
{
    const auto address = addressOf (view);
    const bool counts = ! showsError && ! address.empty() && address != blankPage;
    if (event == WEBKIT_LOAD_STARTED)
    {
        nextIsOwn = ! ownText.empty() || address == blankPage;   // until a server answers
        arriving = true;
    }
    if (event == WEBKIT_LOAD_COMMITTED)
    {
        isOwn = nextIsOwn;
        if (std::exchange (arriving, false))             // else this load comes from the page that is being left
            leaving = false;
    }

    // While the first page is on its way, the view may still name the blank one.
    if (counts && (event == WEBKIT_LOAD_STARTED || event == WEBKIT_LOAD_COMMITTED) && ! std::exchange (started, true))
        send ("OnLoadStart");
    if (counts && event == WEBKIT_LOAD_COMMITTED)
        send ("OnLoadShown");                            // there is something to see
    else if (event == WEBKIT_LOAD_COMMITTED && address == blankPage)
        send ("qzLeft");                                 // the page before has gone
    if (event == WEBKIT_LOAD_FINISHED)
    {
        if (std::exchange (started, false) && counts)
        {
            send ("OnLoadEnd");
            if (std::exchange (returning, false))
                returnToPlace();
        }
        giveStyleToPage();                               // the page may come from before the skin was changed
    }
}

bool Browser::loadFailed (const char* address, GError* error)
{
    const bool aborted = error != nullptr && (g_error_matches (error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED)
                                              || g_error_matches (error, WEBKIT_POLICY_ERROR, WEBKIT_POLICY_ERROR_FRAME_LOAD_INTERRUPTED_BY_POLICY_CHANGE));
    if (! aborted)
        showError (address);
    return true;
}

bool Browser::messageArrived (WebKitUserMessage* message)
{
    if (std::strcmp (webkit_user_message_get_name (message), callMessage) != 0)
        return false;

    const char *function, *arguments;
    g_variant_get (webkit_user_message_get_parameters (message), "(&s&s)", &function, &arguments);
    if (std::strcmp (function, "reload") == 0)
        webkit_web_view_reload (view);
    else if (std::strcmp (function, "closeCurrentPage") == 0)
        send ("juceBack");
    else if (const auto* known = findPageFunction (function); known != nullptr && known->answer == Answer::program)
        send ("messageId=" + std::string (function) + "@;" + arguments);
    return true;
}

// A page comes back by itself when its process has ended, but not twice within a minute.
void Browser::pageProcessEnded (WebKitWebProcessTerminationReason reason)
{
    if (stage != nullptr)
    {
        closeStage();
        return gtk_main_quit();                          // the engine would never fill the screen again: the program starts another host
    }
    if (reason == WEBKIT_WEB_PROCESS_TERMINATED_BY_API)
        return;
    const auto address = addressOf (view);
    if (address.empty() || address == blankPage)
        return send ("qzLeft");
    const auto now = g_get_monotonic_time(), before = std::exchange (lastCrash, now);
    if (before != 0 && now - before < 60 * G_TIME_SPAN_SECOND)
        return showError (address);
    returning = true;
    open (address);
}

// Lists get their content after the load, so the page has to grow to the place first.
void Browser::returnToPlace()
{
    const auto script = "(place => { let tries = 30; const go = () => { scrollTo (0, place); if (scrollY + 1 < place && --tries) setTimeout (go, 100) }; if (place) go () }) ("
                        + std::to_string (scrolled[withoutStyle (addressOf (view))]) + ")";
    webkit_web_view_evaluate_javascript (view, script.c_str(), -1, placeWorld, nullptr, nullptr, nullptr, nullptr);
}

void Browser::watchPlace()
{
    auto* manager = webkit_web_view_get_user_content_manager (view);
    g_signal_connect (manager, "script-message-received::place", G_CALLBACK (+[] (WebKitUserContentManager*, WebKitJavascriptResult* result, Browser* self)
                      {
                          char* text = jsc_value_to_string (webkit_javascript_result_get_js_value (result));
                          self->placeChanged (text);
                          g_free (text);
                      }), this);
    webkit_user_content_manager_register_script_message_handler_in_world (manager, "place", placeWorld);
    auto* script = webkit_user_script_new_for_world ("let later; addEventListener ('scroll', () => { clearTimeout (later); later = setTimeout (() => webkit.messageHandlers.place.postMessage (Math.round (scrollY) + ' ' + location.href), 100) })",
                                                     WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, placeWorld, nullptr, nullptr);
    webkit_user_content_manager_add_script (manager, script);
    webkit_user_script_unref (script);
}

// On a busy machine, both clicks of a double click may come before the film fills the screen: see isRestOfDoubleClick.
void Browser::watchFilms()
{
    auto* script = webkit_user_script_new_for_world ("let before; addEventListener ('click', event => { const film = document.webkitFullscreenElement;"
                                                     "if (event.detail > 1 && film != before) event.stopImmediatePropagation(); before = film }, true)",
                                                     WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, placeWorld, nullptr, nullptr);
    webkit_user_content_manager_add_script (webkit_web_view_get_user_content_manager (view), script);
    webkit_user_script_unref (script);
}

// "700 address": the view may already name the next page.
void Browser::placeChanged (const std::string& text)
{
    const int place = std::atoi (text.c_str());
    const auto address = withoutStyle (text.substr (text.find (' ') + 1));
    scrolled[address] = place;
    if (address == withoutStyle (baseAddress))
        send ("qzPlace=" + std::to_string (place));
}

// The page shows which link Tab has come to, although the program keeps the keyboard.
void Browser::showFocus (bool isShown)
{
    if (gtk_window_has_toplevel_focus (GTK_WINDOW (plug)))
        return;                                          // the page has the keyboard itself
    auto* event = gdk_event_new (GDK_FOCUS_CHANGE);
    event->focus_change.window = GDK_WINDOW (g_object_ref (gtk_widget_get_window (GTK_WIDGET (view))));
    event->focus_change.in = isShown;
    gtk_widget_send_focus_change (GTK_WIDGET (view), event);
    gdk_event_free (event);
}

// The program keeps the keyboard, and hands over what moves a page.
void Browser::pressKey (unsigned keyValue, unsigned modifiers)
{
    if (keyValue == GDK_KEY_Tab)
        showFocus (true);
    GdkKeymapKey* keys = nullptr;
    int count = 0;
    if (! gdk_keymap_get_entries_for_keyval (gdk_keymap_get_for_display (gtk_widget_get_display (plug)), keyValue, &keys, &count) || count == 0)
        return;
    for (const auto type : { GDK_KEY_PRESS, GDK_KEY_RELEASE })
    {
        auto* event = gdk_event_new (type);
        event->key.window = GDK_WINDOW (g_object_ref (gtk_widget_get_window (GTK_WIDGET (view))));
        event->key.keyval = keyValue;
        event->key.state = modifiers;
        event->key.hardware_keycode = static_cast<guint16> (keys[0].keycode);
        event->key.time = GDK_CURRENT_TIME;
        gdk_event_set_device (event, gdk_seat_get_keyboard (gdk_display_get_default_seat (gtk_widget_get_display (plug))));
        if (! gtk_widget_event (GTK_WIDGET (view), event) && type == GDK_KEY_PRESS)
            gtk_widget_event (GTK_WIDGET (view), event); // see giveToPage
        gdk_event_free (event);
    }
    g_free (keys);
}

// The program gives the keyboard away only where something can be typed. The page's process finds out: a script from here would
// use up the click that lets a film fill the screen.
void Browser::askForKeys()
{
    webkit_web_view_send_message_to_page (view, webkit_user_message_new (typingMessage, nullptr), nullptr, [] (GObject* source, GAsyncResult* result, gpointer self)
    {
        if (auto* answer = webkit_web_view_send_message_to_page_finish (WEBKIT_WEB_VIEW (source), result, nullptr))
        {
            static_cast<Browser*> (self)->send (g_variant_get_boolean (webkit_user_message_get_parameters (answer)) ? "qzTyping" : "qzClicked");
            g_object_unref (answer);
        }
    }, this);
}

// A key that the page has no use for comes here again. After a Tab that has led past the last field or link, though, the engine
// refuses the next key unseen: the page gets that one by a second try.
bool Browser::giveToPage (GdkEventKey& press)
{
    const bool isNew = press.time != GDK_CURRENT_TIME && static_cast<gint32> (press.time - lastKey) > 0;
    if (! gtk_window_propagate_key_event (GTK_WINDOW (plug), &press) && ! (isNew && gtk_window_propagate_key_event (GTK_WINDOW (plug), &press)))
        return false;
    lastKey = press.time;
    return true;
}

// Keys that the page has no use for.
bool Browser::keyPressed (const GdkEventKey& key)
{
    if (key.keyval == GDK_KEY_Escape)
    {
        goBack();
        return true;
    }
    const bool command = (key.state & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) != 0;
    const bool character = (key.keyval >= GDK_KEY_a && key.keyval <= GDK_KEY_z) || (key.keyval >= GDK_KEY_A && key.keyval <= GDK_KEY_Z) || (key.keyval >= GDK_KEY_0 && key.keyval <= GDK_KEY_9)
                           || (key.keyval >= GDK_KEY_KP_0 && key.keyval <= GDK_KEY_KP_9);
    const bool functionKey = key.keyval == GDK_KEY_F1 || key.keyval == GDK_KEY_F2 || key.keyval == GDK_KEY_F5;
    if (command || ! (character || functionKey))
        return false;
    const auto number = key.keyval >= GDK_KEY_KP_0 && key.keyval <= GDK_KEY_KP_9 ? key.keyval - GDK_KEY_KP_0 + GDK_KEY_0 : key.keyval;
    send ("qzKey=" + std::to_string (number));
    return true;
}
}
