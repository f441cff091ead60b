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

// Finds the window above which a dialog should lie. That is the given window or, if the desktop's file dialog was
// opened from it, the file dialog.
static Window findFileDialogOr (Window window)
{
    // The owner of a dialog is the window from which it was opened.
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

// Returns the window of this program that the user was in last, or 0 if there is none.
Window DialogOwners::getLastUsedWindow()
{
    // Forgets windows that have closed, and those in which the user can't type.
    std::erase_if (windowsInOrderOfUse, [] (Window window)
    {
        // A "peer" is the toolkit's object for a window on the desktop. A closed window has none, or is invisible.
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
    // The window belongs to the dialog and lies above it already, or it isn't on the screen.
    if (belongsTo (getWindow (window), getWindow (dialog)) || isMinimised (getWindow (window)))
        return false;

    // Plain windows lie below all dialogs, and all windows below a dialog that the user must answer.
    if (! isDialog (window) || waitsForAnswer (dialog))
        return true;

    // So both are dialogs. `dialog` lies above if the user has opened it from `window`, which waits for his answer.
    const bool wasOpenedFromWaitingWindow = waitsForUser (window) && getWindow (window) == getLastUsedWindow();

    // The login always stays in front of other windows, and must not hide the dialog.
    const bool wouldLoginHideDialog = isLogin (window) && window.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
    return wasOpenedFromWaitingWindow || wouldLoginHideDialog;
}

// Returns the program's open windows, the foremost one first. A "peer" is the toolkit's object for a window.
static std::vector<juce::ComponentPeer*> getOpenWindowsFrontToBack()
{
    // The toolkit has the foremost window at the end of its list.
    const auto& desktop = juce::Desktop::getInstance();
    std::vector<juce::ComponentPeer*> windows;
    for (int i = desktop.getNumComponents(); --i >= 0;)
        if (auto* window = desktop.getComponent (i)->getPeer(); window != nullptr && isOpenWindow (*window))
            windows.push_back (window);

    // Windows that always stay on top lie in front of all others. Apart from that, the order stays the same.
    std::ranges::stable_partition (windows, [] (auto* window) { return window->getComponent().isAlwaysOnTop(); });
    return windows;
}

// Finds the owner for a dialog: the window above which the dialog always lies, and with which it is minimised.
// Returns 0 if there is none.
Window DialogOwners::findOwner (juce::ComponentPeer& dialog)
{
    // If the desktop's file dialog was opened from the window that is found, the file dialog becomes the owner instead.
    for (auto* window : getOpenWindowsFrontToBack())
        if (shouldLieAbove (dialog, *window))
            return findFileDialogOr (getWindow (*window));
    return 0;
}

// Chooses the owner of a window that opens. A dialog always lies above its owner, usually the window from which it was
// opened. Windows that aren't dialogs have none.
void DialogOwners::chooseOwner (juce::ComponentPeer& newWindow)
{
    // The owner depends on where the user was before. So the new window is taken out of this list until the end.
    const Window window = getWindow (newWindow), noOwner = 0;
    std::erase (windowsInOrderOfUse, window);
    setOwner (window, isDialog (newWindow) ? findOwner (newWindow) : noOwner);
    windowsInOrderOfUse.push_back (window);
}

// The user has asked again for a window that is open already. If it is a dialog, this puts it above the window in which
// he works. That window becomes its owner: a dialog always lies above its owner.
void DialogOwners::putAboveWindowInUse (juce::ComponentPeer& requested)
{
    // A dialog that the user must answer keeps its owner. So does one that takes no keys, as it only serves its owner.
    const auto requestedWindow = getWindow (requested), windowInUse = getLastUsedWindow();
    const bool mustKeepOwner = waitsForAnswer (requested) || ! takesKeys (requested);
    if (! isDialog (requested) || mustKeepOwner || windowInUse == requestedWindow)
        return;

    // Two windows can't own each other. If the dialog owns the window in use, its own owner takes over that window.
    const bool ownsWindowInUse = windowInUse != 0 && getOwner (windowInUse) == requestedWindow;
    if (ownsWindowInUse)
        setOwner (windowInUse, getOwner (requestedWindow));

    // Chooses the window in use, as it is the foremost one.
    chooseOwner (requested);
}

// Keeps an open window above its new owner: some window managers wouldn't put it there themselves.
static void keepAbove (Window window, Window owner)
{
    putDirectlyAbove (window, owner);
    setOwner (window, owner);
}

// A dialog always lies above another window, its owner, and is minimised with it. This tells whether the dialog needs
// another owner, because its own was closed, or keeps it minimised.
static bool hasLostOwner (juce::ComponentPeer& dialog)
{
    // The owner may be the desktop's file dialog, which the toolkit doesn't know. So findPeer() wouldn't find it.
    const auto window = getWindow (dialog), owner = getOwner (window);
    if (isFileDialogOnScreen (owner))
        return false;

    // The owner was closed, or there was none.
    auto* ownerPeer = findPeer (owner);
    if (ownerPeer == nullptr || ! ownerPeer->getComponent().isVisible())
        return true;

    // The program brings back a minimised dialog, but no other window. With another owner, this dialog can come back.
    const bool willOwnerStayMinimised = ! isDialog (*ownerPeer) && isMinimised (owner);
    return willOwnerStayMinimised && isMinimised (window);
}

// Brings a dialog to the front, and back to the screen if it is minimised.
static void bringBack (Window dialog)
{
    // Some window managers only bring a dialog back if the program itself has asked to minimise it. So this asks for
    // that, although the dialog is minimised already.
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

// Finds the foremost window of this program that lies in front of another one, and may cover it. The other window's own
// dialogs don't count, since they belong in front of it. Returns 0 if there is none.
static Window findWindowInFrontOf (Window window)
{
    // The list has the windows of all programs.
    const auto frontToBack = getWindowsFrontToBack();
    const auto placeOfWindow = std::ranges::find (frontToBack, window);
    if (placeOfWindow == frontToBack.end())
        return 0;
    for (auto other = frontToBack.begin(); other != placeOfWindow; ++other)
        if (isOfThisProgram (*other) && ! isMinimised (*other) && ! belongsTo (*other, window))
            return *other;
    return 0;
}

// Called when windows have closed, come back or changed their order. Each dialog has an owner, a window above which it
// always lies. This finds another owner for dialogs that have lost theirs, and keeps the login window in front.
void DialogOwners::updateOwners()
{
    // All other windows are minimised with the main window, and keep their owners until they come back.
    if (MinimisedWindows::isMainWindowMinimised())
        return;
    keepLoginInFront();

    // A "peer" is the toolkit's object for a window on the desktop.
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
    {
        auto& peer = *juce::ComponentPeer::getPeer (i);
        if (isOpenWindow (peer) && isDialog (peer) && hasLostOwner (peer))
            replaceOwner (peer);
    }
}

// Keeps the login window above the program's other windows.
void DialogOwners::keepLoginInFront() const
{
    // A "peer" is the toolkit's object for a window on the desktop.
    const bool isLoginVisible = loginWindow != nullptr && loginWindow->isVisible();
    const auto* peer = isLoginVisible ? loginWindow->getPeer() : nullptr;

    // If the user must answer another window first, that one may lie above the login.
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

// A window is about to close that has the keyboard, which means that it gets what the user types. This finds the window
// of the program that gets the keyboard next. 0: there is none.
Window DialogOwners::findNextActiveWindow (Window closingWindow)
{
    for (const auto window : getWindowsFrontToBack())
    {
        if (window == closingWindow || ! isOnScreen (window))
            continue;
        const bool isOwnWindow = isOfThisProgram (window);
        if (isOwnWindow && mayGetKeyboard (window))
            return window;

        // Another program lies in front of the remaining windows, so none of them should get the keyboard. What always
        // stays on top, such as a panel of the desktop, doesn't count.
        if (! isOwnWindow && ! staysOnTop (window))
            return 0;
    }
    return 0;
}

}
