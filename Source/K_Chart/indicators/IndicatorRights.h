// Which indicators the present user may see.
#pragma once

#include "QZ_Common/FunctionRights.h"

FunctionRight checkIndicatorPermission (const juce::String& name);               // also for a combination of indicators
bool needsSignIn (const juce::String& indicator);        // it isn't for visitors, and the user is one
bool mayShowIndicator (const juce::String& name);
