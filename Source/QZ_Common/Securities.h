// What the market data library knows under a code, answered at once from its memory. An unknown code gives an empty record or name.
#pragma once

#include <dvex/lookups.h>
#include <juce_core/juce_core.h>

v1::ObjInfo  findSecurity (const juce::String& code);    // also a sector or index
v1::stBlock  findBlock (const juce::String& idOrCode);   // a list or sector with its members
juce::String findName (const juce::String& code);        // of a security, sector or list
juce::String findSectorKind (const std::string& code);   // 概念, 地域 or 行业: sectors of different kinds may have the same name
