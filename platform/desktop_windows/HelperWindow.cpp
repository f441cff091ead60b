#include "platform/desktop_windows/HelperWindow.h"

#include <algorithm>
#include <unistd.h>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

static bool isOfHelper (Window window)
{
    const juce::XWindowSystemUtilities::GetXProperty process (getDisplay(), window, XInternAtom (getDisplay(), "_NET_WM_PID", False), 0, 1, false, XA_CARDINAL);
    if (process.numItems == 0)
        return false;
    const auto status = juce::File ("/proc/" + juce::String (*reinterpret_cast<const long*> (process.data)) + "/stat").loadFileAsString();        // number (name) state parent
    return status.fromLastOccurrenceOf (") ", false, false).substring (2).getIntValue() == getpid();
}

bool putHelperAbove (const juce::Component& owner)
{
    const auto* peer = owner.getPeer();
    const auto windows = getWindowOrder();
    const auto helper = std::ranges::find_if (windows, [] (Window window) { return findPeer (window) == nullptr && getOwner (window) == 0 && isOfHelper (window); });
    if (peer == nullptr || helper == windows.end())
        return false;
    setOwner (*helper, getWindow (*peer));
    XFlush (getDisplay());
    return true;
}

}
