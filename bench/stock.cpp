// What a change costs the stock page: a new trade on the full page of trades, beside the toolkit's drawText for the same texts
// alone, and a quote in the order book and the figures.
#include <benchmark/benchmark.h>
#include <dvex/lifecycle.h>

#include "bench/Screen.h"
#include "stock/DayPanels.h"
#include "stock/StockInfoPanels.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
constexpr int pageWidth = 1900, pageHeight = 982, numRows = 264;

template <typename Panel> class Painted : public Panel
{
public:
    Painted (int width, int height) : Panel (PanelContext { .componentName = "Panel" }), picture (width, height) { this->setSize (width, height); }
    void paintPicture() { picture.paint (*this, this->getLocalBounds()); }

private:
    WindowPicture picture;
};

struct Trades final : Painted<CFenBiDetail>
{
    Trades() : Painted (pageWidth, pageHeight)
    {
        params.code = "SZ000001";                        // hidden, so nothing else comes in
        for (int i = 0; i < numRows; ++i)
            add();
    }
    void add()                                           // every eighth trade at another price
    {
        const auto time = 1715304600 + 3 * static_cast<int64_t> (ticks.getTrades().size());
        ticks.mergeTicks ({ { .code = "SZ000001", .time = time, .price = 10 + static_cast<double> (time / 24 % 7) * 0.01,
                              .volume = 100 * (time % 9999), .tradeCount = time % 90 } });
    }
};

void newTrade (benchmark::State& state)
{
    Trades page;
    for (auto _ : state)
    {
        page.add();
        page.paintPicture();
    }
}

// Four texts per row, as the page has them.
void textsAlone (benchmark::State& state)
{
    juce::Image picture (juce::Image::RGB, pageWidth, pageHeight, true, juce::SoftwareImageType());
    juce::Graphics g (picture);
    g.setFont (juce::Font ("Arial", 16.0f, juce::Font::plain));
    for (auto _ : state)
        for (int row = 0; row < numRows; ++row)
        {
            const int x = row / 44 * 316, y = 55 + row % 44 * 21;
            g.drawText ("10:30:" + juce::String (10 + row % 50), x, y, 110, 21, juce::Justification::centred);
            g.drawText (juce::String (10 + row * 0.01, 2), x + 110, y, 60, 21, juce::Justification::centredRight);
            g.drawText (juce::String (row * 37), x + 185, y, 70, 21, juce::Justification::centredRight);
            g.drawText (juce::String (row % 90), x + 255, y, 50, 21, juce::Justification::centredRight);
        }
}

void quote (benchmark::State& state)
{
    Painted<CStockInfoFive> orders (380, 265);
    Painted<CStockInfoDetail> figures (380, 270);
    for (auto* panel : { static_cast<StockPanel*> (&orders), static_cast<StockPanel*> (&figures) })
    {
        panel->setVisible (true);
        panel->setStockCode ("SZ000001");
    }
    juce::MessageManager::getInstance()->runDispatchLoopUntil (500);
    for (auto _ : state)
    {
        orders.paintPicture();
        figures.paintPicture();
    }
}

BENCHMARK (newTrade)->Unit (benchmark::kMillisecond);
BENCHMARK (textsAlone)->Unit (benchmark::kMillisecond);
BENCHMARK (quote)->Unit (benchmark::kMillisecond);
}

int main (int argc, char** argv)
{
    juce::ScopedJuceInitialiser_GUI toolkit;
    const auto folder = juce::File::createTempFile ("stock");
    juce::File (DATA_FOLDER).getChildFile ("CommodityProperty").copyDirectoryTo (folder.getChildFile ("CommodityProperty"));
    folder.setAsCurrentWorkingDirectory();
    CLookAndFeelMgr::getInstance();
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=0-5\n");
    benchmark::Initialize (&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
    folder.deleteRecursively();
}
