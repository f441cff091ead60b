// Which indicators the present user may see.
#pragma once

#include <juce_core/juce_core.h>

bool needsSignIn (const juce::String& indicator);        // not for visitors, and he is one
bool mayShowIndicator (const juce::String& name);
