// First letters of the readings of Chinese characters, by which names are searched and sorted.
#pragma once

#include <unordered_map>

#include <juce_core/juce_core.h>

class PinYinTable
{
public:
    PinYinTable();                                       // reads system/PinYin.txt; without it names have only their letters
    ~PinYinTable() { clearSingletonInstance(); }

    juce::String getInitials (const juce::String& text) const;                   // "浦发银行" gives "PFYH"

    JUCE_DECLARE_SINGLETON (PinYinTable, true)

private:
    std::unordered_map<juce::juce_wchar, juce::juce_wchar> initials;
};
