// 5,000 securities sorted live by change, 30 rows on show: what the list costs the program in a minute.
//
//   bench_ranklist [seconds]
#include <dvex/lifecycle.h>

#include "QZ_Common/LookAndFeelManager.h"
#include "RankList/StockLists.h"
#include "bench/Screen.h"

constexpr int warmUp = 10000;                            // ms: first order, quotes and fonts

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    const int seconds = argc > 1 ? std::atoi (argv[1]) : 60;
    juce::ScopedJuceInitialiser_GUI toolkit;
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n");
    CLookAndFeelMgr::getInstance();
    {
        StockListComponent list ({ .componentName = "ReportList" });
        list.setSize (1280, 26 + 30 * 26 + 3);
        list.applyLayoutParams (juce::JSON::parse (R"({"defaultBlock":"HS_A","QuotationViewType":27,"sortTitleId":199})"));
        list.setVisible (true);
        Screen screen (list);
        double memory = 0, thread = 0, process = 0;
        juce::Timer::callAfterDelay (warmUp, [&]
        {
            screen.figures = {};
            memory = getMemory();
            thread = getSeconds (CLOCK_THREAD_CPUTIME_ID);
            process = getSeconds (CLOCK_PROCESS_CPUTIME_ID);
        });
        juce::Timer::callAfterDelay (warmUp + seconds * 1000, [] { juce::MessageManager::getInstance()->stopDispatchLoop(); });
        juce::MessageManager::getInstance()->runDispatchLoop();          // waits for messages, as the program does

        const auto& figures = screen.figures;
        const auto share = [seconds] (double used) { return used / seconds * 100; };
        std::printf ("%d securities, %d s\n", list.getModel().getNumRows(), seconds);
        std::printf ("program's thread    %6.2f %% of a core (painting %.2f %%, %d frames)\n", share (getSeconds (CLOCK_THREAD_CPUTIME_ID) - thread),
                     share (figures.paintTime), figures.numFrames);
        std::printf ("with the exchange   %6.2f %%\n", share (getSeconds (CLOCK_PROCESS_CPUTIME_ID) - process));
        std::printf ("longest frame       %6.2f ms, longest work at once %.2f ms\n", figures.longestFrame * 1000, figures.longestWork * 1000);
        std::printf ("memory              %6.1f MB, at the end %.1f MB\n", memory, getMemory());
    }
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
