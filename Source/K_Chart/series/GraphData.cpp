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
    lastIndex = -1;                                      // before the first: no bars are on show
}

// Sets how many bars fit the chart. Returns how many are worth loading for that: some more, for the first steps of scrolling.
int CGraphBasicData::setBarCount (int count)
{
    barCount = count;
    return count + spareBars;
}
