// What the live rankings of money flows cost.
//
//   bench_capital [period | today | margin] [seconds]
//
// period: all A shares by the main force's amount over two weeks. today: by today's, sorted by the library.
#include <dvex/lifecycle.h>

#include "bench/Screen.h"
#include "capital/FundFlowRanking.h"
#include "capital/MarginRanking.h"
#include "widgets/LookAndFeelManager.h"

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    const juce::String kind (argc > 1 ? argv[1] : "period");
    juce::ScopedJuceInitialiser_GUI toolkit;
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n");
    CLookAndFeelMgr::getInstance();
    {
        auto* state = new juce::DynamicObject;
        if (kind == "period")
        {
            state->setProperty ("start_date", "20240424");
            state->setProperty ("end_date", "20240509");
        }
        const PanelContext context { .componentName = "Ranking", .stateToRestore = juce::var (state) };
        std::unique_ptr<BaseComponent> page;
        if (kind == "margin")
            page = std::make_unique<CMarginFinancingComponent> (context);
        else
            page = std::make_unique<CFundFlowListComplex> (context);
        page->setVisible (true);
        page->setSize (1280, 40 + 26 + 30 * 26 + 3);
        page->applyLayoutParams (juce::JSON::parse (R"({"mainModule":true,"defaultBlock":"HS_A","sortTitleId":)"
                                                    + juce::String (kind == "margin" ? 514 : 1000) + "}"));
        measureLive (*page, kind, argc > 2 ? std::atoi (argv[2]) : 60);
    }
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
