// Image_Mgr's pictures by id, and buttons that show them. Widgets may still be drawn and laid out when the manager has gone:
// then there are none.
#pragma once

#include "widgets/Images.h"

constexpr int productPicture = 64;                       // also in the tray and the panels of the desktop

inline std::vector<juce::Image> findPictures (int id)    // always three: normal, over, down; or none
{
    auto* images = Image_Mgr::getInstance();
    return images != nullptr ? images->getImages (id) : std::vector<juce::Image>();
}

inline juce::Image findPicture (int id)
{
    const auto pictures = findPictures (id);
    return pictures.empty() ? juce::Image() : pictures[0];
}

// Scaled to the button's size. The second picture also shows while the button is held down.
inline void setPictures (juce::ImageButton& button, const juce::Image& normal, const juce::Image& over)
{
    button.setImages (false, true, true, normal, 1.0f, {}, over, 1.0f, {}, over, 1.0f, {});
}

inline void setPictures (juce::ImageButton& button, int id)
{
    if (const auto pictures = findPictures (id); ! pictures.empty())
        setPictures (button, pictures[0], pictures[1]);
}
