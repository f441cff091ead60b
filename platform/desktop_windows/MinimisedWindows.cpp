#include "platform/desktop_windows/MinimisedWindows.h"

#include <algorithm>

#include "platform/desktop_windows/DialogOwners.h"
#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Asks the window manager whether this window is minimised. True: it has just been minimised or brought back.
bool MinimisedWindows::updateState (Window window)
{
    const bool isNowMinimised = isMinimised (window);
    const bool isStillToBeOpened = ! isNowMinimised && getMapState (window) == IsUnmapped;       // in a moment, by the window manager
    if (isStillToBeOpened || isNowMinimised == windows.contains (window))
        return false;
    if (isNowMinimised)
        windows.insert (window);
    else
        windows.erase (window);
    return true;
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

// All windows have been minimised, but the window manager still lists them in order. This finds the one that was in front, with the keyboard.
void MinimisedWindows::rememberFrontWindow (DialogOwners& owners)
{
    if (formerFrontWindow != nullptr)
        return;                                          // this is called after each of the windows
    const auto frontToBack = getWindowsFrontToBack();
    const auto hadKeyboard = [&] (Window window) { return findPeer (window) != nullptr && owners.mayGetKeyboard (window); };
    if (const auto front = std::ranges::find_if (frontToBack, hadKeyboard); front != frontToBack.end())
        formerFrontWindow = &findPeer (*front)->getComponent();
}

void MinimisedWindows::raiseFormerFrontWindow()
{
    if (formerFrontWindow != nullptr && formerFrontWindow->isVisible())
        formerFrontWindow->toFront (true);
}

}
