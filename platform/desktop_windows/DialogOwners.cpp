#include "platform/desktop_windows/DialogOwners.h"

#include <algorithm>

#include "platform/desktop_windows/MinimisedWindows.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// The desktop's file dialog is the only window of another program that belongs to windows of this one.
static bool isOpenFileDialog (Window window)
{
    return findPeer (window) == nullptr && std::ranges::count (getWindowsFrontToBack(), window) != 0 && ! isMinimised (window);
}

// The file dialog that was opened from a window, or else the window itself.
static Window findFileDialogOr (Window window)
{
    for (const auto other : getWindowsFrontToBack())
        if (getOwner (other) == window && isOpenFileDialog (other))
            return other;
    return window;
}

void DialogOwners::windowUsed (Window window)
{
    std::erase (usedWindows, window);
    usedWindows.push_back (window);
}

// The window that the user was in last, of those that are still open and take keys; 0: there is none.
Window DialogOwners::getLastUsedWindow()
{
    std::erase_if (usedWindows, [] (Window window)
    {
        auto* peer = findPeer (window);
        return peer == nullptr || ! peer->getComponent().isVisible() || ! takesKeys (*peer);
    });
    return usedWindows.empty() ? 0 : usedWindows.back();
}

static bool waitsForAnswer (juce::ComponentPeer& peer) { return peer.getComponent().isCurrentlyModal (false); }

// A dialog is a window that waits for an answer, or that can be neither minimised nor maximised.
static bool isDialog (juce::ComponentPeer& peer)
{
    constexpr int minimiseOrMaximiseButton = juce::ComponentPeer::windowHasMinimiseButton | juce::ComponentPeer::windowHasMaximiseButton;
    return waitsForAnswer (peer) || (peer.getStyleFlags() & minimiseOrMaximiseButton) == 0;
}

bool DialogOwners::isMinimisedWithOwner (Window window)
{
    if (isMinimised (window))
        for (auto owner = getOwner (window); owner != 0; owner = getOwner (owner))
            if (isMinimised (owner))
                return true;
    return false;
}

// Whether a dialog may belong to this window, and so always lie above it. Two dialogs mostly stand side by side: the user may close either first.
bool DialogOwners::canOwn (juce::ComponentPeer& window, juce::ComponentPeer& dialog)
{
    if (! isDialog (window) || waitsForAnswer (dialog))
        return true;
    const bool hasOpenedDialog = (isLogin (window) || waitsForAnswer (window)) && getWindow (window) == getLastUsedWindow();
    const bool coversDialog = window.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
    return hasOpenedDialog || (isLogin (window) && coversDialog);
}

// The program's windows. The toolkit lists new ones in front of those that always stay on top, which isn't so on the screen.
static std::vector<juce::Component*> getToolkitWindowsFrontToBack()
{
    const auto& desktop = juce::Desktop::getInstance();
    std::vector<juce::Component*> windows;
    for (int i = desktop.getNumComponents(); --i >= 0;)
        windows.push_back (desktop.getComponent (i));
    std::ranges::stable_partition (windows, &juce::Component::isAlwaysOnTop);
    return windows;
}

// The foremost window that a dialog can belong to, or 0. If the desktop's file dialog is open above that window, it is the file dialog.
Window DialogOwners::findOwner (juce::ComponentPeer& dialog)
{
    for (auto* component : getToolkitWindowsFrontToBack())
    {
        auto* peer = component->getPeer();
        const bool isOpen = peer != nullptr && isOpenWindow (*peer) && ! isMinimised (getWindow (*peer));
        if (isOpen && canOwn (*peer, dialog) && ! belongsTo (getWindow (*peer), getWindow (dialog)))
            return findFileDialogOr (getWindow (*peer));
    }
    return 0;
}

// Tells the window manager which window an opening dialog belongs to.
void DialogOwners::chooseOwner (juce::ComponentPeer& openingWindow)
{
    const auto window = getWindow (openingWindow);
    std::erase (usedWindows, window);                    // it can't have been opened from itself
    setOwner (window, isDialog (openingWindow) ? findOwner (openingWindow) : 0);
    windowUsed (window);
}

// Puts an open dialog in front of the window in which the user has asked for it again.
void DialogOwners::moveToWindowInUse (juce::ComponentPeer& dialog)
{
    const auto window = getWindow (dialog), windowInUse = getLastUsedWindow();
    const bool canMove = isDialog (dialog) && ! waitsForAnswer (dialog) && takesKeys (dialog);
    if (! canMove || windowInUse == window)
        return;
    const bool belongsToDialog = windowInUse != 0 && getOwner (windowInUse) == window;
    if (belongsToDialog)                                 // two windows can't belong to each other
        setOwner (windowInUse, getOwner (window));
    chooseOwner (dialog);
}

// Some window managers don't look at the order again when an open window gets another owner.
static void moveAboveNewOwner (Window window, Window owner)
{
    putAbove (window, owner);
    setOwner (window, owner);
}

// Whether the window that a dialog belongs to was closed, or minimised together with the dialog. If that is a dialog, too, both come back together.
static bool hasLostOwner (juce::ComponentPeer& dialog)
{
    const auto window = getWindow (dialog), owner = getOwner (window);
    auto* ownerPeer = findPeer (owner);
    if (ownerPeer == nullptr)
        return ! isOpenFileDialog (owner);
    if (! ownerPeer->getComponent().isVisible())
        return true;
    return ! isDialog (*ownerPeer) && isMinimised (owner) && isMinimised (window);
}

// Shows a dialog that was minimised with its owner. Some window managers bring it back alone only after the program has minimised it, too.
static void bringBack (Window dialog)
{
    if (isMinimised (dialog))
        XIconifyWindow (getDisplay(), dialog, DefaultScreen (getDisplay()));
    activate (dialog);
}

// Moves a dialog that has lost its owner to another window, and shows it there.
void DialogOwners::replaceOwner (juce::ComponentPeer& dialog)
{
    const auto owner = findOwner (dialog);
    if (owner == 0)
        return;
    moveAboveNewOwner (getWindow (dialog), owner);
    bringBack (getWindow (dialog));
}

// The foremost window of the program that lies in front of this one, apart from its own dialogs; 0: there is none.
static Window findWindowInFrontOf (Window window)
{
    const auto frontToBack = getWindowsFrontToBack();
    const auto place = std::ranges::find (frontToBack, window);
    if (place == frontToBack.end())
        return 0;
    for (auto other = frontToBack.begin(); other != place; ++other)
        if (isOfThisProgram (*other) && ! isMinimised (*other) && ! belongsTo (*other, window))
            return *other;
    return 0;
}

// Keeps the login in front, and finds another owner for each dialog that has lost its own.
void DialogOwners::updateOwners()
{
    if (MinimisedWindows::isMainWindowMinimised())       // and all other windows with it
        return;
    keepLoginInFront();
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
    {
        auto& peer = *juce::ComponentPeer::getPeer (i);
        if (isOpenWindow (peer) && isDialog (peer) && hasLostOwner (peer))
            replaceOwner (peer);
    }
}

// Keeps the login above the program's other windows: it belongs to the foremost of them.
void DialogOwners::keepLoginInFront() const
{
    const auto* peer = loginWindow != nullptr && loginWindow->isVisible() ? loginWindow->getPeer() : nullptr;
    if (peer == nullptr || loginWindow->isCurrentlyBlockedByAnotherModalComponent())
        return;
    const auto login = getWindow (*peer), windowInFront = findWindowInFrontOf (login);
    if (windowInFront != 0)
        moveAboveNewOwner (login, windowInFront);
}

// Whether a window may get the keyboard when another one closes: the user was there last, or it waits for him.
bool DialogOwners::mayGetKeyboard (Window window)
{
    auto* peer = findPeer (window);
    const bool isFileDialog = peer == nullptr;
    const bool waitsForUser = isFileDialog || waitsForAnswer (*peer) || isLogin (*peer);
    return waitsForUser || window == getLastUsedWindow();
}

static bool isOnScreen (Window window) { return getMapState (window) == IsViewable && ! isMinimised (window); }
static bool isOtherProgramInUse (Window window) { return ! isOfThisProgram (window) && ! staysOnTop (window); }

// The window that gets the keyboard when another one closes; 0: the window manager decides.
Window DialogOwners::findNextActiveWindow (Window closingWindow)
{
    for (const auto window : getWindowsFrontToBack())
    {
        if (window == closingWindow || ! isOnScreen (window))
            continue;
        if (isOfThisProgram (window) && mayGetKeyboard (window))
            return window;
        if (isOtherProgramInUse (window))
            return 0;
    }
    return 0;
}

}
