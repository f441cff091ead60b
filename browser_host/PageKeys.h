// The keyboard. The page gets each key first; what it has no use for leads back or goes to the program. The program keeps the
// keyboard as long as nothing can be typed in the page, and hands over the keys that move it.
#pragma once

#include <webkit2/webkit2.h>

#include "browser_host/Program.h"

namespace browser_host
{
class PageKeys
{
public:
    // window: the one that the page shows in while no film fills the screen
    PageKeys (WebKitWebView* pageView, GtkWidget* pageWindow, Program& mainProgram);

    std::function<void()> escapePressed;                 // and the page has no use for it
    std::function<bool()> showsForeignPage;              // one that isn't the program's

    void press (unsigned keyValue, unsigned modifiers);  // one that the program hands over
    void unmarkLink() { pretendKeyboard (false); }       // the one that Tab has come to

private:
    bool pressed (GdkEventKey* key);
    bool offerToPage (GdkEventKey& key);
    bool useOutsidePage (const GdkEventKey& key);
    bool clicked (GdkEvent* release);
    void tellWhetherOneCanType();
    void pretendKeyboard (bool hasKeyboard);

    WebKitWebView* const view;
    GtkWidget* const window;
    Program& program;
    guint32 lastUsedKeyTime = 0;                         // when the latest key was pressed that the page had a use for
};
}
