#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

void platform::quitProgram()
{
    // Always readable, so that the loop has something to do until it has ended.
    static const int event = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (event < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (event, [] (int) { juce::JUCEApplicationBase::quit(); });
}
