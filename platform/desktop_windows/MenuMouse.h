// How a menu finds the mouse while a submenu of it is open.
//
// The mouse may cross other entries on its way to the submenu. The toolkit tells that way by the last two places of the mouse, but looks so
// often that they are a pixel or two apart, which it takes for a rest or for another way: the submenu closes. So the menu finds the mouse where
// it was, until that is four pixels further on, or rests. And the toolkit ignores a click on that way, so each press and release ends it.
#pragma once

#include "platform/desktop_windows/WindowManager.h"

namespace platform
{

class MenuMouse
{
public:
    // Takes the place of XQueryPointer, by which a menu with an open submenu asks where the mouse is. If the answers were only a pixel or two apart,
    // the toolkit couldn't see that the mouse is on its way to the submenu, and would close that: so a tiny step isn't told for a while.
    static Bool find (::Display* display, Window window, Window* root, Window* child, int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        constexpr float tinyStep = 4;                    // pixels, before the desktop's scale
        constexpr juce::uint32 restingTime = 200;        // milliseconds, after which the exact place counts
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        const auto now = juce::Time::getMillisecondCounter();
        const auto* menu = findMenu (*child);
        const bool hasSubmenu = menu != nullptr && ! menu->isCurrentlyModal();   // the submenu is modal
        const bool isTinyStep = place != toldPlace
                                && place.getDistanceFrom (toldPlace) < tinyStep * juce::Desktop::getInstance().getGlobalScaleFactor();
        const bool isKeptBack = hasSubmenu && isTinyStep && now < timeAtToldPlace + restingTime;
        if (! isKeptBack)
        {
            toldPlace = place;
            timeAtToldPlace = now;
        }
        *x = toldPlace.x;
        *y = toldPlace.y;
        return result;
    }

    // A button was pressed or released over a window, perhaps a menu. The toolkit ignores clicks on a menu while it believes that the mouse is on its
    // way to the submenu. So the menu is told of a move that can't be on that way: from far above, with the button held.
    static void buttonChanged (Window window)
    {
        auto* menu = findMenu (window);
        if (menu == nullptr)
            return;
        timeAtToldPlace = 0;                             // from now on the exact place counts
        const juce::Point farAbove (-1.0f, -100000.0f);
        const juce::ScopedValueSetter<juce::ModifierKeys> held (juce::ModifierKeys::currentModifiers, juce::ModifierKeys::leftButtonModifier);
        const auto now = juce::Time::getCurrentTime();
        menu->mouseMove ({ juce::Desktop::getInstance().getMainMouseSource(), farAbove, {}, 0, 0, 0, 0, 0, menu, menu, now, {}, now, 0, false });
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
