#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Ends the program. The message loop calls quit() again and again, because a single call may have no effect while a dialog is open.
void platform::quitProgram()
{
    static const int alwaysReadable = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (alwaysReadable < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (alwaysReadable, [] (int) { juce::JUCEApplicationBase::quit(); });
}
