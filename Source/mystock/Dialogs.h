// The dialogs that other folders open.
#pragma once

#include "shell/framework/WatchLists.h"

void showAddStockDialog (const GroupName& group);
ChosenStock showStockSelectDialog();                     // an empty code: cancelled
void showHistoryRiseFallDialog (const juce::String& code);
