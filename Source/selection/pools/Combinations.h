// Ready-made and own combinations of conditions. The user's own are kept on the server, so that he finds them on every machine:
// each change is made there first, and the list follows.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"
#include "selection/ConditionPanel.h"

struct Selector_Group
{
    juce::String key {};                                 // on the server; empty: ready-made
    juce::String funcId {};                              // the function that a ready-made one needs, and the id of its entry
    juce::String name {};
    SelectStockChoices conditions {};

    bool isBuiltIn() const { return key.isEmpty(); }
    juce::String getEntryId() const { return isBuiltIn() ? funcId : "qzp_" + key; }
    static bool isOwnEntry (const juce::String& id) { return id.startsWith ("qzp_"); }       // of the user's combinations
    bool hasConditions (const SelectStockChoices& others) const;                 // in any order
};

enum class GroupNameFault { none, taken, empty, badFormat };

class SelectStockGroupMgr
{
public:
    // Shared by all pages: there is one subscription for a user.
    static std::shared_ptr<SelectStockGroupMgr> getShared();
    ~SelectStockGroupMgr();

    std::vector<Selector_Group> getGroups() const;       // those the user may see, ready-made ones first
    std::optional<Selector_Group> find (const juce::String& entryId) const;
    bool isLimitReached() const;
    bool isLoaded() const { return combinationsQuestion.isAnswered(); } // whether the user's own combinations are there
    GroupNameFault checkName (const juce::String& name) const;
    void reload() { combinationsQuestion.askAgain(); }

    // `finished` gets the reason why the change failed; empty: done. It runs on the message thread, when the list has changed. A new
    // combination comes with the id of its entry.
    using Finished = std::function<void (const juce::String& refusal, const juce::String& entryId)>;
    void add (const juce::String& name, const SelectStockChoices& conditions, Finished finished);
    void rename (const juce::String& key, const juce::String& newName, Finished finished);
    void remove (const juce::String& key, Finished finished);

    CallbackList<> changed;                              // the user's own combinations or his rights, here or on another machine

private:
    SelectStockGroupMgr();
    void loadCombinationsOfUser();
    void takeAllCombinations (const juce::var& answer);
    void takeServerChange (const std::string& json);
    void addOrReplace (const juce::String& key, const juce::var& record);
    void removeFromList (const juce::String& key);
    template <typename ChangeList> JsonCallback changeWhenAccepted (Finished finished, ChangeList changeList);

    std::vector<Selector_Group> ownCombinations;
    juce::String userId;
    LibraryQuestion combinationsQuestion { [this] (const juce::var& answer) { takeAllCombinations (answer); } };
    std::unique_ptr<JsonFeed> serverChanges;
    CallbackHandle changesCallback, resumptions, userCallback, rightsCallback;

    JUCE_DECLARE_WEAK_REFERENCEABLE (SelectStockGroupMgr)
    JUCE_DECLARE_NON_COPYABLE (SelectStockGroupMgr)
};
