// What a shared screen costs: the display named by DISPLAY, seen by a second process. Prints the share of one core that the
// sharing and the watching side take, while nothing moves, while three places change, and while everything does.
//
//     xvfb-run -s "-screen 0 1920x1080x24" build/bench/bench/bench_screens
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <ctime>

#include "platform/screen_link/ScreenLink.h"

#include <X11/Xlib.h>

using namespace std::chrono_literals;

namespace
{
constexpr const char* door = "/tmp/bench_screens";
constexpr auto measured = 5s;

double processorTime() { return static_cast<double> (std::clock()) / CLOCKS_PER_SEC; }

void report (const char* side, double since)
{
    std::printf ("  %-8s %5.1f %%\n", side,
                 100.0 * (processorTime() - since) / std::chrono::duration<double> (measured).count());
}

pid_t inChild (void (*work) (int), int argument)
{
    std::fflush (stdout);
    const auto child = fork();
    if (child == 0)
    {
        work (argument);
        std::fflush (stdout);
        _exit (0);
    }
    return child;
}

void paint (int places)                                  // 20 times a second; 0: the whole screen
{
    auto* display = XOpenDisplay (nullptr);
    const auto root = DefaultRootWindow (display);
    const auto width = static_cast<unsigned> (DisplayWidth (display, 0)), height = static_cast<unsigned> (DisplayHeight (display, 0));
    auto* context = XCreateGC (display, root, 0, nullptr);
    for (unsigned long step = 0;; ++step)
    {
        for (unsigned i = 0; i < (places == 0 ? 60u : static_cast<unsigned> (places)); ++i)
        {
            XSetForeground (display, context, (step * 7919 + i * 104729) & 0xffffff);
            if (places == 0)
                XFillRectangle (display, root, context, 0, static_cast<int> (i * height / 60), width, height / 60 + 1);
            else
                XFillRectangle (display, root, context, static_cast<int> (i * 500), 300, 80, 20);
        }
        XFlush (display);
        std::this_thread::sleep_for (50ms);
    }
}

void watch (int)
{
    platform::ScreenViewer viewer (door, "secret12", { .onPicture = [] (const uint32_t*, int, int, platform::ScreenArea) {} });
    std::this_thread::sleep_for (1s);
    const auto before = processorTime();
    std::this_thread::sleep_for (measured);
    report ("watching", before);
}
}

int main()
{
    platform::setScreenLinkLog (nullptr);
    for (const auto& [name, places] : { std::pair { "nothing moves", -1 }, { "three places change", 3 }, { "everything changes", 0 } })
    {
        std::printf ("%s\n", name);
        const auto painter = places >= 0 ? inChild (paint, places) : 0;
        const auto watcher = inChild ([] (int argument) { std::this_thread::sleep_for (300ms); watch (argument); }, 0);
        auto server = platform::ScreenServer::start ({ .socketPath = door, .password = "secret12", .screen = platform::openDisplay ({}, false) });
        if (server == nullptr)
            return std::fputs ("There is no display\n", stderr), 1;
        std::this_thread::sleep_for (1300ms);
        const auto before = processorTime();
        std::this_thread::sleep_for (measured);
        report ("sharing", before);
        waitpid (watcher, nullptr, 0);
        if (painter > 0)
            kill (painter, SIGKILL), waitpid (painter, nullptr, 0);
    }
}
