// Every test program runs with a message thread of its own, in an empty folder, in the market's time zone.
#include <gtest/gtest.h>

#include "platform/display/Display.h"

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    platform::prepareDisplay();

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
