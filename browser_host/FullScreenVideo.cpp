#include "browser_host/FullScreenVideo.h"

#include <cmath>
#include <optional>

#include <gdk/gdkx.h>

#include "browser_host/Signals.h"

namespace browser_host
{
constexpr const char* scriptWorld = "film";              // where the page can't reach the scripts of this file

// The second click of a double click on the full-screen button would hit what the first one has brought under the mouse.
constexpr const char* ignoreSecondClick =
    "let videoAtFirstClick; addEventListener ('click', event => {"
    "    const video = document.webkitFullscreenElement;"
    "    const isSecondClick = event.detail > 1;"
    "    if (isSecondClick && video != videoAtFirstClick) event.stopImmediatePropagation();"
    "    else videoAtFirstClick = video;"
    "}, true);";

// If the user drags the slider of a playing video to its end, WebKit would never finish the jump.
constexpr const char* finishJumpToEnd = "addEventListener ('ended', event => { if (event.target.seeking) event.target.currentTime -= 0.1 }, true);";

// While WebKit is still entering the full screen, only a pause of the video lets it leave.
constexpr const char* exitFullScreen =
    "{   const video = document.webkitFullscreenElement;"
    "    if (video?.pause) {"
    "        const isPlaying = ! video.paused;"
    "        video.pause();"
    "        if (isPlaying) video.play();"
    "    }"
    "    document.webkitExitFullscreen(); }";

// Lets a video of a web page fill the screen, in front of all other windows.
FullScreenVideo::FullScreenVideo (WebKitWebView* view, GtkWidget* windowOfPage, MainProgram& program)
    : webView (view), pageWindow (windowOfPage), mainProgram (program)
{
    // WebKit, which shows the page, sends this signal when a video is to fill the screen.
    connect<&FullScreenVideo::open> (webView, "enter-fullscreen", this);

    // Many users double-click the button that makes a video fill the screen. The second click may bring another window
    // in front of the video, so the video comes to the front again after each click.
    bringVideoToFrontAfterClickOn (GTK_WIDGET (webView));
    bringVideoToFrontAfterClickOn (pageWindow);

    // The second click may also hit another button, which the first click has brought under the mouse. This script in
    // each page ignores the second click. It runs in a "world" of its own, where the page can't reach it.
    runInEachPage (webView, ignoreSecondClick, scriptWorld);

    // Without this script, a video would hang when the user drags its slider to the end.
    runInEachPage (webView, finishJumpToEnd, scriptWorld);
}

// Lets a video of the web page fill the screen. The page lies inside a window of the main program, and can't become
// larger than that. So it moves into a new window.
void FullScreenVideo::open()
{
    if (isOpen())
        return;
    videoWindow = gtk_window_new (GTK_WINDOW_TOPLEVEL);
    connect<&FullScreenVideo::windowStateChanged> (videoWindow, "window-state-event", this);
    connect<&FullScreenVideo::closeRequested> (videoWindow, "delete-event", this);
    connect<&FullScreenVideo::keyPressed> (videoWindow, "key-press-event", this);
    connect<&FullScreenVideo::windowAppeared> (videoWindow, "map-event", this);
    connect<&FullScreenVideo::keyboardLost> (videoWindow, "focus-out-event", this);
    bringVideoToFrontAfterClickOn (videoWindow);
    fitVideoWindowToScreen();

    // Without accelerated painting, WebKit would leave the video black.
    webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (webView), WEBKIT_HARDWARE_ACCELERATION_POLICY_ALWAYS);
    movePageTo (videoWindow);
    hasWindowAppeared = false;
    gtk_widget_show (videoWindow);

    // Clicks soon after this time may belong to the double click that opened the video.
    openingTime = g_get_monotonic_time();

    // Tells the main program that a video fills the screen, so that none of its windows covers the video.
    mainProgram.tell ("qzFilm=1");
}

// Gives the video's window the size and place of the screen on which the page is. WebKit does the same, but takes seconds on a busy machine.
void FullScreenVideo::fitVideoWindowToScreen()
{
    int x, y;
    gdk_window_get_origin (gtk_widget_get_window (pageWindow), &x, &y);
    GdkRectangle screen;
    gdk_monitor_get_geometry (gdk_display_get_monitor_at_point (gtk_widget_get_display (pageWindow), x, y), &screen);
    gtk_window_set_default_size (GTK_WINDOW (videoWindow), screen.width, screen.height);
    gtk_window_move (GTK_WINDOW (videoWindow), screen.x, screen.y);
}

// Puts the video's window in front of all others, and gives it the keyboard. Otherwise Escape might close a window of the main program.
void FullScreenVideo::bringForward()
{
    if (isOpen())
        gtk_window_present_with_time (GTK_WINDOW (videoWindow), gdk_x11_get_server_time (gtk_widget_get_window (videoWindow)));
}

// Brings the video's window forward when it first appears. The user may have clicked another window while it opened.
void FullScreenVideo::windowAppeared (GdkEvent*)
{
    if (hasWindowAppeared)
        return;
    hasWindowAppeared = true;
    openingTime = g_get_monotonic_time();
    bringForward();
}

// Ends the full screen in the page. The video's window closes after the present event, even if the page hangs.
void FullScreenVideo::leaveFullScreen()
{
    if (! isOpen())
        return;
    webkit_web_view_evaluate_javascript (webView, exitFullScreen, -1, scriptWorld, nullptr, nullptr, nullptr, nullptr);
    callLater<&FullScreenVideo::close> (this);
}

// Escape leaves the full screen. The page gets all other keys.
bool FullScreenVideo::keyPressed (GdkEventKey* key)
{
    const bool isEscape = key->keyval == GDK_KEY_Escape;
    if (isEscape)
        leaveFullScreen();
    return isEscape;
}

// The video's own button or a key of the desktop may have ended the full screen.
void FullScreenVideo::windowStateChanged (GdkEventWindowState* event)
{
    const bool hasFullScreenChanged = (event->changed_mask & GDK_WINDOW_STATE_FULLSCREEN) != 0;
    const bool fillsScreen = (event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN) != 0;
    if (hasFullScreenChanged && ! fillsScreen)
        leaveFullScreen();
}

// A video doesn't fill the screen any more. For this video, the whole page had moved into a window of its own. Now the
// page moves back, and that window is destroyed.
void FullScreenVideo::close()
{
    if (! isOpen())
        return;
    movePageTo (pageWindow);

    // While the video's window exists, it might keep the keyboard from the main program. So the main program hears of the
    // end only when X has removed the window, which gdk_display_sync() waits for.
    g_clear_pointer (&videoWindow, gtk_widget_destroy);
    gdk_display_sync (gtk_widget_get_display (pageWindow));
    mainProgram.tell ("qzFilm=0");

    // Accelerated painting is only needed while a video fills the screen.
    endAcceleratedPaintingSoon();
}

// While a video fills the screen, WebKit paints with hardware acceleration. After the video, the page first takes its
// new size, and then the acceleration ends: WebKit would crash if it ended during the change of size.
void FullScreenVideo::endAcceleratedPaintingSoon()
{
    // Gives the page its new size.
    gtk_container_check_resize (GTK_CONTAINER (pageWindow));

    // The page runs this script as soon as it has taken the size. The script does nothing: only its end matters.
    const auto* emptyScript = "0";
    constexpr int wholeScript = -1;
    const auto scriptEnded = [] (GObject*, GAsyncResult*, gpointer self) { static_cast<FullScreenVideo*> (self)->endAcceleratedPainting(); };
    webkit_web_view_evaluate_javascript (webView, emptyScript, wholeScript, nullptr, nullptr, nullptr, scriptEnded, this);
}

// Ends accelerated painting, unless the user has opened a video again.
void FullScreenVideo::endAcceleratedPainting()
{
    if (! isOpen())
        webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (webView), WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
}

void FullScreenVideo::movePageTo (GtkWidget* newWindow)
{
    g_object_ref (webView);                              // GTK would delete the view while no window holds it
    gtk_container_remove (GTK_CONTAINER (gtk_widget_get_parent (GTK_WIDGET (webView))), GTK_WIDGET (webView));
    gtk_container_add (GTK_CONTAINER (newWindow), GTK_WIDGET (webView));
    gtk_widget_grab_focus (GTK_WIDGET (webView));
    g_object_unref (webView);
}

// Has a video on the full screen come forward after each click into this widget, such as the second one of a double click.
void FullScreenVideo::bringVideoToFrontAfterClickOn (GtkWidget* widget)
{
    gtk_widget_add_events (widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK);
    connect<&FullScreenVideo::mouseReleased> (widget, "button-release-event", this);
}

struct MousePress { long time, x, y; };

// The latest press in a window of the main program, which leaves time and place of each press in a property of the screen.
static std::optional<MousePress> readLatestPressInMainProgram()
{
    guchar* data = nullptr;
    gint size = 0;
    gdk_property_get (gdk_get_default_root_window(), gdk_atom_intern_static_string (platform::pressProperty),
                      GDK_NONE, 0, sizeof (MousePress), FALSE, nullptr, nullptr, &size, &data);
    std::optional<MousePress> press;
    if (size == sizeof (MousePress))
        press = *reinterpret_cast<const MousePress*> (data);
    g_free (data);
    return press;
}

// Whether two presses are close enough in time for a double click.
static bool isSoonAfter (guint32 timeOfFirst, guint32 timeOfSecond)
{
    guint doubleClickTime = 0;
    g_object_get (gtk_settings_get_default(), "gtk-double-click-time", &doubleClickTime, nullptr);
    return timeOfSecond - timeOfFirst < doubleClickTime;
}

// Whether the first press of this double click was in a window of the main program.
static bool wasFirstPressInMainProgram (const GdkEventButton& secondPress)
{
    const auto firstPress = readLatestPressInMainProgram();
    if (! firstPress || ! isSoonAfter (static_cast<guint32> (firstPress->time), secondPress.time))
        return false;
    constexpr int tolerance = 8;                         // pixels
    return std::abs (secondPress.x_root - firstPress->x) < tolerance && std::abs (secondPress.y_root - firstPress->y) < tolerance;
}

// Finds the window in which the user began the click or double click to which this press of a mouse button belongs.
const GtkWidget* FullScreenVideo::findWindowOfFirstPress (const GdkEventButton& press, const GtkWidget* presentWindow) const
{
    const bool isSecondPressInBrowser = isSoonAfter (lastPressTime, press.time);

    // The main program is another process, so null stands for its windows.
    if (wasFirstPressInMainProgram (press))
        return nullptr;
    return isSecondPressInBrowser ? windowOfFirstPress : presentWindow;
}

// Whether this press of a mouse button is the second one of a double click that began in another window. The page
// mustn't get such a press: if the first click has let a video fill the screen, the second one would stop the video.
bool FullScreenVideo::isRestOfDoubleClick (const GdkEventButton& press)
{
    const auto* presentWindow = gtk_widget_get_parent (GTK_WIDGET (webView));

    // If this press itself begins a click, `windowOfFirstPress` becomes the present window.
    windowOfFirstPress = findWindowOfFirstPress (press, presentWindow);
    lastPressTime = press.time;
    return windowOfFirstPress != presentWindow;
}
}
