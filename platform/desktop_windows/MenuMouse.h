// How a menu finds the mouse while a submenu of it is open: the submenu stays open while the mouse is on its way there.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // Tells the toolkit where the mouse is, in place of XQueryPointer. A menu keeps its submenu open while the mouse moves towards that, but asks
    // so often that a step of a pixel or two doesn't show where the mouse goes. So it hears of tiny steps later, or once they add up to a larger one.
    static Bool queryPointer (::Display* display, Window window, Window* root, Window* child,
                              int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        constexpr float tinyStep = 4;                    // pixels, before the desktop's scale
        constexpr juce::uint32 longestDelay = 200;       // milliseconds
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        const auto now = juce::Time::getMillisecondCounter();
        const auto* menu = findMenu (*child);
        const bool isSubmenuOpen = menu != nullptr && ! menu->isCurrentlyModal();            // the submenu is modal instead
        const bool isTinyStep = place != toldPlace
                                && place.getDistanceFrom (toldPlace) < tinyStep * juce::Desktop::getInstance().getGlobalScaleFactor();
        const bool isToldLater = isSubmenuOpen && isTinyStep && now < timeAtToldPlace + longestDelay;
        if (! isToldLater)
        {
            toldPlace = place;
            timeAtToldPlace = now;
        }
        *x = toldPlace.x;
        *y = toldPlace.y;
        return result;
    }

    // A menu ignores clicks while the mouse seems to be on its way to the submenu. So before each click, the menu hears that the mouse is far above,
    // with the button held: from there, the way to the clicked place doesn't lead to the submenu.
    static void buttonChanged (Window window)
    {
        auto* menu = findMenu (window);
        if (menu == nullptr)
            return;
        timeAtToldPlace = 0;                             // queryPointer tells the exact place next
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, juce::ModifierKeys::leftButtonModifier);
        const juce::Point farAbove (-1.0f, -100000.0f);
        const auto mouse = juce::Desktop::getInstance().getMainMouseSource();
        const auto now = juce::Time::getCurrentTime();
        const juce::MouseEvent moveToFarAbove (mouse, farAbove, {}, 0, 0, 0, 0, 0, menu, menu, now, {}, now, 0, false);
        menu->mouseMove (moveToFarAbove);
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
