// Every test program runs with a message thread of its own, in an empty folder, in the market's time zone.
#include <gtest/gtest.h>

#include "platform/display/Display.h"

#include <X11/Xlib.h>

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    platform::prepareDisplay();

    // A window that has just closed is an error to the display. In a whole program, the toolkit passes over those.
    XSetErrorHandler ([] (Display*, XErrorEvent*) { return 0; });

    auto folder = juce::File::createTempFile ("tarnwick");
    folder.createDirectory();
    folder.setAsCurrentWorkingDirectory();

    testing::InitGoogleTest (&argc, argv);
    int result = 0;
    {
        juce::ScopedJuceInitialiser_GUI toolkit;
        result = RUN_ALL_TESTS();
    }
    folder.deleteRecursively();
    return result;
}
