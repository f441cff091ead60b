// Every folder's panels, made known to the factory once at start.
#pragma once

class PanelFactory;

void registerPanels (PanelFactory& factory);
