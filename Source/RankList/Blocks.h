// Names for the block whose members a list shows: its key in page files, its id and its code.
#pragma once

#include <juce_core/juce_core.h>

juce::String blockIdOfListKey (const juce::String& key);         // "HS_A" gives "qz_1_sec_8"; empty: no such key
juce::String listKeyOfBlockId (const juce::String& blockId);     // empty: the block has no key
juce::String toBlockId (const juce::String& block);              // of a list key, a block id or a block's code; else the text itself
bool isSectorListBlock (const juce::String& blockId);            // its rows are sectors
juce::String sectorListOfBlock (const juce::String& blockCode);  // the list a sector is in; empty: in none
