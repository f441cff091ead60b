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

// What is to fill the screen is maximised instead: a plain window of the screen's size would pass for a film or a game, and cover
// the panels of the desktop and all dialogs.
bool WindowPlaces::willMove (Window window, juce::Rectangle<int> bounds)
{
    const auto* peer = findPeer (window);
    if (peer == nullptr || ! isManaged (*peer))
        return true;
    auto& place = places[window];
    if (std::exchange (place.ignoresNextMove, false) || isFollowing)
        return false;
    const bool isMaximised = fillsScreen (bounds) && canMaximise();
    if (place.isMaximised != isMaximised && (isMaximised || ! peer->isFullScreen()))
        maximise (window, place.isMaximised = isMaximised);
    if (place.isMaximised)
        return false;
    place.position = bounds.getPosition();
    return true;
}

void WindowPlaces::willMaximise (Window window, bool maximised)
{
    auto& place = places[window];
    place.ignoresNextMove = maximised;                   // the toolkit gives the window the size that it still has
    if (std::exchange (place.isMaximised, maximised) != maximised)
        maximise (window, maximised);
}

void WindowPlaces::willOpen (Window window)
{
    auto& place = places[window];
    place.isOpening = true;
    place.wasMaximised = place.isAwaited = place.isMaximised;
    if (place.isMaximised != platform::isMaximised (window))
        maximise (window, place.isMaximised);
}

void WindowPlaces::opened (Window window)
{
    auto& place = places[window];
    place.isOpening = false;
    if (place.isMaximised && ! platform::isMaximised (window))
        maximise (window, true);                         // GNOME 48 overlooks what is asked while it makes the frame of the window
    stateChanged (window);
}

const juce::Point<int>* WindowPlaces::findWanted (Window window) const
{
    const auto place = places.find (window);
    return place != places.end() && place->second.isOpening && ! place->second.isMaximised ? &place->second.position : nullptr;
}

// Where the smallest size leaves no room on a screen, some window managers would refuse to maximise the window there.
static bool leavesRoom (const juce::ComponentBoundsConstrainer& limits)
{
    constexpr double room = 0.9;                         // without the panels of the desktop
    const auto& displays = juce::Desktop::getInstance().getDisplays().displays;
    return std::all_of (displays.begin(), displays.end(), [&] (const auto& display)
    {
        return limits.getMinimumWidth() < room * display.totalArea.getWidth() && limits.getMinimumHeight() < room * display.totalArea.getHeight();
    });
}

// The toolkit takes each window whose title bar it paints for one of fixed size. A maximised one has no limits: some window managers would leave
// it larger than a smaller screen that comes.
void WindowPlaces::addLimits (juce::ComponentPeer& peer, XSizeHints& place)
{
    const auto* window = dynamic_cast<const juce::ResizableWindow*> (&peer.getComponent());
    if (window != nullptr && window->isResizable())
    {
        const auto* limits = peer.getConstrainer();
        const auto& known = places[getWindow (peer)];
        const bool mayHaveFormerSize = isFollowing || known.ignoresNextMove || peer.isFullScreen();              // in `place`
        const bool isMaximised = mayHaveFormerSize ? known.isMaximised : fillsScreen ({ place.x, place.y, place.width, place.height });
        if (limits == nullptr || isMaximised || ! leavesRoom (*limits))
            return;
        const auto scale = peer.getComponent().getDesktopScaleFactor();
        place.flags |= PMinSize;
        place.min_width = static_cast<int> (limits->getMinimumWidth() * scale);
        place.min_height = static_cast<int> (limits->getMinimumHeight() * scale);
    }
    else if ((peer.getStyleFlags() & juce::ComponentPeer::windowHasMaximiseButton) == 0)
    {
        place.flags |= PMinSize | PMaxSize;
        place.min_width = place.max_width = place.width;
        place.min_height = place.max_height = place.height;
    }
}

// A window can be maximised by the desktop's own means, too, and that can end. The toolkit doesn't look, and must hear of it before the new
// size, which it would take for the one to go back to.
void WindowPlaces::stateChanged (Window window)
{
    const auto found = places.find (window);
    if (found == places.end() || getMapState (window) != IsViewable)
        return;                                          // while it opens, its state isn't settled
    auto& place = found->second;
    const bool isMaximised = platform::isMaximised (window);
    place.isAwaited = place.isAwaited && place.isMaximised && ! isMaximised;
    if (place.isAwaited)
        return;                                          // some window managers maximise a window only after they have opened it
    if (std::exchange (place.wasMaximised, isMaximised) == isMaximised)
        return;
    place.isMaximised = isMaximised;

    auto* peer = findPeer (window);
    if (peer == nullptr || peer->isFullScreen() == isMaximised)
        return;
    const juce::ScopedValueSetter following (isFollowing, true);
    peer->setBounds (peer->getBounds(), isMaximised);
    peer->getComponent().resized();
}

template <typename Action>
void WindowPlaces::forEachOnScreen (Action action)
{
    for (auto& [window, place] : places)
        if (auto* peer = findPeer (window); peer != nullptr && isManaged (*peer) && ! peer->isFullScreen())
            if (auto* component = dynamic_cast<juce::TopLevelWindow*> (&peer->getComponent()); component != nullptr && component->isVisible())
                action (*component, place);
}

// The windows of a screen that goes move to another one, and back when it is there again, apart from those that were moved meanwhile. Few
// window managers see to that. All of them move windows about for a moment after such a change.
void WindowPlaces::screensChanged()
{
    if (! isTimerRunning())
        forEachOnScreen ([] (auto& window, Place& place)
        {
            if (! place.home.has_value() || place.refuge != window.getPosition())
                place.home = window.getPosition();
        });
    constexpr int settlingTime = 500;
    haveReturnedTwice = false;
    startTimer (settlingTime);
    juce::MessageManager::callAsync ([alive = juce::WeakReference<WindowPlaces> (this)]
    {
        if (alive != nullptr)
            alive->returnToScreens();
    });
}

void WindowPlaces::timerCallback()
{
    if (! std::exchange (haveReturnedTwice, true))
        return returnToScreens();
    stopTimer();                                         // by now the window manager has told where it has really put them
    forEachOnScreen ([] (auto& window, Place& place) { place.refuge = window.getPosition(); });
}

void WindowPlaces::returnToScreens()
{
    findScreens();
    forEachOnScreen ([] (auto& window, const Place& place)
    {
        const auto bounds = window.getBounds().withPosition (place.home.value_or (window.getPosition()));
        if (const auto* screen = juce::Desktop::getInstance().getDisplays().getDisplayForRect (bounds))
            window.setTopLeftPosition (bounds.constrainedWithin (screen->userArea).getPosition());
    });
}

}
