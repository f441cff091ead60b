#include "K_Chart/Panels.h"

#include "K_Chart/page/KChart.h"

void registerKChartPanels (PanelFactory& factory)
{
    factory.add ("KChart", [] (const PanelContext& context) { return std::make_unique<QZ_KChart> (context); });
}
