#include "RankList/Panels.h"

#include "shell/framework/PanelFactory.h"

void registerRankListPanels (PanelFactory&) {}
