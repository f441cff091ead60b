#include "platform/desktop_windows/HelperWindow.h"

#include <algorithm>
#include <unistd.h>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Whether a window belongs to a process that this one has started.
static bool isOfHelper (Window window)
{
    const auto process = getWindowProperty (window, "_NET_WM_PID", XA_CARDINAL);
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

    // The window manager has put a frame around the window. The place of the window inside it tells how wide the frame is at the left and above.
    const int frameEdge = inner.x, titleBar = inner.y;
    const int largestX = WidthOfScreen (outer.screen) - inner.width - frameEdge, largestY = HeightOfScreen (outer.screen) - inner.height - titleBar;
    XMoveWindow (getDisplay(), window, std::max (0, std::min (x, largestX)), std::max (0, std::min (y, largestY)));
}

// Looks for the window of a program that this one has started, and tells the window manager that it stays above its owner. False: it isn't there yet.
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
    const auto ownerWindow = getWindow (*peer);
    setOwner (*helper, ownerWindow);
    moveToMiddle (*helper, ownerWindow);
    XFlush (getDisplay());
    return true;
}

}
