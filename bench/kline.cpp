// The K-line chart at work: scrolled bar by bar, and from one security to the next.
//
//   bench_kline [--picture FILE]
#include <numeric>

#include <dvex/lifecycle.h>

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/drawing/LineStore.h"
#include "K_Chart/drawing/ToolTable.h"
#include "K_Chart/page/MainPane.h"
#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HistoryBars.h"
#include "bench/Screen.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
constexpr int width = 1400, height = 900, barsOnShow = 500;

class Chart
{
public:
    Chart()
    {
        pane.setVisible (true);
        pane.setVisibleBarCount (barsOnShow);
        pane.setSize (width, height);
        listener = pane.getData().changed.add ([this] (int event) { pane.relayout (event); });
    }
    ~Chart() { pane.getData().changed.remove (listener); }

    bool show (const juce::String& code)
    {
        pane.setStockPeriod (code, dayBars);
        return waitFor ([this] { return pane.getData().size() > 0; });
    }
    void paint() { picture.paint (pane, pane.getLocalBounds()); }
    template <typename Condition> static bool waitFor (Condition condition)
    {
        for (const double end = now() + 5000; ! condition();)
        {
            if (now() > end)
                return false;
            juce::MessageManager::getInstance()->runDispatchLoopUntil (1);
        }
        return true;
    }

    struct Pane : CK_MainBlock { Pane() { createChildren(); } };
    Pane pane;
    WindowPicture picture { width, height };

private:
    int listener = -1;
};

void scroll (Chart& chart, const char* name)
{
    chart.paint();                                       // loads the fonts
    std::vector<double> times;
    for (int i = 0; i < 300; ++i)
    {
        const double start = now();
        chart.pane.getData().scrollBy (-1);
        chart.paint();
        times.push_back (now() - start);
    }
    print (name, times);
}

// An object of the user over the bars of the last years.
void draw (Chart& chart, const DrawingTool& tool, size_t number)
{
    const auto& bars = chart.pane.getData().getBars();
    auto line = std::make_shared<Line_Data>();
    line->id = tool.entry.id;
    line->style.colour = 0xffffff00;
    line->timePeriod = dayBars;
    line->recoveryRight = chart.pane.getData().getAdjustMode();
    for (size_t point = 0; point < 2 || point < static_cast<size_t> (tool.pointsToPlace); ++point)
    {
        const auto& bar = bars[bars.size() - 20 - (number * 7 + point * 23) % 600];
        line->keyPoints.push_back ({ .price = bar.close, .time = bar.time });
    }
    DrawnLines::of (chart.pane.getData().getCode())->add (line);
}

// From the library's answer to the finished picture, as while the user steps through a list.
void step (Chart& chart)
{
    std::vector<double> times;
    for (const char* code : { "SZ000001", "SH600519", "SH000001", "SZ000002", "SH600036",
                              "SZ300059", "SH603944", "SH688100", "SZ399001", "SH600000" })
    {
        auto& history = *CK_HistoryDataMgr::getInstance();
        history.preload ({ code }, dayBars);
        juce::MessageManager::getInstance()->runDispatchLoopUntil (500);
        const double start = now();
        chart.pane.setStockPeriod (code, dayBars);
        if (chart.pane.getData().size() == 0)
            std::printf ("%s has no bars\n", code);
        chart.paint();
        times.push_back (now() - start);
    }
    print ("another security, from its bars", times);
}
}

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    juce::ScopedJuceInitialiser_GUI toolkit;
    CLookAndFeelMgr::getInstance();
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=0-0\n");
    {
        Chart chart;
        if (argc > 2)
        {
            chart.pane.setVisibleBarCount (120);
            chart.show ("SH600000");
            chart.paint();
            chart.picture.save (juce::File (argv[2]));
        }
        else
        {
            chart.show ("SH600000");
            chart.pane.getData().loadBackTo (0);
            Chart::waitFor ([&] { return ! chart.pane.getData().hasEarlierBars(); });
            scroll (chart, "one bar further, 500 on show");
            chart.pane.createDrawingLayer();
            for (size_t i = 0; i < 100; ++i)
                draw (chart, *findTool (1), i);
            chart.pane.getData().scrollBy (300);
            scroll (chart, "the same with 100 drawn lines");

            const auto lines = DrawnLines::of ("SH600000");
            lines->remove ([] (const Line_Data&) { return true; });
            for (size_t i = 0; const auto& entry : getPaletteEntries())
                if (const auto* tool = findTool (entry.id))
                    draw (chart, *tool, i++);
            chart.pane.getData().scrollBy (300);
            scroll (chart, "the same with one of each tool");
            lines->remove ([] (const Line_Data&) { return true; });
            step (chart);
        }
    }
    CK_HistoryDataMgr::deleteInstance();
    dvx_fini();
    CLookAndFeelMgr::deleteInstance();
}
