#include "platform/desktop_windows/HelperWindow.h"

#include <algorithm>
#include <unistd.h>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Whether a window belongs to a process that this one has started.
static bool isOfHelper (Window window)
{
    const auto process = getNumbers (window, "_NET_WM_PID", XA_CARDINAL);
    if (process.empty())
        return false;
    const auto status = juce::File ("/proc/" + juce::String (process.front()) + "/stat").loadFileAsString();
    const auto stateAndParent = status.fromLastOccurrenceOf (") ", false, false);        // after its number and name: "S 1234 ..."
    return stateAndParent.substring (2).getIntValue() == getpid();
}

// Puts a helper's window over the middle of its owner, as window managers do with dialogs: one of GTK 4 doesn't say that it is a dialog, and comes
// up in a corner.
static void moveToMiddle (Window window, Window owner)
{
    XWindowAttributes inner {}, outer {};
    int x = 0, y = 0;
    Window child {};
    if (XGetWindowAttributes (getDisplay(), window, &inner) == 0 || XGetWindowAttributes (getDisplay(), owner, &outer) == 0
        || ! XTranslateCoordinates (getDisplay(), owner, outer.root,
                                    (outer.width - inner.width) / 2, (outer.height - inner.height) / 2, &x, &y, &child))
        return;

    // The window manager has put a frame around the window, whose left and upper edges are as wide as the window's place in it tells.
    const int frameEdge = inner.x, titleBar = inner.y;
    const int largestX = WidthOfScreen (outer.screen) - inner.width - frameEdge, largestY = HeightOfScreen (outer.screen) - inner.height - titleBar;
    XMoveWindow (getDisplay(), window, std::max (0, std::min (x, largestX)), std::max (0, std::min (y, largestY)));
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
