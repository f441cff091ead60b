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

bool isDefault (const juce::String& name) { return name.equalsIgnoreCase (getMyStockGroupName()); }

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
        getKnown (group.name.text).there = { group.name.text, group.codes };
    restoreUnsent();
    localGroups = groups;
    start();
}

CloudGroups::~CloudGroups()
{
    cloudWatchLists::unsubscribe (userId.toStdString());
}

//==============================================================================
bool CloudGroups::differs (const Known& entry) const
{
    const auto* group = findGroup (entry.name);
    return group == nullptr || entry.overtaken || entry.there.name != entry.name || entry.there.codes != group->codes;
}

// If the program ended before the server had all changes, the user's archive has the groups as they should be, and as the server had them.
void CloudGroups::restoreUnsent()
{
    const auto entries = readElements (CustomMgr::getInstance()->getValue (unsentKey), "groups");
    if (entries.isEmpty())
        return;
    groups.clear();
    known.clear();
    for (const auto& entry : entries)
    {
        known.push_back (readServerState (entry));
        const auto group = readCopy (entry);
        const bool wasDeleted = group.name.isEmpty();
        if (! wasDeleted)
            groups.push_back ({ GroupName (group.name), group.codes });
    }
}

CloudGroups::Copy CloudGroups::readCopy (const juce::var& copy) { return { readText (copy, "name"), splitCodes (readText (copy, "codes")) }; }

// What the server had of a group, and what a request on its way made of that.
CloudGroups::Known CloudGroups::readServerState (const juce::var& entry)
{
    return { .id = ++lastId, .name = readText (entry, "name"), .there = readCopy (entry["there"]), .sent = readCopy (entry["sent"]) };
}

// All groups are stored as soon as one differs: the local copy that the constructor gets next time may be older.
void CloudGroups::storeUnsent()
{
    const auto write = [] (const juce::StringArray& codes) { return codes.joinIntoString (","); };
    const auto writeCopy = [&] (const Copy& copy) { return makeObject ({ { "name", copy.name }, { "codes", write (copy.codes) } }); };
    juce::Array<juce::var> entries;
    const auto add = [&] (const Known& entry, const juce::StringArray& codes)
    {
        entries.add (makeObject ({ { "name", entry.name }, { "codes", write (codes) },
                                   { "there", writeCopy (entry.there) }, { "sent", writeCopy (entry.sent) } }));
    };

    if (std::any_of (known.begin(), known.end(), [this] (const Known& entry) { return differs (entry); }))
    {
        for (const auto& group : groups)
            add (getKnown (group.name.text), group.codes);
        for (const auto& entry : known)
            if (entry.name.isEmpty())
                add (entry, {});
    }

    auto* archive = CustomMgr::getInstance();
    if (! entries.isEmpty())
        archive->setValue (unsentKey, makeObject ({ { "groups", entries } }));
    else if (! archive->getValue (unsentKey).isVoid())
        archive->setValue (unsentKey, makeObject ({}));
}

//==============================================================================
void CloudGroups::start()
{
    listRead = listDoubtful = false;
    sending = 0;
    refusedAgain.cancel();
    const int number = ++connection;
    const auto guarded = [this, number] (auto function)
    {
        return toMessageThread (*this, [number, function]
            (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
        {
            if (number != self.connection)
                return;
            if (status == dvex::getter_indicator::failed || status == dvex::getter_indicator::ended)
                self.lost();
            else
                (self.*function) (json);
        });
    };
    cloudWatchLists::subscribe (userId.toStdString(), guarded (&CloudGroups::pushArrived));
    cloudWatchLists::get (userId.toStdString(), guarded (&CloudGroups::listArrived));
}

void CloudGroups::lost()
{
    ++connection;
    listRead = false;
    answerLost = answerLost || sending != 0;
    sending = 0;
    refusedAgain.cancel();
    cloudWatchLists::unsubscribe (userId.toStdString());
    renewal.schedule();
}

// The server's groups in its order, each with what was changed here and is not there yet; then those only known here.
void CloudGroups::listArrived (const std::string& json)
{
    const auto list = readNested (parseJson (json), "data");
    auto* object = list.getDynamicObject();
    if (object == nullptr)
    {
        getLogger().warn ("The server's watch lists can't be read");
        lost();                                          // sending changes without knowing these lists could empty them
        return;
    }

    findLostAnswers (object->getProperties());
    juce::StringArray order { getMyStockGroupName() };
    for (const auto& [serverName, codes] : object->getProperties())
        order.addIfNotAlreadyThere (join (serverName.toString(), splitCodes (codes.toString())), true);
    const auto place = [&] (const MyStockGroup& group)
    {
        const int found = order.indexOf (group.name.text, true);
        return found < 0 ? order.size() : found;
    };
    std::stable_sort (groups.begin(), groups.end(), [&] (const auto& a, const auto& b) { return place (a) < place (b); });

    listRead = true;
    onChanged (groups);
    sendNext();
    storeUnsent();
}

// Requests whose answers never came were carried out, or not; and what the server no longer has is made there again.
void CloudGroups::findLostAnswers (const juce::NamedValueSet& list)
{
    const auto has = [&] (const juce::String& name) { return name.isNotEmpty() && list.contains (name); };
    for (auto& entry : known)
    {
        const auto sent = std::exchange (entry.sent, {});
        if (has (sent.name) && ! has (entry.there.name))
            entry.there.name = sent.name;                // that request has made the group, or renamed it
        if (! has (entry.there.name))
            entry.there = {};
        else if (sent.name == entry.there.name && splitCodes (list[sent.name].toString()) == sent.codes)
            entry.there.codes = sent.codes;
        entry.refused = entry.overtaken = false;
    }
    forgetDeleted();
}

void CloudGroups::pushArrived (const std::string& json)
{
    const auto push = parseNode (json);
    juce::StringArray path;                              // ends in OptionalStock and the group's name
    path.addTokens (push.path, "/\\ ", {});
    path.removeEmptyStrings();
    if (push.kind == NodePush::none || ! path.contains ("OptionalStock") || path[path.size() - 1] == "OptionalStock")
        return;
    if (! listRead && push.kind != NodePush::deleted)
        return;                                          // the list will tell this; a deletion counts now, or the group would be made there again

    const auto serverName = path[path.size() - 1];
    const auto* entry = findOnServer (serverName);
    const bool isBeingSent = entry != nullptr && entry->id == sending;
    if (wasAnsweredLately() && ! isBeingSent)
        startTimer (2000);                               // nobody knows which change the server got last: its list is read after a quiet moment
    if (push.kind == NodePush::deleted)
        removeHere (serverName);
    else
        join (serverName, splitCodes (push.content));
    onChanged (groups);
    sendNext();
    storeUnsent();
}

void CloudGroups::timerCallback()
{
    stopTimer();
    readAgain();
}

bool CloudGroups::wasAnsweredLately() const
{
    constexpr juce::uint32 slowestPush = 10'000;         // milliseconds
    return juce::Time::getMillisecondCounter() - answeredAt < slowestPush;
}

// The server has these codes in a group: they come together with what was changed here.
juce::String CloudGroups::join (const juce::String& serverName, const juce::StringArray& codes)
{
    auto* entry = findOnServer (serverName);
    if (entry == nullptr)
    {
        entry = &getKnown (serverName);                  // the group is new, or was made on both sides
        if (const auto former = std::exchange (entry->there, {}); former.name.isNotEmpty())
        {
            known.push_back ({ .id = ++lastId, .there = former });               // renamed here to what the other side has already
            entry = findKnown (serverName);
        }
    }
    const auto before = std::exchange (entry->there, { serverName, codes }).codes;
    entry->overtaken = entry->id == sending;
    if (entry->name.isEmpty())
        return {};
    if (auto* group = findGroup (entry->name))
        group->codes = joinChanges (before, group->codes, codes);
    else
        groups.push_back ({ GroupName (entry->name), codes });
    return entry->name;
}

void CloudGroups::removeHere (const juce::String& serverName)
{
    auto* entry = findOnServer (serverName);
    if (entry == nullptr)
        return;
    entry->there = {};
    if (isDefault (entry->name))                         // the default group always exists: only its content goes
    {
        if (auto* group = findGroup (entry->name))
            group->codes.clear();
        return;
    }
    std::erase_if (groups, [name = std::exchange (entry->name, {})] (const MyStockGroup& g) { return g.name.text == name; });
    forgetDeleted();
}

//==============================================================================
void CloudGroups::renamed (const GroupName& oldName, const GroupName& newName)
{
    if (auto* entry = findKnown (oldName.text))
    {
        entry->name = newName.text;
        entry->refused = false;
    }
}

void CloudGroups::changed (const Groups& newGroups)
{
    for (const auto& group : newGroups)
        if (const auto* former = findGroup (group.name.text); former == nullptr || former->codes != group.codes)
            getKnown (group.name.text).refused = false;
    groups = newGroups;
    for (auto& entry : known)
        if (entry.name.isNotEmpty() && findGroup (entry.name) == nullptr)
        {
            entry.name.clear();
            entry.refused = false;
        }
    forgetDeleted();
    sendNext();
    storeUnsent();
}

// One request at a time. Deletions and new names come first, since they make room for others; nothing here waits for the server.
void CloudGroups::sendNext()
{
    if (! listRead || sending != 0)
        return;
    if (listDoubtful)
    {
        start();
        return;
    }
    if (sendDeletion() || sendName() || sendCodes())
        return;
    if (std::exchange (answerLost, false))
    {
        start();
        return;
    }

    renewal.resetPause();
    if (std::none_of (known.begin(), known.end(), [] (const Known& entry) { return entry.refused; }))
    {
        refusedAgain.cancel();
        refusedAgain.resetPause();
    }
    else if (! refusedAgain.isScheduled())
        refusedAgain.schedule();
}

bool CloudGroups::sendDeletion()
{
    for (auto& entry : known)
        if (entry.name.isEmpty() && ! entry.refused)
            return send (entry, {}, [&] (auto answer)
            {
                cloudWatchLists::remove (userId.toStdString(), urlEncode (entry.there.name).toStdString(), answer);
            });
    return false;
}

bool CloudGroups::sendName()
{
    Known* inTheWay = nullptr;
    for (auto& entry : known)
        if (entry.name.isNotEmpty() && entry.there.name.isNotEmpty() && entry.there.name != entry.name && ! entry.refused)
        {
            auto* other = findOnServer (entry.name);
            if (other == nullptr)
                return sendRename (entry, entry.name);
            if (! other->refused)
                inTheWay = other;
        }
    if (inTheWay == nullptr)
        return false;

    auto spare = inTheWay->there.name;                   // groups that exchange their names: one steps aside
    while (findOnServer (spare) != nullptr || findGroup (spare) != nullptr)
        spare << "~";
    return sendRename (*inTheWay, spare);
}

bool CloudGroups::sendRename (Known& entry, const juce::String& newName)
{
    return send (entry, { newName, entry.there.codes }, [&] (auto answer)
    {
        cloudWatchLists::rename (userId.toStdString(), urlEncode (newName).toStdString(), urlEncode (entry.there.name).toStdString(), answer);
    });
}

bool CloudGroups::sendCodes()
{
    for (const auto& group : groups)
    {
        auto& entry = getKnown (group.name.text);
        const bool isNew = entry.there.name.isEmpty();
        const bool isNameInUse = isNew && findOnServer (entry.name) != nullptr;
        const bool isUpToDate = ! isNew && ! entry.overtaken && entry.there.codes == group.codes;
        if (entry.refused || isNameInUse || isUpToDate)
            continue;
        const auto name = isNew ? entry.name : entry.there.name;
        return send (entry, { name, group.codes }, [&] (auto answer)
        {
            const auto user = userId.toStdString(), encoded = urlEncode (name).toStdString();
            if (isNew && group.codes.isEmpty())
                cloudWatchLists::add (user, encoded, answer);
            else
                cloudWatchLists::replace (user, encoded, toStdStrings (group.codes), answer);
        });
    }
    return false;
}

template <typename Request> bool CloudGroups::send (Known& entry, const Copy& result, Request request)
{
    entry.sent = result;
    entry.overtaken = false;
    sending = entry.id;
    request (toMessageThread (*this, [number = connection]
        (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
    {
        if (number != self.connection)
            return;
        if (status != dvex::getter_indicator::data)
        {
            self.lost();
            return;
        }
        const bool accepted = readInt (parseJson (json), "code") == 200;
        if (! accepted)
            getLogger().warn ("The server refused a change of the watch lists: {}", json);
        self.answered (accepted);
    }));
    return true;
}

// The server has accepted or refused the change of a watch list that was sent to it. The next change can go.
void CloudGroups::answered (bool accepted)
{
    auto& group = *std::ranges::find (known, sending, &Known::id);
    const auto sentChange = std::exchange (group.sent, {});
    sending = 0;
    answeredAt = juce::Time::getMillisecondCounter();

    group.refused = ! accepted;
    if (accepted)
        keepAccepted (group, sentChange);
    forgetDeleted();
    sendNext();
    storeUnsent();
}

// The server now has what was sent. But if another device has changed the group meanwhile, nobody knows whose codes came last: only the name is
// certain, and the codes are sent again. A group that was deleted here may be there again, which the server's list tells.
void CloudGroups::keepAccepted (Known& group, const Copy& sent)
{
    if (! group.overtaken)
    {
        group.there = sent;
        return;
    }
    group.there.name = sent.name;
    const bool isDeletedHere = sent.name.isEmpty();
    if (isDeletedHere)
        listDoubtful = true;
}

// A group whose request got no answer may be on the server: the next list tells.
void CloudGroups::forgetDeleted()
{
    std::erase_if (known, [this] (const Known& entry)
    {
        return entry.name.isEmpty() && entry.there.name.isEmpty() && entry.sent.name.isEmpty() && entry.id != sending;
    });
}

//==============================================================================
CloudGroups::Known* CloudGroups::findKnown (const juce::String& name)
{
    const auto found = std::find_if (known.begin(), known.end(), [&] (const Known& k) { return k.name.equalsIgnoreCase (name); });
    return found == known.end() ? nullptr : &*found;
}

// The server tells "a" from "A". What is on its way counts as there.
CloudGroups::Known* CloudGroups::findOnServer (const juce::String& serverName)
{
    const auto found = std::find_if (known.begin(), known.end(), [&] (const Known& k)
    {
        return k.there.name == serverName || k.sent.name == serverName;
    });
    return found == known.end() ? nullptr : &*found;
}

CloudGroups::Known& CloudGroups::getKnown (const juce::String& name)
{
    if (auto* entry = findKnown (name))
        return *entry;
    known.push_back ({ .id = ++lastId, .name = name });
    return known.back();
}

const MyStockGroup* CloudGroups::findGroup (const juce::String& name) const
{
    const auto found = std::find_if (groups.begin(), groups.end(), [&] (const MyStockGroup& g) { return g.name.text.equalsIgnoreCase (name); });
    return found == groups.end() ? nullptr : &*found;
}

MyStockGroup* CloudGroups::findGroup (const juce::String& name) { return const_cast<MyStockGroup*> (std::as_const (*this).findGroup (name)); }
