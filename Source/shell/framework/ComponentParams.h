// What a page or panel shows.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct ComponentParams
{
    static constexpr int watchListGroup = 1, recentlyBrowsed = 2;                // kinds of lists; 0: of the market

    juce::String      code {};                           // "SH600000"
    juce::String      sourceLinkage {};                  // the list it was chosen from: list key, block id or watch-list group
    int               typeLinkage = 0;                   // kind of that list
    juce::StringArray stockList {};                      // the list's codes, for stepping through it
    juce::var         extend {};                         // further values of the caller
};
