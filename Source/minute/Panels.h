// The panels of this folder.
#pragma once

class PanelFactory;

void registerMinutePanels (PanelFactory& factory);
