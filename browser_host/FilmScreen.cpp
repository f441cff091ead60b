#include "browser_host/FilmScreen.h"

#include <cmath>
#include <utility>

#include <gdk/gdkx.h>

#include "browser_host/Signals.h"

namespace host
{
FilmScreen::FilmScreen (WebKitWebView* pageView, GtkWidget* pageWindow, Program& mainProgram)
    : view (pageView), window (pageWindow), program (mainProgram)
{
    connect<&FilmScreen::open> (view, "enter-fullscreen", this);
    keepInFrontAfterClicks (GTK_WIDGET (view));
    keepInFrontAfterClicks (window);

    // The first script: on a busy machine, both clicks of a double click may come before the film fills the screen, see isRestOfDoubleClick.
    // The second one: when the knob of a playing film is dragged to the end, the engine never finishes that, and the next click on the
    // time line would leave the knob there.
    auto* script = webkit_user_script_new_for_world (
        "let before; addEventListener ('click', event => { const film = document.webkitFullscreenElement;"
        "if (event.detail > 1 && film != before) event.stopImmediatePropagation(); else before = film }, true);"
        "addEventListener ('ended', event => { if (event.target.seeking) event.target.currentTime -= 0.1 }, true)",
        WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, "film", nullptr, nullptr);
    webkit_user_content_manager_add_script (webkit_web_view_get_user_content_manager (view), script);
    webkit_user_script_unref (script);
}

FilmScreen::~FilmScreen()
{
    if (screen != nullptr)
        gtk_widget_destroy (screen);
}

// The engine lets the window fill the screen. Without its accelerated painting it leaves a film black there.
bool FilmScreen::open()
{
    if (screen != nullptr)
        return false;
    screen = gtk_window_new (GTK_WINDOW_TOPLEVEL);
    connect<&FilmScreen::stateChanged> (screen, "window-state-event", this);
    connect<&FilmScreen::closeRequested> (screen, "delete-event", this);
    connect<&FilmScreen::keyPressed> (screen, "key-press-event", this);
    connect<&FilmScreen::appeared> (screen, "map-event", this);
    connect<&FilmScreen::keysLost> (screen, "focus-out-event", this);
    keepInFrontAfterClicks (screen);
    // As large as it will be: on a busy machine, the engine takes seconds to follow a new size while its accelerated painting begins.
    GdkRectangle place;
    int x, y;
    // The page's window lies inside another program's, so its own place is 0, 0.
    gdk_window_get_origin (gtk_widget_get_window (window), &x, &y);
    gdk_monitor_get_geometry (gdk_display_get_monitor_at_point (gtk_widget_get_display (window), x, y), &place);
    gtk_window_set_default_size (GTK_WINDOW (screen), place.width, place.height);
    gtk_window_move (GTK_WINDOW (screen), place.x, place.y);
    webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (view), WEBKIT_HARDWARE_ACCELERATION_POLICY_ALWAYS);
    moveView (screen);
    gtk_widget_show (screen);
    openedAt = g_get_monotonic_time();
    isExpected = true;
    program.tell ("qzFilm=1");
    return false;
}

void FilmScreen::comeForward()
{
    if (screen != nullptr)
        gtk_window_present_with_time (GTK_WINDOW (screen), gdk_x11_get_server_time (gtk_widget_get_window (screen)));
}

// Who comes back to the page's window while the film fills the screen would find it empty. But just after the film has come, it is the rest
// of a double or triple click on its button that has brought that window forward.
void FilmScreen::windowInFront()
{
    if (! hasJustCome())
        leave();
}

bool FilmScreen::appeared (GdkEvent*)
{
    if (! std::exchange (isExpected, false))
        return false;                                    // the user comes past it again, on the way from one virtual desktop to another
    openedAt = g_get_monotonic_time();
    comeForward();                                       // a busy window manager may have put it behind the window that was clicked meanwhile
    return false;
}

bool FilmScreen::keysLost (GdkEventFocus*)
{
    if (hasJustCome())
        comeForward();
    return false;
}

bool FilmScreen::hasJustCome() const { return g_get_monotonic_time() - openedAt < G_TIME_SPAN_SECOND / 2; }

// The page may hang, so nothing waits for it. When a film leaves before the engine has quite finished letting it fill the screen, the engine
// goes on waiting for that, and the film's button does nothing any more. Only a pause ends that waiting.
void FilmScreen::leave()
{
    if (screen == nullptr)
        return;
    const auto* script = "(film => { if (film?.pause) { const wasPaused = film.paused; film.pause();"
                         " if (! wasPaused) film.play() } }) (document.webkitFullscreenElement);"
                         "document.webkitExitFullscreen()";
    webkit_web_view_evaluate_javascript (view, script, -1, "film", nullptr, nullptr, nullptr, nullptr);
    callLater<&FilmScreen::close> (this);
}

bool FilmScreen::closeRequested (GdkEvent*)
{
    leave();
    return true;
}

bool FilmScreen::keyPressed (GdkEventKey* key)
{
    if (key->keyval != GDK_KEY_Escape)
        return false;
    leave();
    return true;
}

bool FilmScreen::stateChanged (GdkEventWindowState* event)
{
    if ((event->changed_mask & ~event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN) != 0)
        leave();                                         // a key of the desktop or the film's own button has ended it
    return false;
}

void FilmScreen::close()
{
    if (screen == nullptr)
        return;
    moveView (window);
    gtk_widget_destroy (std::exchange (screen, nullptr));

    // The film's window must be gone before the program puts the page's window on top again. Otherwise some window managers give the
    // keyboard to another window.
    gdk_display_sync (gtk_widget_get_display (window));
    program.tell ("qzFilm=0");

    // The engine breaks down when a page changes its size while accelerated painting ends. So that painting ends only once the page
    // has answered: by then it has its size here.
    gtk_container_check_resize (GTK_CONTAINER (window));
    webkit_web_view_evaluate_javascript (view, "0", -1, nullptr, nullptr, nullptr, [] (GObject* page, GAsyncResult*, gpointer self)
    {
        if (! static_cast<FilmScreen*> (self)->isOpen())         // else the film fills the screen again
            webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (WEBKIT_WEB_VIEW (page)),
                                                              WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    }, this);
}

void FilmScreen::moveView (GtkWidget* to)
{
    g_object_ref (view);
    gtk_container_remove (GTK_CONTAINER (gtk_widget_get_parent (GTK_WIDGET (view))), GTK_WIDGET (view));
    gtk_container_add (GTK_CONTAINER (to), GTK_WIDGET (view));
    gtk_widget_grab_focus (GTK_WIDGET (view));
    g_object_unref (view);
}

// The second half of a double click on a film's button may come just before the film covers the program's window. The window manager then
// brings that one forward, with the keyboard. Whichever widget hears of this click, the film is to have both.
void FilmScreen::keepInFrontAfterClicks (GtkWidget* widget)
{
    gtk_widget_add_events (widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK);
    connect<&FilmScreen::released> (widget, "button-release-event", this);
}

bool FilmScreen::released (GdkEventButton* release)
{
    if (screen != nullptr)
        gtk_window_present_with_time (GTK_WINDOW (screen), release->time);
    return false;
}

// The first click has closed a menu or a dialog of the program above the page.
static bool hasBegunInProgram (const GdkEventButton& press, guint longest)
{
    guchar* data = nullptr;
    gint size = 0;
    gdk_property_get (gdk_get_default_root_window(), gdk_atom_intern_static_string (platform::pressProperty),
                      GDK_NONE, 0, 12, FALSE, nullptr, nullptr, &size, &data);
    const auto* first = reinterpret_cast<const long*> (data);
    const bool hasBegun = size == sizeof (long[3]) && press.time - static_cast<guint32> (first[0]) < longest
                          && std::abs (press.x_root - first[1]) < 8 && std::abs (press.y_root - first[2]) < 8;
    g_free (data);
    return hasBegun;
}

// The click that lets a film fill the screen brings something else under the mouse, where a second or third one would stop the film.
bool FilmScreen::isRestOfDoubleClick (const GdkEventButton& press)
{
    guint longest = 0;
    g_object_get (gtk_settings_get_default(), "gtk-double-click-time", &longest, nullptr);
    if (hasBegunInProgram (press, longest))
    {
        pressedIn = nullptr;
        lastPress = press.time;
        return true;
    }
    const bool isSoon = press.time - std::exchange (lastPress, press.time) < longest;
    auto* place = gtk_widget_get_parent (GTK_WIDGET (view));
    if (pressedIn != place && isSoon)
        return true;                                     // and so is the next one, if that is soon, too
    pressedIn = place;
    return false;
}
}
