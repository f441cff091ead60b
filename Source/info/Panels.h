#pragma once

class PanelFactory;

void registerInfoPanels (PanelFactory& factory);
