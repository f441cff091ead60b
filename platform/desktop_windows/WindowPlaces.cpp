#include "platform/desktop_windows/WindowPlaces.h"

#include <utility>

#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

static void moveWindow (Window window, juce::Rectangle<int> bounds)
{
    const auto width = static_cast<unsigned> (bounds.getWidth()), height = static_cast<unsigned> (bounds.getHeight());
    XMoveResizeWindow (getDisplay(), window, bounds.getX(), bounds.getY(), width, height);
}

// Whether a window of this size, in pixels, covers a whole screen. The size of a scaled screen is rounded, so a difference of 1 doesn't count.
static bool fillsScreen (juce::Rectangle<int> pixels)
{
    const auto area = fromPixels (pixels);
    for (const auto& screen : juce::Desktop::getInstance().getDisplays().displays)
        if (area.expanded (1).contains (screen.totalArea) && screen.totalArea.expanded (1).contains (area))
            return true;
    return false;
}

// Moves a window as the toolkit asks, unless it stays maximised. After maximising a window, the toolkit sends its old bounds once: they are ignored.
void WindowPlaces::toolkitMoves (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findPeer (window);
    if (peer == nullptr || isPopUp (*peer))
        return moveWindow (window, bounds);
    auto& place = places[window];
    const bool staysMaximised = peer->isFullScreen() && place.shouldBeMaximised;         // the toolkit calls a maximised window full-screen
    if (! staysMaximised && ! areToolkitBoundsOld (place))
        moveOrMaximise (window, bounds);
    place.areNextBoundsOld = false;                      // only the first bounds after maximising are old
}

// Moves a window to these bounds, or maximises it if they fill the screen: window managers keep unmaximised windows of that size above all others.
void WindowPlaces::moveOrMaximise (Window window, juce::Rectangle<int> bounds)
{
    if (fillsScreen (bounds) && canMaximise())
        return setMaximised (window, true);
    setMaximised (window, false);
    places[window].wantedPosition = bounds.getPosition();
    moveWindow (window, bounds);
}

void WindowPlaces::setMaximised (Window window, bool shouldBeMaximised)
{
    auto& place = places[window];
    if (place.shouldBeMaximised == shouldBeMaximised)
        return;
    place.shouldBeMaximised = shouldBeMaximised;
    requestMaximised (window, shouldBeMaximised);
}

// Maximises a window, or gives it its former size back, as the toolkit asks.
void WindowPlaces::toolkitMaximises (Window window, bool maximised)
{
    places[window].areNextBoundsOld = maximised;         // after maximising a window, the toolkit sends its old bounds once
    setMaximised (window, maximised);
}

// Tells the window manager whether to open a window maximised.
void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    place.isOpening = true;
    place.waitsToBeMaximised = place.shouldBeMaximised;  // until the window manager has maximised it
    place.wasMaximised = place.shouldBeMaximised;        // so that opening it maximised doesn't count as a change
    if (isMaximised (window) != place.shouldBeMaximised)
        requestMaximised (window, place.shouldBeMaximised);
}

// The window manager has opened the window.
void WindowPlaces::opened (Window window)
{
    auto& place = places[window];
    place.isOpening = false;
    if (place.shouldBeMaximised && ! isMaximised (window))
        requestMaximised (window, true);                 // GNOME 48 overlooks requests that come while it opens a window
    windowChanged (window);
}

// Where the program wants a window that is opening. Null: the window is open or maximised, and its present place counts.
const juce::Point<int>* WindowPlaces::findWantedPosition (Window window) const
{
    const auto place = places.find (window);
    const bool isOpening = place != places.end() && place->second.isOpening;
    return isOpening && ! place->second.shouldBeMaximised ? &place->second.wantedPosition : nullptr;
}

// Whether the smallest size of a window fits each screen, beside the desktop's panels.
static bool fitsEachScreen (const juce::ComponentBoundsConstrainer& limits)
{
    constexpr double largestPart = 0.9;                  // of the screen; the panels take the rest
    for (const auto& screen : juce::Desktop::getInstance().getDisplays().displays)
    {
        const auto freeSize = screen.totalArea.toDouble() * largestPart;
        if (limits.getMinimumWidth() >= freeSize.getWidth() || limits.getMinimumHeight() >= freeSize.getHeight())
            return false;
    }
    return true;
}

static void keepSize (XSizeHints& hints)
{
    hints.flags |= PMinSize | PMaxSize;
    hints.min_width = hints.max_width = hints.width;
    hints.min_height = hints.max_height = hints.height;
}

// Tells the window manager which sizes a window may have.
void WindowPlaces::addSizeLimits (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* window = dynamic_cast<const juce::ResizableWindow*> (&peer.getComponent());
    const bool canBeMaximised = (peer.getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    if (window != nullptr && window->isResizable())
        addSmallestSize (peer, hints);
    else if (! canBeMaximised)
        keepSize (hints);
}

// Whether a window will fill the screen. The toolkit's hints may hold the size that the window had before it was maximised.
bool WindowPlaces::willFillScreen (juce::ComponentPeer& peer, const XSizeHints& hints)
{
    const auto& place = places[getWindow (peer)];
    const bool maySizeBeOld = areToolkitBoundsOld (place) || peer.isFullScreen();        // the toolkit calls a maximised window full-screen
    return maySizeBeOld ? place.shouldBeMaximised : fillsScreen ({ hints.x, hints.y, hints.width, hints.height });
}

// Tells the window manager how small the user may make a window, if a window of that size fits each screen.
// A window that fills the screen gets no such limit, because some window managers don't maximise windows that have one.
void WindowPlaces::addSmallestSize (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* limits = peer.getConstrainer();
    if (limits == nullptr || willFillScreen (peer, hints) || ! fitsEachScreen (*limits))
        return;
    const auto scale = peer.getComponent().getDesktopScaleFactor();
    hints.flags |= PMinSize;
    hints.min_width = static_cast<int> (limits->getMinimumWidth() * scale);
    hints.min_height = static_cast<int> (limits->getMinimumHeight() * scale);
}

// Tells the toolkit when the window manager has maximised a window, or undone that, but nothing while a new window still waits to be maximised.
void WindowPlaces::windowChanged (Window window)
{
    const auto found = places.find (window);
    if (found == places.end() || getMapState (window) != IsViewable)
        return;
    auto& place = found->second;
    const bool isNowMaximised = isMaximised (window);
    if (isNowMaximised)
        place.waitsToBeMaximised = false;
    const bool hasChanged = isNowMaximised != place.wasMaximised;
    const bool stillWaits = place.waitsToBeMaximised && place.shouldBeMaximised;         // the program may want it small again by now
    if (! hasChanged || stillWaits)
        return;
    place.wasMaximised = isNowMaximised;
    place.shouldBeMaximised = isNowMaximised;
    tellToolkit (window, isNowMaximised);
}

// Tells the toolkit whether a window is maximised, and has the window arrange its content for that.
void WindowPlaces::tellToolkit (Window window, bool isMaximised)
{
    auto* peer = findPeer (window);
    if (peer == nullptr || peer->isFullScreen() == isMaximised)                  // the toolkit calls a maximised window full-screen
        return;
    const juce::ScopedValueSetter telling (isTellingToolkit, true);
    peer->setBounds (peer->getBounds(), isMaximised);
    peer->getComponent().resized();
}

template <typename Action>
void WindowPlaces::forEachUnmaximised (Action action)
{
    for (auto& [window, place] : places)
        if (auto* peer = findPeer (window); peer != nullptr && isOpenWindow (*peer) && ! peer->isFullScreen())
            action (peer->getComponent(), place);
}

// Called before the toolkit handles a change of the screens, which may move windows. Puts them back afterwards, and once more later.
void WindowPlaces::screensChanged()
{
    if (! isTimerRunning())                              // otherwise, the windows are still moving because of an earlier change
        rememberPositions();
    juce::MessageManager::callAsync ([self = juce::WeakReference<WindowPlaces> (this)] { if (self != nullptr) self->restorePositions(); });
    mustRestoreAgain = true;                             // when the timer calls, because the window manager may move windows until then
    startTimer (500);                                    // milliseconds
}

// Remembers where each window stands, if it is new, or if the user has moved it since the last change of the screens.
void WindowPlaces::rememberPositions()
{
    forEachUnmaximised ([] (const auto& window, Place& place)
    {
        const bool isNew = ! place.userPosition.has_value(), hasUserMovedIt = window.getPosition() != place.restoredPosition;
        if (isNew || hasUserMovedIt)
            place.userPosition = window.getPosition();
    });
}

// The first call after a change of the screens restores the windows' positions again. The second notes them, to see later what the user moves.
void WindowPlaces::timerCallback()
{
    if (std::exchange (mustRestoreAgain, false))
        return restorePositions();
    stopTimer();
    forEachUnmaximised ([] (const auto& window, Place& place) { place.restoredPosition = window.getPosition(); });
}

// Puts each window where the user had it, or as near as the present screens allow.
void WindowPlaces::restorePositions()
{
    refreshScreens();
    forEachUnmaximised ([] (auto& window, const Place& place)
    {
        const auto wanted = window.getBounds().withPosition (place.userPosition.value_or (window.getPosition()));
        if (const auto* screen = juce::Desktop::getInstance().getDisplays().getDisplayForRect (wanted))
            window.setTopLeftPosition (wanted.constrainedWithin (screen->userArea).getPosition());
    });
}

}
