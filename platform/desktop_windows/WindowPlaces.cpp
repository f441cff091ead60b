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

// Whether a window is maximised and stays so. The toolkit calls a maximised window full-screen, also when the program
// has just asked to give the window its former size back.
static bool staysMaximised (const juce::ComponentPeer& window, bool shouldBeMaximised) { return window.isFullScreen() && shouldBeMaximised; }

// The toolkit asks for a window to get these bounds, which are its place and size. Pop-ups, such as menus, simply move.
void WindowPlaces::toolkitMoves (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findOrdinaryWindow (window);
    if (peer == nullptr)
        return moveWindow (window, bounds);

    // A maximised window keeps its bounds. When a window has just been maximised, the toolkit asks once more for the
    // bounds that the window had before. This is ignored, too.
    auto& place = places[window];
    const bool mustIgnore = staysMaximised (*peer, place.shouldBeMaximised) || doesToolkitTellFormerBounds (place);
    if (! mustIgnore)
        moveOrMaximise (window, bounds);
    place.mustIgnoreNextBounds = false;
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
    places[window].mustIgnoreNextBounds = maximised;     // after maximising a window, the toolkit sends its old bounds once
    setMaximised (window, maximised);
}

// A window is about to open. Tells the desktop's window manager whether to open it maximised.
void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    place.beginOpening();
    const bool doesWindowManagerKnow = isMaximised (window) == place.shouldBeMaximised;
    if (! doesWindowManagerKnow)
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

// Limits the sizes that the user may give to a window. The desktop's window manager reads the limits from the window's
// "hints". The toolkit itself would say there that most windows have a fixed size.
void WindowPlaces::addSizeLimits (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* window = dynamic_cast<const juce::ResizableWindow*> (&peer.getComponent());
    const bool canBeResized = window != nullptr && window->isResizable();
    const bool canBeMaximised = (peer.getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;

    // A window that the user can't resize keeps its size. But if it can be maximised, it must be able to grow.
    if (canBeResized)
        addSmallestSize (peer, hints);
    else if (! canBeMaximised)
        keepSize (hints);
}

// Whether the toolkit may still tell a window's former size, as it does after the window was maximised. The toolkit
// calls a maximised window full-screen.
bool WindowPlaces::mayToolkitTellFormerSize (const juce::ComponentPeer& window, const Place& place) const
{
    return doesToolkitTellFormerBounds (place) || window.isFullScreen();
}

// Whether a window will fill the screen. `bounds` holds the place and size that the toolkit tells.
bool WindowPlaces::willFillScreen (juce::ComponentPeer& window, const XSizeHints& bounds)
{
    // When a window has just been maximised, `bounds` may still hold its former size. Then `shouldBeMaximised` tells
    // whether the window will fill the screen.
    const auto& place = places[getWindow (window)];
    if (mayToolkitTellFormerSize (window, place))
        return place.shouldBeMaximised;
    return fillsScreen ({ bounds.x, bounds.y, bounds.width, bounds.height });
}

// Limits how small the user may make a window. The desktop's window manager reads the limit from the window's "hints".
// The peer is the toolkit's object for the window.
void WindowPlaces::addSmallestSize (juce::ComponentPeer& peer, XSizeHints& hints)
{
    // A window that will fill the screen gets no limit: some window managers would leave it too large when a smaller
    // screen takes the place of the present one. A window whose smallest size is too large for one of the screens gets
    // none either, because some window managers wouldn't maximise it there.
    const auto* limits = peer.getConstrainer();
    if (limits == nullptr || willFillScreen (peer, hints) || ! fitsEachScreen (*limits))
        return;

    // The window manager counts in pixels. The program's own units are larger by this factor.
    const auto scale = peer.getComponent().getDesktopScaleFactor();
    hints.flags |= PMinSize;
    hints.min_width = static_cast<int> (limits->getMinimumWidth() * scale);
    hints.min_height = static_cast<int> (limits->getMinimumHeight() * scale);
}

// The desktop's window manager has changed a window. Tells the toolkit if it was maximised, or if that was undone.
void WindowPlaces::windowChanged (Window window)
{
    const auto found = places.find (window);
    const bool isOnScreen = found != places.end() && getMapState (window) == IsViewable;
    if (! isOnScreen)
        return;

    // The toolkit needs to hear only of a change: the window was maximised just now, or that was undone.
    const bool isNowMaximised = isMaximised (window);
    if (found->second.noteIfMaximisedHasChanged (isNowMaximised))
        tellToolkit (window, isNowMaximised);
}

// Notes whether a window is maximised now. True: that has changed.
bool WindowPlaces::Place::noteIfMaximisedHasChanged (bool isNowMaximised)
{
    if (isNowMaximised)
        isMaximisingPending = false;

    // A new window may appear a moment before the window manager has maximised it. That is no change.
    const bool willSoonBeMaximised = isMaximisingPending && shouldBeMaximised;
    if (willSoonBeMaximised || isNowMaximised == wasLastSeenMaximised)
        return false;
    wasLastSeenMaximised = shouldBeMaximised = isNowMaximised;
    return true;
}

// The desktop's window manager has maximised a window, or undone that. Tells the toolkit, and has the window arrange
// its content for that. The toolkit must hear of it before the new size, which it would take for the one to go back to.
void WindowPlaces::tellToolkit (Window window, bool isMaximised)
{
    // The window has closed, or the toolkit knows already. It calls a maximised window full-screen.
    auto* peer = findPeer (window);
    if (peer == nullptr || peer->isFullScreen() == isMaximised)
        return;

    // setBounds() also makes the toolkit ask for the window to be moved. With isTellingToolkit, that is ignored.
    const juce::ScopedValueSetter setUntilReturn (isTellingToolkit, true);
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

// The screens or the desktop's panels have changed. The toolkit will handle that next, and may move windows. This puts
// them back afterwards, to where the user had them.
void WindowPlaces::screensChanged()
{
    // While the timer runs, the windows are still moving because of an earlier change.
    if (! isTimerRunning())
        rememberPositions();

    // restorePositions() is called as soon as the toolkit has handled the change.
    juce::MessageManager::callAsync ([self = juce::WeakReference<WindowPlaces> (this)] { if (self != nullptr) self->restorePositions(); });

    // The desktop's window manager may still move windows after that, so the timer puts them back once more.
    constexpr int delayInMilliseconds = 500;
    mustRestoreAgain = true;
    startTimer (delayInMilliseconds);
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
