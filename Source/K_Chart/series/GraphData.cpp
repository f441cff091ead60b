#include "K_Chart/series/GraphData.h"

#include "QZ_Common/Securities.h"

void CGraphBasicData::setCode (const juce::String& newCode)
{
    if (newCode.isEmpty())                               // the former security stays
        return;
    code = newCode;
    security = findSecurity (code);
}

// No bars are on show any more.
void CGraphBasicData::reset()
{
    shown.first = 0;
    shown.last = -1;
}
