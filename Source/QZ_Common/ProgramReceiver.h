// Receiver for answers that belong to the program as a whole and to no object of it.
#pragma once

#include "QZ_Common/MessageThread.h"

struct ProgramReceiver
{
    JUCE_DECLARE_WEAK_REFERENCEABLE (ProgramReceiver)
};

inline ProgramReceiver& getProgramReceiver()
{
    static ProgramReceiver receiver;
    return receiver;
}

// Returns a function that any thread may call. Each call runs the given function on the message thread, with copies of the arguments.
template <typename Function> auto toMessageThread (Function function)
{
    return toMessageThread (getProgramReceiver(), [function = std::move (function)] (auto&, const auto&... arguments) { function (arguments...); });
}
