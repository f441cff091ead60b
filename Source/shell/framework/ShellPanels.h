// The panels that hold others or belong to the frame, and the kinds of panels whose feature adds them.
#pragma once

class PanelFactory;

void registerShellPanels (PanelFactory& factory);
