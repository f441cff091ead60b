// Films on the full screen. A window inside the program's can't fill the screen, so the page moves into a window of its own until the
// film is over or the reader wants it back in its place.
#pragma once

#include <webkit2/webkit2.h>

#include "browser_host/Program.h"

namespace browser_host
{
class FilmScreen
{
public:
    FilmScreen (WebKitWebView* pageView, GtkWidget* windowOfPage, Program& mainProgram);
    ~FilmScreen();

    bool isOpen() const { return filmWindow != nullptr; }
    // Some window managers would leave the keyboard to the program, where Escape closes its window.
    void bringForward();
    void pageWindowCameForward();                        // the program tells it
    void close();
    bool isRestOfDoubleClick (const GdkEventButton& press);

private:
    bool openWindow();
    void giveSizeOfScreen (GtkWidget* newWindow) const;
    void endFullScreen();                                // the page goes back to its place, and its film out of the full screen
    bool stateChanged (GdkEventWindowState* event);
    bool keyPressed (GdkEventKey* key);
    bool windowAppeared (GdkEvent* event);
    bool keyboardLost (GdkEventFocus* event);
    bool hasJustCome() const;
    bool closeRequested (GdkEvent* event);
    bool mouseReleased (GdkEventButton* release);
    void bringForwardAfterClicks (GtkWidget* widget);
    void moveViewTo (GtkWidget* newWindow);

    WebKitWebView* const view;
    GtkWidget* const pageWindow;                         // where the page is otherwise, inside the program's window
    Program& program;
    GtkWidget* filmWindow = nullptr;                     // while a film fills the screen
    gint64 cameAt = 0;                                   // when the film's window opened or appeared, in microseconds
    bool hasStillToAppear = false;                       // the film's window
    const GtkWidget* windowOfLastPress = nullptr;        // the view's window at the latest press that counted
    guint32 lastPressTime = 0;                           // also of a press that didn't count
};
}
