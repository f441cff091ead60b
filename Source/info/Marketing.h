// The small window with offers that appears after the start.
#pragma once

#include <functional>
#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

// The window lies over the owner and appears when its pictures are there. Letting go of the handle closes it.
std::shared_ptr<juce::Component> showMarketingPopup (juce::Component& owner, std::function<void (const juce::String& link)> onLink);
