#pragma once

#include "shell/framework/PanelFactory.h"

void registerInfoPanels (PanelFactory& factory);
void countHomePageClick (const BaseComponent& panel, const juce::String& module, const juce::String& clicked);
