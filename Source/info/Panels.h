#pragma once

#include "shell/framework/PanelFactory.h"

void registerInfoPanels (PanelFactory& factory);
