#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Ends the program in the next round of its message loop. After a dialog, the loop would notice the toolkit's quit() only when another event comes.
// So this gives the loop an event that never goes away.
void platform::quitProgram()
{
    static const int lastingEvent = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (lastingEvent < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (lastingEvent, [] (int) { juce::JUCEApplicationBase::quit(); });
}
