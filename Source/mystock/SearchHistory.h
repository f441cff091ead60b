// What each user of this machine picked from the searches today, newest first.
#pragma once

#include <dvex/lookups.h>
#include <juce_core/juce_core.h>

// Each search has a history of its own.
enum SearchHistoryKind { statusBarHistory = 1, addDialogHistory = 2, searchBarHistory = 3, stockChooserHistory = 4 };

// What a search finds (the mask of v1::QZdata_SpiritChange), and what is shown of its history: the bits differ.
enum SearchedKinds { searchedShares = 1, searchedFunctions = 2, searchedIndicators = 4, searchedSectors = 8 | 16, searchedIndices = 32,
                     searchedEverything = 63 };
enum PickedKinds { pickedShares = 1, pickedSectors = 2, pickedIndicators = 4, pickedIndices = 8, pickedFunctions = 16 };

class KeyboardSpiritHistory
{
public:
    KeyboardSpiritHistory();
    ~KeyboardSpiritHistory();

    std::vector<v1::ObjInfo> getRecords (int historyKind, int kindMask) const;           // of PickedKinds; 0: all
    void addRecord (const v1::ObjInfo& pick, int historyKind);

    std::function<juce::Time()> getNow = juce::Time::getCurrentTime;

    JUCE_DECLARE_SINGLETON (KeyboardSpiritHistory, true)

private:
    struct Record { v1::ObjInfo info; int historyKind = 0; };
    struct Day { juce::int64 started = 0; std::vector<Record> records; };

    bool isToday (const Day& day) const;
    void load();
    void save() const;

    std::map<juce::String, Day> latestDays;              // on which each user picked something
};
