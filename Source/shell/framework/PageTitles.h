// Captions of the page tabs by page file.
#pragma once

#include <juce_core/juce_core.h>

juce::String pageTitleOf (const juce::String& page);                             // ".json" may be missing; empty: no such page
juce::StringArray filesWithSameTitle (const juce::String& file);                 // they share one tab; the file itself included
