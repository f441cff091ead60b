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

void MinimisedWindows::keepInFrontOfReturningWindows (juce::Component& window)
{
    if (areComingBack())
        formerFrontWindow = &window;
}

// Finds the foremost of the program's windows that may get the keyboard, which means that it gets what the user types.
// Null: there is none.
static juce::Component* findFrontWindow (DialogOwners& owners)
{
    // The list has the windows of all programs. Only this program's windows have a peer, an object of the toolkit.
    for (const auto window : getWindowsFrontToBack())
        if (auto* peer = findPeer (window); peer != nullptr && owners.mayGetKeyboard (window))
            return &peer->getComponent();
    return nullptr;
}

// All windows are minimised together with the main window. This remembers which one was in front, and brings it to the
// front again when they come back.
void MinimisedWindows::rememberOrRaiseFrontWindow (DialogOwners& owners)
{
    // Each window that comes back may cover the former front window. So that is raised each time, until the user acts.
    if (isMainWindowMinimised() && formerFrontWindow == nullptr)
        formerFrontWindow = findFrontWindow (owners);
    else if (! isMainWindowMinimised() && formerFrontWindow != nullptr && formerFrontWindow->isVisible())
        formerFrontWindow->toFront (true);
}

}
