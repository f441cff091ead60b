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

// Pages are built from panels, such as a chart or a list of shares. Here, each part of the program tells the factory
// which panels it has, so that the factory can make them for a page.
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

    // Remote help, where customer service works on the user's computer, has only functions, which others call.
    offerRemoteSessions();
}
