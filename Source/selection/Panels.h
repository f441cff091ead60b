#pragma once

class PanelFactory;

void registerSelectionPanels (PanelFactory& factory);
