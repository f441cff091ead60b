// What the program's own pages learn of the user.
#pragma once

#include <juce_core/juce_core.h>

juce::String buildUserInfoText();                        // JSON; empty when nobody is signed in
juce::StringArray getMyStockCodes();                     // of the default watch-list group
