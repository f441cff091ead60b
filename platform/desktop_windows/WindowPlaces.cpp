#include "platform/desktop_windows/WindowPlaces.h"

#include <algorithm>

#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Where the scale divides no screen evenly, releases of the toolkit round its size differently.
static bool fillsScreen (juce::Rectangle<int> bounds)
{
    const auto& screens = juce::Desktop::getInstance().getDisplays().displays;
    return std::any_of (screens.begin(), screens.end(), [area = fromPixels (bounds)] (const auto& screen)
    {
        return area.expanded (1).contains (screen.totalArea) && screen.totalArea.expanded (1).contains (area);
    });
}

// The toolkit moves a window. What is to fill the screen is maximised instead: a plain window of the screen's size would pass for a film or a game,
// and cover the panels of the desktop and all dialogs. False: X isn't to move it, because it's maximised, or is there already.
bool WindowPlaces::willMove (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findPeer (window);
    if (peer == nullptr || ! isManagedByDesktop (*peer))
        return true;
    auto& place = places[window];
    const bool isIgnored = place.ignoresNextMove || isTellingToolkit;
    place.ignoresNextMove = false;
    if (isIgnored)
        return false;

    const bool isToFillScreen = fillsScreen (bounds) && canMaximise();
    const bool staysMaximised = place.shouldBeMaximised && peer->isFullScreen();             // its size leaves out the desktop's panels
    const bool shouldBeMaximised = isToFillScreen || staysMaximised;
    if (shouldBeMaximised != place.shouldBeMaximised)
    {
        place.shouldBeMaximised = shouldBeMaximised;
        maximise (window, shouldBeMaximised);
    }
    if (! shouldBeMaximised)
        place.position = bounds.getPosition();
    return ! shouldBeMaximised;
}

// The toolkit maximises a window, or gives it its former size back.
void WindowPlaces::willMaximise (Window window, bool shouldBeMaximised)
{
    auto& place = places[window];
    place.ignoresNextMove = shouldBeMaximised;           // right after this, the toolkit moves it to where it still is
    if (place.shouldBeMaximised == shouldBeMaximised)
        return;
    place.shouldBeMaximised = shouldBeMaximised;
    maximise (window, shouldBeMaximised);
}

// The window manager is to open the window maximised, if the program wants it so.
void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    place.isOpening = true;
    place.wasMaximised = place.shouldBeMaximised;
    place.isStillToBeMaximised = place.shouldBeMaximised;
    if (place.shouldBeMaximised != isMaximised (window))
        maximise (window, place.shouldBeMaximised);
}

// The window manager has opened the window.
void WindowPlaces::opened (Window window)
{
    auto& place = places[window];
    place.isOpening = false;
    if (place.shouldBeMaximised && ! isMaximised (window))
        maximise (window, true);                         // GNOME 48 overlooks what is asked while it makes the frame of the window
    stateChanged (window);
}

const juce::Point<int>* WindowPlaces::findWanted (Window window) const
{
    const auto place = places.find (window);
    return place != places.end() && place->second.isOpening && ! place->second.shouldBeMaximised ? &place->second.position : nullptr;
}

// Where the smallest size leaves no room on a screen, some window managers would refuse to maximise the window there.
static bool leavesRoom (const juce::ComponentBoundsConstrainer& limits)
{
    constexpr double usable = 0.9;                       // the desktop's panels take the rest
    const auto& displays = juce::Desktop::getInstance().getDisplays().displays;
    return std::all_of (displays.begin(), displays.end(), [&] (const auto& display)
    {
        return limits.getMinimumWidth() < usable * display.totalArea.getWidth() && limits.getMinimumHeight() < usable * display.totalArea.getHeight();
    });
}

// Adds the sizes between which the user may resize the window: the toolkit would tell the window manager that each window whose title bar it
// paints has a fixed size. A maximised one has no limits: some window managers would leave it larger than a smaller screen that comes.
void WindowPlaces::addLimits (juce::ComponentPeer& peer, XSizeHints& hints)
{
    const auto* window = dynamic_cast<const juce::ResizableWindow*> (&peer.getComponent());
    if (window != nullptr && window->isResizable())
    {
        const auto* limits = peer.getConstrainer();
        const auto& place = places[getWindow (peer)];
        // While a window is being maximised or gets its former size back, the hints may still hold the size from before.
        const bool isSizeOutdated = isTellingToolkit || place.ignoresNextMove || peer.isFullScreen();
        const bool isMaximised = isSizeOutdated ? place.shouldBeMaximised : fillsScreen ({ hints.x, hints.y, hints.width, hints.height });
        if (limits == nullptr || isMaximised || ! leavesRoom (*limits))
            return;
        const auto scale = peer.getComponent().getDesktopScaleFactor();
        hints.flags |= PMinSize;
        hints.min_width = static_cast<int> (limits->getMinimumWidth() * scale);
        hints.min_height = static_cast<int> (limits->getMinimumHeight() * scale);
    }
    else if ((peer.getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) == 0)
    {
        hints.flags |= PMinSize | PMaxSize;
        hints.min_width = hints.max_width = hints.width;
        hints.min_height = hints.max_height = hints.height;
    }
}

// Called when the window manager may have maximised a window or given it its former size back, which the user can also ask for by the desktop's own
// means. The toolkit doesn't look, and must hear of it before the new size, which it would take for the one to go back to.
void WindowPlaces::stateChanged (Window window)
{
    const auto found = places.find (window);
    if (found == places.end() || getMapState (window) != IsViewable)
        return;                                          // while it opens, its state isn't settled
    auto& place = found->second;
    const bool isNowMaximised = isMaximised (window);
    if (isNowMaximised || ! place.shouldBeMaximised)
        place.isStillToBeMaximised = false;
    if (place.isStillToBeMaximised)
        return;                                          // some window managers maximise a window only after they have opened it
    if (isNowMaximised == place.wasMaximised)
        return;
    place.wasMaximised = isNowMaximised;
    place.shouldBeMaximised = isNowMaximised;

    auto* peer = findPeer (window);
    if (peer == nullptr || peer->isFullScreen() == isNowMaximised)
        return;
    const juce::ScopedValueSetter telling (isTellingToolkit, true);
    peer->setBounds (peer->getBounds(), isNowMaximised);
    peer->getComponent().resized();
}

// Each window that stands somewhere on a screen: those that are open and not maximised.
template <typename Action>
void WindowPlaces::forEachOnScreen (Action action)
{
    for (auto& [window, place] : places)
        if (auto* peer = findPeer (window); peer != nullptr && isManagedByDesktop (*peer) && ! peer->isFullScreen())
            if (auto* component = dynamic_cast<juce::TopLevelWindow*> (&peer->getComponent()); component != nullptr && component->isVisible())
                action (*component, place);
}

// When a screen goes, its windows move to another one, and back when it is there again, apart from those that were moved meanwhile. Few window
// managers see to that, and all of them move windows about for a moment after such a change. So the windows return to where they stood at once,
// and again when that moment is over.
void WindowPlaces::screensChanged()
{
    const bool isSettled = ! isTimerRunning();           // otherwise the windows are still on the move after the last change
    if (isSettled)
        forEachOnScreen ([] (auto& window, Place& place)
        {
            const bool wasMovedSince = place.refugePosition != window.getPosition();
            if (! place.homePosition.has_value() || wasMovedSince)
                place.homePosition = window.getPosition();
        });

    constexpr int settlingTime = 500;
    isSecondReturnDone = false;
    startTimer (settlingTime);
    juce::MessageManager::callAsync ([alive = juce::WeakReference<WindowPlaces> (this)]
    {
        if (alive != nullptr)
            alive->returnToScreens();
    });
}

// Some time after a change of the screens, the windows return to their places once more. After the same time again, the window manager has told
// where it has really put them.
void WindowPlaces::timerCallback()
{
    if (! isSecondReturnDone)
    {
        isSecondReturnDone = true;
        returnToScreens();
        return;
    }
    stopTimer();
    forEachOnScreen ([] (auto& window, Place& place) { place.refugePosition = window.getPosition(); });
}

// Puts each window where it stood before the screens changed, or as near as the screens that are there now allow.
void WindowPlaces::returnToScreens()
{
    findScreens();
    forEachOnScreen ([] (auto& window, const Place& place)
    {
        const auto bounds = window.getBounds().withPosition (place.homePosition.value_or (window.getPosition()));
        if (const auto* screen = juce::Desktop::getInstance().getDisplays().getDisplayForRect (bounds))
            window.setTopLeftPosition (bounds.constrainedWithin (screen->userArea).getPosition());
    });
}

}
