#include "widgets/UserDialog.h"

#include "QZ_Common/UserChange.h"
#include "widgets/Dialogs.h"

int runUserDialog (juce::Component& content, const juce::String& title, juce::Point<int> windowSize)
{
    const auto userEnds = keepUserChangeCallback (UserChangeStep::endSubscriptions, [&content] { endDialog (content, dialogCancel); });
    return runComponentInDialog (content, title, windowSize);
}
