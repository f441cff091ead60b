#include "RankList/Blocks.h"

#include <dvex/lookups.h>

#include "constants/Blocks.h"

juce::String blockIdOfListKey (const juce::String& key)
{
    const auto* list = findRow (MarketListBlockCodes, &stMarketList::key, key);
    return list != nullptr ? juce::String (list->blockId) : juce::String();
}

juce::String listKeyOfBlockId (const juce::String& blockId)
{
    const auto* list = findRow (MarketListBlockCodes, &stMarketList::blockId, blockId);
    return list != nullptr ? juce::String (list->key) : juce::String();
}

// The id of a block that is named by its key in the page files ("HS_A"), by its code or by its id.
juce::String toBlockId (const juce::String& block)
{
    if (block.isEmpty())
        return {};
    if (const auto id = blockIdOfListKey (block); id.isNotEmpty())
        return id;
    v1::stBlock record;
    return v1::QZdata_GetBlockInfo (block.toStdString(), record) ? juce::String (record.id) : block;
}

bool isSectorListBlock (const juce::String& blockId)
{
    return findRow (SectorListIds, &stSectorList::blockId, blockId) != nullptr;
}

// For a sector: the id of the block that lists all sectors of its kind (industries, concepts or regions). For any other block: empty.
juce::String sectorListOfBlock (const juce::String& blockCode)
{
    v1::stBlock record;
    if (blockCode.isEmpty() || ! v1::QZdata_GetBlockInfo (blockCode.toStdString(), record))
        return {};
    const auto* list = findRow (SectorListIds, &stSectorList::sectorKind, record.kind);
    return list != nullptr ? juce::String (list->blockId) : juce::String();
}
