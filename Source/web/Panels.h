#pragma once

class PanelFactory;

void registerWebPanels (PanelFactory& factory);
