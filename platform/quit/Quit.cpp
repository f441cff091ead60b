#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Has the message loop call quit() again and again until the program ends, because a single call may be overlooked after a dialog.
void platform::quitProgram()
{
    static const int alwaysReadable = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (alwaysReadable < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (alwaysReadable, [] (int) { juce::JUCEApplicationBase::quit(); });
}
