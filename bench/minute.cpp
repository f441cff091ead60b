// The minute chart: what a new minute and a move of the cross-hair cost with five days and two securities laid over, and
// what sixteen small charts cost in a minute of trading.
//
//   bench_minute [seconds]
#include <dvex/lifecycle.h>

#include "bench/Screen.h"
#include "minute/MinuteView.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
constexpr int warmUp = 5000;                             // ms

// Mean of many, in ms.
template <typename Work> double measure (Work work)
{
    constexpr int count = 200;
    const double start = getSeconds (CLOCK_THREAD_CPUTIME_ID);
    for (int i = 0; i < count; ++i)
        work (i);
    return (getSeconds (CLOCK_THREAD_CPUTIME_ID) - start) / count * 1000;
}

void measureLargeChart()
{
    MinuteView chart ({ .componentName = "MinuteView" });
    chart.setVisible (true);
    chart.setSize (1000, 700);
    chart.applyLayoutParams (juce::JSON::parse (R"({"SubChart":["VOL"]})"));
    chart.setStockCode ("SH600000");
    chart.addOverlay ("SZ000001");
    chart.addOverlay ("SZ300480");
    chart.setDays (5);
    Screen screen (chart);
    juce::MessageManager::getInstance()->runDispatchLoopUntil (3000);

    std::printf ("%d days, %d more securities\n", chart.getNumShownDays(), chart.getPricePane().getNumOverlays());
    std::printf ("new minute          %6.2f ms\n", measure ([&] (int)
    {
        static_cast<MinuteData::Listener&> (chart).minDataChanged();
        screen.paintFrame();
    }));
    chart.showCrossHair (true);
    screen.paintFrame();
    const auto source = juce::Desktop::getInstance().getMainMouseSource();
    std::printf ("cross-hair move     %6.2f ms\n", measure ([&] (int i)
    {
        const juce::Point<float> position (100.0f + (float) (i * 4), 100.0f + (float) i);
        chart.mouseMove ({ source, position, {}, 0, 0, 0, 0, 0, &chart, &chart, {}, position, {}, 1, false });
        static_cast<CrossStar::Listener&> (chart).crossStarMoved();
        screen.paintFrame();
    }));
}

void measureSmallCharts (int seconds)
{
    constexpr const char* codes[] = { "SH600000", "SZ000001", "SZ300480", "SH603785", "SZ002668", "SZ301438", "SH688245", "SH603212" };
    juce::Component page;
    page.setVisible (true);
    page.setSize (1600, 900);
    std::vector<std::unique_ptr<MinuteView>> charts;
    for (int i = 0; i < 16; ++i)
    {
        charts.push_back (std::make_unique<MinuteView> (PanelContext { .componentName = "MinuteView_" + juce::String (i) }));
        page.addAndMakeVisible (*charts.back());
        charts.back()->setBounds (i % 4 * 400, i / 4 * 225, 400, 225);
        charts.back()->applyLayoutParams (juce::JSON::parse (R"({"isLite":true})"));
        charts.back()->setStockCode (codes[i % 8]);
    }
    Screen screen (page);
    double memory = 0, used = 0;
    juce::Timer::callAfterDelay (warmUp, [&]
    {
        screen.figures = {};
        memory = getMemory();
        used = getSeconds (CLOCK_THREAD_CPUTIME_ID);
    });
    juce::Timer::callAfterDelay (warmUp + seconds * 1000, [] { juce::MessageManager::getInstance()->stopDispatchLoop(); });
    juce::MessageManager::getInstance()->runDispatchLoop();
    std::printf ("16 small charts     %6.2f %% of a core (painting %.2f %%), memory %.1f MB, at the end %.1f MB\n",
                 (getSeconds (CLOCK_THREAD_CPUTIME_ID) - used) / seconds * 100, screen.figures.paintTime / seconds * 100, memory, getMemory());
}
}

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    juce::ScopedJuceInitialiser_GUI toolkit;
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n");
    CLookAndFeelMgr::getInstance();
    measureLargeChart();
    measureSmallCharts (argc > 1 ? std::atoi (argv[1]) : 60);
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
