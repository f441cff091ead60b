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
