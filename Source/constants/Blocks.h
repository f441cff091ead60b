// The lists of securities that page files name, and the block codes under which the market data library knows them.
#pragma once

#include "constants/ConstantText.h"
#include "constants/Tables.h"

inline constexpr ConstantText AllSharesBlock      = "qz_1_sec_8";             // 沪深A股
inline constexpr ConstantText ConceptsBlock       = "qz_1_sec_3";
inline constexpr ConstantText RegionsBlock        = "qz_1_sec_4";
inline constexpr ConstantText IndustriesBlock     = "qz_1_sec_5";

struct stMarketList
{
    ConstantText key, blockId;
};

inline constexpr stMarketList MarketListBlockCodes[] =   // in the order of the keys
{
    { "BX_GGJH", "qz_1_sec_10" },
    { "HS_A", "qz_1_sec_8" },
    { "SH_A", "SHind365" },
    { "SH_B", "SHind366" },
    { "SZ_A", "SZI00051" },
    { "SZ_B", "SZI00132" },
    { "SZ_CY", "SZI00131" },
    { "SZ_KC", "qz_1_sec_101" },
    { "SZ_ZX", "SZI00052" },
    { "ZS_SH", "qz_1_sec_6" },
    { "ZS_SZ", "qz_1_sec_7" },
    { "ZS_ZH", "qz_1_sec_2" },
    { "diyu", "qz_1_sec_4" },
    { "gainian", "qz_1_sec_3" },
    { "hangye", "qz_1_sec_5" },
    { "quanbu", "qz_1_sec_1" },
};

// The lists whose rows are sectors, by the kind that the library gives these sectors (v1::stBlock::kind).
enum SectorKind { conceptSector = 2, regionSector = 3, industrySector = 4 };

struct stSectorList
{
    int sectorKind;
    ConstantText blockId;
};

inline constexpr stSectorList SectorListIds[] = { { conceptSector, ConceptsBlock }, { regionSector, RegionsBlock },
                                                  { industrySector, IndustriesBlock } };
