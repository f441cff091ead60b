#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Ends the program. While a dialog is open, a single call of the toolkit's quit() may have no effect, so the message
// loop is made to call it again and again.
void platform::quitProgram()
{
    // The message loop calls back again and again while a descriptor can be read. This one always can, because nobody
    // takes out the 1 that it holds.
    static const int alwaysReadable = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);

    // Without a descriptor, a single call has to do.
    if (alwaysReadable < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (alwaysReadable, [] (int) { juce::JUCEApplicationBase::quit(); });
}
