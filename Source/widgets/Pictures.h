// Image_Mgr's pictures by id, and buttons that show them. Widgets may still be drawn and laid out when the manager has gone:
// then there are none.
#pragma once

#include "widgets/Images.h"

constexpr int productPicture = 64;                       // also in the tray and the panels of the desktop

// A button's pictures by their id: normal, under the mouse, pressed. Empty when the program has no such pictures, or is about to end.
inline std::vector<juce::Image> findPictures (int id)
{
    auto* images = Image_Mgr::getInstance();
    return images != nullptr ? images->getImages (id) : std::vector<juce::Image>();
}

// A picture by its id. Invalid, so that it is drawn as nothing, when there is none.
inline juce::Image findPicture (int id)
{
    const auto pictures = findPictures (id);
    return pictures.empty() ? juce::Image() : pictures[0];
}

// Gives a button its usual picture, one for the mouse over it, and one for while it is pressed. All are scaled to the button's size.
inline void setPictures (juce::ImageButton& button, const juce::Image& normal, const juce::Image& underMouse, const juce::Image& pressed)
{
    constexpr bool resizesButton = false, scalesPictures = true, keepsProportions = true;
    constexpr float opaque = 1.0f;
    const juce::Colour noOverlay;
    button.setImages (resizesButton, scalesPictures, keepsProportions,
                      normal, opaque, noOverlay, underMouse, opaque, noOverlay, pressed, opaque, noOverlay);
}

inline void setPictures (juce::ImageButton& button, const juce::Image& normal, const juce::Image& underMouse)
{
    setPictures (button, normal, underMouse, underMouse);
}

inline void setPictures (juce::ImageButton& button, int id)
{
    if (const auto pictures = findPictures (id); pictures.size() >= 2)
        setPictures (button, pictures[0], pictures[1]);
}
