#pragma once

class PanelFactory;

void registerKChartPanels (PanelFactory& factory);
