#include "platform/quit/Quit.h"

#include <juce_events/juce_events.h>
#include <sys/eventfd.h>

// Ends the program. The toolkit may overlook a single quit() after a dialog, so this calls it again and again until the program ends.
void platform::quitProgram()
{
    static const int alwaysReadable = eventfd (1, EFD_CLOEXEC | EFD_NONBLOCK);
    if (alwaysReadable < 0)
        return juce::JUCEApplicationBase::quit();
    juce::LinuxEventLoop::registerFdCallback (alwaysReadable, [] (int) { juce::JUCEApplicationBase::quit(); });
}
