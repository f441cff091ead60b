#include "widgets/Buttons.h"

CButtonBury::CButtonBury (const juce::String& newEventName, const juce::StringArray& newEntrance)
    : eventName (newEventName), entrance (newEntrance)
{
}

void CButtonBury::buttonClicked (juce::Button*) {}
