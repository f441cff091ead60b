// Chinese literals as juce::String: "自选股"_s. A plain juce::String (const char*) takes ASCII only.
#pragma once

#include <juce_core/juce_core.h>

inline juce::String operator""_s (const char* text, size_t bytes)
{
    return juce::String::fromUTF8 (text, (int) bytes);
}
