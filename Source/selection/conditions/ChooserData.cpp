#include "selection/conditions/ChooserData.h"

#include <dvex/lookups.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/WatchLists.h"

bool isLibraryBlock (const v1::stBlock& range)
{
    v1::stBlock block;
    return v1::QZdata_GetBlockInfo (range.id, block);
}

bool isKnownRange (const v1::stBlock& range)
{
    const auto groups = getWatchLists().getGroups ? getWatchLists().getGroups() : std::vector<GroupName>();
    const auto id = juce::String (range.id);
    return std::ranges::any_of (groups, [&] (const GroupName& group) { return group.text == id; }) || isLibraryBlock (range);
}

v1::stBlock findRange (const juce::String& id, const juce::String& name)
{
    const auto present = getPresentName (id);            // the range may be a renamed watch list
    v1::stBlock range;
    range.id = present.toStdString();
    range.name = (present == id ? name : present).toStdString();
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

Blocks readBlocks (v1::eBlockType type)
{
    Blocks blocks;
    v1::QZdata_GetBlockInfoWithType (type, blocks);
    for (auto& block : blocks)
        block.members.clear();
    return blocks;
}

auto withId (const std::string& id)
{
    return [&id] (const v1::stBlock& block) { return block.id == id; };
}
}

Data::Data (Blocks chosenBefore) : recentFile (userFolder().getChildFile ("blockselect.txt"))
{
    for (const auto& [id, name] : commonBlocks)
        families[common].push_back (findRange (id, juce::String::fromUTF8 (name)));
    families[regions] = readBlocks (v1::eBlockType::region);
    families[concepts] = readBlocks (v1::eBlockType::conceptBlock);
    families[industries] = readBlocks (v1::eBlockType::industry);
    if (const auto& getGroups = getWatchLists().getGroups)
        for (const auto& group : getGroups())
            families[groups].push_back (findRange (group.text, group.text));
    families[recent] = readRecent();

    std::erase_if (chosenBefore, [] (const auto& block) { return ! isKnownRange (block); });
    addBlocks (chosenBefore);
}

Data::~Data() { writeRecent(); }

const Blocks& Data::getFamily (int family) const
{
    static const Blocks none;
    const auto found = families.find (family);
    return found != families.end() ? found->second : none;
}

bool Data::isChosen (const std::string& id) const { return std::ranges::any_of (chosen, withId (id)); }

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

// Id and name, each with a zero byte behind it; the newest first.
Blocks Data::readRecent() const
{
    const auto content = readOwnFile (recentFile);
    if (! content)
        return {};

    juce::StringArray texts;
    for (size_t start = 0, i = 0; i < content->size(); ++i)
        if ((*content)[i] == 0)
        {
            texts.add (juce::String::fromUTF8 (content->data() + start, static_cast<int> (i - start)));
            start = i + 1;
        }

    Blocks blocks;
    for (int i = 0; i + 1 < texts.size() && blocks.size() < maxRecent; i += 2)
        if (const auto block = findRange (texts[i], texts[i + 1]); isKnownRange (block))
            blocks.push_back (block);
    return blocks;
}

void Data::writeRecent()
{
    auto& list = families[recent];
    for (const auto& block : chosen)
        if (std::ranges::none_of (list, withId (block.id)))                      // a block that is used again keeps its place
            list.insert (list.begin(), block);
    if (list.empty())
        return;
    if (list.size() > maxRecent)
        list.resize (maxRecent);

    std::string content;
    for (const auto& block : list)
        content += block.id + '\0' + block.name + '\0';
    writeOwnFile (recentFile, content);
}
}
