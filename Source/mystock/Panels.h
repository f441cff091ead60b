// What this folder gives to the rest of the program: its panels, and the watch lists for everybody (WatchLists.h).
#pragma once

class PanelFactory;

void registerMyStockPanels (PanelFactory& factory);
void connectWatchLists();                                // fills getWatchLists()
void closeWatchLists();                                  // at the end of the program, after all panels
