// How a menu finds the mouse while a submenu of it is open: the submenu stays open while the mouse is on its way there.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // The toolkit calls this instead of XQueryPointer, by which X11 tells where the mouse is. While a submenu is open,
    // tiny steps in the menu beside it are left out: the toolkit might close the submenu because of them.
    static Bool queryPointer (::Display* display, Window window, Window* root, Window* child,
                              int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        // X11 writes its answer to these pointers: x and y get the place on the screen, `child` the window there.
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        const Window windowUnderMouse = *child;
        if (! isTinyStepBySubmenu (place, windowUnderMouse))
            notePlace (place);

        // After a tiny step, the toolkit gets the place before it.
        *x = notedPlace.x;
        *y = notedPlace.y;
        return result;
    }

    // A menu ignores clicks while the mouse seems to be on its way to an open submenu. So before the menu gets a click,
    // this tells it for a moment that the mouse is far away.
    static void letMenuAcceptClick (Window window)
    {
        if (auto* menu = findMenu (window))
        {
            // During the next step, the menu itself also asks where the mouse is. Then it must hear the truth.
            tellTruePlaceNextTime();
            pretendMouseMovesAway (*menu);
        }
    }

private:
    static void notePlace (juce::Point<int> place) { notedPlace = place; timeOfNotedPlace = juce::Time::getMillisecondCounter(); }
    static void tellTruePlaceNextTime() { timeOfNotedPlace = 0; }
    static bool hasWaitedLong() { return juce::Time::getMillisecondCounter() >= timeOfNotedPlace + 200; }        // milliseconds

    // Whether the mouse has moved too little over a menu to show whether it is on its way to the open submenu.
    static bool isTinyStepBySubmenu (juce::Point<int> place, Window menu) { return isSubmenuOpen (menu) && isTinyStep (place) && ! hasWaitedLong(); }

    static bool isSubmenuOpen (Window window)
    {
        const auto* menu = findMenu (window);
        return menu != nullptr && ! menu->isCurrentlyModal();            // the submenu is modal instead
    }

    static bool isTinyStep (juce::Point<int> place)
    {
        const float tinyStep = 4 * juce::Desktop::getInstance().getGlobalScaleFactor();      // pixels
        return place != notedPlace && place.getDistanceFrom (notedPlace) < tinyStep;
    }

    // Tells a menu that the mouse is far above it, and so not on its way to an open submenu.
    static void pretendMouseMovesAway (juce::Component& menu)
    {
        // During this call, the left button counts as held. Or else the menu could believe that it was just released.
        const juce::ModifierKeys leftButton (juce::ModifierKeys::leftButtonModifier);
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, leftButton);

        // The report of a mouse move also has room for the pressure and the angles of a pen.
        const juce::Point farAboveMenu (-1.0f, -100000.0f);
        const auto mouse = juce::Desktop::getInstance().getMainMouseSource();
        const auto now = juce::Time::getCurrentTime();
        constexpr float noPen = 0;
        menu.mouseMove ({ mouse, farAboveMenu, leftButton, noPen, noPen, noPen, noPen, noPen, &menu, &menu, now, {}, now, 0, false });
    }

    static juce::Component* findMenu (Window window)
    {
        auto* peer = findPeer (window);
        return peer != nullptr && peer->getComponent().getName() == "menu" ? &peer->getComponent() : nullptr;
    }

    static inline juce::Point<int> notedPlace;           // where the toolkit believes that the mouse is
    static inline juce::uint32 timeOfNotedPlace = 0;     // when the mouse was there last
};

}
