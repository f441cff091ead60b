#include "K_Chart/Panels.h"

#include "K_Chart/page/KChart.h"

void registerKChartPanels (PanelFactory& factory) { factory.add<QZ_KChart> ("KChart"); }
