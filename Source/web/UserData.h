// What the program's own pages learn of the user.
#pragma once

#include "web/Browser.h"

juce::String buildUserInfoText();
juce::String getWatchListCodes();                        // of the default group, with commas between them
void sendUserData (BaseBrowser& browser);                // both
