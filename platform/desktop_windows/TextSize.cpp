#include "platform/desktop_windows/Screens.h"

#include <algorithm>
#include <cmath>

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

namespace
{
constexpr double plainDpi = 96;

// 0: there is none.
int readSetting (const char* name)
{
    const auto* settings = juce::XWindowSystem::getInstance()->getXSettings();
    const auto setting = settings != nullptr ? settings->getSetting (name) : juce::XWindowSystemUtilities::XSetting();
    return setting.isValid() ? std::max (0, setting.integerValue) : 0;
}

// Of the text alone, without the scale of the whole desktop.
double readTextDpi()
{
    for (const auto* name : { "Gdk/UnscaledDPI", "Xft/DPI" })
        if (const int dpi = readSetting (name); dpi > 0)
            return dpi / 1024.0;
    const double dpi = juce::String (XGetDefault (getDisplay(), "Xft", "dpi")).getDoubleValue();         // 0: it isn't set
    return dpi > 0 ? dpi : plainDpi;
}
}

void followTextSize (int smallestWidth, int smallestHeight)
{
    auto& desktop = juce::Desktop::getInstance();

    // From this list of screens, the toolkit would guess a scale for each, and another one when the desktop changes its own. Without
    // the list, there is one for all, which is set below.
    juce::X11Symbols::getInstance()->xRRGetScreenResources = [] (::Display*, Window) -> XRRScreenResources* { return nullptr; };
    findScreens();

    // 0.125: half a quarter, since it is rounded down below.
    double scale = std::max (1, readSetting ("Gdk/WindowScalingFactor")) * readTextDpi() / plainDpi + 0.125;
    for (const auto& screen : desktop.getDisplays().displays)                    // the window may go to each
    {
        const auto size = screen.totalArea.toDouble();
        if (const double fitting = std::min (size.getWidth() / smallestWidth, size.getHeight() / smallestHeight); fitting >= 1)
            scale = std::min (scale, fitting);
    }
    desktop.setGlobalScaleFactor (static_cast<float> (std::max (1.0, std::floor (4 * scale) / 4)));          // quarters keep lines even
    findScreens();
}

}
