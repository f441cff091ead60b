// What the status bar costs the program: with headlines running by, and standing still.
//
//   bench_status [seconds]          on a desktop with a window manager
#include <dvex/lifecycle.h>

#include "bench/Screen.h"
#include "info/StatusBar.h"
#include "widgets/LookAndFeelManager.h"

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    const int seconds = argc > 1 ? std::atoi (argv[1]) : 30;
    juce::ScopedJuceInitialiser_GUI toolkit;
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n");
    CLookAndFeelMgr::getInstance();
    {
        StatusComponent bar;
        bar.setSize (1920, 52);
        bar.addToDesktop (0);                            // what isn't shown doesn't move
        bar.setVisible (true);
        Screen screen (bar);

        double before = 0;
        const auto begin = [&] (bool paused)
        {
            bar.pauseRollingNews (paused);
            screen.figures = {};
            before = getSeconds (CLOCK_THREAD_CPUTIME_ID);
        };
        const auto print = [&] (const char* name)
        {
            std::printf ("%-14s %5.2f %% of a core, %d frames, longest %.2f ms\n", name,
                         (getSeconds (CLOCK_THREAD_CPUTIME_ID) - before) / seconds * 100,
                         screen.figures.numFrames, screen.figures.longestFrame * 1000);
        };
        constexpr int warmUp = 15000;                    // headlines fill the bar
        juce::Timer::callAfterDelay (warmUp, [&] { begin (false); });
        juce::Timer::callAfterDelay (warmUp + seconds * 1000, [&]
        {
            print ("running");
            begin (true);
        });
        juce::Timer::callAfterDelay (warmUp + seconds * 2000, [&]
        {
            print ("standing still");
            juce::MessageManager::getInstance()->stopDispatchLoop();
        });
        juce::MessageManager::getInstance()->runDispatchLoop();
    }
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
