// 5,000 securities sorted live by change, 30 rows on show: what the list costs the program in a minute.
//
//   bench_ranklist [seconds]
#include <ctime>
#include <fstream>

#include <dvex/lifecycle.h>

#include "QZ_Common/LookAndFeelManager.h"
#include "RankList/StockLists.h"

namespace
{
double getSeconds (clockid_t clock)
{
    timespec time {};
    clock_gettime (clock, &time);
    return static_cast<double> (time.tv_sec) + static_cast<double> (time.tv_nsec) * 1e-9;
}

double getMemory()                                       // MB that the process holds
{
    std::ifstream file ("/proc/self/statm");
    long size = 0, resident = 0;
    file >> size >> resident;
    return static_cast<double> (resident * sysconf (_SC_PAGESIZE)) / 1e6;
}

// A window without a screen: what is to be repainted is painted with the next frame, as a window does it.
class Screen : private juce::Timer
{
public:
    explicit Screen (juce::Component& content) : panel (content), picture (juce::Image::RGB, content.getWidth(), content.getHeight(), true)
    {
        panel.setCachedComponentImage (new Region (dirty));
        startTimer (16);
    }
    ~Screen() override { panel.setCachedComponentImage (nullptr); }

    struct Figures
    {
        double longestFrame = 0, longestWork = 0;        // work: all of the thread between two frames
        double paintTime = 0;
        int numFrames = 0;
    };
    Figures figures;

private:
    // Collects what the panel wants repainted.
    struct Region : juce::CachedComponentImage
    {
        explicit Region (juce::RectangleList<int>& list) : areas (list) {}
        void paint (juce::Graphics&) override {}
        bool invalidateAll() override { areas = juce::Rectangle<int> (10000, 10000); return true; }
        bool invalidate (const juce::Rectangle<int>& area) override { areas.add (area); return true; }
        void releaseResources() override {}
        juce::RectangleList<int>& areas;
    };

    void timerCallback() override
    {
        const double start = getSeconds (CLOCK_THREAD_CPUTIME_ID);
        figures.longestWork = std::max (figures.longestWork, start - std::exchange (lastFrame, start));
        if (dirty.isEmpty())
            return;
        juce::Graphics g (picture);
        g.reduceClipRegion (std::exchange (dirty, {}));
        panel.paintEntireComponent (g, true);
        const double frame = getSeconds (CLOCK_THREAD_CPUTIME_ID) - start;
        figures.longestFrame = std::max (figures.longestFrame, frame);
        figures.paintTime += frame;
        ++figures.numFrames;
    }

    juce::Component& panel;
    juce::Image picture;
    juce::RectangleList<int> dirty;
    double lastFrame = getSeconds (CLOCK_THREAD_CPUTIME_ID);
};
}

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
