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

std::vector<std::string> toLibrary (const juce::StringArray& codes)
{
    std::vector<std::string> result;
    for (const auto& code : codes)
        result.push_back (code.toStdString());
    return result;
}
}

CloudGroups::CloudGroups (const juce::String& user, Groups& localGroups, std::function<void (const Groups&)> changedElsewhere)
    : userId (user), groups (localGroups), onChanged (std::move (changedElsewhere))
{
    for (const auto& group : groups)
        known.push_back ({ group.name.text, group.name.text, group.codes, ++lastId });
    restoreUnsent();
    localGroups = groups;
    start();
}

CloudGroups::~CloudGroups()
{
    zxg::unsubscribe (userId.toStdString());
}

//==============================================================================
bool CloudGroups::differs (const MyStockGroup& group, const Known& entry) const
{
    return entry.serverName != group.name.text || entry.codes != group.codes;
}

void CloudGroups::restoreUnsent()
{
    const auto unsent = CustomMgr::getInstance()->getValue (unsentKey);
    for (const auto& entry : readElements (unsent, "changed"))
    {
        const auto name = readText (entry, "name"), serverName = readText (entry, "serverName");
        if (name.isEmpty())
            continue;
        if (serverName.isNotEmpty() && serverName != name && findKnown (name) == nullptr)
            if (auto* old = findGroup (serverName))      // renamed, but the local copy is older
            {
                findKnown (serverName)->name = name;
                old->name = GroupName (name);
            }
        auto& record = getKnown (name);
        record.serverName = serverName;
        record.codes = splitCodes (readText (entry, "serverCodes"));
        if (findGroup (name) == nullptr)
            groups.push_back ({ GroupName (name) });
        findGroup (name)->codes = splitCodes (readText (entry, "codes"));
    }
    for (const auto& name : readElements (unsent, "deleted"))
    {
        removeHere (name.toString());
        deletions.add (name.toString());
    }
}

void CloudGroups::storeUnsent()
{
    juce::Array<juce::var> changes, deleted;
    for (const auto& group : groups)
        if (const auto& record = getKnown (group.name.text); differs (group, record))
        {
            auto entry = std::make_unique<juce::DynamicObject>();
            entry->setProperty ("name", group.name.text);
            entry->setProperty ("codes", group.codes.joinIntoString (","));
            entry->setProperty ("serverName", record.serverName);
            entry->setProperty ("serverCodes", record.codes.joinIntoString (","));
            changes.add (entry.release());
        }
    for (const auto& name : deletions)
        deleted.add (name);

    auto unsent = std::make_unique<juce::DynamicObject>();
    if (! changes.isEmpty())
        unsent->setProperty ("changed", changes);
    if (! deleted.isEmpty())
        unsent->setProperty ("deleted", deleted);
    auto* archive = CustomMgr::getInstance();
    if (! unsent->getProperties().isEmpty() || ! archive->getValue (unsentKey).isVoid())
        archive->setValue (unsentKey, unsent.release());
}

//==============================================================================
void CloudGroups::start()
{
    listRead = sending = false;
    const int number = ++connection;
    const auto guarded = [this, number] (auto function)
    {
        return toMessageThread (*this, [number, function] (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
        {
            if (number != self.connection)
                return;
            if (status == dvex::getter_indicator::failed || status == dvex::getter_indicator::ended)
                self.lost();
            else
                (self.*function) (json);
        });
    };
    zxg::subscribe (userId.toStdString(), guarded (&CloudGroups::pushArrived));
    zxg::get (userId.toStdString(), guarded (&CloudGroups::listArrived));
}

void CloudGroups::lost()
{
    ++connection;
    listRead = sending = false;
    zxg::unsubscribe (userId.toStdString());
    renewal.ended();
}

// The server's groups in its order, each with what was changed here and is not there yet; then those only known here.
void CloudGroups::listArrived (const std::string& json)
{
    const auto list = readNested (parseJson (json), "data");
    auto* object = list.getDynamicObject();
    if (object == nullptr)
    {
        getLogger().warn ("The server's watch lists can't be read");
        lost();                                          // sending without knowing them could empty them
        return;
    }
    renewal.dataArrived();

    Groups joined;
    juce::StringArray named;
    for (const auto& [serverName, codes] : object->getProperties())
    {
        named.add (serverName.toString());
        if (deletions.contains (serverName.toString()))
            continue;
        juce::String name;
        const auto content = join (serverName.toString(), splitCodes (codes.toString()), name);
        if (auto* group = findGroup (name))
            group->codes = content;
        else
            groups.push_back ({ GroupName (name), content });
        const auto isThere = [&] (const MyStockGroup& g) { return g.isCalled (GroupName (name)); };
        if (std::none_of (joined.begin(), joined.end(), isThere))
            joined.push_back (*findGroup (name));
        else
            std::find_if (joined.begin(), joined.end(), isThere)->codes = content;
    }
    for (const auto& group : groups)
        if (std::none_of (joined.begin(), joined.end(), [&] (const MyStockGroup& g) { return g.isCalled (group.name); }))
        {
            joined.push_back (group);
            auto& record = getKnown (group.name.text);
            if (isDefault (group.name.text) || differs (group, record))
                record.serverName.clear();               // it has to be made there
        }
    std::stable_partition (joined.begin(), joined.end(), [] (const MyStockGroup& g) { return isDefault (g.name.text); });
    for (int i = deletions.size(); --i >= 0;)
        if (! named.contains (deletions[i]))
            deletions.remove (i);

    groups = joined;
    listRead = true;
    storeUnsent();
    onChanged (groups);
    sendNext();
}

void CloudGroups::pushArrived (const std::string& json)
{
    const auto push = parseNode (json);
    juce::StringArray path;
    path.addTokens (push.path, "/\\ ", {});
    path.removeEmptyStrings();
    if (push.kind == NodePush::none || ! listRead || ! path.contains ("OptionalStock") || path[path.size() - 1] == "OptionalStock")
        return;                                          // before the list: it is in there
    renewal.dataArrived();

    const auto serverName = path[path.size() - 1];
    if (push.kind == NodePush::deleted)
    {
        deletions.removeString (serverName);
        removeHere (serverName);
    }
    else
    {
        juce::String name;
        const auto codes = join (serverName, splitCodes (push.content), name);
        if (auto* group = findGroup (name))
            group->codes = codes;
        else
            groups.push_back ({ GroupName (name), codes });
    }
    storeUnsent();
    onChanged (groups);
    sendNext();
}

// What a group holds now that the server has these codes, and how it is called here.
juce::StringArray CloudGroups::join (const juce::String& serverName, const juce::StringArray& codes, juce::String& localName)
{
    auto* record = findOnServer (serverName);
    if (record == nullptr)
    {
        record = &getKnown (serverName);                 // new, or made on both sides
        if (record->serverName.isNotEmpty() && record->serverName != serverName)
            deletions.addIfNotAlreadyThere (record->serverName);                 // renamed here to what the other side has already
        record->serverName = serverName;
        record->codes.clear();
    }
    localName = record->name;
    const auto* group = findGroup (localName);
    const auto result = group != nullptr ? joinChanges (record->codes, group->codes, codes) : codes;
    record->codes = codes;
    ++record->pushes;
    return result;
}

void CloudGroups::removeHere (const juce::String& serverName)
{
    auto* record = findOnServer (serverName);
    if (record == nullptr)
        return;
    const auto name = record->name;
    if (isDefault (name))                                // it always exists: only its content goes
    {
        record->codes.clear();
        record->serverName.clear();
        if (auto* group = findGroup (name))
            group->codes.clear();
        return;
    }
    std::erase_if (known, [&] (const Known& k) { return k.name == name; });
    std::erase_if (groups, [&] (const MyStockGroup& g) { return g.name.text == name; });
}

//==============================================================================
void CloudGroups::renamed (const GroupName& oldName, const GroupName& newName)
{
    if (auto* record = findKnown (oldName.text))
    {
        record->name = newName.text;
        record->refused = false;
    }
}

void CloudGroups::changed (const Groups& newGroups)
{
    for (const auto& group : newGroups)
        if (const auto* former = findGroup (group.name.text); former == nullptr || former->codes != group.codes)
            getKnown (group.name.text).refused = false;
    groups = newGroups;
    for (const auto& record : known)
        if (findGroup (record.name) == nullptr && record.serverName.isNotEmpty())
            deletions.addIfNotAlreadyThere (record.serverName);
    std::erase_if (known, [this] (const Known& record) { return findGroup (record.name) == nullptr; });
    storeUnsent();
    sendNext();
}

// One request at a time, so that the server gets the changes in their order. Nothing here waits for it.
void CloudGroups::sendNext()
{
    if (! listRead || sending)
        return;

    const auto user = userId.toStdString();
    if (! deletions.isEmpty())
    {
        const auto name = deletions[0];
        send ([&] (auto answer) { zxg::remove (user, urlEncode (name).toStdString(), answer); },
              [name] (CloudGroups& self, bool) { self.deletions.removeString (name); });
        return;
    }

    for (const auto& group : groups)
    {
        auto& record = getKnown (group.name.text);
        const auto name = group.name.text;
        const auto encoded = urlEncode (name).toStdString();
        if (record.refused || ! differs (group, record))
            continue;

        if (record.serverName.isNotEmpty() && record.serverName != name)
            send ([&] (auto answer) { zxg::rename (user, encoded, urlEncode (record.serverName).toStdString(), answer); },
                  [name, oldName = record.serverName] (CloudGroups& self, bool accepted)
                  {
                      auto* entry = self.findOnServer (oldName);
                      if (entry == nullptr)
                          return;
                      entry->serverName = accepted ? name : juce::String();
                      if (! accepted)                    // sent as a new one instead
                          self.deletions.addIfNotAlreadyThere (oldName);
                  });
        else
        {
            const auto confirmed = [name, id = record.id, codes = group.codes, pushes = record.pushes] (CloudGroups& self, bool accepted)
            {
                // Meanwhile the user may have renamed or deleted it.
                const auto entry = std::find_if (self.known.begin(), self.known.end(), [id] (const Known& k) { return k.id == id; });
                if (entry == self.known.end())
                {
                    if (accepted)
                        self.deletions.addIfNotAlreadyThere (name);
                    return;
                }
                entry->refused = ! accepted && entry->name == name;
                if (accepted && entry->pushes == pushes) // otherwise nobody knows which of the two came later
                {
                    entry->serverName = name;
                    entry->codes = codes;
                }
            };
            if (group.codes.isEmpty() && record.serverName.isEmpty())
                send ([&] (auto answer) { zxg::add (user, encoded, answer); }, confirmed);
            else
                send ([&] (auto answer) { zxg::replace (user, encoded, toLibrary (group.codes), answer); }, confirmed);
        }
        return;
    }
}

template <typename Request, typename Confirmed> void CloudGroups::send (Request request, Confirmed confirmed)
{
    sending = true;
    request (toMessageThread (*this, [number = connection, confirmed] (CloudGroups& self, const std::string& json, const std::string&, dvex::getter_indicator status)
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
        self.sending = false;
        confirmed (self, accepted);
        self.storeUnsent();
        self.sendNext();
    }));
}

//==============================================================================
CloudGroups::Known* CloudGroups::findKnown (const juce::String& name)
{
    const auto found = std::find_if (known.begin(), known.end(), [&] (const Known& k) { return k.name.equalsIgnoreCase (name); });
    return found == known.end() ? nullptr : &*found;
}

CloudGroups::Known* CloudGroups::findOnServer (const juce::String& serverName)
{
    const auto found = std::find_if (known.begin(), known.end(), [&] (const Known& k) { return k.serverName.equalsIgnoreCase (serverName); });
    return found == known.end() ? nullptr : &*found;
}

CloudGroups::Known& CloudGroups::getKnown (const juce::String& name)
{
    if (auto* record = findKnown (name))
        return *record;
    known.push_back ({ .name = name, .id = ++lastId });
    return known.back();
}

MyStockGroup* CloudGroups::findGroup (const juce::String& name)
{
    const auto found = std::find_if (groups.begin(), groups.end(), [&] (const MyStockGroup& g) { return g.name.text.equalsIgnoreCase (name); });
    return found == groups.end() ? nullptr : &*found;
}
