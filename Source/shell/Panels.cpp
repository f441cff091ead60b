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

// Tells the factory which panels the program has. The factory builds the program's pages from these panels.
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

    // An adviser can help the user over the network. This adds no panel, but lets panels start the help.
    offerRemoteSessions();
}
