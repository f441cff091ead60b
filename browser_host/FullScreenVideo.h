// Videos on the full screen. A window inside the main program's can't fill the screen, so the page moves into a window of its own meanwhile.
#pragma once

#include <webkit2/webkit2.h>

#include "browser_host/MainProgram.h"

namespace browser_host
{
class FullScreenVideo
{
public:
    FullScreenVideo (WebKitWebView* view, GtkWidget* windowOfPage, MainProgram& program);
    ~FullScreenVideo() { g_clear_pointer (&videoWindow, gtk_widget_destroy); }

    bool isOpen() const { return videoWindow != nullptr; }
    void bringForward();
    // The user has come back to the page, so the video returns there, too. If it has just opened, he may only have double-clicked its button.
    void pageWindowCameForward() { if (! hasJustOpened()) leaveFullScreen(); }
    void close();                                        // waits until the video's window can't keep the keyboard from the main program
    bool isRestOfDoubleClick (const GdkEventButton& press);

private:
    void open(), fitVideoWindowToScreen(), leaveFullScreen();
    bool keyPressed (GdkEventKey* key);
    void windowAppeared (GdkEvent*), windowStateChanged (GdkEventWindowState* event);
    // A double click on the full-screen button may give the keyboard back to the page's window just after the video has opened.
    void keyboardLost (GdkEventFocus*) { if (hasJustOpened()) bringForward(); }
    bool hasJustOpened() const { return g_get_monotonic_time() - openingTime < G_TIME_SPAN_SECOND / 2; }
    // The user wants to close the video's window. True: GTK doesn't destroy the window, which still holds the page.
    bool closeRequested (GdkEvent*) { leaveFullScreen(); return true; }
    void mouseReleased (GdkEventButton* release) { if (isOpen()) gtk_window_present_with_time (GTK_WINDOW (videoWindow), release->time); }
    void bringVideoToFrontAfterClickOn (GtkWidget* widget);
    const GtkWidget* findWindowOfFirstPress (const GdkEventButton& press, const GtkWidget* presentWindow) const;
    void endAcceleratedPaintingSoon(), endAcceleratedPainting(), movePageTo (GtkWidget* newWindow);

    WebKitWebView* const webView;
    GtkWidget* const pageWindow;                         // where the page is otherwise, inside the main program's window
    MainProgram& mainProgram;
    GtkWidget* videoWindow = nullptr;                    // while a video fills the screen
    bool hasWindowAppeared = false;
    gint64 openingTime = 0;                              // when the video's window was opened or appeared, in microseconds
    const GtkWidget* windowOfFirstPress = nullptr;       // where the latest double click began; null: in the main program
    guint32 lastPressTime = 0;
};
}
