#include "selection/conditions/ChooserData.h"

#include <dvex/lookups.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/WatchLists.h"

// True for a block of the exchange, false for a watch list of the user.
bool isLibraryBlock (const v1::stBlock& range)
{
    v1::stBlock block;
    return v1::QZdata_GetBlockInfo (range.id, block);
}

// A range of shares is a watch list of the user or a block of the exchange. Either may have been removed since it was chosen.
bool isKnownRange (const v1::stBlock& range)
{
    const auto watchLists = getWatchListGroups();
    const auto id = juce::String (range.id);
    const bool isWatchList = std::ranges::any_of (watchLists, [&] (const GroupName& watchList) { return watchList.text == id; });
    return isWatchList || isLibraryBlock (range);
}

// A range of shares under its present name. It may be a watch list, whose id is its name, and which the user has renamed since he chose it.
v1::stBlock findRange (const juce::String& id, const juce::String& name)
{
    const auto presentId = getPresentGroupName (id);
    const bool isRenamedWatchList = presentId != id;
    v1::stBlock range;
    range.id = presentId.toStdString();
    range.name = (isRenamedWatchList ? presentId : name).toStdString();
    return range;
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

// All blocks of the exchange that have this type, with id and name.
Blocks readBlocks (v1::eBlockType type)
{
    Blocks blocks;
    v1::QZdata_GetBlockInfoWithType (type, blocks);
    for (auto& block : blocks)
        block.members.clear();                           // thousands of codes that nobody needs here
    return blocks;
}

auto withId (const std::string& id)
{
    return [&id] (const v1::stBlock& block) { return block.id == id; };
}
}

// What the block chooser offers, by family. Blocks that were chosen before are chosen again, unless they are gone.
Data::Data (Blocks chosenBefore) : recentFile (userFolder().getChildFile ("blockselect.txt"))
{
    for (const auto& [id, name] : commonBlocks)
        families[common].push_back (findRange (id, juce::String::fromUTF8 (name)));
    families[regions] = readBlocks (v1::eBlockType::region);
    families[concepts] = readBlocks (v1::eBlockType::conceptBlock);
    families[industries] = readBlocks (v1::eBlockType::industry);
    for (const auto& watchList : getWatchListGroups())
        families[groups].push_back (findRange (watchList.text, watchList.text));     // the name is the id, too
    families[recent] = readRecent();

    std::erase_if (chosenBefore, [] (const auto& block) { return ! isKnownRange (block); });
    addBlocks (chosenBefore);
}

// The chooser closes: next time, it offers the blocks chosen now as 最近使用.
Data::~Data() { writeRecent(); }

// The blocks of a page of the chooser: regions, concepts, industries and so on.
const Blocks& Data::getFamily (int family) const
{
    static const Blocks none;
    const auto found = families.find (family);
    return found != families.end() ? found->second : none;
}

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

// The blocks that the user chose last, the newest first. Their file has the id and the name of each block, and a zero byte behind each of the two.
Blocks Data::readRecent() const
{
    const auto content = readOwnFile (recentFile);
    if (! content)
        return {};

    juce::StringArray texts;
    size_t start = 0;
    for (size_t end = content->find ('\0'); end != std::string::npos; end = content->find ('\0', start))
    {
        texts.add (juce::String::fromUTF8 (content->data() + start, static_cast<int> (end - start)));
        start = end + 1;
    }

    Blocks blocks;
    for (int i = 0; i + 1 < texts.size() && blocks.size() < maxRecent; i += 2)
        if (const auto block = findRange (texts[i], texts[i + 1]); isKnownRange (block))
            blocks.push_back (block);
    return blocks;
}

// Puts the chosen blocks in front of those that were chosen earlier, and keeps the newest. A block that was chosen earlier, too, keeps its place.
void Data::writeRecent()
{
    auto& recentBlocks = families[recent];
    for (const auto& block : chosen)
        if (std::ranges::none_of (recentBlocks, withId (block.id)))
            recentBlocks.insert (recentBlocks.begin(), block);
    if (recentBlocks.empty())
        return;
    if (recentBlocks.size() > maxRecent)
        recentBlocks.resize (maxRecent);

    std::string content;
    for (const auto& block : recentBlocks)
        content += block.id + '\0' + block.name + '\0';
    writeOwnFile (recentFile, content);
}
}
