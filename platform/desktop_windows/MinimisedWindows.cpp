#include "platform/desktop_windows/MinimisedWindows.h"

#include "platform/desktop_windows/DialogOwners.h"
#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Some window managers tell that a window comes back a moment before they open it. That doesn't count yet, or the
// toolkit would open it itself, as a new one.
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

// The foremost of the program's windows that may get the keyboard. Null: there is none.
static juce::Component* findFrontWindow (DialogOwners& owners)
{
    for (const auto window : getWindowsFrontToBack())
        if (auto* peer = findPeer (window); peer != nullptr && owners.mayGetKeyboard (window))
            return &peer->getComponent();
    return nullptr;
}

// Called each time a window has been minimised or has come back. The program's windows are minimised together with the
// main window. This remembers which window was in front, and brings that window to the front again later.
void MinimisedWindows::keepSameWindowInFront (DialogOwners& owners)
{
    if (isMainWindowMinimised())
    {
        if (formerFrontWindow == nullptr)
            formerFrontWindow = findFrontWindow (owners);
        return;
    }

    // The windows come back one after the other, and each may cover the former front window. So the former front window
    // is raised each time. When the user clicks or types, letUserChooseFrontWindow() ends this.
    if (formerFrontWindow != nullptr && formerFrontWindow->isVisible())
        formerFrontWindow->toFront (true);
}

}
