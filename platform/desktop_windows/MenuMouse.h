// How a menu finds the mouse while a submenu of it is open: the submenu stays open while the mouse is on its way there.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // Tells the toolkit where the mouse is, in place of XQueryPointer.
    static Bool queryPointer (::Display* display, Window window, Window* root, Window* child,
                              int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        updatePlace ({ *x, *y }, isSubmenuOpen (*child));
        *x = toldPlace.x;
        *y = toldPlace.y;
        return result;
    }

    // Makes a menu accept a click while its submenu is open. It would ignore the click if the mouse seemed to be on its way to the submenu.
    static void buttonChanged (Window window)
    {
        const juce::Point farAboveMenu (-1.0f, -100000.0f);
        if (auto* menu = findMenu (window))
        {
            timeAtToldPlace = 0;                         // the toolkit hears of the next place at once
            pretendMouseIsAt (farAboveMenu, *menu);
        }
    }

private:
    // While a submenu is open, tiny steps are told later, or together: a single one doesn't show whether the mouse is on its way there.
    static void updatePlace (juce::Point<int> place, bool isSubmenuShown)
    {
        constexpr juce::uint32 longestDelay = 200;       // milliseconds
        const auto now = juce::Time::getMillisecondCounter();
        if (isSubmenuShown && isTinyStep (place) && now < timeAtToldPlace + longestDelay)
            return;
        toldPlace = place;
        timeAtToldPlace = now;
    }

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

    // Tells a menu that the mouse has moved to this place, with the left button held.
    static void pretendMouseIsAt (juce::Point<float> place, juce::Component& menu)
    {
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, juce::ModifierKeys::leftButtonModifier);
        const auto mouse = juce::Desktop::getInstance().getMainMouseSource();
        const auto now = juce::Time::getCurrentTime();
        menu.mouseMove ({ mouse, place, {}, 0, 0, 0, 0, 0, &menu, &menu, now, {}, now, 0, false });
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
