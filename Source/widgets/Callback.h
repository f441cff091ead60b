#pragma once

#include <functional>

// Calls a widget's callback if it is set. Function and arguments are copies, since the call may delete the widget.
template <typename Function, typename... Arguments> void runCallback (Function function, Arguments... arguments)
{
    if (function != nullptr)
        function (arguments...);
}

// Whether a function that one part of the program fills in for the others is there, as in isOffered (getWatchLists().manageGroups).
template <typename Signature> bool isOffered (const std::function<Signature>& function) { return function != nullptr; }
