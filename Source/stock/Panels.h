// The panels of this folder, for the factory.
#pragma once

class PanelFactory;

void registerStockPanels (PanelFactory& factory);
