// Parts of a page by their type.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

// The first one that fits, also inside of others; null: there is none.
template <typename Child> Child* findChild (juce::Component& parent, const std::function<bool (Child&)>& fits = [] (Child&) { return true; })
{
    for (auto* child : parent.getChildren())
        if (auto* found = dynamic_cast<Child*> (child); found != nullptr && fits (*found))
            return found;
    for (auto* child : parent.getChildren())
        if (auto* found = findChild<Child> (*child, fits))
            return found;
    return nullptr;
}
