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

constexpr int indexKind = 0, shareKind = 1, sectorKind = 9900;           // as the library numbers them

struct KindBit { int kind, bit; };
constexpr KindBit kindBits[] { { shareKind, pickedShares }, { sectorKind, pickedSectors }, { IndicatorKind, pickedIndicators },
                               { indexKind, pickedIndices }, { FunctionKeyKind, pickedFunctions } };

// The mask is made of PickedKinds; 0 stands for all kinds.
bool isWanted (const v1::ObjInfo& pick, int kindMask)
{
    return kindMask == 0 || std::ranges::any_of (kindBits, [&] (const KindBit& k) { return k.kind == pick.kind && (k.bit & kindMask) != 0; });
}

juce::File historyFile() { return platform::fileInRunFolder ("UserCustom/KeyboradSprirtRecord"); }

juce::String currentUser()
{
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    return user != nullptr ? user->userName : juce::String();
}

// The texts and numbers of a pick, in the order in which the file has them. Reading and writing use the same functions.
template <typename Info, typename Apply> void eachText (Info& info, Apply apply)
{
    for (auto* text : { &info.code, &info.name, &info.shortCode, &info.extra })
        apply (*text);
}
template <typename Info, typename Apply> void eachNumber (Info& info, Apply apply)
{
    for (auto* number : { &info.kind, &info.subKind, &info.sharesPerLot, &info.decimals, &info.type, &info.connect })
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

// What the present user picked today from one of the searches, newest first.
std::vector<v1::ObjInfo> KeyboardSpiritHistory::getRecords (int historyKind, int kindMask) const
{
    std::vector<v1::ObjInfo> result;
    const auto user = users.find (currentUser());
    if (user == users.end() || ! isToday (user->second))
        return result;
    for (const auto& record : user->second.records)
        if (record.historyKind == historyKind && isWanted (record.info, kindMask))
            result.push_back (record.info);
    return result;
}

// Puts a pick at the top of the user's list for today. If he picked the same before, that entry goes.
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
// Reads what each user picked. A file in an unknown format is set aside, not overwritten.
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
    for (int usersLeft = in.readInt(); usersLeft > 0 && ! in.isExhausted(); --usersLeft)
    {
        const auto user = in.readString();
        Day day { in.readInt64(), {} };
        for (int recordsLeft = in.readInt(); recordsLeft > 0 && ! in.isExhausted(); --recordsLeft)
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
