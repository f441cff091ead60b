// Parts of a page by their type.
#pragma once

#include <functional>
#include <stdexcept>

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

// One that must be there: without it the test fails, and the next ones still run.
template <typename Child> Child& getChild (juce::Component& parent, const std::function<bool (Child&)>& fits = [] (Child&) { return true; })
{
    if (auto* found = findChild<Child> (parent, fits))
        return *found;
    throw std::runtime_error (std::string ("no part of the type ") + typeid (Child).name());
}
