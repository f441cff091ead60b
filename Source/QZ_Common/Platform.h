// The system that the program runs on.
#pragma once

#include <juce_core/juce_core.h>

juce::String getOSVersionName();                         // "Debian GNU/Linux 12 (bookworm)"

// In the user's own browser. Only addresses with http or https; false when there is no browser.
bool openInBrowser (const juce::String& address);
