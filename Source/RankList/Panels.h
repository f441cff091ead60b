// The panels of this folder.
#pragma once

class PanelFactory;

void registerRankListPanels (PanelFactory& factory);
