#include "browser_host/FullScreenVideo.h"

#include <cmath>
#include <optional>

#include <gdk/gdkx.h>

#include "browser_host/Signals.h"

namespace browser_host
{
// From now on, a video in the page can fill the screen when the user wants that.
FullScreenVideo::FullScreenVideo (WebKitWebView* view, GtkWidget* windowOfPage, MainProgram& program)
    : webView (view), pageWindow (windowOfPage), mainProgram (program)
{
    connect<&FullScreenVideo::open> (webView, "enter-fullscreen", this);
    keepVideoInFrontOfClicked (GTK_WIDGET (webView));
    keepVideoInFrontOfClicked (pageWindow);
    addScriptsForVideos();
}

FullScreenVideo::~FullScreenVideo()
{
    if (videoWindow != nullptr)
        gtk_widget_destroy (videoWindow);
}

// Has each page run two scripts that correct what happens to videos.
void FullScreenVideo::addScriptsForVideos()
{
    // A double click on the full-screen button would also click what its first click brings under the mouse: the video, or the page.
    const std::string ignoreSecondClick =
        "let videoAtFirstClick; addEventListener ('click', event => {"
        "    const video = document.webkitFullscreenElement;"
        "    const isSecondClick = event.detail > 1;"
        "    if (isSecondClick && video != videoAtFirstClick) event.stopImmediatePropagation();"
        "    else videoAtFirstClick = video;"
        "}, true);";
    // If the user drags the slider of a playing video to its end, WebKit would never finish the jump, and the slider would stay there.
    const std::string finishJumpToEnd =
        "addEventListener ('ended', event => { if (event.target.seeking) event.target.currentTime -= 0.1 }, true);";

    auto* script = webkit_user_script_new_for_world ((ignoreSecondClick + finishJumpToEnd).c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                                     WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, "film", nullptr, nullptr);
    webkit_user_content_manager_add_script (webkit_web_view_get_user_content_manager (webView), script);
    webkit_user_script_unref (script);
}

// The user wants a video on the full screen. The page moves into a new window, which WebKit then makes as large as the screen.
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
    keepVideoInFrontOfClicked (videoWindow);
    setSizeOfScreen();

    // Without accelerated painting, WebKit would leave the video black on the full screen.
    webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (webView), WEBKIT_HARDWARE_ACCELERATION_POLICY_ALWAYS);
    movePageTo (videoWindow);
    gtk_widget_show (videoWindow);
    openingTime = g_get_monotonic_time();
    hasWindowAppeared = false;
    mainProgram.tell ("qzFilm=1");
}

// Gives the video's window the size and place of the screen on which the page is. WebKit does the same, but takes seconds on a busy machine.
void FullScreenVideo::setSizeOfScreen()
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

// The user has come back to the page's window, so the video returns there. But if it has just opened, he may only have double-clicked its button.
void FullScreenVideo::pageWindowCameForward()
{
    if (! hasJustOpened())
        leaveFullScreen();
}

// The video's window shows for the first time, or again because the user has come back to its virtual desktop.
void FullScreenVideo::windowAppeared (GdkEvent*)
{
    if (hasWindowAppeared)
        return;
    hasWindowAppeared = true;
    openingTime = g_get_monotonic_time();
    bringForward();                                      // the user may have clicked another window since
}

// A double click on the full-screen button may give the keyboard back to the page's window just after the video has opened.
void FullScreenVideo::keyboardLost (GdkEventFocus*)
{
    if (hasJustOpened())
        bringForward();
}

bool FullScreenVideo::hasJustOpened() const { return g_get_monotonic_time() - openingTime < G_TIME_SPAN_SECOND / 2; }

// Ends the full screen in the page, without waiting for the page, which may hang.
void FullScreenVideo::leaveFullScreen()
{
    if (! isOpen())
        return;
    // If WebKit is still entering the full screen, only a pause of the video lets it leave.
    const auto* script = "{   const video = document.webkitFullscreenElement;"
                         "    if (video?.pause) {"
                         "        const isPlaying = ! video.paused;"
                         "        video.pause();"
                         "        if (isPlaying) video.play();"
                         "    }"
                         "    document.webkitExitFullscreen(); }";
    webkit_web_view_evaluate_javascript (webView, script, -1, "film", nullptr, nullptr, nullptr, nullptr);
    callLater<&FullScreenVideo::close> (this);
}

// The user wants to close the video's window. True: GTK doesn't destroy the window, which still holds the page.
bool FullScreenVideo::closeRequested (GdkEvent*)
{
    leaveFullScreen();
    return true;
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

// The page moves from the video's window back into its own.
void FullScreenVideo::close()
{
    if (! isOpen())
        return;
    movePageTo (pageWindow);
    auto* closedWindow = videoWindow;
    videoWindow = nullptr;                               // before GTK tells the functions of this class of the window's end
    gtk_widget_destroy (closedWindow);

    // The main program comes forward when it hears that the video is closed. If the video's window were still there, some window managers would give
    // the keyboard to another window.
    gdk_display_sync (gtk_widget_get_display (pageWindow));
    mainProgram.tell ("qzFilm=0");
    endAcceleratedPainting();
}

// WebKit crashes if a page changes its size while accelerated painting ends. So this waits until the page, in its new size, has run an empty script.
void FullScreenVideo::endAcceleratedPainting()
{
    gtk_container_check_resize (GTK_CONTAINER (pageWindow));
    webkit_web_view_evaluate_javascript (webView, "0", -1, nullptr, nullptr, nullptr, [] (GObject* view, GAsyncResult*, gpointer self)
    {
        const bool isVideoOpenAgain = static_cast<FullScreenVideo*> (self)->isOpen();
        if (! isVideoOpenAgain)
            webkit_settings_set_hardware_acceleration_policy (webkit_web_view_get_settings (WEBKIT_WEB_VIEW (view)),
                                                              WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    }, this);
}

void FullScreenVideo::movePageTo (GtkWidget* newWindow)
{
    g_object_ref (webView);                              // GTK would delete the view while no window holds it
    gtk_container_remove (GTK_CONTAINER (gtk_widget_get_parent (GTK_WIDGET (webView))), GTK_WIDGET (webView));
    gtk_container_add (GTK_CONTAINER (newWindow), GTK_WIDGET (webView));
    gtk_widget_grab_focus (GTK_WIDGET (webView));
    g_object_unref (webView);
}

// Has a video on the full screen come forward after each click into this widget. If the user double-clicks the full-screen button, the second click
// may still hit the main program, which the window manager then brings in front of the video.
void FullScreenVideo::keepVideoInFrontOfClicked (GtkWidget* widget)
{
    gtk_widget_add_events (widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK);
    connect<&FullScreenVideo::mouseReleased> (widget, "button-release-event", this);
}

void FullScreenVideo::mouseReleased (GdkEventButton* release)
{
    if (isOpen())
        gtk_window_present_with_time (GTK_WINDOW (videoWindow), release->time);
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

// Whether the user has begun a double click in the main program, for instance in a menu or a dialog above the page, and ends it with this press.
static bool endsDoubleClickOfMainProgram (const GdkEventButton& press, guint doubleClickTime)
{
    const auto firstPress = readLatestPressInMainProgram();
    if (! firstPress)
        return false;
    constexpr int mostPixelsBetweenPresses = 8;
    const auto timeBetweenPresses = press.time - static_cast<guint32> (firstPress->time);
    return timeBetweenPresses < doubleClickTime && std::abs (press.x_root - firstPress->x) < mostPixelsBetweenPresses
           && std::abs (press.y_root - firstPress->y) < mostPixelsBetweenPresses;
}

// Many users double-click where one click is enough. If the first click was in the main program, or has moved the page to the full screen's window or
// back, the second one would hit something else. True: this is such a second press, and the page must not get it.
bool FullScreenVideo::isRestOfDoubleClick (const GdkEventButton& press)
{
    guint doubleClickTime = 0;
    g_object_get (gtk_settings_get_default(), "gtk-double-click-time", &doubleClickTime, nullptr);
    const bool isFirstPress = press.time - lastPressTime >= doubleClickTime;
    lastPressTime = press.time;

    const auto* presentWindow = gtk_widget_get_parent (GTK_WIDGET (webView));
    if (endsDoubleClickOfMainProgram (press, doubleClickTime))
        windowOfFirstPress = nullptr;                    // that press didn't go to the page
    else if (isFirstPress)
        windowOfFirstPress = presentWindow;
    return windowOfFirstPress != presentWindow;
}
}
