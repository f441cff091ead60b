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

// A block is a list of securities, such as all shares of an industry. This function finds its id. The parameter is the
// block's key in the files that describe the program's pages ("HS_A"), its code, or its id already.
juce::String toBlockId (const juce::String& block)
{
    if (block.isEmpty())
        return {};
    if (const auto idOfKey = blockIdOfListKey (block); idOfKey.isNotEmpty())
        return idOfKey;

    // The market data library finds blocks by their code or id. A text that it doesn't know is returned as it is.
    v1::stBlock record;
    const bool isKnown = v1::QZdata_GetBlockInfo (block.toStdString(), record);
    return isKnown ? juce::String (record.id) : block;
}

bool isSectorListBlock (const juce::String& blockId)
{
    return findRow (SectorListIds, &stSectorList::blockId, blockId) != nullptr;
}

// A sector is a group of shares, such as those of an industry or a region. For each kind of sector, there is a list of
// all its sectors. This function finds the id of the list that has the given sector. Empty: the code isn't a sector's.
juce::String sectorListOfBlock (const juce::String& blockCode)
{
    v1::stBlock record;
    if (blockCode.isEmpty() || ! v1::QZdata_GetBlockInfo (blockCode.toStdString(), record))
        return {};
    const auto* list = findRow (SectorListIds, &stSectorList::sectorKind, record.kind);
    return list != nullptr ? juce::String (list->blockId) : juce::String();
}
