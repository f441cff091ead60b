// How a menu finds the mouse while a submenu of it is open: the submenu stays open while the mouse is on its way there.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // Tells the toolkit where the mouse is. The toolkit calls this instead of the X11 function XQueryPointer. While a
    // submenu is open, a tiny movement could make the toolkit close the submenu, so the mouse seems to stand still.
    static Bool queryPointer (::Display* display, Window window, Window* root, Window* child,
                              int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        // X11 writes its answer to the pointers: x and y get the mouse's place on the screen, `child` the window there.
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        const Window windowUnderMouse = *child;
        if (! isTinyMovementBySubmenu (place, windowUnderMouse))
            noteReportedPlace (place);

        // After a tiny movement, reportedPlace is still the former place, and the toolkit gets that one again.
        *x = reportedPlace.x;
        *y = reportedPlace.y;
        return result;
    }

    // Called before a menu gets a click. The menu would ignore the click while the mouse seems to be on its way to a
    // submenu, so the mouse seems to move away first.
    static void letMenuAcceptClick (Window window)
    {
        if (auto* menu = findMenu (window))
            pretendMouseMovesAway (*menu);
    }

private:
    static void noteReportedPlace (juce::Point<int> place) { reportedPlace = place; timeOfReportedPlace = juce::Time::getMillisecondCounter(); }
    static void reportRealPlaceNextTime() { timeOfReportedPlace = 0; }
    static bool hasWaitedLong() { return juce::Time::getMillisecondCounter() >= timeOfReportedPlace + 200; } // milliseconds

    // Whether the mouse has moved too little over a menu to show whether it is on its way to the open submenu.
    static bool isTinyMovementBySubmenu (juce::Point<int> place, Window menu)
    {
        return isSubmenuOpen (menu) && isTinyMovement (place) && ! hasWaitedLong();
    }

    static bool isSubmenuOpen (Window window)
    {
        const auto* menu = findMenu (window);
        return menu != nullptr && ! menu->isCurrentlyModal();            // the submenu is modal instead
    }

    static bool isTinyMovement (juce::Point<int> place)
    {
        const float tinyDistance = 4 * juce::Desktop::getInstance().getGlobalScaleFactor();  // pixels
        return place != reportedPlace && place.getDistanceFrom (reportedPlace) < tinyDistance;
    }

    // Tells a menu that the mouse is far above it, and so not on its way to an open submenu.
    static void pretendMouseMovesAway (juce::Component& menu)
    {
        // When the menu hears of a movement, it also calls queryPointer(), which must tell the real place this time.
        reportRealPlaceNextTime();
        sendMouseMove (menu, { -1.0f, -100000.0f });
    }

    // Makes a menu believe that the mouse has moved to a place, counted from the menu's upper left corner.
    static void sendMouseMove (juce::Component& menu, juce::Point<float> place)
    {
        // When the left mouse button is released, a menu may choose an entry or close. To prevent this, the button
        // counts as held down during this call.
        const juce::ModifierKeys leftButton (juce::ModifierKeys::leftButtonModifier);
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, leftButton);

        // The report of a mouse move also has room for the pressure and the angles of a pen.
        const auto mouse = juce::Desktop::getInstance().getMainMouseSource();
        const auto now = juce::Time::getCurrentTime();
        constexpr float noPen = 0;
        menu.mouseMove ({ mouse, place, leftButton, noPen, noPen, noPen, noPen, noPen, &menu, &menu, now, {}, now, 0, false });
    }

    static juce::Component* findMenu (Window window)
    {
        auto* peer = findPeer (window);
        return peer != nullptr && peer->getComponent().getName() == "menu" ? &peer->getComponent() : nullptr;
    }

    static inline juce::Point<int> reportedPlace;        // where the toolkit believes that the mouse is
    static inline juce::uint32 timeOfReportedPlace = 0;  // when the mouse was there last
};

}
