#include "platform/desktop_windows/DialogOwners.h"

#include <algorithm>

#include "platform/desktop_windows/MinimisedWindows.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Whether a window with an owner in this program is the desktop's file dialog: the toolkit has made all others.
static bool isFileDialog (Window window) { return findPeer (window) == nullptr; }

static bool isFileDialogOnScreen (Window window)
{
    return isFileDialog (window) && std::ranges::count (getWindowsFrontToBack(), window) != 0 && ! isMinimised (window);
}

// The file dialog that was opened from a window, or else the window itself.
static Window findFileDialogOr (Window window)
{
    for (const auto other : getWindowsFrontToBack())
        if (getOwner (other) == window && isFileDialogOnScreen (other))
            return other;
    return window;
}

void DialogOwners::windowUsed (Window window)
{
    std::erase (windowsInOrderOfUse, window);
    windowsInOrderOfUse.push_back (window);
}

// The window that the user was in last, of those that are still open and take keys; 0: there is none.
Window DialogOwners::getLastUsedWindow()
{
    std::erase_if (windowsInOrderOfUse, [] (Window window)
    {
        auto* peer = findPeer (window);
        return peer == nullptr || ! peer->getComponent().isVisible() || ! takesKeys (*peer);
    });
    return windowsInOrderOfUse.empty() ? 0 : windowsInOrderOfUse.back();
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

// Whether a dialog should always lie above this window.
bool DialogOwners::shouldLieAbove (juce::ComponentPeer& dialog, juce::ComponentPeer& window)
{
    if (belongsTo (getWindow (window), getWindow (dialog)) || isMinimised (getWindow (window)))
        return false;                                    // the window lies above the dialog already, or is not on the screen
    if (! isDialog (window) || waitsForAnswer (dialog))
        return true;                                     // plain windows lie below all dialogs, and other dialogs below one that must be answered
    const bool wasOpenedFromWaitingWindow = waitsForUser (window) && getWindow (window) == getLastUsedWindow();
    const bool wouldLoginHideDialog = isLogin (window) && window.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
    return wasOpenedFromWaitingWindow || wouldLoginHideDialog;
}

// The program's open windows, those that always stay on top first.
static std::vector<juce::ComponentPeer*> getOpenWindowsFrontToBack()
{
    const auto& desktop = juce::Desktop::getInstance();
    std::vector<juce::ComponentPeer*> windows;
    for (int i = desktop.getNumComponents(); --i >= 0;)
        if (auto* window = desktop.getComponent (i)->getPeer(); window != nullptr && isOpenWindow (*window))
            windows.push_back (window);
    std::ranges::stable_partition (windows, [] (auto* window) { return window->getComponent().isAlwaysOnTop(); });
    return windows;
}

// The foremost window above which a dialog should lie, or the file dialog that was opened from that window; 0: there is none.
Window DialogOwners::findOwner (juce::ComponentPeer& dialog)
{
    for (auto* window : getOpenWindowsFrontToBack())
        if (shouldLieAbove (dialog, *window))
            return findFileDialogOr (getWindow (*window));
    return 0;
}

// Puts an opening dialog above the window that it was opened from. Other windows stand alone.
void DialogOwners::chooseOwner (juce::ComponentPeer& newWindow)
{
    const Window window = getWindow (newWindow), noOwner = 0;
    std::erase (windowsInOrderOfUse, window);            // the owner is the window that the user was in before
    setOwner (window, isDialog (newWindow) ? findOwner (newWindow) : noOwner);
    windowsInOrderOfUse.push_back (window);
}

// The user has asked again for a window that is open already. If it is a dialog, this puts it above the window that he works in.
void DialogOwners::putAboveWindowInUse (juce::ComponentPeer& requested)
{
    const auto requestedWindow = getWindow (requested), windowInUse = getLastUsedWindow();
    const bool mustKeepOwner = waitsForAnswer (requested) || ! takesKeys (requested);    // a dialog that takes no keys only serves its owner
    if (! isDialog (requested) || mustKeepOwner || windowInUse == requestedWindow)
        return;
    const bool ownsWindowInUse = windowInUse != 0 && getOwner (windowInUse) == requestedWindow;
    if (ownsWindowInUse)                                 // two windows can't own each other
        setOwner (windowInUse, getOwner (requestedWindow));
    chooseOwner (requested);                             // makes the window in use the owner, as it is the foremost one
}

// Keeps an open window above its new owner: some window managers wouldn't put it there themselves.
static void keepAbove (Window window, Window owner)
{
    putDirectlyAbove (window, owner);
    setOwner (window, owner);
}

// Whether a dialog needs another owner, because its own was closed, or keeps it minimised.
static bool hasLostOwner (juce::ComponentPeer& dialog)
{
    const auto window = getWindow (dialog), owner = getOwner (window);
    if (isFileDialogOnScreen (owner))
        return false;
    auto* ownerPeer = findPeer (owner);
    if (ownerPeer == nullptr || ! ownerPeer->getComponent().isVisible())
        return true;                                     // the owner was closed, or there was none
    const bool willOwnerStayMinimised = ! isDialog (*ownerPeer) && isMinimised (owner);  // a minimised dialog is brought back by the program
    return willOwnerStayMinimised && isMinimised (window);   // with another owner, the dialog can come back to the screen
}

// Shows a dialog again. Some window managers do so only after the program itself has asked to minimise the dialog.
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
    keepAbove (getWindow (dialog), owner);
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

// Keeps the login window above the program's other windows, unless one of them must be answered first.
void DialogOwners::keepLoginInFront() const
{
    const auto* peer = loginWindow != nullptr && loginWindow->isVisible() ? loginWindow->getPeer() : nullptr;
    if (peer == nullptr || loginWindow->isCurrentlyBlockedByAnotherModalComponent())
        return;
    const auto login = getWindow (*peer), windowInFront = findWindowInFrontOf (login);
    if (windowInFront != 0)
        keepAbove (login, windowInFront);
}

// Whether a window may get the keyboard when another one closes: the user was there last, or it waits for him.
bool DialogOwners::mayGetKeyboard (Window window)
{
    return isFileDialog (window) || waitsForUser (*findPeer (window)) || window == getLastUsedWindow();
}

static bool isOnScreen (Window window) { return getMapState (window) == IsViewable && ! isMinimised (window); }

// The foremost window that may get the keyboard when another one closes; 0: there is none, or another program is in front of it.
Window DialogOwners::findNextActiveWindow (Window closingWindow)
{
    for (const auto window : getWindowsFrontToBack())
    {
        if (window == closingWindow || ! isOnScreen (window))
            continue;
        const bool isOwnWindow = isOfThisProgram (window);
        if (isOwnWindow && mayGetKeyboard (window))
            return window;
        if (! isOwnWindow && ! staysOnTop (window))
            return 0;
    }
    return 0;
}

}
