#include "mystock/CloudGroups.h"

#include <dvex/zxg.h>

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Text.h"
#include "shell/framework/PageCommands.h"

namespace
{
const juce::String unsentKey = "MyStockChanges";         // in the user's archive
constexpr const char *stateOnServerKey = "there", *expectedStateKey = "sent";      // of each group there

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

bool hasGroup (const juce::NamedValueSet& serverGroups, const juce::String& name) { return name.isNotEmpty() && serverGroups.contains (name); }

// Sorts groups by the place of their names in a list. Groups that aren't in the list come last.
void sortGroups (std::vector<MyStockGroup>& groups, const juce::StringArray& namesInOrder)
{
    const auto getPlace = [&] (const MyStockGroup& group)
    {
        const int place = namesInOrder.indexOf (group.name.text, true);
        return place < 0 ? namesInOrder.size() : place;
    };
    std::ranges::stable_sort (groups, {}, getPlace);
}
}

// Begins to keep the user's groups the same in this program and on the server.
CloudGroups::CloudGroups (const juce::String& user, const Groups& usersGroups, std::function<void (const Groups&)> changedElsewhere)
    : userId (user.toStdString()), localGroups (usersGroups), onChangedElsewhere (std::move (changedElsewhere))
{
    restoreUnsentChanges();
    subscribeAndReadList();
}

CloudGroups::~CloudGroups() { cloudWatchLists::unsubscribe (userId); }

// Whether the server may lack something that the user has changed in a group. Groups are his watch lists,
// and `codes` are those of the shares in a group.
bool CloudGroups::mayDifferFromServer (const SyncedGroup& group) const
{
    const auto* localGroup = findGroup (localGroups, GroupName (group.localName));
    const bool wasDeletedHere = localGroup == nullptr;
    const bool hasSameName = group.onServer.name == group.localName;

    // If another device changed the group while the user's change was being sent, it may have overwritten his change.
    return wasDeletedHere || group.wasReceivedWhileSending || ! hasSameName || group.onServer.codes != localGroup->codes;
}

// Restores the user's groups from his archive. All of them are stored there if the server lacked any change, and none if it had all changes.
void CloudGroups::restoreUnsentChanges()
{
    const auto storedGroups = readElements (UserSettings::getInstance()->getValue (unsentKey), "groups");
    if (storedGroups.isEmpty())
        return markAllAsSent();
    localGroups.clear();
    for (const auto& storedGroup : storedGroups)
        restoreGroup (storedGroup);
}

// Restores one of the user's groups, which are his watch lists, as it was stored on this machine.
void CloudGroups::restoreGroup (const juce::var& storedGroup)
{
    restoreLocalGroup (storedGroup);
    restoreServerStates (storedGroup);
}

// Restores a group as the user sees it in this program. A group without a name was deleted here.
void CloudGroups::restoreLocalGroup (const juce::var& storedGroup)
{
    const auto name = readText (storedGroup, "name");
    if (name.isNotEmpty())
        localGroups.push_back ({ GroupName (name), splitCodes (readText (storedGroup, "codes")) });
}

// Restores what was known of a group on the server: how it was there, and what a request was to make of it.
void CloudGroups::restoreServerStates (const juce::var& storedGroup)
{
    auto& group = addSyncedGroup (readText (storedGroup, "name"), readState (storedGroup[stateOnServerKey]));
    group.expectedOnServer = readState (storedGroup[expectedStateKey]);
}

void CloudGroups::markAllAsSent()
{
    for (const auto& [name, codes] : localGroups)
        addSyncedGroup (name.text, { name.text, codes });
}

// Stores the user's groups in his archive if the server lacks some of his changes. Otherwise, what was stored there is emptied.
void CloudGroups::storeUnsentChanges()
{
    auto* archive = UserSettings::getInstance();
    if (hasUnsentChanges())
        archive->setValue (unsentKey, makeObject ({ { "groups", writeGroups() } }));
    else if (! archive->getValue (unsentKey).isVoid())
        archive->setValue (unsentKey, makeObject ({}));
}

// Returns all groups of the user, which are lists of shares, in the form in which they are stored on this machine.
juce::var CloudGroups::writeGroups()
{
    // Two lists of codes are stored for each group: the shares that it has on the server (in syncedGroup), and those
    // that it has in this program. So the difference can still be sent to the server after a restart.
    juce::Array<juce::var> groups;
    for (const auto& localGroup : localGroups)
    {
        const auto& syncedGroup = getSyncedGroup (localGroup.name.text);
        groups.add (writeGroup (syncedGroup, localGroup.codes));
    }

    // The server may still have groups that the user has deleted here. A deleted group has no codes in this program.
    for (const auto& group : syncedGroups)
        if (group.isDeletedHere())
            groups.add (writeGroup (group, {}));
    return groups;
}

juce::var CloudGroups::writeGroup (const SyncedGroup& group, const juce::StringArray& localCodes)
{
    return makeObject ({ { "name", group.localName }, { "codes", localCodes.joinIntoString (",") },
                         { stateOnServerKey, writeState (group.onServer) }, { expectedStateKey, writeState (group.expectedOnServer) } });
}

CloudGroups::ServerState CloudGroups::readState (const juce::var& json) { return { readText (json, "name"), splitCodes (readText (json, "codes")) }; }

juce::var CloudGroups::writeState (const ServerState& state)
{
    return makeObject ({ { "name", state.name }, { "codes", state.codes.joinIntoString (",") } });
}

// Subscribes to the server's changes of the watch lists, and asks for all of them.
void CloudGroups::subscribeAndReadList()
{
    endConnection();
    mustReadListAgain = false;
    cloudWatchLists::subscribe (userId, passAnswerTo (&CloudGroups::reportArrived));
    cloudWatchLists::get (userId, passAnswerTo (&CloudGroups::listArrived));
}

// Ends the connection to the server's watch lists, and opens a new one after a pause.
void CloudGroups::reconnectLater()
{
    endConnection();
    cloudWatchLists::unsubscribe (userId);
    connectAgain.schedule();
}

// Ends the present connection to the server. An answer that still comes over it is ignored, and counts as lost.
void CloudGroups::endConnection()
{
    if (isWaitingForAnswer())
        wasAnswerLost = true;
    idBeingSent = noGroup;
    hasServerList = false;
    retryOfRefused.cancel();
    ignoreEarlierAnswers();
}

// Makes a callback that passes the server's answer to a function of this class. Answers from an earlier connection are ignored.
JsonCallback CloudGroups::passAnswerTo (AnswerFunction takeAnswer)
{
    const int connection = connectionNumber;
    return toMessageThread (*this, [=] (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (connection != self.connectionNumber)
            return;
        if (status != dvex::getter_indicator::data)
            return self.reconnectLater();
        (self.*takeAnswer) (json);
    });
}

// Joins the server's watch lists with the user's groups. If they can't be read, nothing is sent, as that could empty them on the server.
void CloudGroups::listArrived (const std::string& json)
{
    const auto answer = readNested (parseJson (json), "data");
    auto* serverGroups = answer.getDynamicObject();
    if (serverGroups == nullptr)
    {
        getLogger().warn ("The server's watch lists can't be read");
        return reconnectLater();
    }
    mergeServerGroups (serverGroups->getProperties());
    hasServerList = true;
    onChangedElsewhere (localGroups);
    sendChangesToServer();
}

// Takes over all groups from the server, in the server's order. The default group always comes first.
void CloudGroups::mergeServerGroups (const juce::NamedValueSet& serverGroups)
{
    finishUnansweredRequests (serverGroups);             // The server's groups show which requests were carried out.
    juce::StringArray namesInOrder { getDefaultGroup().text };
    for (const auto& serverGroup : serverGroups)
    {
        const auto& group = mergeServerGroup (serverGroup.name.toString(), splitCodes (serverGroup.value.toString()));
        namesInOrder.addIfNotAlreadyThere (group.localName, true);
    }
    sortGroups (localGroups, namesInOrder);
}

// The server has sent the user's groups, which are lists of shares, as they are there now. They show which of the
// earlier changes from this program were carried out. So this program no longer waits for the answers to them.
void CloudGroups::finishUnansweredRequests (const juce::NamedValueSet& serverGroups)
{
    for (auto& group : syncedGroups)
    {
        // findStateAfterRequest has to know what the latest request was to change. stopWaitingForAnswer forgets that.
        group.onServer = findStateAfterRequest (group, serverGroups);
        group.stopWaitingForAnswer();
    }
    forgetGroupsDeletedEverywhere();
}

// The program may have asked the server to change a group (one of the user's watch lists), but lost the answer. The
// groups that the server has now, `serverGroups`, show whether it has made the change. Returns the group with the
// change if it has, or else as the group was before.
CloudGroups::ServerState CloudGroups::findStateAfterRequest (const SyncedGroup& group, const juce::NamedValueSet& serverGroups)
{
    // oldState is the group before the request, and requestedState is what the request was to make of the group. If the
    // group was to be deleted, or if nothing was requested, requestedState has no name.
    const auto &oldState = group.onServer, &requestedState = group.expectedOnServer;

    // If the server still has the old name, the group was neither renamed nor deleted, and is as before.
    const bool doNamesDiffer = oldState.name != requestedState.name;
    if (doNamesDiffer && hasGroup (serverGroups, oldState.name))
        return oldState;

    // If the server has neither the old name nor the requested one, it doesn't have the group.
    if (! hasGroup (serverGroups, requestedState.name))
        return {};

    // If the server has other codes than the requested ones, another device may have changed them. The old codes are
    // returned then, as a comparison with them shows what that device has added or removed.
    const bool hasRequestedCodes = splitCodes (serverGroups[requestedState.name].toString()) == requestedState.codes;
    return { requestedState.name, hasRequestedCodes ? requestedState.codes : oldState.codes };
}

// The server reports that another device of the user has changed one of his groups, which are watch lists.
// He sees the change here at once.
void CloudGroups::reportArrived (const std::string& json)
{
    // This program may still be waiting for the list of all groups from the server. That list will contain the change,
    // so this report isn't needed. Only a deletion counts at once: otherwise, this program would send the group, which
    // the list lacks, to the server as a new one.
    const auto report = parsePush (json);
    const auto groupName = getNameOfChangedGroup (report.path);
    if (groupName.isEmpty() || willArriveWithAllGroups (report))
        return;

    // The report may be older than a change from this program. All groups are then read again in two seconds, which
    // corrects what an outdated report has changed here.
    if (mustCheckReport (groupName))
        readAllGroupsSoon();

    if (report.kind == NodePush::deleted)
        deleteHere (groupName);
    else
        mergeServerGroup (groupName, splitCodes (report.content));
    onChangedElsewhere (localGroups);
    sendChangesToServer();
}

// The server reports that another device has changed a group. If this program has just changed a group, too, the report
// may be older than that. Returns whether all groups must be read again to find out how they are now.
bool CloudGroups::mustCheckReport (const juce::String& groupName) { return hasJustSentChange() && ! willBeSentAgain (groupName); }

// Whether the server will get the whole group from this program once more, whatever a report says. This is so if a
// report comes while the server is still changing the group for this program.
bool CloudGroups::willBeSentAgain (const juce::String& groupName)
{
    const auto* group = findOnServer (groupName);
    return group != nullptr && isBeingSent (*group);
}

// The server has sent one of the user's groups, which are watch lists, with the codes of its shares. Takes over what
// other devices have changed in the group, and keeps what the user has changed here.
const CloudGroups::SyncedGroup& CloudGroups::mergeServerGroup (const juce::String& serverName, const juce::StringArray& serverCodes)
{
    // The codes are merged first, because mergeCodes() needs the codes that the server had before.
    auto& group = findGroupFor (serverName);
    if (! group.isDeletedHere())
        mergeCodes (group, serverCodes);
    group.onServer = { serverName, serverCodes };

    // If this program is just sending the group to the server, one change may overwrite the other. So the group will be
    // sent once more.
    group.wasReceivedWhileSending = isBeingSent (group);
    return group;
}

// Brings the codes of a group up to date with the server, and keeps the user's own changes. A group that is new to this program is added.
void CloudGroups::mergeCodes (const SyncedGroup& group, const juce::StringArray& newServerCodes)
{
    const auto& oldServerCodes = group.onServer.codes;
    const GroupName name (group.localName);
    if (auto* localGroup = findGroup (localGroups, name))
        localGroup->codes = joinChanges (oldServerCodes, localGroup->codes, newServerCodes);
    else
        localGroups.push_back ({ name, newServerCodes });
}

// Finds the group in this program that belongs to the group `serverName` on the server, or adds one.
CloudGroups::SyncedGroup& CloudGroups::findGroupFor (const juce::String& serverName)
{
    if (auto* knownGroup = findOnServer (serverName))
        return *knownGroup;

    // The server's group is new, and belongs to the group of the same name in this program from now on.
    auto& group = getSyncedGroup (serverName);

    // The user may have just renamed his group "A" to "B", while another device has added a "B" to the server. Then the
    // server still has "A", too, and "A" is deleted there.
    giveUpFormerServerGroup (group);
    return group;
}

// The user has renamed a group, but the server may still have the group under the older name. Deletes it there.
void CloudGroups::giveUpFormerServerGroup (SyncedGroup& group)
{
    if (group.onServer.exists())
        deleteOnServerLater (group.onServer);
    group.onServer = {};
}

// Deletes a group here that another device has deleted on the server. The default group only becomes empty.
void CloudGroups::deleteHere (const juce::String& serverName)
{
    auto* group = findOnServer (serverName);
    if (group == nullptr)
        return;
    group->onServer = {};
    if (isDefaultGroup (group->localName))
        emptyDefaultGroup();
    else
        deleteLocalGroup (*group);
}

// Deletes a group in this program, and forgets it unless the server still has it.
void CloudGroups::deleteLocalGroup (SyncedGroup& group)
{
    std::erase_if (localGroups, [&] (const MyStockGroup& localGroup) { return localGroup.name.text == group.localName; });
    group.markDeletedHere();
    forgetGroupsDeletedEverywhere();
}

void CloudGroups::emptyDefaultGroup()
{
    if (auto* group = findGroup (localGroups, getDefaultGroup()))
        group->codes.clear();
}

// Remembers the new name that the user has given to a group, so that the server gets it, too.
void CloudGroups::userRenamedGroup (const GroupName& oldName, const GroupName& newName)
{
    auto& group = getSyncedGroup (oldName.text);
    group.localName = newName.text;
    group.markForSending();
}

// The user has changed his groups, which are his watch lists. Takes them over, and sends the changes to the server.
void CloudGroups::userChangedGroups (const Groups& changedGroups)
{
    // isNewOrChanged compares each group with localGroups, which are still as they were before.
    for (const auto& group : changedGroups)
        if (isNewOrChanged (group))
            getSyncedGroup (group.name.text).markForSending();
    localGroups = changedGroups;

    // Groups that are missing in localGroups now were deleted.
    markDeletedGroups();
    sendChangesToServer();
}

// Marks the groups that the user has just deleted, so that they are deleted on the server, too.
void CloudGroups::markDeletedGroups()
{
    for (auto& group : syncedGroups)
    {
        const bool isHere = findGroup (localGroups, GroupName (group.localName)) != nullptr;
        if (! isHere && ! group.isDeletedHere())
            group.markDeletedHere();
    }
    forgetGroupsDeletedEverywhere();
}

bool CloudGroups::isNewOrChanged (const MyStockGroup& group) const
{
    const auto* formerGroup = findGroup (localGroups, group.name);
    return formerGroup == nullptr || formerGroup->codes != group.codes;
}

// Sends the next change of the user's groups to the server. Deletions and new names come first, as they make names free for other groups.
void CloudGroups::sendNextChange()
{
    if (! hasServerList || isWaitingForAnswer())
        return;
    if (mustReadListAgain)
        return subscribeAndReadList();
    if (auto* deletedGroup = findGroupToDelete())
        deleteOnServer (*deletedGroup);
    else if (auto* renamedGroup = findGroupToRename())
        renameOnServer (*renamedGroup);
    else if (const auto* changedGroup = findGroupWithNewCodes())
        sendCodes (*changedGroup);
    else
        finishSending();
}

// All changes were sent. If an answer was lost, the server's groups are read again. Otherwise, the changes that it refused are sent again later.
void CloudGroups::finishSending()
{
    if (std::exchange (wasAnswerLost, false))
        return subscribeAndReadList();
    connectAgain.resetPause();                           // The connection works: if it breaks, the first new attempt comes soon.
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

// Finds a group that can get its new name on the server. If groups exchange their names, one of them has to give up its name first.
CloudGroups::SyncedGroup* CloudGroups::findGroupToRename()
{
    auto* group = findFirst ([this] (const SyncedGroup& each) { return canGetNewName (each); });
    return group != nullptr ? group : findGroupInTheWay();
}

// A group can't get its new name on the server as long as another group has that name there. Finds such another group,
// which must give up the name first. Groups are the user's watch lists.
CloudGroups::SyncedGroup* CloudGroups::findGroupInTheWay()
{
    // If two groups exchange their names, each is in the way of the other. As this loop begins with the last group, it
    // finds the first of the two.
    for (const auto& waitingGroup : syncedGroups | std::views::reverse)
    {
        auto* groupInTheWay = waitingGroup.mustBeRenamed() ? findOnServer (waitingGroup.localName) : nullptr;

        // If the server has just refused to change a group, it isn't asked again yet.
        if (groupInTheWay != nullptr && ! groupInTheWay->wasRefused)
            return groupInTheWay;
    }
    return nullptr;
}

// Adds "~" to a name until no group has it, neither here nor on the server.
juce::String CloudGroups::makeTemporaryName (juce::String name)
{
    while (findOnServer (name) != nullptr || findGroup (localGroups, GroupName (name)) != nullptr)
        name << "~";
    return name;
}

// Finds a group whose codes must be sent to the server, as they are new or changed.
const MyStockGroup* CloudGroups::findGroupWithNewCodes()
{
    for (const auto& localGroup : localGroups)
        if (mustSendCodes (localGroup))
            return &localGroup;
    return nullptr;
}

// Whether the codes of the shares in a group must be sent to the server now. Groups are the user's watch lists.
bool CloudGroups::mustSendCodes (const SyncedGroup& group, const juce::StringArray& codes)
{
    // What the server has refused isn't sent again yet.
    if (group.wasRefused)
        return false;

    // A group that the server doesn't have yet must wait until no other group has its name there.
    const bool isNew = ! group.onServer.exists();
    if (isNew)
        return isFreeOnServer (group.localName);

    // If another device sent its codes at the same time, either may have won. So they are sent once more.
    return group.wasReceivedWhileSending || group.onServer.codes != codes;
}

// Deletes a group on the server after the user has deleted it here.
void CloudGroups::deleteOnServer (SyncedGroup& group)
{
    const ServerState stateAfterDeletion;
    rememberRequest (group, stateAfterDeletion);
    cloudWatchLists::remove (userId, urlEncodeToStd (group.onServer.name), passAnswerTo (&CloudGroups::requestAnswered));
}

// Gives a group on the server the name that the user has chosen here. Groups are his watch lists.
void CloudGroups::renameOnServer (SyncedGroup& group)
{
    // If the groups "A" and "B" exchange their names, "A" can't become "B" while the server still has the other "B".
    // So "A" becomes "A~" for a moment. Then "B" can become "A", and "A~" can become "B".
    const auto& oldName = group.onServer.name;
    const auto newName = canGetNewName (group) ? group.localName : makeTemporaryName (oldName);
    rememberRequest (group, { newName, group.onServer.codes });
    cloudWatchLists::rename (userId, urlEncodeToStd (newName), urlEncodeToStd (oldName), passAnswerTo (&CloudGroups::requestAnswered));
}

// Sends a group to the server, with the codes of its shares. Groups are the user's watch lists.
void CloudGroups::sendCodes (const MyStockGroup& localGroup)
{
    auto& group = getSyncedGroup (localGroup.name.text);

    // If the server has the group already, maybe under an older name, this name stays, and only the codes change.
    if (group.onServer.exists())
        storeOnServer (group, group.onServer.name, localGroup.codes);
    else if (localGroup.codes.isEmpty())
        addEmptyGroup (group);
    else
        storeOnServer (group, group.localName, localGroup.codes);
}

// Stores a group on the server with these codes, in place of its former ones. A group that the server lacks is added.
void CloudGroups::storeOnServer (SyncedGroup& group, const juce::String& nameOnServer, const juce::StringArray& codes)
{
    rememberRequest (group, { nameOnServer, codes });
    cloudWatchLists::replace (userId, urlEncodeToStd (nameOnServer), toStdStrings (codes), passAnswerTo (&CloudGroups::requestAnswered));
}

// Adds a group without codes to the server. If another device has just made a group of this name, that one keeps its codes.
void CloudGroups::addEmptyGroup (SyncedGroup& group)
{
    rememberRequest (group, { group.localName, {} });
    cloudWatchLists::add (userId, urlEncodeToStd (group.localName), passAnswerTo (&CloudGroups::requestAnswered));
}

// Remembers which group is being changed on the server, and what it will be like there.
void CloudGroups::rememberRequest (SyncedGroup& group, const ServerState& expectedOnServer)
{
    idBeingSent = group.id;
    group.expectedOnServer = expectedOnServer;
    group.wasReceivedWhileSending = false;
}

// Notes whether the server has accepted the latest change, and sends the next one.
void CloudGroups::requestAnswered (const std::string& json)
{
    latestAnswerTime = juce::Time::getMillisecondCounter();
    auto& group = getGroupBeingSent();
    group.wasRefused = readInt (parseJson (json), "code") != 200;
    if (group.wasRefused)
        getLogger().warn ("The server refused a change of the watch lists: {}", json);
    else
        changeAccepted (group);
    endRequest (group);
    forgetGroupsDeletedEverywhere();
    sendChangesToServer();
}

// This program has sent a change of a group, which is a watch list, and the server has carried out the change.
// Remembers which name and codes the group has on the server now.
void CloudGroups::changeAccepted (SyncedGroup& group)
{
    // Usually, the server has the group exactly as this program has sent it.
    const auto& newState = group.expectedOnServer;
    if (! group.wasReceivedWhileSending)
    {
        group.onServer = newState;
        return;
    }

    // While the change was on its way, the server sent the group with the codes from another device. `group.onServer`
    // has these codes already, and only gets the new name.
    group.onServer.name = newState.name;

    // If the group was deleted, the other device may have brought the group back. The list of all groups will tell.
    const bool wasDeleted = ! newState.exists();
    if (wasDeleted)
        mustReadListAgain = true;
}

// Forgets the groups that neither this program nor the server has any longer.
void CloudGroups::forgetGroupsDeletedEverywhere()
{
    std::erase_if (syncedGroups, [this] (const SyncedGroup& group) { return group.isDeletedHere() && ! mayBeOnServer (group); });
}

CloudGroups::SyncedGroup& CloudGroups::addSyncedGroup (const juce::String& localName, const ServerState& onServer)
{
    ++latestId;
    syncedGroups.push_back ({ .id = latestId, .localName = localName, .onServer = onServer });
    return syncedGroups.back();
}

// Finds the group that has this name on the server, or will soon have it. For the server, "a" and "A" are two names.
CloudGroups::SyncedGroup* CloudGroups::findOnServer (const juce::String& serverName)
{
    return findFirst ([&] (const SyncedGroup& group) { return group.onServer.name == serverName || group.expectedOnServer.name == serverName; });
}

// Finds what is known about the user's group of this name. A group that wasn't known is added.
CloudGroups::SyncedGroup& CloudGroups::getSyncedGroup (const juce::String& localName)
{
    auto* group = findFirst ([&] (const SyncedGroup& each) { return each.localName.equalsIgnoreCase (localName); });
    return group != nullptr ? *group : addSyncedGroup (localName, {});
}
