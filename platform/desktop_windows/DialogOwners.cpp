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

// Whether a dialog should always lie above another window of the program.
bool DialogOwners::shouldLieAbove (juce::ComponentPeer& dialog, juce::ComponentPeer& other)
{
    // A window that was opened from the dialog lies above the dialog. A minimised window isn't on the screen.
    const Window otherWindow = getWindow (other);
    if (belongsTo (otherWindow, getWindow (dialog)) || isMinimised (otherWindow))
        return false;

    // Every dialog lies above plain windows. A dialog that the user must answer also lies above other dialogs.
    if (! isDialog (other) || waitsForAnswer (dialog))
        return true;

    // If the user must answer the other window, and was there last, he has opened the dialog from there.
    const bool wasOpenedFromOther = waitsForUser (other) && otherWindow == getLastUsedWindow();

    // The login window stays in front of the program's other windows, and would hide a dialog within its bounds.
    const bool wouldLoginHideDialog = isLogin (other) && other.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
    return wasOpenedFromOther || wouldLoginHideDialog;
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
    // findOwner() looks up in windowsInOrderOfUse which window the user was in before. That can't be the new window
    // itself. But if the new window was open before, it may still be in the list, so it is taken out.
    const Window window = getWindow (newWindow), noOwner = 0;
    std::erase (windowsInOrderOfUse, window);
    setOwner (window, isDialog (newWindow) ? findOwner (newWindow) : noOwner);

    // Now the new window is the one that was used last.
    windowsInOrderOfUse.push_back (window);
}

// The user has asked again for a window that is open already. If the requested window is a dialog, this puts the dialog
// above the window in use, where the user was last. The window in use becomes the dialog's owner: a dialog always lies
// above its owner.
void DialogOwners::putAboveWindowInUse (juce::ComponentPeer& requested)
{
    // Two kinds of dialogs keep their owner: those that the user must answer, and those that take no keys.
    const auto requestedWindow = getWindow (requested), windowInUse = getLastUsedWindow();
    const bool mustKeepOwner = waitsForAnswer (requested) || ! takesKeys (requested);
    if (! isDialog (requested) || mustKeepOwner || windowInUse == requestedWindow)
        return;

    // If the window in use was opened from the dialog, the dialog owns it. Two windows can't own each other, so the
    // window in use first gets another owner: the one that the dialog has had until now.
    const bool isDialogOwnerOfWindowInUse = windowInUse != 0 && getOwner (windowInUse) == requestedWindow;
    if (isDialogOwnerOfWindowInUse)
        setOwner (windowInUse, getOwner (requestedWindow));

    // The window in use is the foremost one, so chooseOwner() makes it the dialog's owner.
    chooseOwner (requested);
}

// Keeps an open window above its new owner: some window managers wouldn't put it there themselves.
static void keepAbove (Window window, Window owner)
{
    putDirectlyAbove (window, owner);
    setOwner (window, owner);
}

// Whether a dialog needs another owner. The owner is the window above which the dialog always lies. When the owner is
// minimised, the dialog is minimised, too.
static bool needsNewOwner (juce::ComponentPeer& dialog)
{
    // The desktop's file dialog is a good owner as long as it is on the screen.
    const auto window = getWindow (dialog), owner = getOwner (window);
    if (isFileDialogOnScreen (owner))
        return false;

    // The owner was closed, or the dialog never had one. A "peer" is the toolkit's object for an open window.
    auto* ownerPeer = findPeer (owner);
    if (ownerPeer == nullptr || ! ownerPeer->getComponent().isVisible())
        return true;

    // If the user has minimised a plain window, the dialogs above that window have disappeared, too. But they should
    // stay on the screen, which is possible only with another owner.
    const bool isPlainOwnerMinimised = ! isDialog (*ownerPeer) && isMinimised (owner);
    return isPlainOwnerMinimised && isMinimised (window);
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

// Gives a dialog another owner, the window above which the dialog always lies, and shows the dialog there.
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
// always lies. This finds another owner for each dialog that needs one, and keeps the login window in front.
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
        if (isOpenWindow (peer) && isDialog (peer) && needsNewOwner (peer))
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
