#include "platform/desktop_windows/Screens.h"

#include <algorithm>
#include <cmath>

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xresource.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/Xinerama.h>
#include <X11/extensions/Xrandr.h>
#include <X11/Xcursor/Xcursor.h>
#undef KeyPress

#include <juce_gui_basics/native/x11/juce_linux_X11_Symbols.h>
#include <juce_gui_basics/native/x11/juce_linux_XWindowSystem.h>

namespace platform
{

namespace
{
constexpr double plainDpi = 96, smallestWidth = 1280, smallestHeight = 768;      // of a screen that the main window can be used on

// 0: there is none.
int readSetting (const char* name)
{
    const auto* settings = juce::XWindowSystem::getInstance()->getXSettings();
    const auto setting = settings != nullptr ? settings->getSetting (name) : juce::XWindowSystemUtilities::XSetting();
    return setting.isValid() ? std::max (0, setting.integerValue) : 0;
}

// Without what the whole scale of the desktop adds.
double readTextDpi()
{
    for (const auto* name : { "Gdk/UnscaledDPI", "Xft/DPI" })
        if (const int dpi = readSetting (name); dpi > 0)
            return dpi / 1024.0;
    const char* dpi = XGetDefault (juce::XWindowSystem::getInstance()->getDisplay(), "Xft", "dpi");
    return dpi != nullptr && juce::String (dpi).getDoubleValue() > 0 ? juce::String (dpi).getDoubleValue() : plainDpi;
}
}

// The toolkit knows the whole scale only, and many desktops have none but larger texts.
void followTextSize()
{
    auto& desktop = juce::Desktop::getInstance();
    const auto* primary = desktop.getDisplays().getPrimaryDisplay();
    if (primary == nullptr)
        return;
    double scale = std::max (1, readSetting ("Gdk/WindowScalingFactor")) * readTextDpi() / plainDpi + 0.125;
    for (const auto& screen : desktop.getDisplays().displays)                    // all have one scale, and the window may go to each
        if (const double fitting = screen.scale * std::min (screen.totalArea.getWidth() / smallestWidth, screen.totalArea.getHeight() / smallestHeight); fitting >= 1)
            scale = std::min (scale, fitting);
    scale = std::max (1.0, std::floor (4 * scale) / 4);                          // quarters keep lines even
    desktop.setGlobalScaleFactor (static_cast<float> (scale / primary->scale));
}

}
