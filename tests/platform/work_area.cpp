// The part of the screen that the desktop's panels leave free, as window managers tell it.
#include <gtest/gtest.h>

#include "platform/desktop_windows/Screens.h"
#include "platform/desktop_windows/WindowManager.h"

namespace
{
using namespace platform;

void tell (const char* property, const std::vector<unsigned long>& numbers)
{
    setWindowProperty (DefaultRootWindow (getDisplay()), property, XA_CARDINAL, numbers);
}

TEST (WorkArea, IsTheSameInWhateverUnitsTheDesktopTellsIt)
{
    refreshScreens();
    struct { const char* desktop; std::vector<unsigned long> size, free; juce::Rectangle<int> expected; } const cases[]
    {
        { "tells nothing", {}, {}, { 1920, 1080 } },
        { "counts pixels", { 1920, 1080 }, { 0, 32, 1920, 1048 }, { 0, 32, 1920, 1048 } },
        { "has two desktops beside each other", { 3840, 1080 }, { 0, 0, 1920, 1040 }, { 1920, 1040 } },
        { "scales both, as Plasma 6 does", { 1536, 864 }, { 0, 0, 1536, 824 }, { 1920, 1030 } },
        { "scales its size alone, as Plasma 5 does", { 1536, 864 }, { 0, 0, 1920, 1025 }, { 1920, 1025 } },
    };
    for (const auto& [desktop, size, free, expected] : cases)
    {
        tell ("_NET_DESKTOP_GEOMETRY", size);
        tell ("_NET_WORKAREA", free);
        EXPECT_EQ (getWorkArea(), expected) << "the desktop " << desktop;
    }
    tell ("_NET_DESKTOP_GEOMETRY", {});
    tell ("_NET_WORKAREA", {});
}
}
