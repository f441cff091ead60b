#include "mystock/SearchHistory.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/UserManager.h"
#include "constants/FunctionKeys.h"
#include "platform/paths/Paths.h"

JUCE_IMPLEMENT_SINGLETON (KeyboardSpiritHistory)

namespace
{
constexpr int fileFormat = 0x4b530001;
constexpr size_t mostRecords = 101;                      // of a user, all kinds together

struct KindBit { int kind, bit; };
constexpr KindBit kindBits[] { { 1, pickedShares }, { 9900, pickedSectors }, { IndicatorKind, pickedIndicators }, { 0, pickedIndices },
                                 { FunctionKeyKind, pickedFunctions } };

juce::File historyFile() { return platform::fileInRunFolder ("UserCustom/KeyboradSprirtRecord"); }

juce::String currentUser()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->userName : juce::String();
}

template <typename Info, typename Apply> void eachText (Info& info, Apply apply)
{
    for (auto* text : { &info.code, &info.name, &info.shortCode, &info.extra })
        apply (*text);
}
template <typename Info, typename Apply> void eachNumber (Info& info, Apply apply)
{
    for (auto* number : { &info.kind, &info.subKind, &info.volUnit, &info.decimals, &info.type, &info.connect })
        apply (*number);
}
}

KeyboardSpiritHistory::KeyboardSpiritHistory() { load(); }
KeyboardSpiritHistory::~KeyboardSpiritHistory()
{
    finishBackgroundWriting();
    clearSingletonInstance();
}

bool KeyboardSpiritHistory::isToday (const Day& day) const
{
    const juce::Time started (day.started), now = getNow();
    return started.getYear() == now.getYear() && started.getDayOfYear() == now.getDayOfYear();
}

std::vector<v1::ObjInfo> KeyboardSpiritHistory::getRecords (int historyKind, int kindMask) const
{
    std::vector<v1::ObjInfo> result;
    const auto user = users.find (currentUser());
    if (user == users.end() || ! isToday (user->second))
        return result;
    for (const auto& record : user->second.records)
    {
        const auto isWanted = [&] (const KindBit& k) { return k.kind == record.info.kind && (k.bit & kindMask) != 0; };
        if (record.historyKind == historyKind && (kindMask == 0 || std::any_of (std::begin (kindBits), std::end (kindBits), isWanted)))
            result.push_back (record.info);
    }
    return result;
}

void KeyboardSpiritHistory::addRecord (const v1::ObjInfo& pick, int historyKind)
{
    auto& day = users[currentUser()];
    if (! isToday (day))
        day = { getNow().toMilliseconds(), {} };
    std::erase_if (day.records, [&] (const Record& record) { return record.info.code == pick.code; });
    day.records.insert (day.records.begin(), { pick, historyKind });
    if (day.records.size() > mostRecords)
        day.records.resize (mostRecords);
    save();
}

//======================================================================================================================
void KeyboardSpiritHistory::load()
{
    finishBackgroundWriting();
    const auto content = readOwnFile (historyFile());
    if (! content)
        return;
    juce::MemoryInputStream in (content->data(), content->size(), false);
    if (in.readInt() != fileFormat)
    {
        setFileAside (historyFile());
        return;
    }
    for (int left = in.readInt(); left > 0 && ! in.isExhausted(); --left)
    {
        const auto user = in.readString();
        Day day { in.readInt64(), {} };
        for (int records = in.readInt(); records > 0 && ! in.isExhausted(); --records)
        {
            Record record;
            eachText (record.info, [&] (std::string& text) { text = in.readString().toStdString(); });
            eachNumber (record.info, [&] (int& number) { number = in.readInt(); });
            record.info.limit = in.readDouble();
            record.historyKind = in.readInt();
            day.records.push_back (std::move (record));
        }
        users[user] = std::move (day);
    }
}

void KeyboardSpiritHistory::save() const
{
    juce::MemoryOutputStream out;
    out.writeInt (fileFormat);
    out.writeInt ((int) users.size());
    for (const auto& [user, day] : users)
    {
        out.writeString (user);
        out.writeInt64 (day.started);
        out.writeInt ((int) day.records.size());
        for (const auto& record : day.records)
        {
            eachText (record.info, [&] (const std::string& text) { out.writeString (juce::String (text)); });
            eachNumber (record.info, [&] (int number) { out.writeInt (number); });
            out.writeDouble (record.info.limit);
            out.writeInt (record.historyKind);
        }
    }
    writeInBackground ([file = historyFile(), content = out.getMemoryBlock()] { replaceFile (file, content.getData(), content.getSize()); });
}
