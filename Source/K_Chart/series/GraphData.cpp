#include "K_Chart/series/GraphData.h"

#include <dvex/lookups.h>

namespace
{
constexpr int spareBars = 60;
}

void CGraphBasicData::setCode (const juce::String& newCode)
{
    if (newCode.isEmpty())
        return;
    code = newCode;
    v1::QZdata_GetGoodsinfo (security, code.toStdString(), 0);
}

void CGraphBasicData::reset()
{
    firstIndex = 0;
    lastIndex = -1;
}

int CGraphBasicData::setBarCount (int count)
{
    barCount = count;
    return count + spareBars;
}
