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

    // `groups` is the local copy; changes that the server hasn't confirmed are put back into it. `onChanged` gets the groups
    // whenever the server or another device changed them.
    CloudGroups (const juce::String& userId, Groups& groups, std::function<void (const Groups&)> onChanged);
    ~CloudGroups() override;

    void renamed (const GroupName& oldName, const GroupName& newName);           // to be called before `changed`
    void changed (const Groups& groups);                                         // by the user of this program

private:
    struct ServerCopy                                    // a group as the server has it
    {
        juce::String name {};                            // empty: the server doesn't have the group
        juce::StringArray codes {};
        bool exists() const { return name.isNotEmpty(); }
    };

    struct SyncState                                     // what is known about one group here and on the server
    {
        int id = 0;                                      // stays when the name changes
        juce::String name {};                            // in this program; empty: deleted here, but not on the server yet
        ServerCopy onServer {};
        ServerCopy afterRequest {};                      // what the request on its way makes of `onServer`
        bool wasRefused = false;                         // not sent again before the next change or the next reading of the list
        bool changedMeanwhile = false;                   // another device changed it while a request was on its way: nobody knows which came later
        bool isDeletedHere() const { return name.isEmpty(); }
    };

    void restoreUnsent();
    void storeUnsent();
    static ServerCopy readCopy (const juce::var& copy);
    static juce::var writeCopy (const ServerCopy& copy);
    SyncState readState (const juce::var& entry);
    static juce::var writeState (const SyncState& state, const juce::StringArray& codes);
    bool differsFromServer (const SyncState& state) const;

    void connect();
    void reconnectLater();
    void listArrived (const std::string& json);
    void settleUnansweredRequests (const juce::NamedValueSet& serverGroups);
    void pushArrived (const std::string& json);
    void timerCallback() override;
    bool wasAnsweredLately() const;
    juce::String mergeServerGroup (const juce::String& serverName, const juce::StringArray& codes);
    SyncState& linkServerGroup (const juce::String& serverName);
    void removeHere (const juce::String& serverName);

    void readListAgain();
    void sendNext();
    bool sendDeletion();                                 // this and the next ones: true when a request was sent
    bool sendName();
    bool sendCodes();
    void sendRename (SyncState& state, const juce::String& newName);
    template <typename Request> void send (SyncState& state, const ServerCopy& result, Request request);
    void answered (bool accepted);
    void keepAccepted (SyncState& state, const ServerCopy& sent);
    void planRetryOfRefused();
    void forgetDeleted();

    SyncState* findState (const juce::String& name);
    SyncState* findOnServer (const juce::String& serverName);
    SyncState& getState (const juce::String& name);
    const MyStockGroup* findGroup (const juce::String& name) const;
    MyStockGroup* findGroup (const juce::String& name);

    const juce::String userId;
    Groups groups;
    std::function<void (const Groups&)> onChanged;
    std::vector<SyncState> states;
    int latestId = 0;
    int idBeingSent = 0;                                 // of the group whose request is on its way; 0: none is
    juce::uint32 answeredAt = 0;                         // the last request, on the toolkit's clock
    bool hasServerList = false;
    bool mustReadListAgain = false;                      // before the next request
    // A request without an answer may have been carried out after the list was read: once all is sent, the list is read again.
    bool wasAnswerLost = false;
    int  connectionNumber = 0;                           // answers from earlier connections are void
    Renewal connectAgain { [this] { connect(); } };
    Renewal retryOfRefused { [this] { readListAgain(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (CloudGroups)
    JUCE_DECLARE_NON_COPYABLE (CloudGroups)
};
