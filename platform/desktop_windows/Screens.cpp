#include "platform/desktop_windows/Screens.h"

#include <algorithm>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

void findScreens()
{
    auto& screens = const_cast<juce::Displays&> (juce::Desktop::getInstance().getDisplays());
    screens.refresh();
    for (auto& screen : screens.displays)
        screen.verticalFrequencyHz = 60;                 // the toolkit would paint 100 times a second, more than most can show
}

static juce::Component::SafePointer<juce::Component> mainWindow;

void setMainWindow (juce::Component& window) { mainWindow = &window; }
juce::Component* getMainWindow() { return mainWindow != nullptr ? mainWindow.getComponent() : juce::TopLevelWindow::getTopLevelWindow (0); }

const juce::Displays::Display* getMainScreen()
{
    const auto& displays = juce::Desktop::getInstance().getDisplays();
    const auto* main = getMainWindow();
    return main != nullptr ? displays.getDisplayForRect (main->getBounds()) : displays.getPrimaryDisplay();
}

juce::Rectangle<int> fromPixels (juce::Rectangle<int> area)
{
    return (area.toFloat() / juce::Desktop::getInstance().getGlobalScaleFactor()).toNearestInt();
}

// Where KDE scales a Wayland session, it tells the desktop's size in larger units than pixels, and since Plasma 6 the free part of it, too.
static double getPixelsPerUnit (juce::Rectangle<double> free)
{
    const auto root = DefaultRootWindow (getDisplay());
    const auto size = getNumbers (root, "_NET_DESKTOP_GEOMETRY", XA_CARDINAL);
    XWindowAttributes pixels;
    if (size.size() < 2 || size[0] == 0 || free.getRight() > size[0] || free.getBottom() > size[1]
        || XGetWindowAttributes (getDisplay(), root, &pixels) == 0)
        return 1;
    return std::max (1.0, pixels.width / static_cast<double> (size[0]));         // a desktop may also be larger than the screens
}

juce::Rectangle<int> getWorkArea()
{
    const auto* screen = getMainScreen();
    if (screen == nullptr)
        return {};
    const auto numbers = getNumbers (DefaultRootWindow (getDisplay()), "_NET_WORKAREA", XA_CARDINAL);            // four for each virtual desktop
    if (numbers.size() < 4)
        return screen->totalArea;
    const auto free = juce::Rectangle<unsigned long> (numbers[0], numbers[1], numbers[2], numbers[3]).toDouble();
    const auto part = screen->totalArea.getIntersection (fromPixels ((free * getPixelsPerUnit (free)).toNearestInt()));
    return part.isEmpty() ? screen->totalArea : part;
}

void moveToMainScreen (juce::Component& window)
{
    const auto* from = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    const auto* to = getMainScreen();
    const auto centre = window.getBounds().getCentre();
    if (from != nullptr && to != nullptr && from != to && from->totalArea.contains (centre))
        window.setCentrePosition (centre + to->userArea.getCentre() - from->userArea.getCentre());
}

}
