#include "widgets/Buttons.h"

#include "QZ_Common/Analytics.h"

CButtonBury::CButtonBury (const juce::String& newEventName, const juce::StringArray& newEntrance)
    : eventName (newEventName), entrance (newEntrance)
{
}

// Reports the click to the usage statistics, with the way that led to the button: page, panel, tab.
void CButtonBury::buttonClicked (juce::Button*)
{
    auto* analytics = Analytics::getInstance();
    if (analytics != nullptr && (eventName.isNotEmpty() || ! entrance.isEmpty()))
        analytics->track ("pcClick", { { "event_name", eventName }, { "entrance", entrance.joinIntoString ("-") } });
}
