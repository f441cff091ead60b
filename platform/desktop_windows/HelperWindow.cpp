#include "platform/desktop_windows/HelperWindow.h"

#include <algorithm>
#include <unistd.h>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

static bool isOfHelper (Window window)
{
    const auto process = getNumbers (window, "_NET_WM_PID", XA_CARDINAL);
    if (process.empty())
        return false;
    const auto status = juce::File ("/proc/" + juce::String (process.front()) + "/stat").loadFileAsString();             // number (name) state parent
    return status.fromLastOccurrenceOf (") ", false, false).substring (2).getIntValue() == getpid();
}

// As window managers do with dialogs: one of GTK 4 doesn't say that it is one, and comes up in a corner.
static void moveToMiddle (Window window, Window owner)
{
    XWindowAttributes inner {}, outer {};                // x and y of the inner one: the frame around it
    int x = 0, y = 0;
    Window child {};
    if (XGetWindowAttributes (getDisplay(), window, &inner) == 0 || XGetWindowAttributes (getDisplay(), owner, &outer) == 0
        || ! XTranslateCoordinates (getDisplay(), owner, outer.root,
                                    (outer.width - inner.width) / 2, (outer.height - inner.height) / 2, &x, &y, &child))
        return;
    const int right = WidthOfScreen (outer.screen) - inner.width - inner.x, bottom = HeightOfScreen (outer.screen) - inner.height - inner.y;
    XMoveWindow (getDisplay(), window, std::max (0, std::min (x, right)), std::max (0, std::min (y, bottom)));
}

bool putHelperAbove (const juce::Component& owner)
{
    const auto* peer = owner.getPeer();
    const auto windows = getWindowOrder();
    const auto helper = std::ranges::find_if (windows, [] (Window window)
    {
        return findPeer (window) == nullptr && getOwner (window) == 0 && isOfHelper (window);
    });
    if (peer == nullptr || helper == windows.end())
        return false;
    const auto window = getWindow (*peer);
    setOwner (*helper, window);
    moveToMiddle (*helper, window);
    XFlush (getDisplay());
    return true;
}

}
