#include "platform/desktop_windows/WindowPlaces.h"

#include <algorithm>

#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Whether a window of this size, in pixels, covers a whole screen. The size of a scaled screen is rounded, so a difference of 1 doesn't count.
static bool fillsScreen (juce::Rectangle<int> pixels)
{
    const auto& screens = juce::Desktop::getInstance().getDisplays().displays;
    return std::any_of (screens.begin(), screens.end(), [area = fromPixels (pixels)] (const auto& screen)
    {
        return area.expanded (1).contains (screen.totalArea) && screen.totalArea.expanded (1).contains (area);
    });
}

// The toolkit moves a window. This has it maximised if it is to fill the screen. False: X needn't move it, since the window manager does.
bool WindowPlaces::prepareMove (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findPeer (window);
    if (peer == nullptr || isPopUp (*peer))
        return true;

    auto& place = places[window];
    const bool hasJustBeenMaximised = std::exchange (place.ignoresNextMove, false);
    if (hasJustBeenMaximised || isToolkitCatchingUp)
        return false;                                    // the toolkit only repeats where the window is

    // A window as large as the screen has to be maximised: the window manager would take it for a film or a game, and put it above all else.
    const bool staysMaximised = place.shouldBeMaximised && peer->isFullScreen();
    const bool willBeMaximised = staysMaximised || (fillsScreen (bounds) && canMaximise());
    setMaximised (window, willBeMaximised);
    if (willBeMaximised)
        return false;
    place.wantedPosition = bounds.getPosition();
    return true;
}

void WindowPlaces::setMaximised (Window window, bool shouldBeMaximised)
{
    if (std::exchange (places[window].shouldBeMaximised, shouldBeMaximised) != shouldBeMaximised)
        requestMaximised (window, shouldBeMaximised);
}

// The toolkit maximises a window, or gives it its former size back.
void WindowPlaces::toolkitMaximises (Window window, bool maximised)
{
    places[window].ignoresNextMove = maximised;          // right after this, the toolkit moves the window to where it still is
    setMaximised (window, maximised);
}

// The window manager is about to open the window, and has to know whether to maximise it.
void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    place.isOpening = true;
    place.opensMaximised = place.shouldBeMaximised;
    place.wasMaximised = place.opensMaximised;           // for stateChanged, which tells the toolkit only what it hasn't asked for
    if (place.opensMaximised != isMaximised (window))
        requestMaximised (window, place.opensMaximised);
}

// The window manager has opened the window.
void WindowPlaces::opened (Window window)
{
    auto& place = places[window];
    place.isOpening = false;
    if (place.shouldBeMaximised && ! isMaximised (window))
        requestMaximised (window, true);                 // GNOME 48 overlooks requests that come while it opens a window
    stateChanged (window);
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

// Tells the window manager between which sizes the user may resize a window. The toolkit would tell it that most windows have a fixed size.
void WindowPlaces::addSizeLimits (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* window = dynamic_cast<const juce::ResizableWindow*> (&peer.getComponent());
    if (window != nullptr && window->isResizable())
        return addSmallestSize (peer, hints);
    const bool canBeMaximised = (peer.getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    if (canBeMaximised)
        return;
    hints.flags |= PMinSize | PMaxSize;
    hints.min_width = hints.max_width = hints.width;
    hints.min_height = hints.max_height = hints.height;
}

// Whether a window fills the screen, or is about to. While it is being maximised or gets its former size back, it may still have the old size.
bool WindowPlaces::willFillScreen (juce::ComponentPeer& peer, juce::Rectangle<int> presentBounds)
{
    const auto& place = places[getWindow (peer)];
    const bool mayHaveOldSize = isToolkitCatchingUp || place.ignoresNextMove || peer.isFullScreen();
    return mayHaveOldSize ? place.shouldBeMaximised : fillsScreen (presentBounds);
}

// Tells the window manager how small the user may make a window. A maximised window has no smallest size: some window managers would leave it too
// large when a smaller screen takes the place of the present one. And some wouldn't maximise a window whose smallest size doesn't fit the screen.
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

// Called when the window manager may have maximised a window or given it its former size back, also because the user has asked the desktop for that.
void WindowPlaces::stateChanged (Window window)
{
    const auto found = places.find (window);
    if (found == places.end() || getMapState (window) != IsViewable)
        return;                                          // the window isn't open

    auto& place = found->second;
    const bool isNowMaximised = isMaximised (window);
    if (place.opensMaximised && place.shouldBeMaximised && ! isNowMaximised)
        return;                                          // some window managers open a window first, and maximise it afterwards
    place.opensMaximised = false;
    if (isNowMaximised == place.wasMaximised)
        return;
    place.wasMaximised = isNowMaximised;
    place.shouldBeMaximised = isNowMaximised;
    tellToolkit (window, isNowMaximised);
}

// The window manager has maximised a window or given it its former size back. The toolkit has to know that before it sees the new size.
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

// A screen has gone, come or changed its size, and the window manager moves windows about for a moment. So the windows return to their homes at once,
// and again after that moment (timerCallback).
void WindowPlaces::screensChanged()
{
    const bool isFirstChange = ! isTimerRunning();
    if (isFirstChange)
        rememberHomes();                                 // the toolkit hasn't yet heard of the moves, and still knows where the windows were before

    constexpr int settlingTime = 500;                    // milliseconds
    haveWindowsSettled = false;
    startTimer (settlingTime);
    juce::MessageManager::callAsync ([alive = juce::WeakReference<WindowPlaces> (this)]
    {
        if (alive != nullptr)
            alive->returnWindowsHome();
    });
}

// A window's home is where the user has put it. Where the window manager has put it after the last change of the screens is no home.
void WindowPlaces::rememberHomes()
{
    forEachUnmaximised ([] (const auto& window, Place& place)
    {
        const bool wasMovedByUser = window.getPosition() != place.positionAfterChange;
        if (! place.homePosition.has_value() || wasMovedByUser)
            place.homePosition = window.getPosition();
    });
}

// Called twice after a change of the screens: the windows return home once more, and later this notes where the window manager has put them.
void WindowPlaces::timerCallback()
{
    if (! haveWindowsSettled)
    {
        haveWindowsSettled = true;
        return returnWindowsHome();
    }
    stopTimer();
    forEachUnmaximised ([] (const auto& window, Place& place) { place.positionAfterChange = window.getPosition(); });
}

// Puts each window where it stood before the screens changed, or as near as the screens that are there now allow.
void WindowPlaces::returnWindowsHome()
{
    refreshScreens();
    forEachUnmaximised ([] (auto& window, const Place& place)
    {
        const auto home = window.getBounds().withPosition (place.homePosition.value_or (window.getPosition()));
        if (const auto* screen = juce::Desktop::getInstance().getDisplays().getDisplayForRect (home))
            window.setTopLeftPosition (home.constrainedWithin (screen->userArea).getPosition());
    });
}

}
