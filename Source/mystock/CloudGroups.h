// Keeps the groups of one user the same here and on the server. It remembers what the server has; whatever differs is sent
// one request after the other, again and again until the server confirmed it, also after a restart. Destroying it ends the
// subscription, and answers that are still on their way are void.
#pragma once

#include <dvex/status.h>

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"
#include "mystock/MyStockGroup.h"

class CloudGroups final : private juce::Timer
{
public:
    using Groups = std::vector<MyStockGroup>;

    // `usersGroups` is the local copy; changes that the server hasn't confirmed are put back into it. `onChangedElsewhere` gets the
    // groups whenever the server or another device changed them.
    CloudGroups (const juce::String& userId, Groups& usersGroups, std::function<void (const Groups&)> onChangedElsewhere);
    ~CloudGroups() override;

    // What the user of this program did. A new name has to be reported before the groups that bear it.
    void userRenamedGroup (const GroupName& oldName, const GroupName& newName);
    void userChangedGroups (const Groups& newGroups);

private:
    struct ServerCopy                                    // a group as the server has it
    {
        juce::String name {};                            // empty: the server doesn't have the group
        juce::StringArray codes {};
        bool exists() const { return name.isNotEmpty(); }
    };

    struct SyncedGroup                                   // what is known about one group here and on the server
    {
        int id = 0;                                      // stays when the name changes
        juce::String localName {};                       // in this program; empty: deleted here, but not on the server yet
        ServerCopy onServer {};
        ServerCopy expectedOnServer {};                  // what the server will have once it has carried out the request that is on its way
        bool wasRefused = false;                         // not sent again before the next change or the next reading of the list
        bool changedWhileBeingSent = false;              // by another device: nobody knows which change the server got last

        bool isDeletedHere() const { return localName.isEmpty(); }
        bool mustBeRenamed() const { return ! wasRefused && ! isDeletedHere() && onServer.exists() && onServer.name != localName; }
        void markDeletedHere()     { localName.clear(); }
        void markMissingOnServer() { onServer = {}; }
    };

    void restoreUnsentChanges();
    void storeUnsentChanges();
    static ServerCopy readCopy (const juce::var& copy);
    static juce::var writeCopy (const ServerCopy& copy);
    bool differsFromServer (const SyncedGroup& group) const;
    bool isBeingSent (const SyncedGroup& group) const { return group.id == idBeingSent; }

    void subscribeAndReadList();
    void reconnectLater();
    void listArrived (const std::string& json);
    void settleUnansweredRequests (const juce::NamedValueSet& serverGroups);
    void pushArrived (const std::string& json);
    void timerCallback() override { stopTimer(); readListAgain(); }
    bool mayMessageBeOutdated (const juce::String& serverName);
    const SyncedGroup& mergeServerGroup (const juce::String& serverName, const juce::StringArray& serverCodes);
    SyncedGroup& addGroupOfServer (const juce::String& serverName);
    void deleteHere (const juce::String& serverName);

    void readListAgain();
    void sendNextChange();
    void finishSending();
    bool sendDeletion();                                 // this and the next ones: true when a request was sent
    bool sendNewName();
    bool sendSpareName();
    bool sendNewCodes();
    void sendName (SyncedGroup& group, const juce::String& newName);
    void sendCodes (SyncedGroup& group, const juce::StringArray& codes);
    bool mustSendCodes (const SyncedGroup& group, const juce::StringArray& codes);
    void beginRequest (SyncedGroup& group, const ServerCopy& expectedOnServer);
    JsonCallback passAnswerTo (void (CloudGroups::*function) (const std::string& json));
    void requestAnswered (const std::string& json);
    void keepAccepted (SyncedGroup& group, const ServerCopy& accepted);
    void planRetryOfRefused();
    void forgetDeleted();

    SyncedGroup& addSyncedGroup (const juce::String& localName, const ServerCopy& onServer);
    void deleteOnServerLater (const ServerCopy& copy) { addSyncedGroup ({}, copy); }     // sendDeletion does so, as no local group has this copy
    SyncedGroup* findOnServer (const juce::String& serverName);
    SyncedGroup& getSyncedGroup (const juce::String& localName);

    const std::string userId;
    Groups localGroups;                                  // as the user sees them in this program
    std::function<void (const Groups&)> onChangedElsewhere;
    std::vector<SyncedGroup> syncedGroups;
    static constexpr int noGroup = 0;
    int latestId = noGroup;
    int idBeingSent = noGroup;                           // of the group whose request waits for its answer
    juce::uint32 latestAnswerTime = 0;                   // to a request, on the toolkit's clock
    bool hasServerList = false;
    bool mustReadListAgain = false;                      // before the next request
    // A request without an answer may have been carried out after the list was read: once all is sent, the list is read again.
    bool wasAnswerLost = false;
    int  connectionNumber = 0;                           // answers from earlier connections are void
    Renewal connectAgain { [this] { subscribeAndReadList(); } };
    Renewal retryOfRefused { [this] { readListAgain(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (CloudGroups)
    JUCE_DECLARE_NON_COPYABLE (CloudGroups)
};
