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

static Window findFileDialogOf (Window owner)
{
    for (const auto window : getWindowsFrontToBack())
        if (getOwner (window) == owner && isOpenFileDialog (window))
            return window;
    return 0;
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

// Whether this window belongs to a minimised one, directly or by way of others.
bool DialogOwners::isMinimisedWithOwner (Window window)
{
    for (auto owner = getOwner (window); owner != 0; owner = getOwner (owner))
        if (isMinimised (owner))
            return true;
    return false;
}

// Whether a dialog can belong to this window, and so always lie above it. Two dialogs mostly stand side by side: the user may close either first.
bool DialogOwners::canOwn (juce::ComponentPeer& window, juce::ComponentPeer& dialog)
{
    if (! isDialog (window) || waitsForAnswer (dialog))
        return true;

    const bool isLogin = &window.getComponent() == loginWindow;                  // which always lies in front of the program's other windows
    const bool wouldHideDialog = isLogin && window.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
    const bool waitsForUser = isLogin || waitsForAnswer (window);
    const bool hasOpenedDialog = waitsForUser && getWindow (window) == getLastUsedWindow();  // the user closes the dialog first
    return wouldHideDialog || hasOpenedDialog;
}

// The toolkit lists the foremost window last, except that each new window comes after those that always stay on top.
static std::vector<juce::Component*> getToolkitWindowsFrontToBack()
{
    const auto& desktop = juce::Desktop::getInstance();
    std::vector<juce::Component*> windows;
    for (int i = desktop.getNumComponents(); --i >= 0;)
        windows.push_back (desktop.getComponent (i));
    std::ranges::stable_partition (windows, &juce::Component::isAlwaysOnTop);
    return windows;
}

// The foremost window that can own the dialog, or the desktop's file dialog if that lies above this window; 0: there is none.
Window DialogOwners::findOwner (juce::ComponentPeer& dialog)
{
    for (auto* component : getToolkitWindowsFrontToBack())
    {
        auto* peer = component->getPeer();
        if (peer == nullptr || ! isOpenWindow (*peer) || isMinimised (getWindow (*peer)))
            continue;
        const auto window = getWindow (*peer);
        if (! canOwn (*peer, dialog) || belongsTo (window, getWindow (dialog)))  // two windows can't own each other
            continue;
        const auto fileDialog = findFileDialogOf (window);
        return fileDialog != 0 ? fileDialog : window;
    }
    return 0;
}

// Tells the window manager which window an opening dialog belongs to. A window that is no dialog stands alone.
void DialogOwners::chooseOwner (juce::ComponentPeer& openingWindow)
{
    const auto window = getWindow (openingWindow);
    std::erase (usedWindows, window);                    // the toolkit opens each window twice, and a dialog can't have been opened from itself
    setOwner (window, isDialog (openingWindow) ? findOwner (openingWindow) : 0);
    windowUsed (window);
}

// The program shows a window that is open already. If the user has asked for a dialog again in another window, it belongs to that window from now on.
void DialogOwners::chooseOwnerAgain (juce::ComponentPeer& shownWindow)
{
    const auto dialog = getWindow (shownWindow), windowInUse = getLastUsedWindow();
    const bool isShownByEachClick = waitsForAnswer (shownWindow) || ! takesKeys (shownWindow);           // by the toolkit, for no other window
    if (windowInUse == dialog || ! isDialog (shownWindow) || isShownByEachClick)
        return;

    const bool ownsWindowInUse = windowInUse != 0 && getOwner (windowInUse) == dialog;
    if (ownsWindowInUse)
        setOwner (windowInUse, getOwner (dialog));       // the dialog is about to belong to that window, and two windows can't own each other
    chooseOwner (shownWindow);
}

// Some window managers don't look at the order again when an open window gets another owner.
static void moveAboveNewOwner (Window window, Window owner)
{
    putAbove (window, owner);
    setOwner (window, owner);
}

// Whether a dialog needs another owner: the user has closed its owner, or has minimised it, and the dialog with it.
static bool hasLostOwner (juce::ComponentPeer& dialog)
{
    const auto window = getWindow (dialog), owner = getOwner (window);
    if (isOpenFileDialog (owner))
        return false;
    auto* ownerPeer = findPeer (owner);
    const bool isOwnerOpen = ownerPeer != nullptr && ownerPeer->getComponent().isVisible();
    if (! isOwnerOpen)
        return true;
    if (isDialog (*ownerPeer))
        return false;                                    // if that was minimised, it gets another owner itself, and brings this dialog back
    return isMinimised (owner) && isMinimised (window);
}

// Gives a dialog that has lost its owner another one, and brings the dialog back if it was minimised with the former owner.
void DialogOwners::replaceOwner (juce::ComponentPeer& dialog)
{
    const auto owner = findOwner (dialog);
    if (owner == 0)
        return;
    const auto window = getWindow (dialog);
    moveAboveNewOwner (window, owner);

    // If a dialog was minimised with its owner, some window managers don't bring it back alone, unless the program has minimised it, too.
    if (isMinimised (window))
        XIconifyWindow (getDisplay(), window, DefaultScreen (getDisplay()));
    activate (window);                                   // brings it back
}

// Called after windows have changed their order, gone or come back. The login and the dialogs that have lost their owner get another one.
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

// The window manager keeps each window above its owner. So if another window of the program lies above the login, it becomes the owner of the login.
void DialogOwners::keepLoginInFront() const
{
    const auto* peer = loginWindow != nullptr && loginWindow->isVisible() ? loginWindow->getPeer() : nullptr;
    if (peer == nullptr || loginWindow->isCurrentlyBlockedByAnotherModalComponent())         // the dialog that the login waits for may lie above it
        return;

    const auto login = getWindow (*peer);
    const auto frontToBack = getWindowsFrontToBack();
    if (std::ranges::count (frontToBack, login) == 0)    // it is still opening
        return;
    for (const auto window : frontToBack)
    {
        if (window == login)
            return;
        if (isOfThisProgram (window) && ! isMinimised (window) && ! belongsTo (window, login))
            return moveAboveNewOwner (login, window);
    }
}

// The user was in this window last, or it waits for him, as the login and the desktop's file dialog always do.
bool DialogOwners::mayGetKeyboard (Window window)
{
    auto* peer = findPeer (window);
    const bool isFileDialog = peer == nullptr;
    return isFileDialog || window == getLastUsedWindow() || waitsForAnswer (*peer) || &peer->getComponent() == loginWindow;
}

// Which window gets the keyboard when another one closes; 0: none may have it, or another program is in front, so the window manager decides.
Window DialogOwners::findNextActiveWindow (Window closingWindow)
{
    for (const auto window : getWindowsFrontToBack())
    {
        const bool isInSight = window != closingWindow && getMapState (window) == IsViewable && ! isMinimised (window);
        if (! isInSight)
            continue;
        if (isOfThisProgram (window) && mayGetKeyboard (window))
            return window;
        if (! isOfThisProgram (window) && ! staysOnTop (window))                 // panels and clocks always lie above
            return 0;
    }
    return 0;
}

}
