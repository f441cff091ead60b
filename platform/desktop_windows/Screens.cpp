#include "platform/desktop_windows/Screens.h"

#include <algorithm>
#include <cmath>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

// Reads again which screens there are and how large. The toolkit itself looks only once.
void refreshScreens()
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

// Converts an area from the desktop's units to pixels. If the desktop enlarges everything, a unit is more than one pixel.
static juce::Rectangle<int> toPixels (juce::Rectangle<double> area, double desktopWidthInUnits)
{
    XWindowAttributes sizeInPixels {};
    XGetWindowAttributes (getDisplay(), DefaultRootWindow (getDisplay()), &sizeInPixels);
    const double pixelsPerUnit = desktopWidthInUnits > 0 ? std::max (1.0, sizeInPixels.width / desktopWidthInUnits) : 1;
    return (area * pixelsPerUnit).toNearestInt();
}

// The size of the desktop, in its own units. Empty: the desktop doesn't tell it.
static juce::Rectangle<double> getDesktopArea()
{
    const auto size = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_DESKTOP_GEOMETRY", XA_CARDINAL);
    return size.size() < 2 ? juce::Rectangle<double>() : juce::Rectangle (size[0], size[1]).toDouble();
}

// The part of the desktop that its panels, such as a task bar, leave free for windows. It is in pixels, and empty if
// the desktop doesn't tell it.
static juce::Rectangle<int> getFreePixels()
{
    const auto area = getWindowProperty (DefaultRootWindow (getDisplay()), "_NET_WORKAREA", XA_CARDINAL);
    if (area.size() < 4)
        return {};
    const auto freePart = juce::Rectangle (area[0], area[1], area[2], area[3]).toDouble();

    // On a desktop that shows everything twice as large, a screen of 3840 pixels is 1920 units wide. Other desktops
    // tell the free part in units, too, but Plasma 5 tells it in pixels. Then the free part, 3840, is larger than the
    // whole desktop, 1920. That shows that the free part is in pixels.
    const auto desktopInUnits = getDesktopArea();
    const bool isPartInPixels = ! desktopInUnits.contains (freePart);

    // toPixels() compares the desktop's width in units with its width in pixels, to know how large a unit is.
    return isPartInPixels ? freePart.toNearestInt() : toPixels (freePart, desktopInUnits.getWidth());
}

// The part of the main screen that the desktop's panels leave free.
juce::Rectangle<int> getWorkArea()
{
    const auto* screen = getMainScreen();
    if (screen == nullptr)
        return {};
    const auto freePart = screen->totalArea.getIntersection (fromPixels (getFreePixels()));
    return freePart.isEmpty() ? screen->totalArea : freePart;
}

// If the computer has several screens, the toolkit opens windows on the primary one. This moves a new window from there
// to the screen with the main window.
void moveToMainScreen (juce::Component& window)
{
    const auto* primary = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    const auto* main = getMainScreen();
    const auto centre = window.getBounds().getCentre();

    // The window keeps its distance from the middle of the screen.
    if (primary != nullptr && main != nullptr && primary != main && primary->totalArea.contains (centre))
        window.setCentrePosition (centre + main->userArea.getCentre() - primary->userArea.getCentre());
}

constexpr double plainDpi = 96, scaleStep = 0.25;        // scales between two steps would make lines uneven

// How large the desktop shows texts, in dots per inch (DPI): 96 is usual, and more means larger texts. If the desktop
// enlarges everything, and not only texts, this isn't counted here.
static double readTextDpi()
{
    // Most desktops have a setting with one of these names.
    constexpr double unitsPerDpi = 1024;
    for (const auto* name : { "Gdk/UnscaledDPI", "Xft/DPI" })
        if (const int setting = readDesktopSetting (name); setting > 0)
            return setting / unitsPerDpi;

    // Other desktops use an older list of settings, which X11 keeps. If the list has no "dpi", the usual 96 counts.
    const double dpi = juce::String (XGetDefault (getDisplay(), "Xft", "dpi")).getDoubleValue();
    return dpi > 0 ? dpi : plainDpi;
}

// How much larger than usual the desktop shows texts, in steps of a quarter. 1: it shows them as usual, or smaller.
static double getTextScale()
{
    const double scale = std::max (1, readDesktopSetting ("Gdk/WindowScalingFactor")) * readTextDpi() / plainDpi;
    return std::max (1.0, std::round (scale / scaleStep) * scaleStep);
}

// How much a window of this size can be enlarged until it fills a screen, in steps of a quarter.
static double getLargestScale (const juce::Displays::Display& screen, int width, int height)
{
    const auto size = screen.totalArea.toDouble();
    const double largestScale = std::min (size.getWidth() / width, size.getHeight() / height);
    return std::floor (largestScale / scaleStep) * scaleStep;
}

// Keeps the toolkit from guessing another scale for each screen.
static void useOneScaleForAllScreens()
{
    juce::X11Symbols::getInstance()->xRRGetScreenResources = [] (::Display*, Window) -> XRRScreenResources* { return nullptr; };
    refreshScreens();
}

// Enlarges the program's windows as the desktop enlarges texts, but only as far as the main window's smallest size still fits each screen.
void setScaleOfWindows (int smallestWidth, int smallestHeight)
{
    useOneScaleForAllScreens();
    auto& desktop = juce::Desktop::getInstance();
    double scale = getTextScale();
    for (const auto& screen : desktop.getDisplays().displays)
    {
        const double largestScale = getLargestScale (screen, smallestWidth, smallestHeight);
        const bool fitsScreen = largestScale >= 1;
        if (fitsScreen)                                  // a screen that is too small even without enlargement doesn't count
            scale = std::min (scale, largestScale);
    }
    desktop.setGlobalScaleFactor (static_cast<float> (scale));
    refreshScreens();                                    // with a new scale, the toolkit lists the screens anew, and loses what this has set
}

}
