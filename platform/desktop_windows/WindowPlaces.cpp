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

// The toolkit is about to move a window. False: X doesn't move it, because the window is there already, or is maximised. A window that is to fill the
// screen is always maximised: otherwise the desktop would take it for a film or a game, and it would cover the desktop's panels and all dialogs.
bool WindowPlaces::mayMove (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findPeer (window);
    if (peer == nullptr || isPopUp (*peer))
        return true;

    auto& place = places[window];
    const bool isThereAlready = place.ignoresNextMove || isTellingToolkit;
    place.ignoresNextMove = false;
    if (isThereAlready)
        return false;

    const bool staysMaximised = place.shouldBeMaximised && peer->isFullScreen();
    const bool shouldBeMaximised = staysMaximised || (fillsScreen (bounds) && canMaximise());
    setMaximised (window, shouldBeMaximised);
    if (! shouldBeMaximised)
        place.wantedPosition = bounds.getPosition();
    return ! shouldBeMaximised;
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

// Tells the window manager, which is about to open the window, whether to maximise it.
void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    place.isOpening = true;
    place.wasMaximised = place.shouldBeMaximised;        // so that the toolkit isn't told when the window manager has done it
    place.isStillToBeMaximised = place.shouldBeMaximised;
    if (place.shouldBeMaximised != isMaximised (window))
        requestMaximised (window, place.shouldBeMaximised);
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

// Whether a window with these limits can be much smaller than each screen. Otherwise some window managers would refuse to maximise the window.
static bool leavesRoom (const juce::ComponentBoundsConstrainer& limits)
{
    constexpr double largestPart = 0.9;                  // of the screen, since the desktop's panels take the rest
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
    const bool isResizable = window != nullptr && window->isResizable();
    const bool canBeMaximised = (peer.getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) != 0;
    if (isResizable)
    {
        addSmallestSize (peer, hints);
    }
    else if (! canBeMaximised)
    {
        hints.flags |= PMinSize | PMaxSize;
        hints.min_width = hints.max_width = hints.width;
        hints.min_height = hints.max_height = hints.height;
    }
}

// A maximised window gets no smallest size: some window managers would leave it too large when a smaller screen takes the place of the present one.
void WindowPlaces::addSmallestSize (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto& place = places[getWindow (peer)];
    const bool isSizeChanging = isTellingToolkit || place.ignoresNextMove || peer.isFullScreen();            // the hints may hold the former size
    const bool isMaximised = isSizeChanging ? place.shouldBeMaximised : fillsScreen ({ hints.x, hints.y, hints.width, hints.height });
    const auto* limits = peer.getConstrainer();
    if (limits == nullptr || isMaximised || ! leavesRoom (*limits))
        return;
    const auto scale = peer.getComponent().getDesktopScaleFactor();
    hints.flags |= PMinSize;
    hints.min_width = static_cast<int> (limits->getMinimumWidth() * scale);
    hints.min_height = static_cast<int> (limits->getMinimumHeight() * scale);
}

// Called when the window manager may have maximised a window or given it its former size back. The user can also ask the desktop itself for that.
void WindowPlaces::stateChanged (Window window)
{
    const auto found = places.find (window);
    const bool isOpen = found != places.end() && getMapState (window) == IsViewable;
    if (! isOpen)
        return;

    auto& place = found->second;
    const bool isNowMaximised = isMaximised (window);
    if (place.isStillToBeMaximised && place.shouldBeMaximised && ! isNowMaximised)
        return;                                          // some window managers open a window first, and maximise it afterwards
    place.isStillToBeMaximised = false;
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

// When a screen goes, the window manager moves its windows to another screen. They go back when the screen is there again, unless the user has moved
// them meanwhile. For a moment after such a change, window managers move windows about: so the windows return at once, and again after that moment.
void WindowPlaces::screensChanged()
{
    if (! isTimerRunning())                              // the windows have settled since the last change
        rememberHomes();

    constexpr int settlingTime = 500;                    // milliseconds
    haveReturnedTwice = false;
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
    if (! haveReturnedTwice)
    {
        haveReturnedTwice = true;
        returnWindowsHome();
        return;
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
