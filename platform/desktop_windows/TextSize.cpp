#include "platform/desktop_windows/Screens.h"

#include <algorithm>
#include <cmath>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

namespace
{
constexpr double plainDpi = 96;

// A number among the desktop's settings for all programs; 0: it isn't set.
int readSetting (const char* name)
{
    const auto* settings = juce::XWindowSystem::getInstance()->getXSettings();
    const auto setting = settings != nullptr ? settings->getSetting (name) : juce::XWindowSystemUtilities::XSetting();
    return setting.isValid() ? std::max (0, setting.integerValue) : 0;
}

// The desktop's resolution for texts, in dots per inch: 96 is plain, more means larger texts. The scale of the whole desktop isn't in it.
double readTextDpi()
{
    constexpr double settingPerDpi = 1024;
    for (const auto* name : { "Gdk/UnscaledDPI", "Xft/DPI" })
        if (const int setting = readSetting (name); setting > 0)
            return setting / settingPerDpi;
    const double dpi = juce::String (XGetDefault (getDisplay(), "Xft", "dpi")).getDoubleValue();         // 0: it isn't set
    return dpi > 0 ? dpi : plainDpi;
}
}

// Scales the program's windows as the desktop scales texts, but never so much that the smallest main window wouldn't fit each screen.
void followTextSize (int smallestWidth, int smallestHeight)
{
    auto& desktop = juce::Desktop::getInstance();

    // From this list of screens, the toolkit would guess a scale for each, and another one when the desktop changes its own. Without
    // the list, there is one for all, which is set below.
    juce::X11Symbols::getInstance()->xRRGetScreenResources = [] (::Display*, Window) -> XRRScreenResources* { return nullptr; };
    findScreens();

    constexpr double halfQuarter = 0.125;                // the scale is rounded down to quarters below
    double scale = std::max (1, readSetting ("Gdk/WindowScalingFactor")) * readTextDpi() / plainDpi + halfQuarter;
    for (const auto& screen : desktop.getDisplays().displays)                    // the window may go to each
    {
        const auto size = screen.totalArea.toDouble();
        const double largestScale = std::min (size.getWidth() / smallestWidth, size.getHeight() / smallestHeight);
        if (largestScale >= 1)                           // otherwise the window doesn't fit this screen anyway
            scale = std::min (scale, largestScale);
    }
    desktop.setGlobalScaleFactor (static_cast<float> (std::max (1.0, std::floor (4 * scale) / 4)));          // quarters keep lines even
    findScreens();
}

}
