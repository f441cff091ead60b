#include "platform/desktop_windows/MinimisedWindows.h"

#include "platform/desktop_windows/DialogOwners.h"
#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

static bool isBackOnScreen (Window window) { return ! isMinimised (window) && getMapState (window) != IsUnmapped; }

// Whether a window has just been minimised or brought back.
bool MinimisedWindows::hasChanged (Window window) const
{
    const bool wasMinimised = contains (window);
    return wasMinimised ? isBackOnScreen (window) : isMinimised (window);
}

bool MinimisedWindows::isMainWindowMinimised()
{
    const auto* main = getMainWindow();
    return main != nullptr && main->isVisible() && ! main->isShowing();
}

void MinimisedWindows::windowOpened (juce::Component& window)
{
    if (areComingBack())
        formerFrontWindow = &window;
}

// Remembers which window was in front when all were minimised, and brings it to the front again when they come back.
void MinimisedWindows::updateFrontWindow (DialogOwners& owners)
{
    if (isMainWindowMinimised())
        rememberFrontWindow (owners);
    else if (formerFrontWindow != nullptr && formerFrontWindow->isVisible())
        formerFrontWindow->toFront (true);
}

void MinimisedWindows::rememberFrontWindow (DialogOwners& owners)
{
    if (formerFrontWindow != nullptr)
        return;
    for (const auto window : getWindowsFrontToBack())
    {
        auto* peer = findPeer (window);
        if (peer == nullptr || ! owners.mayGetKeyboard (window))
            continue;
        formerFrontWindow = &peer->getComponent();
        return;
    }
}

}
