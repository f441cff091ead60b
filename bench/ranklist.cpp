// What live lists cost the program in a minute.
//
//   bench_ranklist [list | pool | rankings | top] [seconds]
//
// list: 5,000 securities sorted by change, 30 rows on show. pool: 4,000 given ones, likewise. rankings: the nine of a board.
// top: the home page's three.
#include <dvex/lifecycle.h>
#include <dvex/lookups.h>

#include "RankList/Rankings.h"
#include "RankList/StockLists.h"
#include "RankList/TopLists.h"
#include "bench/Screen.h"
#include "widgets/LookAndFeelManager.h"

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
        else if (name == "pool")
        {
            add<CQuotationViewWithResult> (getLocalBounds(), R"({"QuotationViewType":27,"sortTitleId":199})");
            v1::stBlock market;
            v1::QZdata_GetBlockInfo ("qz_1_sec_8", market);
            market.members.resize (4000);
            static_cast<CQuotationViewWithResult&> (*panels.back()).setResultStocks (market.members);
        }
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
        measureLive (list, panel, seconds);
    }
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
