// The table under load: 5,000 rows of which some 30 are on screen, as a live list paints them.
#include <benchmark/benchmark.h>

#include "widgets/LookAndFeelManager.h"
#include "widgets/demo/SampleTable.h"

namespace
{
struct Screen
{
    Screen() : picture (juce::Image::RGB, 1280, 26 + 30 * 26 + 2, true, juce::SoftwareImageType())
    {
        table.setVisible (true);
        table.setSize (picture.getWidth(), picture.getHeight());
        table.getTable().getView().reportVisibleRange();
        paint();
    }

    void paint()
    {
        juce::Graphics g (picture);
        table.paintEntireComponent (g, true);
    }

    juce::Image picture;
    SampleTable table;
};

// Ten times a second every row on screen changes: the new cells and the picture of them.
void liveFrame (benchmark::State& state)
{
    Screen screen;
    for (auto _ : state)
    {
        screen.table.updateVisibleRows();
        screen.paint();
    }
}

// Nothing changed, such as under a window that was moved away.
void unchangedFrame (benchmark::State& state)
{
    Screen screen;
    for (auto _ : state)
        screen.paint();
}

// From the first row to the last one, a page at a time, with each page painted.
void scrollToEnd (benchmark::State& state)
{
    Screen screen;
    auto& view = screen.table.getTable().getView();
    for (auto _ : state)
        for (int row = 0; row < SampleTable::numSecurities; row += 30)
        {
            view.scrollToRow (row);
            view.reportVisibleRange();
            screen.paint();
        }
}

BENCHMARK (liveFrame)->Unit (benchmark::kMillisecond);
BENCHMARK (unchangedFrame)->Unit (benchmark::kMillisecond);
BENCHMARK (scrollToEnd)->Unit (benchmark::kMillisecond);
}

int main (int argc, char** argv)
{
    juce::ScopedJuceInitialiser_GUI toolkit;
    CLookAndFeelMgr::getInstance();
    benchmark::Initialize (&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    CLookAndFeelMgr::deleteInstance();
}
