#include "platform/desktop_windows/Screens.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace platform
{

const juce::Displays::Display* getMainScreen()
{
    const auto& displays = juce::Desktop::getInstance().getDisplays();
    const auto* main = juce::TopLevelWindow::getTopLevelWindow (0);              // the first that was made
    return main != nullptr ? displays.getDisplayForRect (main->getBounds()) : displays.getPrimaryDisplay();
}

juce::Rectangle<int> getWorkArea()
{
    const auto* screen = getMainScreen();
    if (screen == nullptr)
        return { 1280, 768 };

    static ::Display* const display = XOpenDisplay (nullptr);
    Atom type = 0;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    auto area = screen->totalArea;
    if (display != nullptr && XGetWindowProperty (display, DefaultRootWindow (display), XInternAtom (display, "_NET_WORKAREA", False), 0, 4, False, XA_CARDINAL,
                                                  &type, &format, &count, &left, &data) == Success && format == 32 && count == 4)
    {
        const auto* values = reinterpret_cast<const long*> (data);
        const juce::Rectangle<int> free (static_cast<int> (values[0]), static_cast<int> (values[1]), static_cast<int> (values[2]), static_cast<int> (values[3]));
        const auto& desktop = juce::Desktop::getInstance();
        if (const auto part = area.getIntersection ((desktop.getDisplays().physicalToLogical (free).toFloat() / desktop.getGlobalScaleFactor()).toNearestInt()); ! part.isEmpty())
            area = part;
    }
    if (data != nullptr)
        XFree (data);
    return area;
}

// With larger texts the toolkit would look for the screen at another place.
void fillScreen (juce::Component& window)
{
    const auto& desktop = juce::Desktop::getInstance();
    const auto* screen = desktop.getDisplays().getDisplayForRect (window.getBounds());
    if (auto* peer = window.getPeer(); peer != nullptr && screen != nullptr)
        peer->setBounds ((screen->userArea.toFloat() * desktop.getGlobalScaleFactor()).toNearestInt(), true);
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
