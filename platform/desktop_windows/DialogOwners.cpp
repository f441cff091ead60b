#include "platform/desktop_windows/DialogOwners.h"

#include <algorithm>

#include "platform/desktop_windows/MinimisedWindows.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// A helper is a window that another program shows for this one: the desktop's file dialog.
static bool isHelperInSight (Window window)
{
    return findPeer (window) == nullptr && std::ranges::count (getWindowOrder(), window) != 0 && ! isMinimised (window);
}

static Window findForemost (Window owner)
{
    for (const auto window : getWindowOrder())
        if (getOwner (window) == owner && isHelperInSight (window))
            return window;
    return owner;
}

void DialogOwners::windowUsed (Window window)
{
    std::erase (used, window);
    used.push_back (window);
}

Window DialogOwners::getLastUsed()
{
    std::erase_if (used, [] (Window window)
    {
        auto* peer = findPeer (window);
        return peer == nullptr || ! peer->getComponent().isVisible() || ! takesKeys (*peer);
    });
    return used.empty() ? 0 : used.back();
}

static bool isWaiting (juce::ComponentPeer& peer) { return peer.getComponent().isCurrentlyModal (false); }

// What waits for an answer, and what can be neither minimised nor maximised: a maximised one would hide its owner, which stays below it.
static bool isDialog (juce::ComponentPeer& peer)
{
    return isWaiting (peer)
           || (peer.getStyleFlags()
               & (juce::ComponentPeer::windowHasMinimiseButton | juce::ComponentPeer::windowHasMaximiseButton)) == 0;
}

bool DialogOwners::isMinimisedWithOwner (Window window)
{
    while (const auto owner = getOwner (window))
        if (isMinimised (window = owner))
            return true;
    return false;
}

// The dialog would open out of sight, below the window that is never covered.
static bool wouldHide (juce::ComponentPeer& uncovered, juce::ComponentPeer& dialog)
{
    return uncovered.getComponent().getScreenBounds().contains (dialog.getComponent().getScreenBounds());
}

// The foremost window that can own the dialog. A dialog that doesn't wait belongs to no other of its kind, which may close first; to a
// waiting or an uncovered one it belongs only when it was opened from there, or couldn't be seen otherwise.
Window DialogOwners::findOwner (juce::ComponentPeer& dialog)
{
    const auto& desktop = juce::Desktop::getInstance();
    std::vector<juce::Component*> windows;
    for (int i = desktop.getNumComponents(); --i >= 0;)
        windows.push_back (desktop.getComponent (i));
    std::ranges::stable_partition (windows, &juce::Component::isAlwaysOnTop);    // the toolkit takes each new window for the foremost
    for (auto* window : windows)
    {
        auto* other = dynamic_cast<juce::TopLevelWindow*> (window);
        auto* peer = other != nullptr && other->isVisible() ? other->getPeer() : nullptr;
        if (peer == nullptr || ! isManaged (*peer) || isMinimised (getWindow (*peer)))
            continue;
        const bool isUncovered = &peer->getComponent() == uncovered;
        const bool wasOpenedThere = (isWaiting (*peer) || isUncovered) && getWindow (*peer) == getLastUsed();
        const bool canOwn = isWaiting (dialog) || ! isDialog (*peer) || wasOpenedThere || (isUncovered && wouldHide (*peer, dialog));
        if (canOwn && ! belongsTo (getWindow (*peer), getWindow (dialog)))
            return findForemost (getWindow (*peer));
    }
    return 0;
}

void DialogOwners::willOpen (juce::ComponentPeer& peer)
{
    const auto window = getWindow (peer);
    std::erase (used, window);                           // it may be there already: the toolkit opens each window twice
    setOwner (window, isDialog (peer) ? findOwner (peer) : 0);
    windowUsed (window);
}

// An open dialog may now be shown for another window, unless the user was in it last. It then belongs to that one, which must no longer
// belong to it. One that takes no keys keeps its owner: the toolkit shows it again with each click in it.
void DialogOwners::willShowAgain (juce::ComponentPeer& peer)
{
    const auto window = getWindow (peer), last = getLastUsed();
    if (! isDialog (peer) || isWaiting (peer) || ! takesKeys (peer) || last == window)
        return;
    if (last != 0 && getOwner (last) == window)
        setOwner (last, getOwner (window));
    willOpen (peer);
}

// Some window managers don't look at the order again when an open window gets another owner.
static void moveAbove (Window dialog, Window owner)
{
    putAbove (dialog, owner);
    setOwner (dialog, owner);
}

// An owner can be minimised alone, close first, or come back after its dialog has opened.
void DialogOwners::update()
{
    if (MinimisedWindows::isMainWindowMinimised())
        return;                                          // the other windows are minimised with it
    uncover();
    for (int i = juce::ComponentPeer::getNumPeers(); --i >= 0;)
    {
        auto* peer = juce::ComponentPeer::getPeer (i);
        const auto* dialog = dynamic_cast<juce::TopLevelWindow*> (&peer->getComponent());
        if (dialog == nullptr || ! dialog->isVisible() || ! isManaged (*peer) || ! isDialog (*peer) || isHelperInSight (getOwner (getWindow (*peer))))
            continue;
        const auto window = getWindow (*peer), owner = getOwner (window);
        auto* ownerPeer = findPeer (owner);
        const bool keepsOwner = ownerPeer != nullptr && ownerPeer->getComponent().isVisible()
                                && (isDialog (*ownerPeer) || ! (isMinimised (owner) && isMinimised (window)));
        if (keepsOwner)
            continue;                                    // when only the owner is minimised, the dialog is about to follow
        if (const auto other = findOwner (*peer); other != 0)
        {
            moveAbove (window, other);
            if (isMinimised (window))                    // along with its owner: some window managers only bring it back when it was minimised itself
                XIconifyWindow (getDisplay(), window, DefaultScreen (getDisplay()));
            activate (window);
        }
    }
}

// A window of the program, or the desktop's file dialog, which belongs to one.
static bool isOurs (Window window) { return findPeer (window) != nullptr || findPeer (getOwner (window)) != nullptr; }

// Its user was there last, or it waits for him, as the login and the desktop's file dialog always do.
bool DialogOwners::getsKeys (Window window)
{
    auto* peer = findPeer (window);
    return peer == nullptr || window == getLastUsed() || isWaiting (*peer) || &peer->getComponent() == uncovered;
}

Window DialogOwners::findNext (Window closing)
{
    for (const auto window : getWindowOrder())
    {
        if (window == closing || getMapState (window) != IsViewable || isMinimised (window))
            continue;
        if (isOurs (window) && getsKeys (window))
            return window;
        if (! isOurs (window) && ! staysOnTop (window))
            return 0;
    }
    return 0;
}

void DialogOwners::uncover() const
{
    const auto* peer = uncovered != nullptr && uncovered->isVisible() ? uncovered->getPeer() : nullptr;
    if (peer == nullptr || uncovered->isCurrentlyBlockedByAnotherModalComponent())
        return;                                          // the dialog it waits for may lie over it
    const auto window = getWindow (*peer);
    const auto order = getWindowOrder();
    const auto place = std::find (order.begin(), order.end(), window);           // none: it is only about to open
    const auto above = std::find_if (order.begin(), place, [window] (Window other)
    {
        return isOurs (other) && ! isMinimised (other) && ! belongsTo (other, window);
    });
    if (place != order.end() && above != place)
        moveAbove (window, *above);
}

}
