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
Window DialogOwners::getLastUsed()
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

// Whether a dialog can belong to this window. If it waits for no answer, it can't belong to another dialog, since the user may close either first.
// Exceptions are the login or a waiting dialog that it was opened from, and the login if that would hide it.
bool DialogOwners::canOwn (juce::ComponentPeer& owner, juce::ComponentPeer& dialog)
{
    if (waitsForAnswer (dialog) || ! isDialog (owner))
        return true;

    const bool isLogin = &owner.getComponent() == topmostWindow;
    const bool wasOpenedFromOwner = (isLogin || waitsForAnswer (owner)) && getWindow (owner) == getLastUsed();
    const bool wouldBeHidden = isLogin && owner.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
    return wasOpenedFromOwner || wouldBeHidden;
}

// The foremost window that can own the dialog, or the desktop's file dialog if that lies above this window; 0: there is none.
Window DialogOwners::findOwner (juce::ComponentPeer& dialog)
{
    const auto& desktop = juce::Desktop::getInstance();
    std::vector<juce::Component*> frontToBack;
    for (int i = desktop.getNumComponents(); --i >= 0;)
        frontToBack.push_back (desktop.getComponent (i));
    std::ranges::stable_partition (frontToBack, &juce::Component::isAlwaysOnTop);            // the toolkit lists new windows before these

    for (auto* component : frontToBack)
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

// The toolkit shows an open window again. A dialog may be shown for another window this time, and then gets a new owner.
void DialogOwners::windowShownAgain (juce::ComponentPeer& peer)
{
    const auto window = getWindow (peer), lastUsed = getLastUsed();
    const bool mayChangeOwner = isDialog (peer) && ! waitsForAnswer (peer)
                                && takesKeys (peer);     // the toolkit shows a dialog that takes no keys again with each click in it
    if (! mayChangeOwner || lastUsed == window)
        return;

    const bool ownsLastUsed = lastUsed != 0 && getOwner (lastUsed) == window;
    if (ownsLastUsed)                                    // two windows can't own each other
        setOwner (lastUsed, getOwner (window));
    chooseOwner (peer);
}

// Some window managers don't look at the order again when an open window gets another owner.
static void moveAboveNewOwner (Window window, Window owner)
{
    putAbove (window, owner);
    setOwner (window, owner);
}

// Whether a dialog needs another owner: its owner has closed, or both were minimised. A minimised owner that is a dialog gets another owner itself.
static bool hasLostOwner (juce::ComponentPeer& dialog)
{
    const auto window = getWindow (dialog), owner = getOwner (window);
    if (isOpenFileDialog (owner))
        return false;
    auto* ownerPeer = findPeer (owner);
    const bool isOwnerOpen = ownerPeer != nullptr && ownerPeer->getComponent().isVisible();
    if (! isOwnerOpen)
        return true;
    return ! isDialog (*ownerPeer) && isMinimised (owner) && isMinimised (window);
}

// Gives a dialog that has lost its owner another one, and shows the dialog again if it was minimised with the former owner.
void DialogOwners::replaceOwner (juce::ComponentPeer& dialog)
{
    const auto owner = findOwner (dialog);
    if (owner == 0)
        return;
    const auto window = getWindow (dialog);
    moveAboveNewOwner (window, owner);
    if (isMinimised (window))                            // some window managers only bring back what was minimised itself, not with its owner
        XIconifyWindow (getDisplay(), window, DefaultScreen (getDisplay()));
    activate (window);
}

// Called after windows have changed their order, gone or come back. Dialogs whose owner has closed or was minimised get another one.
void DialogOwners::updateOwners()
{
    if (MinimisedWindows::isMainWindowMinimised())       // and all other windows with it
        return;
    liftTopmostWindow();
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
    {
        auto& peer = *juce::ComponentPeer::getPeer (i);
        if (isOpenWindow (peer) && isDialog (peer) && hasLostOwner (peer))
            replaceOwner (peer);
    }
}

// The user was in this window last, or it waits for him, as the login and the desktop's file dialog always do.
bool DialogOwners::mayGetKeyboard (Window window)
{
    auto* peer = findPeer (window);
    const bool isFileDialog = peer == nullptr;
    return isFileDialog || window == getLastUsed() || waitsForAnswer (*peer) || &peer->getComponent() == topmostWindow;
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

// Keeps the login above the program's other windows: one that has come to lie above the login becomes its owner, since owners stay below.
void DialogOwners::liftTopmostWindow() const
{
    const auto* peer = topmostWindow != nullptr && topmostWindow->isVisible() ? topmostWindow->getPeer() : nullptr;
    if (peer == nullptr || topmostWindow->isCurrentlyBlockedByAnotherModalComponent())       // the dialog that blocks the login may lie above it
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

}
