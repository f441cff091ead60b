// Films on the full screen. A window inside the program's can't fill the screen, so the page moves into a window of its own until the
// film is over or the reader wants it back in its place.
#pragma once

#include <webkit2/webkit2.h>

#include "browser_host/Program.h"

namespace host
{
class FilmScreen
{
public:
    // window: the page's own, in the program
    FilmScreen (WebKitWebView* pageView, GtkWidget* pageWindow, Program& mainProgram);
    ~FilmScreen();

    bool isOpen() const { return screen != nullptr; }
    // Some window managers would leave the keyboard to the program, where Escape closes its window.
    void comeForward();
    void windowInFront();                                // the page's own, for which the film may have to leave the screen
    void close();                                        // the page is back in its place
    bool isRestOfDoubleClick (const GdkEventButton& press);

private:
    bool open();
    void leave();                                        // the page goes back to its place, and its film out of the full screen
    bool stateChanged (GdkEventWindowState* event);
    bool keyPressed (GdkEventKey* key);
    bool appeared (GdkEvent* event);
    bool keysLost (GdkEventFocus* event);
    bool hasJustCome() const;
    bool closeRequested (GdkEvent* event);
    bool released (GdkEventButton* release);
    void keepInFrontAfterClicks (GtkWidget* widget);
    void moveView (GtkWidget* to);

    WebKitWebView* const view;
    GtkWidget* const window;
    Program& program;
    GtkWidget* screen = nullptr;                         // the film's window, while there is one
    gint64 openedAt = 0;                                 // when the film's window opened or appeared, in microseconds
    bool isExpected = false;                             // the film's window has still to appear
    const GtkWidget* pressedIn = nullptr;                // the view's window at the latest press that counted
    guint32 lastPress = 0;                               // when the latest press was, also one that didn't count
};
}
