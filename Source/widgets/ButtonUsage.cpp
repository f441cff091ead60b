#include "widgets/Buttons.h"

#include "QZ_Common/Analytics.h"

CButtonBury::CButtonBury (const juce::String& newEventName, const juce::StringArray& newEntrance)
    : eventName (newEventName), entrance (newEntrance)
{
}

// Records a click on a button, so that the makers of the program learn what is used. `entrance` is the way that led to
// the button: page, panel and tab.
void CButtonBury::buttonClicked (juce::Button*)
{
    // Some buttons have neither a name for the event nor a way. Their clicks aren't recorded.
    auto* analytics = Analytics::getInstance();
    if (analytics != nullptr && (eventName.isNotEmpty() || ! entrance.isEmpty()))
        analytics->track ("pcClick", { { "event_name", eventName }, { "entrance", entrance.joinIntoString ("-") } });
}
