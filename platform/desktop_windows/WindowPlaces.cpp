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

// Moves a window for the toolkit. If it is to fill the screen, it is maximised: otherwise the desktop would keep it above all others, like a film.
void WindowPlaces::toolkitMoves (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findPeer (window);
    if (peer == nullptr || isPopUp (*peer))
        return moveWindow (window, bounds);
    auto& place = places[window];
    const bool isAlreadyThere = place.ignoresNextMove || isToolkitCatchingUp;
    place.ignoresNextMove = false;
    if (isAlreadyThere)
        return;
    const bool staysMaximised = place.shouldBeMaximised && peer->isFullScreen();
    setMaximised (window, staysMaximised || (fillsScreen (bounds) && canMaximise()));
    if (place.shouldBeMaximised)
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
    places[window].ignoresNextMove = maximised;          // right after this, the toolkit moves the window to where it still is
    setMaximised (window, maximised);
}

// Tells the window manager whether to open a window maximised.
void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    place.isOpening = true;
    place.opensMaximised = place.wasMaximised = place.shouldBeMaximised;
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
    const auto& screens = juce::Desktop::getInstance().getDisplays().displays;
    return std::all_of (screens.begin(), screens.end(), [&] (const auto& screen)
    {
        return limits.getMinimumWidth() < largestPart * screen.totalArea.getWidth()
               && limits.getMinimumHeight() < largestPart * screen.totalArea.getHeight();
    });
}

// Tells the window manager which sizes a window may have.
void WindowPlaces::addSizeLimits (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* window = dynamic_cast<const juce::ResizableWindow*> (&peer.getComponent());
    const bool canBeResized = window != nullptr && window->isResizable();
    const bool canBeMaximised = (peer.getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    if (canBeResized)
        return addSmallestSize (peer, hints);
    if (canBeMaximised)
        return;
    hints.flags |= PMinSize | PMaxSize;
    hints.min_width = hints.max_width = hints.width;
    hints.min_height = hints.max_height = hints.height;
}

// Whether a window fills the screen, or is about to.
bool WindowPlaces::willFillScreen (juce::ComponentPeer& peer, juce::Rectangle<int> presentBounds)
{
    const auto& place = places[getWindow (peer)];
    const bool isChangingSize = isToolkitCatchingUp || place.ignoresNextMove;
    if (isChangingSize || peer.isFullScreen())
        return place.shouldBeMaximised;
    return fillsScreen (presentBounds);
}

// Tells the window manager how small a window may become. A maximised window has no limit, since it may have to fit a smaller screen later.
void WindowPlaces::addSmallestSize (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* limits = peer.getConstrainer();
    if (limits == nullptr || willFillScreen (peer, { hints.x, hints.y, hints.width, hints.height }) || ! fitsEachScreen (*limits))
        return;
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
    const bool willSoonBeMaximised = place.opensMaximised && place.shouldBeMaximised && ! isNowMaximised;
    if (willSoonBeMaximised)
        return;
    place.opensMaximised = false;
    if (isNowMaximised == place.wasMaximised)
        return;
    place.wasMaximised = place.shouldBeMaximised = isNowMaximised;
    tellToolkit (window, isNowMaximised);
}

// Tells the toolkit that a window is maximised or has its former size back. It has to know this before it sees the new size.
void WindowPlaces::tellToolkit (Window window, bool isMaximised)
{
    auto* peer = findPeer (window);
    if (peer == nullptr || peer->isFullScreen() == isMaximised)
        return;
    const juce::ScopedValueSetter catchingUp (isToolkitCatchingUp, true);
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

// Puts the windows back in their places after a change of the screens: twice, because window managers go on moving them for a moment.
void WindowPlaces::screensChanged()
{
    if (! isTimerRunning())
        rememberPositions();
    juce::MessageManager::callAsync ([alive = juce::WeakReference<WindowPlaces> (this)]
    {
        if (alive != nullptr)
            alive->restorePositions();
    });
    restoresOnceMore = true;
    startTimer (500);                                    // milliseconds
}

// Remembers where the user has put each window.
void WindowPlaces::rememberPositions()
{
    forEachUnmaximised ([] (const auto& window, Place& place)
    {
        const bool wasMovedByUser = window.getPosition() != place.automaticPosition;
        if (! place.userPosition.has_value() || wasMovedByUser)
            place.userPosition = window.getPosition();
    });
}

// Restores the windows' positions once more, and later notes where they have come to stand.
void WindowPlaces::timerCallback()
{
    if (restoresOnceMore)
    {
        restoresOnceMore = false;
        return restorePositions();
    }
    stopTimer();
    forEachUnmaximised ([] (const auto& window, Place& place) { place.automaticPosition = window.getPosition(); });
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
