// Keeps the groups of one user the same here and on the server. Changes that the server lacks are sent again, also after a restart.
#pragma once

#include <list>
#include <ranges>

#include <dvex/status.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"
#include "mystock/MyStockGroup.h"

class CloudGroups final : private juce::Timer
{
public:
    using Groups = std::vector<MyStockGroup>;

    // `onChangedElsewhere` gets the groups after each change on the server.
    CloudGroups (const juce::String& userId, const Groups& usersGroups, std::function<void (const Groups&)> onChangedElsewhere);
    ~CloudGroups() override;
    const Groups& getGroups() const { return localGroups; }              // with the changes that the server lacks

    // What the user of this program did. A new name has to be reported before the groups that bear it.
    void userRenamedGroup (const GroupName& oldName, const GroupName& newName);
    void userChangedGroups (const Groups& changedGroups);

private:
    struct ServerState                                   // a group as the server has it
    {
        juce::String name {};                            // empty: the server doesn't have the group
        juce::StringArray codes {};
        bool exists() const { return name.isNotEmpty(); }
    };

    struct SyncedGroup                                   // what is known about one group here and on the server
    {
        int id = 0;                                      // stays when the name changes
        juce::String localName {};                       // in this program; empty: deleted here, but not on the server yet
        ServerState onServer {};
        ServerState expectedOnServer {};                 // what the server will have once it has carried out the request that is on its way
        bool wasRefused = false;                         // by the server: not sent again before the next change or the next reading of the list
        bool wasReceivedWhileSending = false;            // Another change may have overwritten the one from here: the group is sent again.

        bool isDeletedHere() const { return localName.isEmpty(); }
        void markForSending() { wasRefused = false; }
        bool mustBeDeleted() const { return ! wasRefused && isDeletedHere(); }
        bool mustBeRenamed() const { return ! wasRefused && ! isDeletedHere() && onServer.exists() && onServer.name != localName; }
        void markDeletedHere()     { localName.clear(); wasRefused = false; }
        void stopWaitingForAnswer() { expectedOnServer = {}; wasRefused = false; wasReceivedWhileSending = false; }
    };

    void restoreUnsentChanges();
    void restoreGroup (const juce::var& storedGroup);
    void restoreLocalGroup (const juce::var& storedGroup);
    void restoreServerStates (const juce::var& storedGroup);
    void markAllAsSent();
    void storeUnsentChanges();
    juce::var writeGroups();
    static juce::var writeGroup (const SyncedGroup& group, const juce::StringArray& localCodes);
    static ServerState readState (const juce::var& json);
    static juce::var writeState (const ServerState& state);
    bool mayDifferFromServer (const SyncedGroup& group) const;
    bool hasUnsentChanges() const { return std::ranges::any_of (syncedGroups, [this] (const auto& group) { return mayDifferFromServer (group); }); }
    bool isBeingSent (const SyncedGroup& group) const { return group.id == idBeingSent; }
    bool isWaitingForAnswer() const { return idBeingSent != noGroup; }

    void subscribeAndReadList();
    void reconnectLater();
    void endConnection();
    void ignoreEarlierAnswers() { ++connectionNumber; }
    void listArrived (const std::string& json);
    void mergeServerGroups (const juce::NamedValueSet& serverGroups);
    void finishUnansweredRequests (const juce::NamedValueSet& serverGroups);
    static ServerState findStateAfterRequest (const SyncedGroup& group, const juce::NamedValueSet& serverGroups);
    void reportArrived (const std::string& json);
    bool willArriveWithAllGroups (const NodePush& report) const { return ! hasServerList && report.kind != NodePush::deleted; }
    void timerCallback() override { stopTimer(); readListAgain(); }
    void readAllGroupsSoon() { startTimer (2000); }      // milliseconds, which begin anew with each message
    bool mustCheckReport (const juce::String& groupName);
    bool willBeSentAgain (const juce::String& groupName);
    bool hasJustSentChange() const { return juce::Time::getMillisecondCounter() - latestAnswerTime < 10'000; }       // milliseconds
    const SyncedGroup& mergeServerGroup (const juce::String& serverName, const juce::StringArray& serverCodes);
    void mergeCodes (const SyncedGroup& group, const juce::StringArray& newServerCodes);
    SyncedGroup& findGroupFor (const juce::String& serverName);
    void giveUpFormerServerGroup (SyncedGroup& group);
    void deleteHere (const juce::String& serverName);
    void deleteLocalGroup (SyncedGroup& group);
    void emptyDefaultGroup();
    bool isNewOrChanged (const MyStockGroup& group) const;
    void markDeletedGroups();

    void readListAgain() { mustReadListAgain = true; sendNextChange(); }         // as soon as no request is on its way
    void sendNextChange();
    void sendChangesToServer() { sendNextChange(); storeUnsentChanges(); }
    void finishSending();
    SyncedGroup* findGroupToDelete() { return findFirst (&SyncedGroup::mustBeDeleted); }
    SyncedGroup* findGroupToRename();
    SyncedGroup* findGroupInTheWay();
    bool canGetNewName (const SyncedGroup& group) { return group.mustBeRenamed() && isFreeOnServer (group.localName); }
    juce::String makeTemporaryName (juce::String name);
    const MyStockGroup* findGroupWithNewCodes();
    bool mustSendCodes (const SyncedGroup& group, const juce::StringArray& codes);
    bool mustSendCodes (const MyStockGroup& group) { return mustSendCodes (getSyncedGroup (group.name.text), group.codes); }
    void deleteOnServer (SyncedGroup& group);
    void renameOnServer (SyncedGroup& group);
    void sendCodes (const MyStockGroup& localGroup);
    void storeOnServer (SyncedGroup& group, const juce::String& nameOnServer, const juce::StringArray& codes);
    void addEmptyGroup (SyncedGroup& group);
    void rememberRequest (SyncedGroup& group, const ServerState& expectedOnServer);
    using AnswerFunction = void (CloudGroups::*) (const std::string& json);
    JsonCallback passAnswerTo (AnswerFunction takeAnswer);
    void requestAnswered (const std::string& json);
    void changeAccepted (SyncedGroup& group);
    void endRequest (SyncedGroup& group) { idBeingSent = noGroup; group.expectedOnServer = {}; }
    void planRetryOfRefused();
    void forgetGroupsDeletedEverywhere();
    bool mayBeOnServer (const SyncedGroup& group) const { return group.onServer.exists() || group.expectedOnServer.exists() || isBeingSent (group); }

    SyncedGroup& addSyncedGroup (const juce::String& localName, const ServerState& onServer);
    void deleteOnServerLater (const ServerState& state) { addSyncedGroup ({}, state); }  // as no local group has this state
    SyncedGroup* findOnServer (const juce::String& serverName);
    bool isFreeOnServer (const juce::String& name) { return findOnServer (name) == nullptr; }
    SyncedGroup& getGroupBeingSent() { return *findFirst ([this] (const SyncedGroup& group) { return isBeingSent (group); }); }
    SyncedGroup& getSyncedGroup (const juce::String& localName);
    template <typename Condition> SyncedGroup* findFirst (Condition condition)           // null: no group meets the condition
    {
        const auto found = std::ranges::find_if (syncedGroups, condition);
        return found == syncedGroups.end() ? nullptr : &*found;
    }

    const std::string userId;
    Groups localGroups;                                  // as the user sees them in this program
    std::function<void (const Groups&)> onChangedElsewhere;
    std::list<SyncedGroup> syncedGroups;                 // in a list, references to groups stay valid when others are added
    static constexpr int noGroup = 0;
    int latestId = noGroup;
    int idBeingSent = noGroup;                           // of the group whose request waits for its answer
    juce::uint32 latestAnswerTime = 0;                   // to a request, on the toolkit's clock
    bool hasServerList = false;
    bool mustReadListAgain = false;                      // before the next request
    bool wasAnswerLost = false;                          // to a request, which may be carried out late: the list is read again at the end
    int  connectionNumber = 0;                           // answers from earlier connections are void
    Renewal connectAgain { [this] { subscribeAndReadList(); } };
    Renewal retryOfRefused { [this] { readListAgain(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (CloudGroups)
    JUCE_DECLARE_NON_COPYABLE (CloudGroups)
};
