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
    struct Copy { juce::String name {}; juce::StringArray codes {}; };           // a group on the server; without a name: none

    struct Known
    {
        int id = 0;                                      // stays when the name changes
        juce::String name {};                            // in this program; empty: deleted here, but not on the server yet
        Copy there {};
        Copy sent {};                                    // what the request on its way makes of `there`
        bool refused = false;                            // not sent again before the next change or the next reading of the list
        bool overtaken = false;                          // another device changed it while a request was on its way: nobody knows which came later
    };

    void restoreUnsent();
    static Copy readCopy (const juce::var& copy);
    Known readServerState (const juce::var& entry);
    void storeUnsent();
    bool differs (const Known& known) const;

    void start();
    void lost();                                         // asks again later
    void listArrived (const std::string& json);
    void findLostAnswers (const juce::NamedValueSet& list);
    void pushArrived (const std::string& json);
    void timerCallback() override;
    bool wasAnsweredLately() const;                      // a push may have been sent before that answer
    juce::String join (const juce::String& serverName, const juce::StringArray& codes);      // returns the group's name here; empty: it was deleted
    void removeHere (const juce::String& serverName);

    void readAgain() { listDoubtful = true; sendNext(); }
    void sendNext();
    bool sendDeletion();                                 // this and the next ones: true when a request was sent
    bool sendName();
    bool sendCodes();
    bool sendRename (Known& known, const juce::String& newName);
    template <typename Request> bool send (Known& known, const Copy& result, Request request);
    void answered (bool accepted);
    void keepAccepted (Known& known, const Copy& sent);
    void forgetDeleted();

    Known* findKnown (const juce::String& name);
    Known* findOnServer (const juce::String& serverName);
    Known& getKnown (const juce::String& name);
    const MyStockGroup* findGroup (const juce::String& name) const;
    MyStockGroup* findGroup (const juce::String& name);

    const juce::String userId;
    Groups groups;
    std::function<void (const Groups&)> onChanged;
    std::vector<Known> known;
    int lastId = 0;
    int  sending = 0;                                    // the id of the group whose request is on its way
    juce::uint32 answeredAt = 0;                         // the last request, on the toolkit's clock
    bool listRead = false;
    bool listDoubtful = false;                           // the server's list is read again before the next request
    // A request without an answer may have been carried out after the list was read: once all is sent, the list is read again.
    bool answerLost = false;
    int  connection = 0;                                 // counts connections: answers from earlier ones are void
    Renewal renewal { [this] { start(); } };
    Renewal refusedAgain { [this] { readAgain(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (CloudGroups)
    JUCE_DECLARE_NON_COPYABLE (CloudGroups)
};
