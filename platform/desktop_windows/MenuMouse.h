// How a menu finds the mouse while a submenu of it is open: the submenu stays open while the mouse is on its way there.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // Tells the toolkit where the mouse is. While a submenu is open, tiny steps of the mouse are told a moment later.
    static Bool queryPointer (::Display* display, Window window, Window* root, Window* child,
                              int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        constexpr juce::uint32 longestDelay = 200;       // milliseconds
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        const auto now = juce::Time::getMillisecondCounter();
        const bool isToldLater = isSubmenuOpen (*child) && isTinyStep (place) && now < timeAtToldPlace + longestDelay;
        if (! isToldLater)
        {
            toldPlace = place;
            timeAtToldPlace = now;
        }
        *x = toldPlace.x;
        *y = toldPlace.y;
        return result;
    }

    // Makes a menu accept a click that comes while the mouse is on its way to a submenu.
    static void buttonChanged (Window window)
    {
        if (auto* menu = findMenu (window))
        {
            const juce::Point farAboveMenu (-1.0f, -100000.0f);
            tellNextPlaceAtOnce();
            pretendMouseIsAt (farAboveMenu, *menu);
        }
    }

private:
    static void tellNextPlaceAtOnce() { timeAtToldPlace = 0; }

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

    static void pretendMouseIsAt (juce::Point<float> place, juce::Component& menu)
    {
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, juce::ModifierKeys::leftButtonModifier);
        const auto now = juce::Time::getCurrentTime();
        menu.mouseMove ({ juce::Desktop::getInstance().getMainMouseSource(), place, {}, 0, 0, 0, 0, 0, &menu, &menu, now, {}, now, 0, false });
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
