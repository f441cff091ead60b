// What live lists cost the program in a minute.
//
//   bench_ranklist [list | rankings | top] [seconds]
//
// list: 5,000 securities sorted by change, 30 rows on show. rankings: the nine of a board. top: the home page's three.
#include <dvex/lifecycle.h>

#include "QZ_Common/LookAndFeelManager.h"
#include "RankList/Rankings.h"
#include "RankList/StockLists.h"
#include "RankList/TopLists.h"
#include "bench/Screen.h"

constexpr int warmUp = 10000;                            // ms: first order, quotes and fonts

class Panels : public juce::Component
{
public:
    explicit Panels (const juce::String& name)
    {
        setSize (1280, 26 + 30 * 26 + 3);
        if (name == "rankings")
            add<RankList::CRankListComponent> (getLocalBounds(), R"({"defaultBlock":"SH_A"})");
        else if (name == "top")
            for (const auto& [block, y] : { std::pair ("HS_A", 0), std::pair ("hangye", 270), std::pair ("gainian", 540) })
                add<BlockTopListComponnet> ({ 0, y, getWidth(), 269 }, R"({"QuotationViewType":8,"defaultBlock":")" + juce::String (block) + "\"}");
        else
            add<StockListComponent> (getLocalBounds(), R"({"defaultBlock":"HS_A","QuotationViewType":27,"sortTitleId":199})");
    }

private:
    template <typename Panel> void add (juce::Rectangle<int> area, const juce::String& settings)
    {
        auto& panel = *panels.emplace_back (std::make_unique<Panel> (PanelContext { .componentName = "ReportList" }));
        panel.setBounds (area);
        panel.applyLayoutParams (juce::JSON::parse (settings));
        addAndMakeVisible (panel);
    }

    std::vector<std::unique_ptr<BaseComponent>> panels;
};

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    const juce::String panel (argc > 1 ? argv[1] : "list");
    const int seconds = argc > 2 ? std::atoi (argv[2]) : 60;
    juce::ScopedJuceInitialiser_GUI toolkit;
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n");
    CLookAndFeelMgr::getInstance();
    {
        Panels list (panel);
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
        std::printf ("%s, %d s\n", panel.toRawUTF8(), seconds);
        std::printf ("program's thread    %6.2f %% of a core (painting %.2f %%, %d frames)\n", share (getSeconds (CLOCK_THREAD_CPUTIME_ID) - thread),
                     share (figures.paintTime), figures.numFrames);
        std::printf ("with the exchange   %6.2f %%\n", share (getSeconds (CLOCK_PROCESS_CPUTIME_ID) - process));
        std::printf ("longest frame       %6.2f ms, longest work at once %.2f ms\n", figures.longestFrame * 1000, figures.longestWork * 1000);
        std::printf ("memory              %6.1f MB, at the end %.1f MB\n", memory, getMemory());
    }
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
