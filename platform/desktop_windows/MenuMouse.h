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
    // In place of XQueryPointer: beside an open submenu, a menu hears of no moves, but asks where the mouse is.
    static Bool find (::Display* display, Window window, Window* root, Window* child, int* x, int* y, int* xInside, int* yInside, unsigned* buttons)
    {
        const auto result = XQueryPointer (display, window, root, child, x, y, xInside, yInside, buttons);
        const juce::Point place (*x, *y);
        const auto now = juce::Time::getMillisecondCounter();
        const auto* menu = findMenu (*child);
        const bool hasSubmenu = menu != nullptr && ! menu->isCurrentlyModal();   // the submenu is
        const bool isTinyStep = place != known && place.getDistanceFrom (known) < 4 * juce::Desktop::getInstance().getGlobalScaleFactor();
        if (! (hasSubmenu && isTinyStep && now < lastKnown + 200))
        {
            known = place;
            lastKnown = now;
        }
        *x = known.x;
        *y = known.y;
        return result;
    }

    static void buttonChanged (Window window)
    {
        auto* menu = findMenu (window);
        if (menu == nullptr)
            return;
        lastKnown = 0;                                   // from now on the exact place counts
        const juce::Point farAbove (-1.0f, -100000.0f);  // a mouse that comes from there, its button held, isn't on its way to a submenu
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

    static inline juce::Point<int> known;                // to the toolkit
    static inline juce::uint32 lastKnown = 0;            // when the mouse was there
};

}
