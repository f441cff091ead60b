#include "K_Chart/series/GraphData.h"

#include "QZ_Common/Securities.h"

namespace
{
constexpr int spareBars = 60;
}

void CGraphBasicData::setCode (const juce::String& newCode)
{
    if (newCode.isEmpty())
        return;
    code = newCode;
    security = findSecurity (code);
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
