// Force and strength of a list's sectors, now or on a past trading day.
#pragma once

#include <map>

#include <dvex/objects.h>

#include "QZ_Common/LibraryQuestion.h"

class CStarsData final : private juce::Timer
{
public:
    struct stValue { double force = 0, strength = 0; };
    struct stRange { double strengthMax = 0, strengthMin = 0, forceMax = 0, forceMin = 0; };
    using Values = std::map<juce::String, stValue>;      // by the sector's code

    struct CListener
    {
        virtual ~CListener() = default;
        virtual void onDataReady() = 0;
        virtual void onDataFailed() = 0;                 // what there was stays
    };

    // Drops the values of another list or day. date: "2024-05-10"; empty: live. No block: changes nothing.
    void setBlock (const juce::String& blockId, const juce::String& date);
    void refresh();                                      // asks again; nothing for a past day, whose question repeats itself
    void clear() { setValues ({}); refresh(); }          // a new day has begun

    const juce::String& getBlockId() const { return blockId; }
    const juce::String& getDate() const { return date; }
    const Values& getValues() const { return values; }   // of this block and date: complete, or empty
    const stRange& getRange() const { return range; }

    CListener* listener = nullptr;

private:
    void timerCallback() override { refresh(); }
    void askForLiveList (int field, int requestNumber);
    void liveListFailed();
    void liveListArrived (int field, std::vector<IBlockSort::SortEntity> sectors);
    void showLiveLists();
    void askForPastDay();
    void takePastDay (const juce::var& answer);
    void setValues (Values newValues);
    void tellFailure() { if (listener != nullptr) listener->onDataFailed(); }

    juce::String blockId, date;
    Values values;
    stRange range;

    RequestNumber liveRequest;                           // both live lists share a number
    std::map<int, std::vector<IBlockSort::SortEntity>> liveLists;                // by their field, strength or force
    Renewal liveRetry { [this] { refresh(); } };
    LibraryQuestion pastDayQuestion { [this] (const juce::var& answer) { takePastDay (answer); }, [this] { tellFailure(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (CStarsData)
};
