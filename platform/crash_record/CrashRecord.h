// Leaves a record of a crash in dump/: what happened, in which version, where, and the calls that led there.
#pragma once

#include <juce_core/juce_core.h>

namespace platform
{
// From now on a crash writes dump/dump_<build>-<date>-<time>-<process>.dmp below the present working directory and then
// takes its usual course, so that the exit status tells of it. Older records than the ten newest are removed.
void installCrashRecord (int build, const juce::String& version);
}
