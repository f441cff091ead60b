// Combinations of conditions, built-in ones and the user's own. His own are kept on the server: each change is made there first.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"
#include "selection/ConditionPanel.h"

struct Selector_Group
{
    juce::String key {};                                 // on the server; empty: built-in
    juce::String funcId {};                              // of a built-in one: the function that the user needs the right to
    juce::String name {};
    SelectStockChoices conditions {};

    bool isBuiltIn() const { return key.isEmpty(); }
    juce::String getEntryId() const { return isBuiltIn() ? funcId : "qzp_" + key; }      // in the sidebar
    static bool isOwnEntry (const juce::String& id) { return id.startsWith ("qzp_"); }       // of the user's combinations
    bool hasConditions (const SelectStockChoices& others) const;                 // in any order
};
using Combination = Selector_Group;

enum class GroupNameFault { none, taken, empty, badFormat };

class SelectStockGroupMgr
{
public:
    static std::shared_ptr<SelectStockGroupMgr> getShared();

    std::vector<Combination> getGroups() const;          // those the user may see, built-in ones first
    std::optional<Combination> find (const juce::String& entryId) const;
    bool isLimitReached() const;
    bool isLoaded() const { return combinationsLoader.isAnswered(); } // whether the user's own combinations are there
    GroupNameFault checkName (const juce::String& name) const;
    void reload() { combinationsLoader.askAgain(); }

    // One of the functions is called on the message thread: when the list has changed, or with the server's reason why nothing changes.
    using OnRefused = std::function<void (const juce::String& reason)>;
    using OnSaved = std::function<void (const juce::String& entryId)>;
    void add (const juce::String& name, const SelectStockChoices& conditions, OnSaved onSaved, OnRefused onRefused);
    void rename (const juce::String& key, const juce::String& newName, OnRefused onRefused);
    void remove (const juce::String& key, std::function<void()> onRemoved = {}, OnRefused onRefused = {});

    CallbackList<> listChanged;                          // by the user, here or on another machine, or by new rights

private:
    SelectStockGroupMgr();
    void loadCombinationsOfUser();
    void followServer();
    void takeAllCombinations (const juce::var& answer);
    void takeServerChange (const std::string& json);
    void addOrReplace (const Combination& combination);
    void removeFromList (const juce::String& key);
    JsonCallback changeWhenAccepted (std::function<void (const juce::var& answer)> changeList, OnRefused onRefused);

    std::vector<Combination> ownCombinations;
    juce::String userId;
    LibraryQuestion combinationsLoader { [this] (const juce::var& answer) { takeAllCombinations (answer); } };
    std::unique_ptr<JsonFeed> feedOfChanges;
    CallbackHandle changesCallback, resumptionCallback, userCallback, rightsCallback;

    JUCE_DECLARE_WEAK_REFERENCEABLE (SelectStockGroupMgr)
    JUCE_DECLARE_NON_COPYABLE (SelectStockGroupMgr)
};
