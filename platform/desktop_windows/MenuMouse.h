// How a menu finds the mouse while a submenu of it is open: the submenu stays open while the mouse is on its way there.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // Replaces XQueryPointer for the toolkit. A menu closes its submenu unless two answers show that the mouse is on its way there. A step of a pixel
    // or two doesn't show it: so the menu gets the former place until the mouse has gone further, or has rested.
    static Bool queryPointer (::Display* display, Window window, Window* root, Window* child,
                              int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        constexpr float tinyStep = 4;                    // pixels, before the desktop's scale
        constexpr juce::uint32 restingTime = 200;        // milliseconds
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        const auto now = juce::Time::getMillisecondCounter();
        const auto* menu = findMenu (*child);
        const bool hasSubmenu = menu != nullptr && ! menu->isCurrentlyModal();   // the submenu is modal
        const bool hasMoved = place != toldPlace;
        const bool isNear = place.getDistanceFrom (toldPlace) < tinyStep * juce::Desktop::getInstance().getGlobalScaleFactor();
        const bool isTooSoon = now < timeAtToldPlace + restingTime;
        if (! (hasSubmenu && hasMoved && isNear && isTooSoon))
        {
            toldPlace = place;
            timeAtToldPlace = now;
        }
        *x = toldPlace.x;
        *y = toldPlace.y;
        return result;
    }

    // A menu ignores clicks while the mouse seems to be on its way to the submenu. So before each click, the menu hears of a move from far above.
    static void buttonChanged (Window window)
    {
        auto* menu = findMenu (window);
        if (menu == nullptr)
            return;
        timeAtToldPlace = 0;                             // the next answer is the exact place
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, juce::ModifierKeys::leftButtonModifier);
        const juce::Point farAbove (-1.0f, -100000.0f);
        const auto mouse = juce::Desktop::getInstance().getMainMouseSource();
        const auto now = juce::Time::getCurrentTime();
        const juce::MouseEvent moveFromFarAbove (mouse, farAbove, {}, 0, 0, 0, 0, 0, menu, menu, now, {}, now, 0, false);
        menu->mouseMove (moveFromFarAbove);
    }

private:
    static juce::Component* findMenu (Window window)
    {
        auto* peer = findPeer (window);
        return peer != nullptr && peer->getComponent().getName() == "menu" ? &peer->getComponent() : nullptr;
    }

    static inline juce::Point<int> toldPlace;            // where the toolkit believes that the mouse is
    static inline juce::uint32 timeAtToldPlace = 0;      // when the mouse was there last
};

}
