#include "platform/desktop_windows/WindowPlaces.h"

#include <algorithm>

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
    const auto& screens = juce::Desktop::getInstance().getDisplays().displays;
    return std::any_of (screens.begin(), screens.end(), [area = fromPixels (pixels)] (const auto& screen)
    {
        return area.expanded (1).contains (screen.totalArea) && screen.totalArea.expanded (1).contains (area);
    });
}

// Moves a window as the toolkit asks, but not to its old place while it is being maximised.
void WindowPlaces::toolkitMoves (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findPeer (window);
    if (peer == nullptr || isPopUp (*peer))
        return moveWindow (window, bounds);
    auto& place = places[window];
    const bool isOldPlace = place.isBeingMaximised || isToolkitCatchingUp;
    if (! isOldPlace)
        moveOrMaximise (window, bounds, peer->isFullScreen());
    place.isBeingMaximised = false;
}

// Moves a window, or maximises it if it is to fill the screen.
void WindowPlaces::moveOrMaximise (Window window, juce::Rectangle<int> bounds, bool isNowMaximised)
{
    auto& place = places[window];
    const bool staysMaximised = isNowMaximised && place.shouldBeMaximised;
    const bool willBeMaximised = staysMaximised || (fillsScreen (bounds) && canMaximise());
    setMaximised (window, willBeMaximised);              // or the desktop would keep a window that fills the screen above all others
    if (willBeMaximised)
        return;
    place.wantedPosition = bounds.getPosition();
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

// The toolkit maximises a window, or gives it its former size back.
void WindowPlaces::toolkitMaximises (Window window, bool maximised)
{
    places[window].isBeingMaximised = maximised;         // right after this, the toolkit moves the window to where it still is
    setMaximised (window, maximised);
}

// Tells the window manager whether to open a window maximised.
void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    const bool opensMaximised = place.shouldBeMaximised;
    place.isOpening = true;
    place.waitsToBeMaximised = place.wasMaximised = opensMaximised;
    if (isMaximised (window) != opensMaximised)
        requestMaximised (window, opensMaximised);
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
    const auto& screens = juce::Desktop::getInstance().getDisplays().displays;
    return std::all_of (screens.begin(), screens.end(), [&] (const auto& screen)
    {
        return limits.getMinimumWidth() < largestPart * screen.totalArea.getWidth()
               && limits.getMinimumHeight() < largestPart * screen.totalArea.getHeight();
    });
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

// Whether a window fills the screen, or soon will.
bool WindowPlaces::willFillScreen (juce::ComponentPeer& peer, juce::Rectangle<int> presentBounds)
{
    const auto& place = places[getWindow (peer)];
    const bool mayHaveOldSize = place.isBeingMaximised || isToolkitCatchingUp || peer.isFullScreen();
    return mayHaveOldSize ? place.shouldBeMaximised : fillsScreen (presentBounds);
}

// Tells the window manager how small the user may make a window.
void WindowPlaces::addSmallestSize (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* limits = peer.getConstrainer();
    const juce::Rectangle presentBounds (hints.x, hints.y, hints.width, hints.height);
    if (limits == nullptr || willFillScreen (peer, presentBounds) || ! fitsEachScreen (*limits))
        return;                                          // a window that fills the screen may have to fit a smaller one later
    const auto scale = peer.getComponent().getDesktopScaleFactor();
    hints.flags |= PMinSize;
    hints.min_width = static_cast<int> (limits->getMinimumWidth() * scale);
    hints.min_height = static_cast<int> (limits->getMinimumHeight() * scale);
}

// Tells the toolkit when the window manager has maximised a window, or given it its former size back.
void WindowPlaces::windowChanged (Window window)
{
    const auto found = places.find (window);
    if (found == places.end() || getMapState (window) != IsViewable)
        return;
    auto& place = found->second;
    const bool isNowMaximised = isMaximised (window);
    if (isNowMaximised || ! place.shouldBeMaximised)
        place.waitsToBeMaximised = false;
    if (place.waitsToBeMaximised || isNowMaximised == place.wasMaximised)
        return;
    place.wasMaximised = isNowMaximised;
    place.shouldBeMaximised = isNowMaximised;
    tellToolkit (window, isNowMaximised);
}

// Tells the toolkit that a window is maximised or has its former size back.
void WindowPlaces::tellToolkit (Window window, bool isMaximised)
{
    auto* peer = findPeer (window);
    if (peer == nullptr || peer->isFullScreen() == isMaximised)
        return;
    const juce::ScopedValueSetter catchingUp (isToolkitCatchingUp, true);
    const auto sameBounds = peer->getBounds();
    peer->setBounds (sameBounds, isMaximised);
    peer->getComponent().resized();
}

template <typename Action>
void WindowPlaces::forEachUnmaximised (Action action)
{
    for (auto& [window, place] : places)
        if (auto* peer = findPeer (window); peer != nullptr && isOpenWindow (*peer) && ! peer->isFullScreen())
            action (peer->getComponent(), place);
}

// Puts the windows back in their places after a change of the screens: twice, because window managers go on moving them for a moment.
void WindowPlaces::screensChanged()
{
    if (! isTimerRunning())
        rememberPositions();
    juce::MessageManager::callAsync ([self = juce::WeakReference<WindowPlaces> (this)] { if (self != nullptr) self->restorePositions(); });
    mustRestoreAgain = true;
    startTimer (500);                                    // milliseconds
}

// Remembers where each window belongs: where it is at first, and later where the user moves it.
void WindowPlaces::rememberPositions()
{
    forEachUnmaximised ([] (const auto& window, Place& place)
    {
        const bool wasMovedByUser = window.getPosition() != place.restoredPosition;
        if (! place.userPosition.has_value() || wasMovedByUser)
            place.userPosition = window.getPosition();
    });
}

// Restores the windows' positions again after a change of the screens, and at the next call notes where the windows are now.
void WindowPlaces::timerCallback()
{
    const bool isFirstCall = mustRestoreAgain;
    mustRestoreAgain = false;
    if (isFirstCall)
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
