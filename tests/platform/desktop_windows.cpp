#include <gtest/gtest.h>

#include "platform/desktop_windows/DesktopWindows.h"

TEST (DesktopWindows, OpensNoWindowThatIsStillHidden)
{
    const platform::DesktopWindows windows;
    juce::DocumentWindow window ("window", juce::Colours::white, 0, true);
    window.setResizable (true, false);
    window.toFront (true);
    EXPECT_FALSE (platform::DesktopWindows::isOpen (window));
    window.setVisible (true);
    EXPECT_TRUE (platform::DesktopWindows::isOpen (window));
}
