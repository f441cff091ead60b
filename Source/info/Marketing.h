// The small window with offers that appears after the start.
#pragma once

#include <functional>
#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

// It lies over the owner, at a position from his top left corner, and appears when its pictures are there. Letting go of
// the handle closes it.
std::shared_ptr<juce::Component> showMarketingPopup (juce::Component& owner, juce::Point<int> position, std::function<void (const juce::String& link)> onLink);
