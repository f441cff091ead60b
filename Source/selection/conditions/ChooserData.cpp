#include "selection/conditions/ChooserData.h"

#include <sstream>

#include <dvex/lookups.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/WatchLists.h"

static v1::stBlock makeRange (const std::string& id, const std::string& name) { return { .id = id, .name = name, .code = {}, .members = {} }; }

// The name of a watch list is also its id.
static v1::stBlock makeWatchList (const juce::String& name) { return makeRange (name.toStdString(), name.toStdString()); }

// True for a block of the exchange, false for a watch list of the user.
bool isExchangeBlock (const v1::stBlock& range)
{
    v1::stBlock block;
    return v1::QZdata_GetBlockInfo (range.id, block);
}

// A range of shares is a watch list of the user or a block of the exchange. Either may have been removed since it was chosen.
bool rangeExists (const v1::stBlock& range)
{
    const bool isWatchList = std::ranges::count (getWatchListGroups(), juce::String (range.id), &GroupName::text) > 0;
    return isWatchList || isExchangeBlock (range);
}

// The user chose a range of shares earlier: a block of the exchange, such as an industry, or one of his watch lists.
// Returns this range as it is called now, because he may have renamed the watch list since.
v1::stBlock getPresentRange (const juce::String& id, const juce::String& name)
{
    // The id of a watch list is its name, so a renamed one has another id. The id of a block never changes.
    const auto presentId = getPresentGroupName (id);
    const bool isRenamedWatchList = presentId != id;
    return isRenamedWatchList ? makeWatchList (presentId) : makeRange (id.toStdString(), name.toStdString());
}

namespace block_chooser
{
namespace
{
constexpr size_t maxRecent = 10;

constexpr std::pair<const char*, const char*> commonBlocks[]
{
    { "qz_1_sec_8", "A股板块" }, { "SHind365", "沪A股" }, { "SZI00051", "深A股" }, { "SZI00052", "中小板" }, { "SZI00131", "创业板" }, { "qz_1_sec_101", "科创板" },
};

// All blocks of the exchange that have this type, without the shares in them.
Blocks readBlocks (v1::eBlockType type)
{
    Blocks blocks;
    v1::QZdata_GetBlockInfoWithType (type, blocks);
    for (auto& block : blocks)
        block.members.clear();                           // thousands of codes that nobody needs here
    return blocks;
}

// Reads the texts in a file. A zero byte ends each text; a last text without it is incomplete, and left out.
std::vector<juce::String> readTexts (const juce::File& file)
{
    std::istringstream content (readOwnFile (file).value_or (""));
    std::vector<juce::String> texts;
    std::string text;
    while (std::getline (content, text, '\0') && ! content.eof())
        texts.emplace_back (text);
    return texts;
}

auto withId (const std::string& id) { return [&id] (const v1::stBlock& block) { return block.id == id; }; }
}

// Collects the blocks that the block chooser offers. Those that the user had chosen before are chosen again, if they still exist.
Data::Data (Blocks chosenBefore) : recentFile (userFolder().getChildFile ("blockselect.txt"))
{
    for (const auto& [id, name] : commonBlocks)
        families[common].push_back (makeRange (id, name));
    families[regions] = readBlocks (v1::eBlockType::region);
    families[concepts] = readBlocks (v1::eBlockType::conceptBlock);
    families[industries] = readBlocks (v1::eBlockType::industry);
    for (const auto& watchList : getWatchListGroups())
        families[groups].push_back (makeWatchList (watchList.text));
    families[recent] = readRecent();

    std::erase_if (chosenBefore, [] (const auto& block) { return ! rangeExists (block); });
    addBlocks (chosenBefore);
}

// The chooser closes: next time, it offers the blocks chosen now as 最近使用.
Data::~Data() { writeRecent(); }

bool Data::isChosen (const std::string& id) const { return std::ranges::any_of (chosen, withId (id)); }

// Chooses blocks. Those that are chosen already keep their place.
void Data::addBlocks (const Blocks& blocks)
{
    for (const auto& block : blocks)
        if (! isChosen (block.id))
            chosen.push_back (block);
    changed.call();
}

void Data::removeBlock (const std::string& id)
{
    std::erase_if (chosen, withId (id));
    changed.call();
}

void Data::clearSelection()
{
    chosen.clear();
    changed.call();
}

// Reads which ranges of shares the user chose last, so that he can choose them again. A range is a block of the
// exchange, such as an industry, or one of his watch lists.
Blocks Data::readRecent() const
{
    Blocks recentRanges;

    // The file has two texts for each range.
    const auto texts = readTexts (recentFile);
    for (size_t i = 0; i + 1 < texts.size() && recentRanges.size() < maxRecent; i += 2)
    {
        // A watch list may have been renamed or deleted since.
        const auto &id = texts[i], &name = texts[i + 1];
        const auto range = getPresentRange (id, name);
        if (rangeExists (range))
            recentRanges.push_back (range);
    }
    return recentRanges;
}

// Saves which blocks the user chose last. New ones are put in front; those that were saved before keep their place.
void Data::writeRecent()
{
    auto blocksToSave = families[recent];
    for (const auto& block : chosen)
        if (std::ranges::none_of (blocksToSave, withId (block.id)))
            blocksToSave.insert (blocksToSave.begin(), block);
    if (blocksToSave.empty())
        return;
    blocksToSave.resize (std::min (blocksToSave.size(), maxRecent));

    std::string content;
    for (const auto& block : blocksToSave)
        content += block.id + '\0' + block.name + '\0';
    writeOwnFile (recentFile, content);
}
}
