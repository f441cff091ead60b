#pragma once

class PanelFactory;

void registerCapitalPanels (PanelFactory& factory);
