#include "platform/desktop_windows/MinimisedWindows.h"

#include "platform/desktop_windows/DialogOwners.h"
#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Of the windows that were minimised with the main window, the one that is to have the keyboard again when they come back.
static juce::Component* findFrontWindow (DialogOwners& owners)
{
    for (const auto window : getWindowOrder())
        if (auto* peer = findPeer (window); peer != nullptr && owners.mayGetKeyboard (window))
            return &peer->getComponent();
    return nullptr;
}

// Called when a window may have been minimised or brought back; true if so. Some window managers tell that a window comes back a moment before
// they open it. That doesn't count yet: the toolkit would open the window itself, as a new one.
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
    if (areComingBack())
        frontWindow = &window;
}

// The main window takes all others with it when it is minimised. They come back one after the other, and the one that was in front is brought
// to the front again after each, until its user does something (forgetFrontWindow).
void MinimisedWindows::bringBackFrontWindow (DialogOwners& owners)
{
    if (isMainWindowMinimised())
    {
        if (frontWindow == nullptr)
            frontWindow = findFrontWindow (owners);
    }
    else if (frontWindow != nullptr && frontWindow->isVisible())
    {
        frontWindow->toFront (true);
    }
}

}
