#include "browser_host/FilmScreen.h"

#include <cmath>
#include <utility>

#include <gdk/gdkx.h>

#include "browser_host/Signals.h"

namespace browser_host
{
FilmScreen::FilmScreen (WebKitWebView* pageView, GtkWidget* windowOfPage, Program& mainProgram)
    : view (pageView), pageWindow (windowOfPage), program (mainProgram)
{
    connect<&FilmScreen::openWindow> (view, "enter-fullscreen", this);
    bringForwardAfterClicks (GTK_WIDGET (view));
    bringForwardAfterClicks (pageWindow);

    // A double click on a film's button means one click. The second one must not reach what has come under the mouse since: the film that fills the
    // screen, or the page.
    constexpr auto ignoreSecondClick =
        "let filmBefore; addEventListener ('click', event => {"
        "    const film = document.webkitFullscreenElement, isSecond = event.detail > 1;"
        "    if (isSecond && film != filmBefore) event.stopImmediatePropagation(); else filmBefore = film }, true);";
    // When the knob of a playing film is dragged to the end, the engine never finishes that, and the next click on the time line would leave
    // the knob there.
    constexpr auto finishDragToEnd =
        "addEventListener ('ended', event => { if (event.target.seeking) event.target.currentTime -= 0.1 }, true)";
    auto* script = webkit_user_script_new_for_world ((std::string (ignoreSecondClick) + finishDragToEnd).c_str(),
        WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, "film", nullptr, nullptr);
    webkit_user_content_manager_add_script (webkit_web_view_get_user_content_manager (view), script);
    webkit_user_script_unref (script);
}

FilmScreen::~FilmScreen()
{
    if (filmWindow != nullptr)
        gtk_widget_destroy (filmWindow);
}

// A film is to fill the screen. The page moves into a window of its own for that, which the engine makes as large as the screen. Without its
// accelerated painting, it would leave the film black there.
bool FilmScreen::openWindow()
{
    if (filmWindow != nullptr)
        return false;
    filmWindow = gtk_window_new (GTK_WINDOW_TOPLEVEL);
    connect<&FilmScreen::stateChanged> (filmWindow, "window-state-event", this);
    connect<&FilmScreen::closeRequested> (filmWindow, "delete-event", this);
    connect<&FilmScreen::keyPressed> (filmWindow, "key-press-event", this);
    connect<&FilmScreen::windowAppeared> (filmWindow, "map-event", this);
    connect<&FilmScreen::keyboardLost> (filmWindow, "focus-out-event", this);
    bringForwardAfterClicks (filmWindow);
    giveSizeOfScreen (filmWindow);
    webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (view), WEBKIT_HARDWARE_ACCELERATION_POLICY_ALWAYS);
    moveViewTo (filmWindow);
    gtk_widget_show (filmWindow);
    cameAt = g_get_monotonic_time();
    hasStillToAppear = true;
    program.tell ("qzFilm=1");
    return false;
}

// On a busy machine, the engine takes seconds to follow a new size while its accelerated painting begins. So the film's window gets the size of the
// screen at once.
void FilmScreen::giveSizeOfScreen (GtkWidget* newWindow) const
{
    int x, y;
    gdk_window_get_origin (gtk_widget_get_window (pageWindow), &x, &y);          // on the screen: the window lies inside one of the program's
    GdkRectangle screen;
    gdk_monitor_get_geometry (gdk_display_get_monitor_at_point (gtk_widget_get_display (pageWindow), x, y), &screen);
    gtk_window_set_default_size (GTK_WINDOW (newWindow), screen.width, screen.height);
    gtk_window_move (GTK_WINDOW (newWindow), screen.x, screen.y);
}

void FilmScreen::bringForward()
{
    if (filmWindow != nullptr)
        gtk_window_present_with_time (GTK_WINDOW (filmWindow), gdk_x11_get_server_time (gtk_widget_get_window (filmWindow)));
}

// A user who comes back to the page's window while the film fills the screen would find it empty, so the film returns there. But just after the film
// has come, it is the second click of a double click on its button that has brought the page's window forward.
void FilmScreen::pageWindowCameForward()
{
    if (! hasJustCome())
        endFullScreen();
}

// The film's window shows for the first time, or again because the user has come back to its virtual desktop.
bool FilmScreen::windowAppeared (GdkEvent*)
{
    if (hasStillToAppear)
    {
        cameAt = g_get_monotonic_time();
        bringForward();                                  // a busy window manager may have put it behind the window that was clicked meanwhile
    }
    hasStillToAppear = false;
    return false;
}

// Just after the film has come, the second click of a double click on its button may give the keyboard back to the page's window.
bool FilmScreen::keyboardLost (GdkEventFocus*)
{
    if (hasJustCome())
        bringForward();
    return false;
}

bool FilmScreen::hasJustCome() const { return g_get_monotonic_time() - cameAt < G_TIME_SPAN_SECOND / 2; }

// The page may hang, so nothing waits for it. When a film leaves before the engine has quite finished letting it fill the screen, the engine
// goes on waiting for that, and the film's button does nothing any more. Only a pause ends that waiting.
void FilmScreen::endFullScreen()
{
    if (filmWindow == nullptr)
        return;
    const auto* script = "(film => { if (film?.pause) { const wasPaused = film.paused; film.pause();"
                         " if (! wasPaused) film.play() } }) (document.webkitFullscreenElement);"
                         "document.webkitExitFullscreen()";
    webkit_web_view_evaluate_javascript (view, script, -1, "film", nullptr, nullptr, nullptr, nullptr);
    callLater<&FilmScreen::close> (this);
}

bool FilmScreen::closeRequested (GdkEvent*)
{
    endFullScreen();
    return true;
}

bool FilmScreen::keyPressed (GdkEventKey* key)
{
    if (key->keyval != GDK_KEY_Escape)
        return false;
    endFullScreen();
    return true;
}

bool FilmScreen::stateChanged (GdkEventWindowState* event)
{
    const bool hasChanged = (event->changed_mask & GDK_WINDOW_STATE_FULLSCREEN) != 0;
    const bool fillsScreen = (event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN) != 0;
    if (hasChanged && ! fillsScreen)
        endFullScreen();                                 // a key of the desktop or the film's own button has ended it
    return false;
}

// The page moves back into its own window.
void FilmScreen::close()
{
    if (filmWindow == nullptr)
        return;
    moveViewTo (pageWindow);
    gtk_widget_destroy (std::exchange (filmWindow, nullptr));

    // The film's window must be gone before the program puts the page's window on top again. Otherwise some window managers give the
    // keyboard to another window.
    gdk_display_sync (gtk_widget_get_display (pageWindow));
    program.tell ("qzFilm=0");

    // The engine breaks down when a page changes its size while accelerated painting ends. So that painting ends only once the page
    // has answered: by then it has its size here.
    gtk_container_check_resize (GTK_CONTAINER (pageWindow));
    webkit_web_view_evaluate_javascript (view, "0", -1, nullptr, nullptr, nullptr, [] (GObject* page, GAsyncResult*, gpointer self)
    {
        if (! static_cast<FilmScreen*> (self)->isOpen())         // else the film fills the screen again
            webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (WEBKIT_WEB_VIEW (page)),
                                                              WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    }, this);
}

void FilmScreen::moveViewTo (GtkWidget* newWindow)
{
    g_object_ref (view);
    gtk_container_remove (GTK_CONTAINER (gtk_widget_get_parent (GTK_WIDGET (view))), GTK_WIDGET (view));
    gtk_container_add (GTK_CONTAINER (newWindow), GTK_WIDGET (view));
    gtk_widget_grab_focus (GTK_WIDGET (view));
    g_object_unref (view);
}

// The second click of a double click on a film's button may come just before the film covers the program's window. The window manager then
// brings that window forward, with the keyboard. So after each click, whichever widget gets it, the film comes forward again.
void FilmScreen::bringForwardAfterClicks (GtkWidget* widget)
{
    gtk_widget_add_events (widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK);
    connect<&FilmScreen::mouseReleased> (widget, "button-release-event", this);
}

bool FilmScreen::mouseReleased (GdkEventButton* release)
{
    if (filmWindow != nullptr)
        gtk_window_present_with_time (GTK_WINDOW (filmWindow), release->time);
    return false;
}

// The first press of a double click may have closed a menu or a dialog of the program above the page. The program leaves time and place of its latest
// press on the screen, for this process to read.
static bool isSecondPressAfterProgram (const GdkEventButton& press, guint doubleClickTime)
{
    struct ProgramPress { long time, x, y; };
    constexpr int bytesSent = 3 * 4;                     // the toolkit makes a `long` of each four bytes
    constexpr int samePlace = 8;                         // pixels
    guchar* data = nullptr;
    gint size = 0;
    gdk_property_get (gdk_get_default_root_window(), gdk_atom_intern_static_string (platform::pressProperty),
                      GDK_NONE, 0, bytesSent, FALSE, nullptr, nullptr, &size, &data);
    const auto* first = reinterpret_cast<const ProgramPress*> (data);
    const bool isSecond = size == sizeof (ProgramPress) && press.time - static_cast<guint32> (first->time) < doubleClickTime
                          && std::abs (press.x_root - first->x) < samePlace && std::abs (press.y_root - first->y) < samePlace;
    g_free (data);
    return isSecond;
}

// The first click of a double click may bring something else under the mouse: a film that fills the screen, where the next click would stop it, or
// the page again. Then the page must not get the clicks that follow soon.
bool FilmScreen::isRestOfDoubleClick (const GdkEventButton& press)
{
    guint doubleClickTime = 0;
    g_object_get (gtk_settings_get_default(), "gtk-double-click-time", &doubleClickTime, nullptr);
    const bool isSoon = press.time - lastPressTime < doubleClickTime;
    lastPressTime = press.time;
    if (isSecondPressAfterProgram (press, doubleClickTime))
    {
        windowOfLastPress = nullptr;                     // so that a third press is ignored, too
        return true;
    }
    const auto* windowOfView = gtk_widget_get_parent (GTK_WIDGET (view));
    if (isSoon && windowOfView != windowOfLastPress)
        return true;
    windowOfLastPress = windowOfView;
    return false;
}
}
