// What the program's own pages learn of the user.
#pragma once

#include <juce_core/juce_core.h>

juce::String buildUserInfoText();
juce::StringArray getMyStockCodes();                     // of the default watch-list group
