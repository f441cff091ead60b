// The table under load: 5,000 rows of which some 30 are on screen, as a live list paints them.
#include <benchmark/benchmark.h>

#include "bench/Screen.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/demo/SampleTable.h"

namespace
{
struct TableWindow
{
    TableWindow()
    {
        table.setVisible (true);
        table.setSize (width, height);
        table.getTable().getView().requestVisibleRows();
        paint();
    }
    void paint() { picture.paint (table, table.getLocalBounds()); }

    static constexpr int width = 1280, height = 26 + 30 * 26 + 2;
    WindowPicture picture { width, height };
    SampleTable table;
};

// Ten times a second every row on screen changes: the new cells and the picture of them.
void liveFrame (benchmark::State& state)
{
    TableWindow window;
    for (auto _ : state)
    {
        window.table.updateVisibleRows();
        window.paint();
    }
}

// Nothing changed, such as under a window that was moved away.
void unchangedFrame (benchmark::State& state)
{
    TableWindow window;
    for (auto _ : state)
        window.paint();
}

// From the first row to the last one, a page at a time, with each page painted.
void scrollToEnd (benchmark::State& state)
{
    TableWindow window;
    auto& view = window.table.getTable().getView();
    for (auto _ : state)
        for (int row = 0; row < SampleTable::numSecurities; row += 30)
        {
            view.scrollToRow (row);
            view.requestVisibleRows();
            window.paint();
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
