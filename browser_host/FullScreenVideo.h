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
    ~FullScreenVideo();

    bool isOpen() const { return videoWindow != nullptr; }
    void bringForward();
    void pageWindowCameForward();                        // the main program tells it
    void close();
    bool isRestOfDoubleClick (const GdkEventButton& press);

private:
    void open();
    void setSizeOfScreen();
    void leaveFullScreen();
    void windowStateChanged (GdkEventWindowState* event);
    bool keyPressed (GdkEventKey* key);
    void windowAppeared (GdkEvent*);
    void keyboardLost (GdkEventFocus*);
    bool hasJustOpened() const;
    bool closeRequested (GdkEvent*);
    void mouseReleased (GdkEventButton* release);
    void keepVideoInFrontOfClicked (GtkWidget* widget);
    void endAcceleratedPainting();
    void movePageTo (GtkWidget* newWindow);
    void rememberFirstPress (const GdkEventButton& press, const GtkWidget* window);

    WebKitWebView* const webView;
    GtkWidget* const pageWindow;                         // where the page is otherwise, inside the main program's window
    MainProgram& mainProgram;
    GtkWidget* videoWindow = nullptr;                    // while a video fills the screen
    bool hasWindowAppeared = false;
    gint64 openingTime = 0;                              // when the video's window was opened or appeared, in microseconds
    const GtkWidget* windowOfFirstPress = nullptr;       // where the page was when the latest double click began; null: that was in the main program
    guint32 lastPressTime = 0;
};
}
