#include "QZ_Common/Securities.h"

#include "constants/Blocks.h"
#include "constants/Literals.h"

v1::ObjInfo findSecurity (const juce::String& code)
{
    constexpr int securityItself = 0;                    // 1 or -1: the next or the previous one in the list of the market
    v1::ObjInfo security;
    v1::QZdata_GetGoodsinfo (security, code.toStdString(), securityItself);
    return security;
}

// A block is a sector or another list of securities.
v1::stBlock findBlock (const juce::String& idOrCode)
{
    v1::stBlock block;
    v1::QZdata_GetBlockInfo (idOrCode.toStdString(), block);
    return block;
}

juce::String findName (const juce::String& code)
{
    v1::Minimal codeAndName;
    v1::QZdata_GetCNName (codeAndName, code.toStdString());
    return juce::String (codeAndName.name);
}

juce::String findSectorKind (const std::string& code)
{
    v1::stBlock sector;
    v1::QZdata_GetBlockInfo (code, sector);
    switch (sector.kind)
    {
        case conceptSector:  return "概念"_s;
        case regionSector:   return "地域"_s;
        case industrySector: return "行业"_s;
        default:             return {};
    }
}
