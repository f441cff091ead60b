// What the program tells others about the system it runs on.
#pragma once

#include <juce_core/juce_core.h>

juce::String getOSVersionName();                         // "Debian GNU/Linux 12 (bookworm)"
