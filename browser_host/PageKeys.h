// The keyboard. The page gets each key first; what it has no use for leads back or goes to the main program.
#pragma once

#include <webkit2/webkit2.h>

#include "browser_host/MainProgram.h"
#include "browser_host/Signals.h"

namespace browser_host
{
class PageKeys
{
public:
    PageKeys (WebKitWebView* view, GtkWidget* windowOfPage, MainProgram& program);

    std::function<void()> goBack;                        // for an Escape that the page has no use for
    std::function<bool()> isForeignPageOnShow;           // one that isn't the main program's

    void pressKey (unsigned keyValue, unsigned modifiers);
    void unmarkLink() { pretendFocus (false); }          // to which Tab has led

private:
    bool keyPressed (GdkEventKey* key);
    bool isDialogOpen() const { return gtk_window_get_focus (GTK_WINDOW (pageWindow)) != GTK_WIDGET (webView); }         // it has the keyboard
    bool mayPageGet (const GdkEventKey& key) const, isNewKeyPress (const GdkEventKey& key) const;
    bool offerToPage (GdkEventKey& key), useOutsidePage (const GdkEventKey& key);
    // The click may have led to a field where the user can type. The page only knows after it has got the click, too.
    void mouseReleased (GdkEvent*) { callLater<&PageKeys::reportWhetherUserCanType> (this); }
    void reportWhetherUserCanType();
    bool sendKeyToPage (GdkEventType type, unsigned keyValue, unsigned modifiers);
    void pretendFocus (bool hasFocus);

    WebKitWebView* const webView;
    GtkWidget* const pageWindow;                         // shows the page while no video fills the screen
    MainProgram& mainProgram;
    guint32 lastTakenKeyTime = 0;                        // when the latest key was pressed that WebKit has taken
};
}
