#include "platform/desktop_windows/Screens.h"

#include <algorithm>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Reads again which screens there are and how large. The toolkit itself looks only once.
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

// Where KDE scales a Wayland session, it tells the desktop's size in larger units than pixels; since Plasma 6, also the free part of it. A free
// part that reaches beyond this size is told in pixels.
static double getPixelsPerUnit (juce::Rectangle<double> freePart)
{
    const auto root = DefaultRootWindow (getDisplay());
    const auto size = getWindowProperty (root, "_NET_DESKTOP_GEOMETRY", XA_CARDINAL);    // width and height
    const bool isSizeKnown = size.size() >= 2 && size[0] != 0;
    if (! isSizeKnown || freePart.getRight() > size[0] || freePart.getBottom() > size[1])
        return 1;
    XWindowAttributes pixels;
    if (XGetWindowAttributes (getDisplay(), root, &pixels) == 0)
        return 1;
    return std::max (1.0, pixels.width / static_cast<double> (size[0]));         // a desktop may also be larger than the screens
}

// The part of the main screen that the desktop's panels leave free.
juce::Rectangle<int> getWorkArea()
{
    const auto* screen = getMainScreen();
    if (screen == nullptr)
        return {};
    const auto areas = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_WORKAREA", XA_CARDINAL);       // four for each virtual desktop
    if (areas.size() < 4)
        return screen->totalArea;
    const auto freePart = juce::Rectangle<unsigned long> (areas[0], areas[1], areas[2], areas[3]).toDouble();    // of all screens together
    const auto freeOnScreen = screen->totalArea.getIntersection (fromPixels ((freePart * getPixelsPerUnit (freePart)).toNearestInt()));
    return freeOnScreen.isEmpty() ? screen->totalArea : freeOnScreen;
}

// The toolkit puts new windows on the screen that the desktop calls the primary one. The program's main window may be on another one: this moves a
// new window there, to the same place.
void moveToMainScreen (juce::Component& window)
{
    const auto* primary = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    const auto* main = getMainScreen();
    const auto centre = window.getBounds().getCentre();
    if (primary != nullptr && main != nullptr && primary != main && primary->totalArea.contains (centre))
        window.setCentrePosition (centre + main->userArea.getCentre() - primary->userArea.getCentre());
}

}
