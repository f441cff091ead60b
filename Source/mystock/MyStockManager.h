// The watch lists of the current user, which change only here: up to ten groups of 200 codes each, in his order.
#pragma once

#include <unordered_set>

#include "mystock/MyStockGroup.h"

class CloudGroups;

class CMyStockMgr
{
public:
    CMyStockMgr();
    ~CMyStockMgr();

    WatchListResult addStock (const juce::String& code, const GroupName& group);            // at the top
    WatchListResult addStocks (const juce::StringArray& codes, const GroupName& group);     // at the top, in this order; all or none
    WatchListResult removeStock (const juce::String& code, const GroupName& group);
    WatchListResult removeStocks (const juce::StringArray& codes, const GroupName& group);
    WatchListResult setGroupStocks (const juce::StringArray& codes, const GroupName& group);

    bool isMyStock (const juce::String& code) const;     // in any group
    bool isInGroup (const juce::String& code, const GroupName& group) const;
    juce::String getAdjacentStock (const juce::String& code, const GroupName& group, int step) const;    // wraps at both ends

    const std::vector<MyStockGroup>& getGroups() const { return groups; }
    juce::StringArray getGroupStocks (const GroupName& group) const;
    juce::String getGroupCodes (const GroupName& group) const;                              // joined by ","
    bool hasGroup (const GroupName& group) const { return findGroup (groups, group) != nullptr; }

    std::optional<GroupName> createGroup();              // with a free name; none: 10 exist, or the user may not
    WatchListResult createGroup (const GroupName& name);
    WatchListResult deleteGroup (GroupName name);
    WatchListResult renameGroup (const GroupName& oldName, const GroupName& newName);
    WatchListResult checkGroupName (const GroupName& name) const;
    juce::String proposeGroupName (const juce::StringArray& otherTakenNames = {});          // "新建组2"
    WatchListResult checkUserRight() const;              // signInNeeded: visitor or nobody

    void reload();                                       // for the current user

    bool isChangedElsewhere() const { return changedElsewhere; }                            // while the listeners are told of another device's change

    static constexpr int maxGroups = 10, maxStocks = 200;

    JUCE_DECLARE_SINGLETON (CMyStockMgr, true)

private:
    WatchListResult changeCodes (const GroupName& group, const std::function<WatchListResult (juce::StringArray& codes)>& editCodes);
    void saveAndTell (WatchListChange change, const GroupName& group, const GroupName& previousName);
    void saveAndTell (WatchListChange change, const GroupName& group) { saveAndTell (change, group, group); }
    void applyServerGroups (std::vector<MyStockGroup> newGroups);
    void collectCodes();
    void saveLocalCopy();
    void forgetFormerUser();
    void connectToServer (const juce::String& userId);
    void loadLocalCopy();
    void loadGroup (const std::string& storedName);

    std::vector<MyStockGroup> groups;                    // the default group comes first
    std::unordered_set<juce::String> codesOfAllGroups;   // in capitals
    std::unique_ptr<CloudGroups> cloud;                  // null: nobody, or a visitor
    std::string localKey;                                // the user whose groups the local copy holds
    int numberInNewGroupName = 1;                        // 2 in "新建组2"
    bool changedElsewhere = false;
    CallbackHandle userEnds, userBegins;

    JUCE_DECLARE_NON_COPYABLE (CMyStockMgr)
};
