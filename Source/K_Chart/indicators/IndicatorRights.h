// Which indicators the present user may see.
#pragma once

#include "QZ_Common/FunctionRights.h"

FunctionRight checkIndicatorPermission (const juce::String& name);               // also of a combination
bool needsSignIn (const juce::String& indicator);        // not for visitors, and he is one
bool mayShowIndicator (const juce::String& name);
