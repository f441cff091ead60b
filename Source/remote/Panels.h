// Remote help and demonstrations have no panel of their own: they are offered through getRemoteSessions().
#pragma once

class PanelFactory;

void registerRemotePanels (PanelFactory& factory);
void endRemoteSessions();                                // when the program ends
