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

juce::StringArray splitCodes (const juce::String& text)
{
    juce::StringArray pieces, codes;
    pieces.addTokens (text, ",", {});
    for (const auto& piece : pieces)
        if (piece.trim().isNotEmpty())
            codes.addIfNotAlreadyThere (piece.trim());
    return codes;
}
}

CloudGroups::CloudGroups (const juce::String& user, Groups& localGroups, std::function<void (const Groups&)> changedElsewhere)
    : userId (user), groups (localGroups), onChanged (std::move (changedElsewhere))
{
    for (const auto& group : groups)
        getState (group.name.text).onServer = { group.name.text, group.codes };
    restoreUnsent();
    localGroups = groups;                                // with the changes that were restored
    connect();
}

CloudGroups::~CloudGroups()
{
    cloudWatchLists::unsubscribe (userId.toStdString());
}

//==============================================================================
bool CloudGroups::differsFromServer (const SyncState& state) const
{
    const auto* group = findGroup (state.name);
    return group == nullptr || state.changedMeanwhile || state.onServer.name != state.name || state.onServer.codes != group->codes;
}

// If the program ended before the server had all changes, the user's archive has the groups as they should be, and as the server had them.
void CloudGroups::restoreUnsent()
{
    const auto entries = readElements (CustomMgr::getInstance()->getValue (unsentKey), "groups");
    if (entries.isEmpty())
        return;
    groups.clear();
    states.clear();
    for (const auto& entry : entries)
    {
        states.push_back (readState (entry));
        const auto group = readCopy (entry);
        const bool wasDeleted = group.name.isEmpty();
        if (! wasDeleted)
            groups.push_back ({ GroupName (group.name), group.codes });
    }
}

// While the server lacks a change, the user's archive keeps all groups, as they are here and as the server has them.
// If the program ends before everything is sent, the next start goes on from there.
void CloudGroups::storeUnsent()
{
    auto* archive = CustomMgr::getInstance();
    const bool isAnythingUnsent = std::ranges::any_of (states, [this] (const SyncState& state) { return differsFromServer (state); });
    if (! isAnythingUnsent)
    {
        if (! archive->getValue (unsentKey).isVoid())
            archive->setValue (unsentKey, makeObject ({}));              // the changes stored before are on the server now
        return;
    }

    juce::Array<juce::var> entries;
    for (const auto& group : groups)
        entries.add (writeState (getState (group.name.text), group.codes));
    for (const auto& state : states)
        if (state.isDeletedHere())
            entries.add (writeState (state, {}));
    archive->setValue (unsentKey, makeObject ({ { "groups", entries } }));
}

CloudGroups::ServerCopy CloudGroups::readCopy (const juce::var& copy) { return { readText (copy, "name"), splitCodes (readText (copy, "codes")) }; }

juce::var CloudGroups::writeCopy (const ServerCopy& copy)
{
    return makeObject ({ { "name", copy.name }, { "codes", copy.codes.joinIntoString (",") } });
}

// From the user's archive: what the server had of a group, and what a request on its way made of that.
CloudGroups::SyncState CloudGroups::readState (const juce::var& entry)
{
    return { .id = ++latestId, .name = readText (entry, "name"), .onServer = readCopy (entry["there"]), .afterRequest = readCopy (entry["sent"]) };
}

// For the user's archive: a group with its codes in this program, and what the server has of it.
juce::var CloudGroups::writeState (const SyncState& state, const juce::StringArray& codes)
{
    return makeObject ({ { "name", state.name }, { "codes", codes.joinIntoString (",") },
                         { "there", writeCopy (state.onServer) }, { "sent", writeCopy (state.afterRequest) } });
}

//==============================================================================
// Subscribes to the server's changes of the watch lists, and asks for all of them.
void CloudGroups::connect()
{
    hasServerList = false;
    mustReadListAgain = false;
    idBeingSent = 0;
    retryOfRefused.cancel();
    ++connectionNumber;

    const auto answerTo = [this] (auto function)
    {
        return toMessageThread (*this, [number = connectionNumber, function]
            (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
        {
            if (number != self.connectionNumber)
                return;                                  // it comes from an earlier connection
            if (status == dvex::getter_indicator::failed || status == dvex::getter_indicator::ended)
                self.reconnectLater();
            else
                (self.*function) (json);
        });
    };
    cloudWatchLists::subscribe (userId.toStdString(), answerTo (&CloudGroups::pushArrived));
    cloudWatchLists::get (userId.toStdString(), answerTo (&CloudGroups::listArrived));
}

// Gives up the connection to the server's watch lists, and opens a new one after a pause.
void CloudGroups::reconnectLater()
{
    if (idBeingSent != 0)
        wasAnswerLost = true;
    ++connectionNumber;                                  // answers that are still on their way are void
    hasServerList = false;
    idBeingSent = 0;
    retryOfRefused.cancel();
    cloudWatchLists::unsubscribe (userId.toStdString());
    connectAgain.schedule();
}

// The server has sent all its watch lists. They come together with changes that were made here and aren't on the server yet.
// The groups take the server's order; those that only this program has come last.
void CloudGroups::listArrived (const std::string& json)
{
    const auto list = readNested (parseJson (json), "data");
    auto* object = list.getDynamicObject();
    if (object == nullptr)
    {
        getLogger().warn ("The server's watch lists can't be read");
        reconnectLater();                                // sending changes without knowing these lists could empty them
        return;
    }

    settleUnansweredRequests (object->getProperties());
    juce::StringArray order { getMyStockGroupName() };
    for (const auto& [serverName, codes] : object->getProperties())
    {
        const auto nameHere = mergeServerGroup (serverName.toString(), splitCodes (codes.toString()));
        order.addIfNotAlreadyThere (nameHere, true);
    }
    const auto getPlace = [&] (const MyStockGroup& group)
    {
        const int place = order.indexOf (group.name.text, true);
        return place < 0 ? order.size() : place;
    };
    std::stable_sort (groups.begin(), groups.end(), [&] (const auto& a, const auto& b) { return getPlace (a) < getPlace (b); });

    hasServerList = true;
    onChanged (groups);
    sendNext();
    storeUnsent();
}

// The answers to some requests never came. The server's groups show whether these requests were carried out.
void CloudGroups::settleUnansweredRequests (const juce::NamedValueSet& serverGroups)
{
    const auto isOnServer = [&] (const juce::String& name) { return name.isNotEmpty() && serverGroups.contains (name); };
    for (auto& state : states)
    {
        const auto requested = std::exchange (state.afterRequest, {});
        const bool wasMadeOrRenamed = isOnServer (requested.name) && ! isOnServer (state.onServer.name);
        if (wasMadeOrRenamed)
            state.onServer.name = requested.name;

        if (! isOnServer (state.onServer.name))
            state.onServer = {};                         // a group that is still wanted is made there again
        else if (requested.name == state.onServer.name && requested.codes == splitCodes (serverGroups[requested.name].toString()))
            state.onServer.codes = requested.codes;
        state.wasRefused = false;
        state.changedMeanwhile = false;
    }
    forgetDeleted();
}

// The server tells that a watch list was changed or deleted, by this program or by another device of the user.
void CloudGroups::pushArrived (const std::string& json)
{
    const auto push = parsePush (json);
    juce::StringArray path;                              // ends in OptionalStock and the group's name
    path.addTokens (push.path, "/\\ ", {});
    path.removeEmptyStrings();
    const bool namesGroup = path.contains ("OptionalStock") && path[path.size() - 1] != "OptionalStock";
    if (push.kind == NodePush::none || ! namesGroup)
        return;

    // A change that comes before the server's list is also in that list. A deletion isn't: the program would make the missing group again.
    const bool isDeletion = push.kind == NodePush::deleted;
    const bool willComeWithList = ! hasServerList && ! isDeletion;
    if (willComeWithList)
        return;

    const auto serverName = path[path.size() - 1];
    const auto* state = findOnServer (serverName);
    const bool isBeingSent = state != nullptr && state->id == idBeingSent;
    const bool mayBeOutdated = wasAnsweredLately() && ! isBeingSent;
    if (mayBeOutdated)
        startTimer (2000);                               // reads the server's list once no such message has come for two seconds

    if (isDeletion)
        removeHere (serverName);
    else
        mergeServerGroup (serverName, splitCodes (push.content));
    onChanged (groups);
    sendNext();
    storeUnsent();
}

// Messages about changes came while it was unclear whether they were older than our own changes. It is quiet now, so the server's list tells.
void CloudGroups::timerCallback()
{
    stopTimer();
    readListAgain();
}

// Messages about changes can take ten seconds: one that comes now may be older than the server's answer to our latest change.
bool CloudGroups::wasAnsweredLately() const
{
    constexpr juce::uint32 slowestPush = 10'000;         // milliseconds
    return juce::Time::getMillisecondCounter() - answeredAt < slowestPush;
}

// Takes over a group's codes from the server. What was changed here and isn't on the server yet stays changed.
// Returns the group's name in this program, or an empty text if the group was deleted here.
juce::String CloudGroups::mergeServerGroup (const juce::String& serverName, const juce::StringArray& codes)
{
    auto* known = findOnServer (serverName);
    auto& state = known != nullptr ? *known : linkServerGroup (serverName);
    const auto formerCodes = state.onServer.codes;
    state.onServer = { serverName, codes };
    state.changedMeanwhile = state.id == idBeingSent;
    if (state.isDeletedHere())
        return {};

    if (auto* group = findGroup (state.name))
        group->codes = joinChanges (formerCodes, group->codes, codes);
    else
        groups.push_back ({ GroupName (state.name), codes });
    return state.name;
}

// The server has a group that wasn't known to be there. It belongs to the group of the same name here, if there is one.
CloudGroups::SyncState& CloudGroups::linkServerGroup (const juce::String& serverName)
{
    auto& state = getState (serverName);
    const auto formerCopy = std::exchange (state.onServer, {});
    if (! formerCopy.exists())
        return state;

    // The group was renamed here, while another device made one with the new name. The copy under the former name is to be deleted.
    states.push_back ({ .id = ++latestId, .onServer = formerCopy });
    return getState (serverName);                        // the vector may have moved its elements
}

// The group was deleted on the server, so it goes here, too. The default group always exists: it only becomes empty.
void CloudGroups::removeHere (const juce::String& serverName)
{
    auto* state = findOnServer (serverName);
    if (state == nullptr)
        return;
    state->onServer = {};
    if (isDefaultGroup (state->name))
    {
        if (auto* group = findGroup (state->name))
            group->codes.clear();
        return;
    }
    std::erase_if (groups, [&] (const MyStockGroup& group) { return group.name.text == state->name; });
    state->name.clear();
    forgetDeleted();
}

//==============================================================================
void CloudGroups::renamed (const GroupName& oldName, const GroupName& newName)
{
    if (auto* state = findState (oldName.text))
    {
        state->name = newName.text;
        state->wasRefused = false;
    }
}

// The user has changed his groups in this program. What the server refused before is tried again for the groups that changed.
void CloudGroups::changed (const Groups& newGroups)
{
    for (const auto& group : newGroups)
    {
        const auto* former = findGroup (group.name.text);
        const bool isNewOrChanged = former == nullptr || former->codes != group.codes;
        if (isNewOrChanged)
            getState (group.name.text).wasRefused = false;
    }

    groups = newGroups;
    for (auto& state : states)
    {
        const bool wasDeletedNow = ! state.isDeletedHere() && findGroup (state.name) == nullptr;
        if (wasDeletedNow)
        {
            state.name.clear();
            state.wasRefused = false;
        }
    }
    forgetDeleted();
    sendNext();
    storeUnsent();
}

void CloudGroups::readListAgain()
{
    mustReadListAgain = true;
    sendNext();
}

// Sends the next change to the server, one request at a time. Deletions and new names come first, since they make room for other groups.
void CloudGroups::sendNext()
{
    if (! hasServerList || idBeingSent != 0)
        return;                                          // the server's list or answer comes first
    if (mustReadListAgain)
    {
        connect();
        return;
    }
    if (sendDeletion() || sendName() || sendCodes())
        return;

    if (wasAnswerLost)
    {
        wasAnswerLost = false;
        connect();                                       // the server's list tells whether that request was carried out
        return;
    }
    connectAgain.resetPause();
    planRetryOfRefused();
}

// Changes that the server refused are sent again after a pause, which grows from one time to the next.
void CloudGroups::planRetryOfRefused()
{
    const bool wasAnyRefused = std::ranges::any_of (states, &SyncState::wasRefused);
    if (! wasAnyRefused)
    {
        retryOfRefused.cancel();
        retryOfRefused.resetPause();
    }
    else if (! retryOfRefused.isScheduled())
        retryOfRefused.schedule();
}

// Deletes one group on the server that the user deleted here. Returns false if there is none.
bool CloudGroups::sendDeletion()
{
    const auto deleted = std::ranges::find_if (states, [] (const SyncState& state) { return state.isDeletedHere() && ! state.wasRefused; });
    if (deleted == states.end())
        return false;
    send (*deleted, {}, [&] (auto answer)
    {
        cloudWatchLists::remove (userId.toStdString(), urlEncode (deleted->onServer.name).toStdString(), answer);
    });
    return true;
}

// Renames one group on the server that the user renamed here. Returns false if there is none.
bool CloudGroups::sendName()
{
    SyncState* groupInTheWay = nullptr;
    for (auto& state : states)
    {
        const bool wasRenamed = ! state.isDeletedHere() && state.onServer.exists() && state.onServer.name != state.name;
        if (! wasRenamed || state.wasRefused)
            continue;
        auto* nameOwner = findOnServer (state.name);
        if (nameOwner == nullptr)
        {
            sendRename (state, state.name);
            return true;
        }
        if (! nameOwner->wasRefused)
            groupInTheWay = nameOwner;
    }
    if (groupInTheWay == nullptr)
        return false;

    // Groups that exchange their names are in each other's way. One of them gets a name for the time being.
    auto spareName = groupInTheWay->onServer.name;
    while (findOnServer (spareName) != nullptr || findGroup (spareName) != nullptr)
        spareName << "~";
    sendRename (*groupInTheWay, spareName);
    return true;
}

void CloudGroups::sendRename (SyncState& state, const juce::String& newName)
{
    send (state, { newName, state.onServer.codes }, [&] (auto answer)
    {
        cloudWatchLists::rename (userId.toStdString(), urlEncode (newName).toStdString(), urlEncode (state.onServer.name).toStdString(), answer);
    });
}

// Sends the codes of one group whose codes on the server are others, or which is new. Returns false if there is none.
bool CloudGroups::sendCodes()
{
    for (const auto& group : groups)
    {
        auto& state = getState (group.name.text);
        const bool isNew = ! state.onServer.exists();
        const bool isNameInUse = isNew && findOnServer (state.name) != nullptr;          // by a group that is still to be deleted or renamed there
        const bool isUpToDate = ! isNew && ! state.changedMeanwhile && state.onServer.codes == group.codes;
        if (state.wasRefused || isNameInUse || isUpToDate)
            continue;

        const auto name = isNew ? state.name : state.onServer.name;
        send (state, { name, group.codes }, [&] (auto answer)
        {
            const auto user = userId.toStdString(), encodedName = urlEncode (name).toStdString();
            if (isNew && group.codes.isEmpty())
                cloudWatchLists::add (user, encodedName, answer);
            else
                cloudWatchLists::replace (user, encodedName, toStdStrings (group.codes), answer);        // also makes a new group
        });
        return true;
    }
    return false;
}

// Sends a change of one group to the server. `result` is what the server will have of the group afterwards.
template <typename Request> void CloudGroups::send (SyncState& state, const ServerCopy& result, Request request)
{
    state.afterRequest = result;
    state.changedMeanwhile = false;
    idBeingSent = state.id;
    request (toMessageThread (*this, [number = connectionNumber]
        (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (number != self.connectionNumber)
            return;                                      // the answer comes from an earlier connection
        if (status != dvex::getter_indicator::data)
        {
            self.reconnectLater();
            return;
        }
        const bool accepted = readInt (parseJson (json), "code") == 200;
        if (! accepted)
            getLogger().warn ("The server refused a change of the watch lists: {}", json);
        self.answered (accepted);
    }));
}

// The server has accepted or refused the change of a watch list that was sent to it. The next change can go.
void CloudGroups::answered (bool accepted)
{
    auto& state = *std::ranges::find (states, idBeingSent, &SyncState::id);
    const auto sentChange = std::exchange (state.afterRequest, {});
    idBeingSent = 0;
    answeredAt = juce::Time::getMillisecondCounter();

    state.wasRefused = ! accepted;
    if (accepted)
        keepAccepted (state, sentChange);
    forgetDeleted();
    sendNext();
    storeUnsent();
}

// The server has carried out a change of a group, so it has now what was sent.
void CloudGroups::keepAccepted (SyncState& state, const ServerCopy& sent)
{
    if (! state.changedMeanwhile)
    {
        state.onServer = sent;
        return;
    }

    // Another device changed the group at the same time. Only the name is certain: sendCodes sends the codes again.
    state.onServer.name = sent.name;
    if (! sent.exists())
        mustReadListAgain = true;                        // it was deleted from here, but the other device may have made it again
}

// Forgets groups that are gone both here and on the server. While a request waits for its answer, its group may still be on the server.
void CloudGroups::forgetDeleted()
{
    std::erase_if (states, [this] (const SyncState& state)
    {
        const bool isAnswerMissing = state.afterRequest.exists() || state.id == idBeingSent;
        return state.isDeletedHere() && ! state.onServer.exists() && ! isAnswerMissing;
    });
}

//==============================================================================
CloudGroups::SyncState* CloudGroups::findState (const juce::String& name)
{
    const auto found = std::ranges::find_if (states, [&] (const SyncState& state) { return state.name.equalsIgnoreCase (name); });
    return found == states.end() ? nullptr : &*found;
}

// The group that has this name on the server, or will have it after the request that is on its way. For the server, "a" and "A" are two names.
CloudGroups::SyncState* CloudGroups::findOnServer (const juce::String& serverName)
{
    const auto found = std::ranges::find_if (states, [&] (const SyncState& state)
    {
        return state.onServer.name == serverName || state.afterRequest.name == serverName;
    });
    return found == states.end() ? nullptr : &*found;
}

// What is known about a group here and on the server. A group that wasn't known gets an entry.
CloudGroups::SyncState& CloudGroups::getState (const juce::String& name)
{
    if (auto* state = findState (name))
        return *state;
    states.push_back ({ .id = ++latestId, .name = name });
    return states.back();
}

const MyStockGroup* CloudGroups::findGroup (const juce::String& name) const
{
    const auto found = std::ranges::find_if (groups, [&] (const MyStockGroup& group) { return group.name.text.equalsIgnoreCase (name); });
    return found == groups.end() ? nullptr : &*found;
}

MyStockGroup* CloudGroups::findGroup (const juce::String& name) { return const_cast<MyStockGroup*> (std::as_const (*this).findGroup (name)); }
