#include "stock/Panels.h"

#include "shell/framework/PanelFactory.h"
#include "stock/DayPanels.h"
#include "stock/FinancialView.h"
#include "stock/SingleStockInfo.h"
#include "stock/StockDetail.h"

void registerStockPanels (PanelFactory& factory)
{
    factory.add<Stock_Detail> ("StockDetail");
    factory.add<SingleVarietyInformation> ("SingleStockInfo");
    factory.add<CStockInfoDetail> ("CommodityInfo");
    factory.add<CStockInfoFive> ("PanKouList");
    factory.add<CStockInfoTitle> ("CommodityTitle");
    factory.add<FinancialView> ("FinancialView");
    factory.add<CFenBi> ("TimeDetailLite");
    factory.add<CFenBiDetail> ("TimeDetail");
    factory.add<CFenJia> ("PriceDetailLite");
    factory.add<CFenJiaDetail> ("PriceDetail");
}
