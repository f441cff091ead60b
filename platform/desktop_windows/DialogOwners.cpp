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

// Whether the user is in a window that he must answer. A dialog that he asks for now is opened from there.
bool DialogOwners::isUserAnswering (juce::ComponentPeer& window)
{
    return waitsForUser (window) && getWindow (window) == getLastUsedWindow();
}

// Whether a window is the login window, which stays in front of the program's other windows, and would hide a dialog.
bool DialogOwners::isLoginThatWouldHide (juce::ComponentPeer& window, juce::ComponentPeer& dialog) const
{
    return isLogin (window) && window.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
}

// Whether a dialog should always lie above another window of the program.
bool DialogOwners::shouldLieAbove (juce::ComponentPeer& dialog, juce::ComponentPeer& other)
{
    // Windows that belong to the dialog must lie above the dialog. Minimised windows aren't on the screen.
    const Window otherWindow = getWindow (other);
    if (belongsTo (otherWindow, getWindow (dialog)) || isMinimised (otherWindow))
        return false;

    // Every dialog lies above plain windows. A dialog that the user must answer lies above other dialogs, too.
    if (! isDialog (other) || waitsForAnswer (dialog))
        return true;

    // A dialog that needs no answer lies above another dialog in two cases. Either the user was just answering the
    // other one, so he has opened the dialog from there. Or the other one is the login window, which stays in front and
    // would hide the dialog.
    const bool wasOpenedFromOther = isUserAnswering (other);
    const bool wouldBeHidden = isLoginThatWouldHide (other, dialog);
    return wasOpenedFromOther || wouldBeHidden;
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

// Chooses the owner of a window that opens. A dialog always lies above its owner, usually the window from which it was
// opened. Windows that aren't dialogs have none.
void DialogOwners::chooseOwnerOf (juce::ComponentPeer& newWindow)
{
    // findOwner() looks up in windowsInOrderOfUse which window the user was in before. The new window may be there
    // already, since the toolkit opens it twice. But it can't have been opened from itself, so it is taken out.
    const Window window = getWindow (newWindow), noOwner = 0;
    std::erase (windowsInOrderOfUse, window);
    setOwner (window, isDialog (newWindow) ? findOwner (newWindow) : noOwner);

    // Now the new window is the one that was used last.
    windowsInOrderOfUse.push_back (window);
}

// Whether an open window may get another owner, the window above which it always lies. Only dialogs have owners. Those
// that the user must answer keep theirs. So do those that take no keys, since the toolkit shows them again with each
// click in them.
static bool canChangeOwner (juce::ComponentPeer& window)
{
    return isDialog (window) && ! waitsForAnswer (window) && takesKeys (window);
}

// Prepares a window to become the owner of a dialog. Two windows can't own each other. So if the dialog owns the
// window, the dialog's own owner takes the window over.
static void replaceOwnerIfDialog (Window window, Window dialog)
{
    if (window != 0 && getOwner (window) == dialog)
        setOwner (window, getOwner (dialog));
}

// The user has asked for a window that is open already. If that is a dialog, puts it above the window in which he was
// last, which becomes the dialog's owner.
void DialogOwners::putAboveWindowInUse (juce::ComponentPeer& requested)
{
    const auto requestedWindow = getWindow (requested), windowInUse = getLastUsedWindow();
    if (! canChangeOwner (requested) || windowInUse == requestedWindow)
        return;

    // If the dialog owns the window in use, that window lies above the dialog, and can't become the dialog's owner. So
    // the window in use gets another owner first.
    replaceOwnerIfDialog (windowInUse, requestedWindow);
    chooseOwnerOf (requested);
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

// Shows a dialog again. Some window managers do so only after the program itself has asked to minimise the dialog.
static void bringBack (Window dialog)
{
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

// Called when windows have opened or closed, were minimised or brought back, or have changed their order. A dialog's
// owner is the window above which it always lies. This finds another owner for each dialog that needs one, and keeps
// the login window in front.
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
