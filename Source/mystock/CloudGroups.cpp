#include "mystock/CloudGroups.h"

#include <dvex/zxg.h>

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Text.h"
#include "shell/framework/PageCommands.h"

namespace
{
const juce::String unsentKey = "MyStockChanges";         // in the user's archive

// Splits the codes of a watch list, which the server joins by commas.
juce::StringArray splitCodes (const juce::String& text)
{
    auto codes = juce::StringArray::fromTokens (text, ",", {});
    codes.trim();
    codes.removeEmptyStrings();
    codes.removeDuplicates (false);
    return codes;
}

// The server's messages about a watch list have a path that ends in "OptionalStock" and the group's name. Other paths name no group.
juce::String getNameOfChangedGroup (const juce::String& path)
{
    const juce::String watchLists = "OptionalStock";
    auto pieces = juce::StringArray::fromTokens (path, "/\\ ", {});
    pieces.removeEmptyStrings();
    const auto lastPiece = pieces[pieces.size() - 1];
    const bool namesGroup = pieces.contains (watchLists) && lastPiece != watchLists;
    return namesGroup ? lastPiece : juce::String();
}

std::string encodeName (const juce::String& name) { return urlEncode (name).toStdString(); }
}

// Until the server's list comes, the server is taken to have the same groups as this program, apart from changes that were stored as unsent.
CloudGroups::CloudGroups (const juce::String& user, Groups& groups, std::function<void (const Groups&)> changedElsewhere)
    : userId (user.toStdString()), localGroups (groups), onChangedElsewhere (std::move (changedElsewhere))
{
    for (const auto& group : localGroups)
        getSyncedGroup (group.name.text).onServer = { group.name.text, group.codes };
    restoreUnsentChanges();
    groups = localGroups;                                // now with the unsent changes
    subscribeAndReadList();
}

CloudGroups::~CloudGroups() { cloudWatchLists::unsubscribe (userId); }

bool CloudGroups::differsFromServer (const SyncedGroup& group) const
{
    const auto* localGroup = findGroup (localGroups, GroupName (group.localName));
    return localGroup == nullptr || group.changedMeanwhile || group.onServer.name != group.localName || group.onServer.codes != localGroup->codes;
}

// The program may have ended before the server had all changes. The archive has the groups as the user left them, and as the server had them.
void CloudGroups::restoreUnsentChanges()
{
    const auto storedGroups = readElements (UserSettings::getInstance()->getValue (unsentKey), "groups");
    if (storedGroups.isEmpty())
        return;

    localGroups.clear();
    syncedGroups.clear();
    for (const auto& storedGroup : storedGroups)
    {
        auto& group = addSyncedGroup (readText (storedGroup, "name"), readCopy (storedGroup["there"]));
        group.requested = readCopy (storedGroup["sent"]);
        if (! group.isDeletedHere())
            localGroups.push_back ({ GroupName (group.localName), splitCodes (readText (storedGroup, "codes")) });
    }
}

// Keeps all groups in the user's archive until the server has every change. If the program ends before, its next start sends the rest.
void CloudGroups::storeUnsentChanges()
{
    auto* archive = UserSettings::getInstance();
    const bool isAnythingUnsent = std::ranges::any_of (syncedGroups, [this] (const SyncedGroup& group) { return differsFromServer (group); });
    if (! isAnythingUnsent)
    {
        const bool wasAnythingStored = ! archive->getValue (unsentKey).isVoid();
        if (wasAnythingStored)
            archive->setValue (unsentKey, makeObject ({}));
        return;
    }

    juce::Array<juce::var> storedGroups;
    const auto store = [&] (const SyncedGroup& group, const juce::StringArray& localCodes)
    {
        storedGroups.add (makeObject ({ { "name", group.localName }, { "codes", localCodes.joinIntoString (",") },
                                        { "there", writeCopy (group.onServer) }, { "sent", writeCopy (group.requested) } }));
    };
    for (const auto& localGroup : localGroups)
        store (getSyncedGroup (localGroup.name.text), localGroup.codes);
    for (const auto& group : syncedGroups)
        if (group.isDeletedHere())
            store (group, {});
    archive->setValue (unsentKey, makeObject ({ { "groups", storedGroups } }));
}

CloudGroups::ServerCopy CloudGroups::readCopy (const juce::var& copy) { return { readText (copy, "name"), splitCodes (readText (copy, "codes")) }; }

juce::var CloudGroups::writeCopy (const ServerCopy& copy)
{
    return makeObject ({ { "name", copy.name }, { "codes", copy.codes.joinIntoString (",") } });
}

// Subscribes to the server's changes of the watch lists, and asks for all of them.
void CloudGroups::subscribeAndReadList()
{
    hasServerList = false;
    mustReadListAgain = false;
    retryOfRefused.cancel();
    ++connectionNumber;
    cloudWatchLists::subscribe (userId, passAnswerTo (&CloudGroups::pushArrived));
    cloudWatchLists::get (userId, passAnswerTo (&CloudGroups::listArrived));
}

// Gives up the connection to the server's watch lists, and opens a new one after a pause.
void CloudGroups::reconnectLater()
{
    if (idBeingSent != noGroup)
        wasAnswerLost = true;
    idBeingSent = noGroup;
    hasServerList = false;
    retryOfRefused.cancel();
    ++connectionNumber;
    cloudWatchLists::unsubscribe (userId);
    connectAgain.schedule();
}

// Makes a callback for the server, which passes the answer to a function of this class. Answers from an earlier connection are ignored.
JsonCallback CloudGroups::passAnswerTo (void (CloudGroups::*function) (const std::string& json))
{
    return toMessageThread (*this, [function, number = connectionNumber]
        (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (number != self.connectionNumber)
            return;
        if (status == dvex::getter_indicator::data)
            (self.*function) (json);
        else
            self.reconnectLater();
    });
}

// The server has sent all its watch lists. They are joined with the changes that the user made here and that aren't on the server yet.
void CloudGroups::listArrived (const std::string& json)
{
    const auto answer = readNested (parseJson (json), "data");
    auto* codesOfGroups = answer.getDynamicObject();
    if (codesOfGroups == nullptr)
    {
        getLogger().warn ("The server's watch lists can't be read");
        reconnectLater();                                // sending changes without knowing these lists could empty them
        return;
    }

    const auto& serverGroups = codesOfGroups->getProperties();
    settleUnansweredRequests (serverGroups);
    juce::StringArray order { getMyStockGroupName() };
    for (const auto& [serverName, codes] : serverGroups)
    {
        const auto& group = mergeServerGroup (serverName.toString(), splitCodes (codes.toString()));
        order.addIfNotAlreadyThere (group.localName, true);
    }

    // The groups take the server's order. Groups that the server doesn't have come last.
    const auto getPlace = [&] (const MyStockGroup& group)
    {
        const int place = order.indexOf (group.name.text, true);
        return place < 0 ? order.size() : place;
    };
    std::ranges::stable_sort (localGroups, {}, getPlace);

    hasServerList = true;
    onChangedElsewhere (localGroups);
    sendNextChange();
    storeUnsentChanges();
}

// The answers to some requests never came. The server's groups show whether these requests were carried out.
void CloudGroups::settleUnansweredRequests (const juce::NamedValueSet& serverGroups)
{
    const auto serverHas = [&] (const juce::String& name) { return name.isNotEmpty() && serverGroups.contains (name); };
    for (auto& group : syncedGroups)
    {
        auto& onServer = group.onServer;
        const auto& requested = group.requested;
        const bool wasMadeOrRenamed = serverHas (requested.name) && ! serverHas (onServer.name);
        if (wasMadeOrRenamed)
            onServer.name = requested.name;
        if (! serverHas (onServer.name))
            onServer = {};

        const bool hasRequestedName = onServer.exists() && onServer.name == requested.name;
        if (hasRequestedName && requested.codes == splitCodes (serverGroups[requested.name].toString()))
            onServer.codes = requested.codes;

        group.requested = {};
        group.wasRefused = false;
        group.changedMeanwhile = false;
    }
    forgetDeleted();
}

// The server tells that a watch list was changed or deleted, by this program or by another device of the user.
void CloudGroups::pushArrived (const std::string& json)
{
    const auto push = parsePush (json);
    const auto serverName = getNameOfChangedGroup (push.path);
    if (push.kind == NodePush::none || serverName.isEmpty())
        return;

    // While the server's list is still to come, a change can be ignored, as the list will have it, too.
    // A deletion can't be ignored: a group that the list lacks would be sent to the server as a new group.
    const bool isDeletion = push.kind == NodePush::deleted;
    if (! hasServerList && ! isDeletion)
        return;

    constexpr int quietTime = 2000;                      // milliseconds without a further message; timerCallback then reads the server's list
    if (mayBeOutdated (serverName))
        startTimer (quietTime);
    if (isDeletion)
        deleteHere (serverName);
    else
        mergeServerGroup (serverName, splitCodes (push.content));
    onChangedElsewhere (localGroups);
    sendNextChange();
    storeUnsentChanges();
}

// A message about a group's change can take ten seconds. So it may be older than a change that the server has accepted from this program.
// While a change of the same group still waits for the server's answer, nothing has to be checked: its codes are sent again afterwards.
bool CloudGroups::mayBeOutdated (const juce::String& changedServerGroup)
{
    constexpr juce::uint32 slowestMessage = 10'000;      // milliseconds
    const bool wasAnsweredLately = juce::Time::getMillisecondCounter() - latestAnswerTime < slowestMessage;
    const auto* group = findOnServer (changedServerGroup);
    const bool isBeingSent = group != nullptr && group->id == idBeingSent;
    return wasAnsweredLately && ! isBeingSent;
}

// Some messages about changes may have been outdated. No further message has come for a while, so the server's list now tells what is true.
void CloudGroups::timerCallback()
{
    stopTimer();
    readListAgain();
}

// Takes over a group's codes from the server. What was changed here and isn't on the server yet stays changed.
const CloudGroups::SyncedGroup& CloudGroups::mergeServerGroup (const juce::String& serverName, const juce::StringArray& serverCodes)
{
    auto* knownGroup = findOnServer (serverName);
    auto& group = knownGroup != nullptr ? *knownGroup : addGroupOfServer (serverName);
    const auto formerServerCodes = group.onServer.codes;
    group.onServer = { serverName, serverCodes };
    group.changedMeanwhile = group.id == idBeingSent;
    if (group.isDeletedHere())
        return group;

    if (auto* localGroup = findGroup (localGroups, GroupName (group.localName)))
        localGroup->codes = joinChanges (formerServerCodes, localGroup->codes, serverCodes);
    else
        localGroups.push_back ({ GroupName (group.localName), serverCodes });
    return group;
}

// The server has a group that this program didn't know to be there. It belongs to the group of the same name here, if there is one.
CloudGroups::SyncedGroup& CloudGroups::addGroupOfServer (const juce::String& serverName)
{
    auto& group = getSyncedGroup (serverName);
    const auto formerCopy = group.onServer;
    group.onServer = {};
    if (! formerCopy.exists())
        return group;

    // The user gave a group this name here, while another device made a group of this name. The server still has the user's group
    // under its former name: that copy is to be deleted there.
    const juce::String noLocalName;
    addSyncedGroup (noLocalName, formerCopy);
    return getSyncedGroup (serverName);                  // adding may have moved the groups in memory
}

// Another device has deleted the group, so it is deleted here, too. The default group always exists: it only becomes empty.
void CloudGroups::deleteHere (const juce::String& serverName)
{
    auto* group = findOnServer (serverName);
    if (group == nullptr)
        return;
    group->onServer = {};
    if (isDefaultGroup (group->localName))
    {
        if (auto* localGroup = findGroup (localGroups, GroupName (group->localName)))
            localGroup->codes.clear();
        return;
    }
    std::erase_if (localGroups, [&] (const MyStockGroup& localGroup) { return localGroup.name.text == group->localName; });
    group->markDeletedHere();
    forgetDeleted();
}

// The user has renamed a group in this program. The new name is sent even if the server refused a former change of the group.
void CloudGroups::userRenamedGroup (const GroupName& oldName, const GroupName& newName)
{
    auto& group = getSyncedGroup (oldName.text);
    group.localName = newName.text;
    group.wasRefused = false;
}

// The user has changed his groups in this program. A change is sent even if the server refused a former change of the same group.
void CloudGroups::userChangedGroups (const Groups& newGroups)
{
    for (const auto& newGroup : newGroups)
    {
        const auto* formerGroup = findGroup (localGroups, newGroup.name);
        const bool isNewOrChanged = formerGroup == nullptr || formerGroup->codes != newGroup.codes;
        if (isNewOrChanged)
            getSyncedGroup (newGroup.name.text).wasRefused = false;
    }

    localGroups = newGroups;
    for (auto& group : syncedGroups)
    {
        const bool wasDeletedNow = ! group.isDeletedHere() && findGroup (localGroups, GroupName (group.localName)) == nullptr;
        if (wasDeletedNow)
        {
            group.markDeletedHere();
            group.wasRefused = false;
        }
    }
    forgetDeleted();
    sendNextChange();
    storeUnsentChanges();
}

void CloudGroups::readListAgain()
{
    mustReadListAgain = true;
    sendNextChange();
}

// Sends the next change to the server, one request at a time. Deletions and new names come first, since they make room for other groups.
void CloudGroups::sendNextChange()
{
    const bool isWaitingForServer = ! hasServerList || idBeingSent != noGroup;
    if (isWaitingForServer)
        return;
    if (mustReadListAgain)
    {
        subscribeAndReadList();
        return;
    }
    const bool wasChangeSent = sendDeletion() || sendNewName() || sendNewCodes();
    if (wasChangeSent)
        return;

    if (wasAnswerLost)
    {
        wasAnswerLost = false;
        subscribeAndReadList();                          // the server may have carried out the unanswered request after it sent its list
        return;
    }
    connectAgain.resetPause();
    planRetryOfRefused();
}

// Changes that the server refused are sent again after a pause, which grows from one time to the next.
void CloudGroups::planRetryOfRefused()
{
    const bool wasAnyRefused = std::ranges::any_of (syncedGroups, &SyncedGroup::wasRefused);
    if (! wasAnyRefused)
    {
        retryOfRefused.cancel();
        retryOfRefused.resetPause();
    }
    else if (! retryOfRefused.isScheduled())
        retryOfRefused.schedule();
}

// Deletes a group on the server that the user has deleted here. Returns false if there is no such group.
bool CloudGroups::sendDeletion()
{
    const auto group = std::ranges::find_if (syncedGroups, [] (const SyncedGroup& g) { return g.isDeletedHere() && ! g.wasRefused; });
    if (group == syncedGroups.end())
        return false;
    const ServerCopy nothing;
    const auto callback = startRequest (*group, nothing);
    cloudWatchLists::remove (userId, encodeName (group->onServer.name), callback);
    return true;
}

// Renames a group on the server that the user has renamed here. Returns false if there is no such group.
bool CloudGroups::sendNewName()
{
    SyncedGroup* groupInTheWay = nullptr;
    for (auto& group : syncedGroups)
    {
        if (! group.isRenamedHere() || group.wasRefused)
            continue;
        auto* ownerOfNewName = findOnServer (group.localName);
        if (ownerOfNewName == nullptr)
        {
            sendName (group, group.localName);
            return true;
        }
        if (! ownerOfNewName->wasRefused)
            groupInTheWay = ownerOfNewName;
    }
    if (groupInTheWay == nullptr)
        return false;

    // Groups that exchange their names are in each other's way. One of them gets a name for the time being.
    auto spareName = groupInTheWay->onServer.name;
    while (findOnServer (spareName) != nullptr || findGroup (localGroups, GroupName (spareName)) != nullptr)
        spareName << "~";
    sendName (*groupInTheWay, spareName);
    return true;
}

void CloudGroups::sendName (SyncedGroup& group, const juce::String& newName)
{
    const auto callback = startRequest (group, { newName, group.onServer.codes });
    cloudWatchLists::rename (userId, encodeName (newName), encodeName (group.onServer.name), callback);
}

// Sends the codes of a group that the server doesn't have, or has with other codes. Returns false if there is no such group.
bool CloudGroups::sendNewCodes()
{
    for (const auto& localGroup : localGroups)
    {
        auto& group = getSyncedGroup (localGroup.name.text);
        if (! group.wasRefused && mustSendCodes (group, localGroup.codes))
        {
            sendCodes (group, localGroup.codes);
            return true;
        }
    }
    return false;
}

// Whether the server needs the group's codes. A new group has to wait until no other group has its name on the server.
bool CloudGroups::mustSendCodes (const SyncedGroup& group, const juce::StringArray& codes)
{
    if (group.onServer.exists())
        return group.changedMeanwhile || group.onServer.codes != codes;
    const bool isNameFree = findOnServer (group.localName) == nullptr;
    return isNameFree;
}

// Gives a group on the server these codes. A group that the server doesn't have is made.
void CloudGroups::sendCodes (SyncedGroup& group, const juce::StringArray& codes)
{
    const bool isNew = ! group.onServer.exists();
    const auto serverName = isNew ? group.localName : group.onServer.name;
    const auto callback = startRequest (group, { serverName, codes });
    if (isNew && codes.isEmpty())
        cloudWatchLists::add (userId, encodeName (serverName), callback);
    else
        cloudWatchLists::replace (userId, encodeName (serverName), toStdStrings (codes), callback);
}

// Begins to wait for the server's answer to a change of this group. `requested` is what the server will have of the group after the change.
// Returns the callback for the answer.
JsonCallback CloudGroups::startRequest (SyncedGroup& group, const ServerCopy& requested)
{
    group.requested = requested;
    group.changedMeanwhile = false;
    idBeingSent = group.id;
    return passAnswerTo (&CloudGroups::requestAnswered);
}

// The server has accepted or refused the change of a watch list that was sent to it. The next change can go.
void CloudGroups::requestAnswered (const std::string& json)
{
    auto& group = *std::ranges::find (syncedGroups, idBeingSent, &SyncedGroup::id);
    const auto requested = group.requested;
    group.requested = {};
    idBeingSent = noGroup;
    latestAnswerTime = juce::Time::getMillisecondCounter();

    const bool wasAccepted = readInt (parseJson (json), "code") == 200;
    group.wasRefused = ! wasAccepted;
    if (wasAccepted)
        keepAccepted (group, requested);
    else
        getLogger().warn ("The server refused a change of the watch lists: {}", json);
    forgetDeleted();
    sendNextChange();
    storeUnsentChanges();
}

// The server has carried out a change of a group: it now has what was requested, unless another device changed the group at the same time.
void CloudGroups::keepAccepted (SyncedGroup& group, const ServerCopy& accepted)
{
    if (! group.changedMeanwhile)
    {
        group.onServer = accepted;
        return;
    }
    // Nobody knows which change came last, so only the group's new name is certain. sendNewCodes sends the codes again.
    group.onServer.name = accepted.name;
    const bool wasDeletion = ! accepted.exists();
    if (wasDeletion)
        mustReadListAgain = true;                        // the other device may have made the group again
}

// Forgets groups that are gone both here and on the server.
void CloudGroups::forgetDeleted()
{
    std::erase_if (syncedGroups, [this] (const SyncedGroup& group)
    {
        const bool isWaitingForAnswer = group.requested.exists() || group.id == idBeingSent;
        const bool mayBeOnServer = group.onServer.exists() || isWaitingForAnswer;
        return group.isDeletedHere() && ! mayBeOnServer;
    });
}

CloudGroups::SyncedGroup& CloudGroups::addSyncedGroup (const juce::String& localName, const ServerCopy& onServer)
{
    ++latestId;
    syncedGroups.push_back ({ .id = latestId, .localName = localName, .onServer = onServer });
    return syncedGroups.back();
}

CloudGroups::SyncedGroup* CloudGroups::findSyncedGroup (const juce::String& localName)
{
    const auto found = std::ranges::find_if (syncedGroups, [&] (const SyncedGroup& group) { return group.localName.equalsIgnoreCase (localName); });
    return found == syncedGroups.end() ? nullptr : &*found;
}

// The group that has this name on the server, or gets it by the request that is on its way. For the server, "a" and "A" are two names.
CloudGroups::SyncedGroup* CloudGroups::findOnServer (const juce::String& serverName)
{
    const auto found = std::ranges::find_if (syncedGroups, [&] (const SyncedGroup& group)
    {
        return group.onServer.name == serverName || group.requested.name == serverName;
    });
    return found == syncedGroups.end() ? nullptr : &*found;
}

// Finds what is known about the user's group of this name. A group that wasn't known is added.
CloudGroups::SyncedGroup& CloudGroups::getSyncedGroup (const juce::String& localName)
{
    if (auto* group = findSyncedGroup (localName))
        return *group;
    const ServerCopy notOnServer;
    return addSyncedGroup (localName, notOnServer);
}
