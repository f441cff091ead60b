// The panels that hold others or belong to the frame. Each feature folder has a function like this one for its own panels.
#pragma once

class PanelFactory;

void registerShellPanels (PanelFactory& factory);
