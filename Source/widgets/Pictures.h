// Image_Mgr's pictures for widgets, which may be drawn and laid out when the manager has gone.
#pragma once

#include "widgets/Images.h"

constexpr int productPicture = 64;                       // also in the tray and the panels of the desktop

inline std::vector<juce::Image> findPictures (int id)    // normal, over, down; or none
{
    auto* images = Image_Mgr::getInstance();
    return images != nullptr ? images->getImages (id) : std::vector<juce::Image>();
}

inline juce::Image findPicture (int id)
{
    const auto pictures = findPictures (id);
    return pictures.empty() ? juce::Image() : pictures[0];
}
