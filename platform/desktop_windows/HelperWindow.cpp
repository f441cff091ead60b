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
    setOwner (*helper, getWindow (*peer));
    XFlush (getDisplay());
    return true;
}

}
