// For panels that hold several lists: the linked panels know the name of the panel only, not those of its lists.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/PageCommands.h"

// Whatever the user selects in the list is shown by the panels that are linked to the panel around it. Before they are told, onSelected
// can mark the list as the one in use.
inline void showSelectionInPanelsLinkedTo (const BaseComponent& panel, CQuotationViewBase& list, std::function<void()> onSelected = {})
{
    list.rowSelectedHook = [&panel, onSelected = std::move (onSelected)] (const juce::String& code, const juce::String& blockId)
    {
        if (onSelected)
            onSelected();
        postOpenStockCommand ({ .sender = panel.getComponentName(), .code = code, .blockPath = blockId });
    };
}
