// Keeps the groups of one user the same here and on the server. It remembers what the server has; whatever differs is sent
// one request after the other, again and again until the server confirmed it, also after a restart. Destroying it ends the
// subscription, and answers that are still on their way are void.
#pragma once

#include <dvex/status.h>

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"
#include "mystock/MyStockGroup.h"

class CloudGroups
{
public:
    using Groups = std::vector<MyStockGroup>;

    // `groups` is the local copy; changes that the server hasn't confirmed are put back into it. `onChanged` gets the groups
    // whenever the server or another device changed them.
    CloudGroups (const juce::String& userId, Groups& groups, std::function<void (const Groups&)> onChanged);
    ~CloudGroups();

    void renamed (const GroupName& oldName, const GroupName& newName);           // before the change is told
    void changed (const Groups& groups);                                         // by the user of this program

private:
    struct Known                                         // what the server has of a group
    {
        juce::String name {}, serverName {};             // here; there, empty: not yet
        juce::StringArray codes {};                      // there
        int  id = 0;                                     // stays when the name changes
        int  pushes = 0;                                 // from other devices
        bool refused = false;                            // the server didn't take it: not sent again before the next change
    };

    void restoreUnsent();
    void storeUnsent();
    bool differs (const MyStockGroup& group, const Known& known) const;

    void start();
    void lost();                                         // asks again later
    void listArrived (const std::string& json);
    void pushArrived (const std::string& json);
    juce::StringArray join (const juce::String& serverName, const juce::StringArray& codes, juce::String& localName);
    void removeHere (const juce::String& serverName);

    void sendNext();
    template <typename Request, typename Confirmed> void send (Request request, Confirmed confirmed);

    Known* findKnown (const juce::String& name);
    Known* findOnServer (const juce::String& serverName);
    Known& getKnown (const juce::String& name);
    MyStockGroup* findGroup (const juce::String& name);

    const juce::String userId;
    Groups groups;
    std::function<void (const Groups&)> onChanged;
    std::vector<Known> known;
    int lastId = 0;
    juce::StringArray deletions;                         // names on the server
    bool listRead = false, sending = false;
    int  connection = 0;                                 // answers to earlier ones are void
    Renewal renewal { [this] { start(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (CloudGroups)
    JUCE_DECLARE_NON_COPYABLE (CloudGroups)
};
