#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Ends the program on a later turn of its message loop. The loop would wait for the next event before it sees that it is to end, if a dialog or a
// menu has had a loop of its own meanwhile. This descriptor always has something to read: so the loop calls back in each turn, and never waits.
void platform::quitProgram()
{
    static const int event = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (event < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (event, [] (int) { juce::JUCEApplicationBase::quit(); });
}
