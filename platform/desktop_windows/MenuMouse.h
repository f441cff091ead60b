// How a menu finds the mouse while a submenu of it is open: the submenu stays open while the mouse is on its way there.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // Tells the toolkit where the mouse is, so that a submenu stays open while the mouse moves towards it.
    static Bool queryPointer (::Display* display, Window window, Window* root, Window* child,
                              int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        if (! isDirectionUnclear (place, *child))
            notePlace (place);
        *x = toldPlace.x;
        *y = toldPlace.y;
        return result;
    }

    // Makes a menu accept a click even if the mouse seems to be on its way to a submenu.
    static void letMenuAcceptClick (Window window)
    {
        if (auto* menu = findMenu (window))
        {
            tellNextPlaceAtOnce();
            pretendMouseMovesAway (*menu);
        }
    }

private:
    static void notePlace (juce::Point<int> place) { toldPlace = place; timeAtToldPlace = juce::Time::getMillisecondCounter(); }
    static void tellNextPlaceAtOnce() { timeAtToldPlace = 0; }
    static bool hasWaitedLong() { return juce::Time::getMillisecondCounter() >= timeAtToldPlace + 200; }         // milliseconds

    // Whether the mouse has moved too little over a menu to show whether it is on its way to the open submenu.
    static bool isDirectionUnclear (juce::Point<int> place, Window menu) { return isSubmenuOpen (menu) && isTinyStep (place) && ! hasWaitedLong(); }

    static bool isSubmenuOpen (Window window)
    {
        const auto* menu = findMenu (window);
        return menu != nullptr && ! menu->isCurrentlyModal();            // the submenu is modal instead
    }

    static bool isTinyStep (juce::Point<int> place)
    {
        const float tinyStep = 4 * juce::Desktop::getInstance().getGlobalScaleFactor();      // pixels
        return place != toldPlace && place.getDistanceFrom (toldPlace) < tinyStep;
    }

    // Tells a menu that the user drags the mouse to a place far above the menu, and so away from any submenu.
    static void pretendMouseMovesAway (juce::Component& menu)
    {
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, juce::ModifierKeys::leftButtonModifier);
        const juce::Point farAboveMenu (-1.0f, -100000.0f);
        const auto mouse = juce::Desktop::getInstance().getMainMouseSource();
        const auto now = juce::Time::getCurrentTime();
        constexpr float noPen = 0;
        menu.mouseMove ({ mouse, farAboveMenu, {}, noPen, noPen, noPen, noPen, noPen, &menu, &menu, now, {}, now, 0, false });
    }

    static juce::Component* findMenu (Window window)
    {
        auto* peer = findPeer (window);
        return peer != nullptr && peer->getComponent().getName() == "menu" ? &peer->getComponent() : nullptr;
    }

    static inline juce::Point<int> toldPlace;            // where the toolkit believes that the mouse is
    static inline juce::uint32 timeAtToldPlace = 0;      // when the mouse was there last
};

}
