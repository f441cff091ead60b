// What each user of this machine picked from the searches today, newest first. Written after each pick; a new day starts
// with an empty list.
#pragma once

#include <dvex/lookups.h>
#include <juce_core/juce_core.h>

class KeyboardSpiritHistory
{
public:
    KeyboardSpiritHistory();
    ~KeyboardSpiritHistory();

    // Kinds of history: 1 status bar, 2 add dialog, 3 search bar, 4 stock chooser. Bits of the mask: 1 shares, 2 sectors,
    // 4 indicators, 8 indices, 16 functions; 0: all.
    std::vector<v1::ObjInfo> getRecords (int historyKind, int kindMask) const;
    void addRecord (const v1::ObjInfo& pick, int historyKind);

    std::function<juce::Time()> getNow = juce::Time::getCurrentTime;

    JUCE_DECLARE_SINGLETON (KeyboardSpiritHistory, true)

private:
    struct Record { v1::ObjInfo info; int historyKind = 0; };
    struct Day { juce::int64 started = 0; std::vector<Record> records; };

    bool isToday (const Day& day) const;
    void load();
    void save() const;

    std::map<juce::String, Day> users;
};
