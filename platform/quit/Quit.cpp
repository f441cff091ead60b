#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Ends the program once its message loop calls back. If a dialog was open, the loop would wait for another event before it ends. An event that is
// always there keeps the loop from waiting.
void platform::quitProgram()
{
    static const int constantEvent = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (constantEvent < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (constantEvent, [] (int) { juce::JUCEApplicationBase::quit(); });
}
