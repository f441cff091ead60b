#pragma once

// Calls a widget's callback if it is set. Function and arguments are copies, since the call may delete the widget.
template <typename Function, typename... Arguments> void runCallback (Function function, Arguments... arguments)
{
    if (function != nullptr)
        function (arguments...);
}
