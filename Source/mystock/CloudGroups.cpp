#include "mystock/CloudGroups.h"

#include <ranges>

#include <dvex/zxg.h>

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Text.h"
#include "shell/framework/PageCommands.h"

namespace
{
const juce::String unsentKey = "MyStockChanges";         // in the user's archive
constexpr const char *copyOnServerKey = "there", *expectedCopyKey = "sent";      // of each group there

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

// Begins to keep the user's groups the same here and on the server. Until the server's list comes, the server is taken to have the same groups.
CloudGroups::CloudGroups (const juce::String& user, Groups& usersGroups, std::function<void (const Groups&)> changedElsewhere)
    : userId (user.toStdString()), localGroups (usersGroups), onChangedElsewhere (std::move (changedElsewhere))
{
    for (const auto& [name, codes] : localGroups)
        addSyncedGroup (name.text, { name.text, codes });
    restoreUnsentChanges();
    usersGroups = localGroups;                           // the caller's groups get the restored changes, too
    subscribeAndReadList();
}

CloudGroups::~CloudGroups() { cloudWatchLists::unsubscribe (userId); }

bool CloudGroups::differsFromServer (const SyncedGroup& group) const
{
    const auto* localGroup = findGroup (localGroups, GroupName (group.localName));
    const bool hasSameName = group.onServer.name == group.localName;
    return localGroup == nullptr || group.changedWhileBeingSent || ! hasSameName || group.onServer.codes != localGroup->codes;
}

// The program may have ended before the server had all changes. For each group, the archive has the name and codes that the user left, the server's
// copy, and the copy that the server was expected to have after a request whose answer hadn't come yet.
void CloudGroups::restoreUnsentChanges()
{
    const auto storedGroups = readElements (UserSettings::getInstance()->getValue (unsentKey), "groups");
    if (storedGroups.isEmpty())
        return;

    localGroups.clear();
    syncedGroups.clear();
    for (const auto& storedGroup : storedGroups)
    {
        auto& group = addSyncedGroup (readText (storedGroup, "name"), readCopy (storedGroup[copyOnServerKey]));
        group.expectedOnServer = readCopy (storedGroup[expectedCopyKey]);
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
                                        { copyOnServerKey, writeCopy (group.onServer) }, { expectedCopyKey, writeCopy (group.expectedOnServer) } }));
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
        return reconnectLater();                         // sending changes without knowing these lists could empty them
    }

    const auto& serverGroups = codesOfGroups->getProperties();
    settleUnansweredRequests (serverGroups);
    juce::StringArray localNamesInOrder { getMyStockGroupName() };               // the default group always comes first
    for (const auto& [serverName, codes] : serverGroups)
    {
        const auto& mergedGroup = mergeServerGroup (serverName.toString(), splitCodes (codes.toString()));
        localNamesInOrder.addIfNotAlreadyThere (mergedGroup.localName, true);
    }

    // The groups take the server's order. Groups that the server doesn't have come last.
    const auto getPlace = [&] (const MyStockGroup& localGroup)
    {
        const int place = localNamesInOrder.indexOf (localGroup.name.text, true);
        return place < 0 ? localNamesInOrder.size() : place;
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
        const auto expected = std::exchange (group.expectedOnServer, {});
        const bool wasMadeOrRenamed = serverHas (expected.name) && ! serverHas (group.onServer.name);
        if (wasMadeOrRenamed)
            group.onServer.name = expected.name;
        else if (! serverHas (group.onServer.name))
            group.markMissingOnServer();                 // It was deleted there, or has never been there.

        const bool hasExpectedName = expected.exists() && group.onServer.name == expected.name;
        if (hasExpectedName && expected.codes == splitCodes (serverGroups[expected.name].toString()))
            group.onServer.codes = expected.codes;       // otherwise these codes would be taken for a change by another device

        group.wasRefused = false;
        group.changedWhileBeingSent = false;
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

    // The user sees the change at once. If the message may be outdated, the server's list is read once no further message has come for a while.
    constexpr int quietTime = 2000;                      // milliseconds
    if (mayMessageBeOutdated (serverName))
        startTimer (quietTime);
    if (isDeletion)
        deleteHere (serverName);
    else
        mergeServerGroup (serverName, splitCodes (push.content));
    onChangedElsewhere (localGroups);
    sendNextChange();
    storeUnsentChanges();
}

// Whether the server's message about a change of this group may be older than the latest change that the server has accepted from this program.
bool CloudGroups::mayMessageBeOutdated (const juce::String& serverName)
{
    const auto* group = findOnServer (serverName);
    if (group != nullptr && isBeingSent (*group))
        return false;                                    // after the answer, this program sends the group once more, and that counts
    constexpr juce::uint32 slowestMessage = 10'000;      // milliseconds from the change to the message
    return juce::Time::getMillisecondCounter() - latestAnswerTime < slowestMessage;
}

// Takes over a group's codes from the server. What was changed here and isn't on the server yet stays changed.
const CloudGroups::SyncedGroup& CloudGroups::mergeServerGroup (const juce::String& serverName, const juce::StringArray& serverCodes)
{
    auto* knownGroup = findOnServer (serverName);
    auto& group = knownGroup != nullptr ? *knownGroup : addGroupOfServer (serverName);
    const auto formerServerCodes = group.onServer.codes;
    group.onServer = { serverName, serverCodes };
    group.changedWhileBeingSent = isBeingSent (group);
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
    if (! group.onServer.exists())
        return group;

    // The user has renamed his group to this name, while another device made a group of this name. Both become one group.
    // The server still has the user's group under its former name, too. That copy is no longer needed.
    deleteOnServerLater (std::exchange (group.onServer, {}));
    return getSyncedGroup (serverName);                  // the same group as above, which may have moved in memory
}

// Another device has deleted a group on the server, so it is deleted here, too. The default group always exists: it only becomes empty.
void CloudGroups::deleteHere (const juce::String& serverName)
{
    auto* group = findOnServer (serverName);
    if (group == nullptr)
        return;
    group->markMissingOnServer();
    if (isDefaultGroup (group->localName))
    {
        if (auto* localGroup = findGroup (localGroups, GroupName (group->localName)))
            localGroup->codes.clear();
        return;
    }
    std::erase_if (localGroups, [&] (const MyStockGroup& localGroup) { return localGroup.name.text == group->localName; });
    group->markDeletedHere();
    forgetDeleted();                                     // keeps the group as long as a request for it is on its way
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

// Reads the server's list as soon as no request is on its way.
void CloudGroups::readListAgain()
{
    mustReadListAgain = true;
    sendNextChange();
}

// Sends the next change to the server. Only one request is on its way at a time: its answer leads here again.
// Deletions and new names come first, since they make room for other groups.
void CloudGroups::sendNextChange()
{
    const bool isWaitingForServer = ! hasServerList || idBeingSent != noGroup;
    if (isWaitingForServer)
        return;
    if (mustReadListAgain)
        return subscribeAndReadList();
    const bool wasChangeSent = sendDeletion() || sendNewName() || sendSpareName() || sendNewCodes();
    if (! wasChangeSent)
        finishSending();
}

// All changes are sent, apart from those that the server has refused: they are sent again later.
// If the answer to a request was lost, the server may have carried it out after it sent its list. So the list is read again first.
void CloudGroups::finishSending()
{
    if (std::exchange (wasAnswerLost, false))
        return subscribeAndReadList();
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
    const ServerCopy nothing;                            // of this group, once the server has deleted it
    beginRequest (*group, nothing);
    cloudWatchLists::remove (userId, encodeName (group->onServer.name), passAnswerTo (&CloudGroups::requestAnswered));
    return true;
}

// Renames a group on the server that the user has renamed here, if no other group has the new name there. Returns false if there is no such group.
bool CloudGroups::sendNewName()
{
    const auto canBeRenamed = [this] (const SyncedGroup& group) { return group.mustBeRenamed() && findOnServer (group.localName) == nullptr; };
    const auto group = std::ranges::find_if (syncedGroups, canBeRenamed);
    if (group == syncedGroups.end())
        return false;
    sendName (*group, group->localName);
    return true;
}

// Groups that exchange their names are in each other's way. One of them gets a name for the time being. Returns false if there is no such group.
bool CloudGroups::sendSpareName()
{
    for (const auto& group : syncedGroups | std::views::reverse)
    {
        auto* groupInTheWay = group.mustBeRenamed() ? findOnServer (group.localName) : nullptr;
        if (groupInTheWay == nullptr || groupInTheWay->wasRefused)
            continue;
        auto spareName = groupInTheWay->onServer.name;
        while (findOnServer (spareName) != nullptr || findGroup (localGroups, GroupName (spareName)) != nullptr)
            spareName << "~";
        sendName (*groupInTheWay, spareName);
        return true;
    }
    return false;
}

void CloudGroups::sendName (SyncedGroup& group, const juce::String& newName)
{
    beginRequest (group, { newName, group.onServer.codes });
    cloudWatchLists::rename (userId, encodeName (newName), encodeName (group.onServer.name), passAnswerTo (&CloudGroups::requestAnswered));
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
        return group.changedWhileBeingSent || group.onServer.codes != codes;
    return findOnServer (group.localName) == nullptr;
}

// Gives a group on the server these codes. If the server doesn't have the group, `replace` makes it.
// An empty new group is made by `add`: if another device has made the group meanwhile, `add` leaves it its codes.
void CloudGroups::sendCodes (SyncedGroup& group, const juce::StringArray& codes)
{
    const bool isNew = ! group.onServer.exists();
    const auto serverName = isNew ? group.localName : group.onServer.name;
    const auto callback = passAnswerTo (&CloudGroups::requestAnswered);
    beginRequest (group, { serverName, codes });
    if (isNew && codes.isEmpty())
        cloudWatchLists::add (userId, encodeName (serverName), callback);
    else
        cloudWatchLists::replace (userId, encodeName (serverName), toStdStrings (codes), callback);
}

// To be called before a change of a group is sent. Remembers what the server will have of the group after the change.
void CloudGroups::beginRequest (SyncedGroup& group, const ServerCopy& expectedOnServer)
{
    group.expectedOnServer = expectedOnServer;
    group.changedWhileBeingSent = false;
    idBeingSent = group.id;
}

// The server has accepted or refused the change of a watch list that was sent to it. The next change can go.
void CloudGroups::requestAnswered (const std::string& json)
{
    auto& group = *std::ranges::find (syncedGroups, idBeingSent, &SyncedGroup::id);
    const auto expected = std::exchange (group.expectedOnServer, {});
    idBeingSent = noGroup;
    latestAnswerTime = juce::Time::getMillisecondCounter();

    const bool wasAccepted = readInt (parseJson (json), "code") == 200;
    group.wasRefused = ! wasAccepted;
    if (wasAccepted)
        keepAccepted (group, expected);
    else
        getLogger().warn ("The server refused a change of the watch lists: {}", json);
    forgetDeleted();
    sendNextChange();
    storeUnsentChanges();
}

// The server has carried out a change of a group, so it has the name and the codes that were sent. But if another device has changed the codes at
// the same time, nobody knows whose codes the server got last: sendNewCodes will send them again.
void CloudGroups::keepAccepted (SyncedGroup& group, const ServerCopy& accepted)
{
    const bool wasDeletion = ! accepted.exists();
    group.onServer.name = accepted.name;
    if (! group.changedWhileBeingSent)
        group.onServer.codes = accepted.codes;
    else if (wasDeletion)
        mustReadListAgain = true;                        // The other device may have made the group again.
}

// Forgets groups that are gone both here and on the server.
void CloudGroups::forgetDeleted()
{
    std::erase_if (syncedGroups, [this] (const SyncedGroup& group)
    {
        const bool mayBeOnServer = group.onServer.exists() || group.expectedOnServer.exists() || isBeingSent (group);
        return group.isDeletedHere() && ! mayBeOnServer;
    });
}

CloudGroups::SyncedGroup& CloudGroups::addSyncedGroup (const juce::String& localName, const ServerCopy& onServer)
{
    ++latestId;
    syncedGroups.push_back ({ .id = latestId, .localName = localName, .onServer = onServer });
    return syncedGroups.back();
}

// The group that has this name on the server, or gets it by the request that is on its way. For the server, "a" and "A" are two names.
CloudGroups::SyncedGroup* CloudGroups::findOnServer (const juce::String& serverName)
{
    const auto found = std::ranges::find_if (syncedGroups, [&] (const SyncedGroup& group)
    {
        return group.onServer.name == serverName || group.expectedOnServer.name == serverName;
    });
    return found == syncedGroups.end() ? nullptr : &*found;
}

// Finds what is known about the user's group of this name. A group that wasn't known is added.
CloudGroups::SyncedGroup& CloudGroups::getSyncedGroup (const juce::String& localName)
{
    const auto hasName = [&] (const SyncedGroup& group) { return group.localName.equalsIgnoreCase (localName); };
    const auto found = std::ranges::find_if (syncedGroups, hasName);
    if (found != syncedGroups.end())
        return *found;
    const ServerCopy notOnServer;
    return addSyncedGroup (localName, notOnServer);
}
