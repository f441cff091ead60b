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

// The texts and numbers of a security that the file has, in this order.
using Info = v1::ObjInfo;
constexpr std::string Info::* storedTexts[] { &Info::code, &Info::name, &Info::shortCode, &Info::extra };
constexpr int Info::* storedNumbers[] { &Info::kind, &Info::subKind, &Info::sharesPerLot, &Info::decimals, &Info::type, &Info::connect };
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
    const auto found = latestDays.find (CUserMgr::getInstance()->getUserName());
    if (found == latestDays.end() || ! isToday (found->second))
        return {};
    const auto& today = found->second;
    std::vector<v1::ObjInfo> picks;
    for (const auto& record : today.records)
        if (record.historyKind == historyKind && isWanted (record.info, kindMask))
            picks.push_back (record.info);
    return picks;
}

// Puts a pick at the top of the user's list for today. If he picked the same before, that entry goes.
void KeyboardSpiritHistory::addRecord (const v1::ObjInfo& pick, int historyKind)
{
    auto& day = latestDays[CUserMgr::getInstance()->getUserName()];
    if (! isToday (day))
        day = { getNow().toMilliseconds(), {} };
    std::erase_if (day.records, [&] (const Record& record) { return record.info.code == pick.code; });
    day.records.insert (day.records.begin(), { pick, historyKind });
    if (day.records.size() > mostRecords)
        day.records.resize (mostRecords);
    save();
}

// Until the end of the day, search fields offer again what the user has picked from their results. This reads these
// picks from a file. For each user, it has those of the last day on which he picked anything.
void KeyboardSpiritHistory::load()
{
    // The program may still be writing this file.
    finishBackgroundWriting();
    const auto content = readOwnFile (historyFile());
    if (! content)
        return;

    // A file in an unknown format is set aside under another name, so that it isn't overwritten.
    constexpr bool copiesContent = false;
    juce::MemoryInputStream in (content->data(), content->size(), copiesContent);
    if (in.readInt() != fileFormat)
        return setFileAside (historyFile());

    // The counts may be wrong in a damaged file, so each loop also ends with the file.
    const int numUsers = in.readInt();
    for (int i = 0; i < numUsers && ! in.isExhausted(); ++i)
    {
        const auto user = in.readString();
        Day day { .started = in.readInt64(), .records = {} };
        const int numRecords = in.readInt();
        for (int j = 0; j < numRecords && ! in.isExhausted(); ++j)
        {
            // `info` describes what was picked, such as a share. Two lists name its members in the file's order.
            auto& record = day.records.emplace_back();
            for (const auto textMember : storedTexts)
                record.info.*textMember = in.readString().toStdString();
            for (const auto numberMember : storedNumbers)
                record.info.*numberMember = in.readInt();
            record.info.limit = in.readDouble();

            // This number tells in which kind of search field it was picked.
            record.historyKind = in.readInt();
        }
        latestDays[user] = day;
    }
}

void KeyboardSpiritHistory::save() const
{
    juce::MemoryOutputStream out;
    out.writeInt (fileFormat);
    out.writeInt ((int) latestDays.size());
    for (const auto& [user, day] : latestDays)
    {
        out.writeString (user);
        out.writeInt64 (day.started);
        out.writeInt ((int) day.records.size());
        for (const auto& record : day.records)
        {
            for (const auto text : storedTexts)
                out.writeString (juce::String (record.info.*text));
            for (const auto number : storedNumbers)
                out.writeInt (record.info.*number);
            out.writeDouble (record.info.limit);
            out.writeInt (record.historyKind);
        }
    }
    writeInBackground ([file = historyFile(), content = out.getMemoryBlock()] { replaceFile (file, content.getData(), content.getSize()); });
}
