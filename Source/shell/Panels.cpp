#include "shell/Panels.h"

#include "K_Chart/Panels.h"
#include "RankList/Panels.h"
#include "capital/Panels.h"
#include "info/Panels.h"
#include "minute/Panels.h"
#include "mystock/Panels.h"
#include "remote/Panels.h"
#include "selection/Panels.h"
#include "shell/framework/Panels.h"
#include "stock/Panels.h"
#include "web/Panels.h"

// Makes the panels of all folders known to the factory, which builds the pages from them. Remote help has no panel, but functions that panels call.
void registerPanels (PanelFactory& factory)
{
    registerShellPanels (factory);
    registerRankListPanels (factory);
    registerMinutePanels (factory);
    registerStockPanels (factory);
    registerMyStockPanels (factory);
    registerKChartPanels (factory);
    registerWebPanels (factory);
    registerCapitalPanels (factory);
    registerSelectionPanels (factory);
    registerInfoPanels (factory);
    offerRemoteSessions();
}
