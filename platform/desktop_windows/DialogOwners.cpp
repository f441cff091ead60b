#include "platform/desktop_windows/DialogOwners.h"

#include <algorithm>

#include "platform/desktop_windows/MinimisedWindows.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// A window that another program shows for this one: the desktop's file dialog.
static bool isHelperInSight (Window window)
{
    return findPeer (window) == nullptr && std::ranges::count (getWindowOrder(), window) != 0 && ! isMinimised (window);
}

// The file dialog that the desktop shows for this window; the window itself if there is none.
static Window getHelperOrItself (Window owner)
{
    for (const auto window : getWindowOrder())
        if (getOwner (window) == owner && isHelperInSight (window))
            return window;
    return owner;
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

// A window that waits for an answer, or one that can be neither minimised nor maximised: a maximised dialog would hide its owner, which stays
// below it.
static bool isDialog (juce::ComponentPeer& peer)
{
    return waitsForAnswer (peer)
           || (peer.getStyleFlags()
               & (juce::ComponentPeer::windowHasMinimiseButton | juce::ComponentPeer::windowHasMaximiseButton)) == 0;
}

// Whether a window is minimised that this one belongs to, directly or by way of others.
bool DialogOwners::isMinimisedWithOwner (Window window)
{
    for (auto owner = getOwner (window); owner != 0; owner = getOwner (owner))
        if (isMinimised (owner))
            return true;
    return false;
}

// The dialog would open out of sight, below the window that is never covered.
static bool wouldHide (juce::ComponentPeer& uncovered, juce::ComponentPeer& dialog)
{
    return uncovered.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
}

// Whether a dialog can belong to this window. Every dialog can belong to a window that is no dialog, and one that waits for an answer to any window.
// Other dialogs don't belong to each other, since the user may close either first. Exceptions are those that were opened from a waiting dialog or
// from the window that is never covered (the login), and those that would lie hidden below the latter.
bool DialogOwners::canOwn (juce::ComponentPeer& owner, juce::ComponentPeer& dialog)
{
    if (waitsForAnswer (dialog) || ! isDialog (owner))
        return true;
    const bool isUncovered = &owner.getComponent() == uncoveredWindow;
    const bool wasOpenedThere = (waitsForAnswer (owner) || isUncovered) && getWindow (owner) == getLastUsed();
    return wasOpenedThere || (isUncovered && wouldHide (owner, dialog));
}

// The foremost window that can own the dialog; 0: there is none.
Window DialogOwners::findOwner (juce::ComponentPeer& dialog)
{
    const auto& desktop = juce::Desktop::getInstance();
    std::vector<juce::Component*> windows;
    for (int i = desktop.getNumComponents(); --i >= 0;)
        windows.push_back (desktop.getComponent (i));
    std::ranges::stable_partition (windows, &juce::Component::isAlwaysOnTop);    // these are in front, but the toolkit lists each new window first

    for (auto* component : windows)
    {
        auto* window = dynamic_cast<juce::TopLevelWindow*> (component);
        auto* peer = window != nullptr && window->isVisible() ? window->getPeer() : nullptr;
        if (peer == nullptr || ! isManagedByDesktop (*peer) || isMinimised (getWindow (*peer)))
            continue;
        if (canOwn (*peer, dialog) && ! belongsTo (getWindow (*peer), getWindow (dialog)))       // two windows can't own each other
            return getHelperOrItself (getWindow (*peer));                        // the dialog is to lie above both
    }
    return 0;
}

void DialogOwners::willOpen (juce::ComponentPeer& peer)
{
    const auto window = getWindow (peer);
    std::erase (usedWindows, window);                    // the toolkit opens each window twice: it mustn't look as if it was opened from itself
    setOwner (window, isDialog (peer) ? findOwner (peer) : 0);
    windowUsed (window);
}

// The toolkit shows a dialog that is open already. It may be for another window this time, the one that was used last: that becomes the owner.
// When the user was in the dialog itself last, nothing changes.
void DialogOwners::willShowAgain (juce::ComponentPeer& peer)
{
    const auto dialog = getWindow (peer), lastUsed = getLastUsed();
    const bool mayChangeOwner = isDialog (peer) && ! waitsForAnswer (peer)
                                && takesKeys (peer);     // the toolkit shows a dialog that takes no keys again with each click in it
    if (! mayChangeOwner || lastUsed == dialog)
        return;
    const bool ownsLastUsed = lastUsed != 0 && getOwner (lastUsed) == dialog;
    if (ownsLastUsed)                                    // it is about to belong to that window itself
        setOwner (lastUsed, getOwner (dialog));
    willOpen (peer);
}

// Some window managers don't look at the order again when an open window gets another owner.
static void moveAbove (Window dialog, Window owner)
{
    putAbove (dialog, owner);
    setOwner (dialog, owner);
}

static bool isOpenDialog (juce::ComponentPeer& peer)
{
    const auto* window = dynamic_cast<juce::TopLevelWindow*> (&peer.getComponent());
    return window != nullptr && window->isVisible() && isManagedByDesktop (peer) && isDialog (peer);
}

// Whether a dialog stays with its owner. It needs another one when the owner has closed, or when the user has minimised the owner alone and the
// dialog went with it. An owner that is a dialog itself gets another owner, too, and then brings this dialog back.
static bool keepsOwner (juce::ComponentPeer& dialog)
{
    const auto window = getWindow (dialog), owner = getOwner (window);
    if (isHelperInSight (owner))
        return true;
    auto* ownerPeer = findPeer (owner);
    if (ownerPeer == nullptr || ! ownerPeer->getComponent().isVisible())
        return false;
    const bool wentWithOwner = ! isDialog (*ownerPeer) && isMinimised (owner) && isMinimised (window);           // the dialog goes a moment later
    return ! wentWithOwner;
}

// Gives a dialog whose owner has gone another one, and shows it again if it was minimised together with the former.
void DialogOwners::giveOtherOwner (juce::ComponentPeer& dialog)
{
    const auto owner = findOwner (dialog);
    if (owner == 0)
        return;
    const auto window = getWindow (dialog);
    moveAbove (window, owner);
    if (isMinimised (window))                            // some window managers only bring back what was minimised itself, not with its owner
        XIconifyWindow (getDisplay(), window, DefaultScreen (getDisplay()));
    activate (window);
}

// Called after windows have changed their order, gone or come back. An owner can be minimised alone, close first, or come back after its dialog has
// opened: such a dialog gets another owner.
void DialogOwners::update()
{
    if (MinimisedWindows::isMainWindowMinimised())
        return;                                          // the other windows are minimised with it
    liftUncoveredWindow();
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
        if (auto* peer = juce::ComponentPeer::getPeer (i); isOpenDialog (*peer) && ! keepsOwner (*peer))
            giveOtherOwner (*peer);
}

// A window of the program, or the desktop's file dialog, which belongs to one.
static bool isOurs (Window window) { return findPeer (window) != nullptr || findPeer (getOwner (window)) != nullptr; }

// Its user was there last, or it waits for him, as the login and the desktop's file dialog always do.
bool DialogOwners::mayGetKeyboard (Window window)
{
    auto* peer = findPeer (window);
    return peer == nullptr || window == getLastUsed() || waitsForAnswer (*peer) || &peer->getComponent() == uncoveredWindow;
}

// Which window gets the keyboard of one that closes: the foremost of the program's others that may have it. 0: a window of another program lies
// above these, or there are none, so the window manager decides.
Window DialogOwners::findKeyboardHeir (Window closing)
{
    for (const auto window : getWindowOrder())
    {
        const bool isInSight = window != closing && getMapState (window) == IsViewable && ! isMinimised (window);
        if (! isInSight)
            continue;
        if (isOurs (window) && mayGetKeyboard (window))
            return window;
        if (! isOurs (window) && ! staysOnTop (window))
            return 0;
    }
    return 0;
}

// Keeps the login above the program's other windows. If one of them has come to lie above it, that one becomes its owner, since the window manager
// keeps owners below.
void DialogOwners::liftUncoveredWindow() const
{
    const auto* peer = uncoveredWindow != nullptr && uncoveredWindow->isVisible() ? uncoveredWindow->getPeer() : nullptr;
    if (peer == nullptr || uncoveredWindow->isCurrentlyBlockedByAnotherModalComponent())
        return;                                          // the dialog that it waits for may lie over it
    const auto window = getWindow (*peer);
    const auto order = getWindowOrder();
    const auto place = std::find (order.begin(), order.end(), window);           // the end: it is only about to open
    const auto above = std::find_if (order.begin(), place, [window] (Window other)
    {
        return isOurs (other) && ! isMinimised (other) && ! belongsTo (other, window);
    });
    if (place != order.end() && above != place)
        moveAbove (window, *above);
}

}
