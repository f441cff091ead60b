#include "capital/Panels.h"

#include "capital/FundFlowPanel.h"
#include "capital/FundFlowRanking.h"
#include "capital/MarginRanking.h"
#include "capital/NorthChart.h"
#include "capital/NorthHoldings.h"
#include "capital/NorthQuota.h"
#include "capital/PositionPage.h"

void registerCapitalPanels (PanelFactory& factory)
{
    factory.add<FundFlowComponent> ("FundFlow");
    factory.add<CFundFlowListComplex> ("QuotationFundFlow");
    factory.add<CMarginFinancingComponent> ("MarginFinancing");
    factory.add<NorthCapital> ("NWardDetail");
    factory.add<NorthChartFull> ("NorthChart");
    factory.add<CNWardFund_TableView> ("NWardStock");
    factory.add<PositionControl> ("PositionControl");
}
