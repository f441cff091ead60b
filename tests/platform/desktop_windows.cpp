#include <gtest/gtest.h>

#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/desktop_windows/WindowManager.h"
#include "tests/support/MessageLoop.h"

TEST (DesktopWindows, OpensNoWindowThatIsStillHidden)
{
    const platform::DesktopWindows windows;
    juce::DocumentWindow window ("window", juce::Colours::white, 0, true);
    window.setResizable (true, false);
    window.toFront (true);
    EXPECT_FALSE (platform::DesktopWindows::isOpen (window));
    window.setVisible (true);
    EXPECT_TRUE (platform::DesktopWindows::isOpen (window));

    const auto next = XNextRequest (platform::getDisplay());
    EXPECT_FALSE (window.isMinimised());
    EXPECT_EQ (XNextRequest (platform::getDisplay()), next) << "each mouse move would wait for a far display";
}

TEST (DesktopWindows, AMaximisedWindowHasNoSmallestSizeAlsoWhenTheManagerWasSlow)
{
    auto* display = platform::getDisplay();
    const auto maximised = XInternAtom (display, "_NET_WM_STATE_MAXIMIZED_HORZ", False);
    platform::setWindowProperty (DefaultRootWindow (display), "_NET_SUPPORTED", XA_ATOM, { maximised });
    {
        const platform::DesktopWindows windows;
        juce::DocumentWindow window ("window", juce::Colours::white, 0, true);
        window.setResizable (true, false);
        window.setResizeLimits (300, 200, 10000, 10000);
        window.setFullScreen (true);
        window.setVisible (true);
        window.getPeer()->setBounds ({ 0, 0, 300, 200 }, true);                  // the toolkit writes back what it read too early

        XSizeHints hints {};
        long given = 0;
        XGetWMNormalHints (display, platform::getWindow (*window.getPeer()), &hints, &given);
        EXPECT_EQ (hints.flags & PMinSize, 0) << "it would stay larger than a smaller screen that comes";
    }
    XDeleteProperty (display, DefaultRootWindow (display), XInternAtom (display, "_NET_SUPPORTED", False));
}

TEST (DesktopWindows, TheMouseEntersWhereItIsOnTheScreen)
{
    struct Entered final : juce::Component
    {
        void mouseEnter (const juce::MouseEvent& event) override { place = event.getPosition(); }
        juce::Point<int> place;
    };

    const platform::DesktopWindows windows;
    constexpr float scale = 1.5f;                        // of larger texts
    juce::Desktop::getInstance().setGlobalScaleFactor (scale);
    {
        Entered window;
        window.setBounds (20, 10, 100, 80);
        window.addToDesktop (0);
        window.setVisible (true);
        ASSERT_TRUE (waitUntil ([&] { return platform::DesktopWindows::isOpen (window); }));

        XEvent event {};
        event.xcrossing = { .type = EnterNotify, .window = platform::getWindow (*window.getPeer()) };
        event.xcrossing.x_root = static_cast<int> (60 * scale);                  // x and y, in the window, may be of a moment before that moved
        event.xcrossing.y_root = static_cast<int> (30 * scale);
        EXPECT_TRUE (waitUntil ([&]
        {
            // Again: a single one may wait for the next
            XSendEvent (platform::getDisplay(), event.xcrossing.window, False, NoEventMask, &event);
            XFlush (platform::getDisplay());
            return window.place == juce::Point (40, 20);
        }, 5000)) << window.place.toString();
    }
    juce::Desktop::getInstance().setGlobalScaleFactor (1);
}

TEST (DesktopWindows, ABusyEdgeGoesOnWithTheLatestPlaceOfTheMouseAndALineWithEach)
{
    struct Moved final : juce::Component
    {
        void mouseMove (const juce::MouseEvent& event) override { places.push_back (event.x); }
        std::vector<int> places;
    };

    const platform::DesktopWindows windows;
    Moved window;
    juce::ResizableBorderComponent edge (&window, nullptr);
    edge.addMouseListener (&window, false);
    edge.setBounds (0, 0, 100, 80);
    window.addAndMakeVisible (edge);
    window.setBounds (20, 10, 100, 80);
    window.addToDesktop (0);
    window.setVisible (true);
    ASSERT_TRUE (waitUntil ([&] { return platform::DesktopWindows::isOpen (window); }));

    constexpr int last = 60;
    for (const bool isOnEdge : { true, false })
    {
        const auto report = [&] (int x)
        {
            const int y = isOnEdge ? 2 : 40;
            XEvent event {};
            event.xmotion = { .type = MotionNotify, .window = platform::getWindow (*window.getPeer()),
                              .x = x, .y = y, .x_root = 20 + x, .y_root = 10 + y };
            XSendEvent (platform::getDisplay(), event.xmotion.window, False, NoEventMask, &event);
        };
        const auto reach = [&] (int x)
        {
            return waitUntil ([&]
            {
                report (x);                              // again: a single one may wait for the next
                XFlush (platform::getDisplay());
                return ! window.places.empty() && window.places.back() == x;
            }, 5000);
        };
        ASSERT_TRUE (reach (10));
        window.places.clear();
        for (int x = 11; x < last; ++x)
            report (x);
        EXPECT_TRUE (reach (last));
        EXPECT_EQ (window.places.size() < last / 2, isOnEdge) << window.places.size();
    }
}
