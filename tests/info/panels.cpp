// What every panel has to cope with.
#include "info/Carousel.h"
#include "tests/info/Info.h"

class InfoPanels : public InfoTest {};

TEST_F (InfoPanels, CloseWhileAnswersAreOnTheirWay)
{
    for (const int wait : { 0, 3, 40 })
        for (const auto* name : { "Limitup", "LimitUpBlockAnalysis", "StarsGraph", "LiveStudio", "GongGaoList", "YanBaoList" })
        {
            auto panel = makePanel (name);
            CComponentMgr::getInstance()->postToComponent (ComponentCommand (200).to (name).set ("BlockPath", "qz_1_sec_3").set ("Code", "QZ885301"));
            CSellComponent carousel;
            runMessageLoop (wait);
            panel->reloadData();
            panel = nullptr;
        }
    runMessageLoop (200);                                // what comes too late reaches nobody
    EXPECT_EQ (countSubscriptions ("zbjkc"), 0);
}
