// A pool: shares that the server has picked by a rule, and picks anew on each trading day.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include <dvex/qzxg.h>

#include "QZ_Common/CallbackList.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/LibraryQuestion.h"

enum class Pool
{
    executives, seats, mainForce, contested,                                     // by who buys the shares; contested: what any of them buys
    research, whiteHorse, forecast, basic, combined, technical, funds, choice,   // strategies
    featureIndicator, signalCombination,                                         // searched in the user's own range
    researchPages,                                                               // web pages: only their time is known here
    marginTrading, northbound,
    publicFunds, privateFunds, qfii, insurers, socialSecurity                    // by who holds the shares
};

// What a pool is narrowed by; each reads the fields that it knows. Texts are plain, they are encoded on their way.
struct PoolRequest
{
    juce::String signal {};                                                      // feature indicator; empty: the whole pool
    juce::StringArray conditions {};                                             // strategies: overlays. Combinations: signals
    std::vector<std::string> blocks {};                                          // ids of the range, where the pool has one
    bool includesST = false;                                                     // ST: in special treatment
    int daysWithoutSignal = 0;                                                   // feature indicator: only the first signal after so many days
    std::map<int, std::vector<int>> fundConditions { { 0, {} }, { 1, {} }, { 2, {} } };      // kind of funds -> conditions that are on
    bool largestSumFirst = false;                                                // contested shares
};

class PoolData
{
public:
    explicit PoolData (Pool pool);

    void request (PoolRequest newRequest);                                       // answers to earlier ones are void
    void reload();                                                               // the connection is back, or another day has begun
    void cancelRequest() { listQuestion.cancel(); }      // nothing is wanted any more

    const std::vector<std::string>& getCodes() const { return codes; }           // in the server's order
    juce::var getItem (const std::string& code) const;                           // void: not in the pool
    const std::vector<juce::var>& getItems() const { return allEntries; }        // as sent: a share may have several, the newest first
    juce::String getUpdateTime() const;                                          // "2024-05-10 10:30", of this list; empty until it is known

    CallbackList<> changed, failed, updateTimeChanged;                           // failed: the former list stays

private:
    void takeList (const juce::var& answer);
    void replaceEntries (const juce::Array<juce::var>& entries);
    void addEntry (const juce::var& entry);
    void checkForMissedNotices() { updateTimeQuestion.askAgain(); }              // the answer tells whether the list is outdated
    void takeUpdateTime (const juce::var& answer);
    void takeNotice (const NodePush& notice);
    bool isNewUpdate (int64_t updateTime) const;
    bool hasListWithTime() const { return hasList && shownUpdateTime > 0; }
    void setLatestUpdateTime (int64_t updateTime);

    const Pool pool;
    PoolRequest current;
    std::vector<std::string> codes;
    std::vector<juce::var> allEntries;                                           // the newest research paper first
    std::unordered_map<std::string, juce::var> newestEntryOfShare;               // by code
    bool hasList = false;                                                        // since the first answer
    int64_t latestUpdateTime = 0;                                                // milliseconds; when the server updated the pool
    int64_t shownUpdateTime = 0;                                                 // of the list that is here, if it is known

    LibraryQuestion listQuestion, updateTimeQuestion;
    CallbackHandle notices, reconnections;

    JUCE_DECLARE_NON_COPYABLE (PoolData)
};
