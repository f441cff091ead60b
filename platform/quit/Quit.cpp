#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Ends the program: the message loop calls quit() again and again until that has worked.
void platform::quitProgram()
{
    static const int alwaysReadable = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (alwaysReadable < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (alwaysReadable, [] (int) { juce::JUCEApplicationBase::quit(); });
}
