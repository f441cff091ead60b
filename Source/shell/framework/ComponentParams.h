// What a page or panel shows.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct ComponentParams
{
    static constexpr int noList = -1, marketList = 0, watchListGroup = 1, recentlyBrowsed = 2;    // values of typeLinkage

    juce::String      code {};                           // "SH600000"
    juce::String      sourceLinkage {};                  // the list it was chosen from: list key, block id or watch-list group
    int               typeLinkage = marketList;          // kind of that list
    juce::StringArray stockList {};                      // the list's codes, for stepping through it
    juce::var         extend {};                         // further values of the caller
};
