#include "platform/desktop_windows/MinimisedWindows.h"

#include "platform/desktop_windows/DialogOwners.h"
#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Of those minimised with the main window, the one to have the keyboard again.
static juce::Component* findForemost (DialogOwners& owners)
{
    for (const auto window : getWindowOrder())
        if (auto* peer = findPeer (window); peer != nullptr && owners.getsKeys (window))
            return &peer->getComponent();
    return nullptr;
}

// Some window managers tell that a window comes back a moment before they open it. The toolkit would then open it itself, as a new one.
bool MinimisedWindows::stateChanged (Window window)
{
    if (isMinimised (window))
        return windows.insert (window).second;
    return getMapState (window) != IsUnmapped && windows.erase (window) > 0;
}

bool MinimisedWindows::isMainWindowMinimised()
{
    const auto* main = getMainWindow();
    return main != nullptr && main->isVisible() && ! main->isShowing();
}

void MinimisedWindows::windowOpened (juce::Component& window)
{
    if (front != nullptr)
        front = &window;
}

void MinimisedWindows::bringBackFront (DialogOwners& owners)
{
    if (isMainWindowMinimised())
    {
        if (front == nullptr)
            front = findForemost (owners);
    }
    else if (front != nullptr && front->isVisible())
    {
        front->toFront (true);
    }
}

}
