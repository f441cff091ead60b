// For panels that hold several lists: the linked panels know the name of the panel only, not those of its lists.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Callback.h"

// The panels that are linked to this panel show what the user selects in one of its lists. Before that, onSelected is called.
inline void showSelectionInOtherPanels (const BaseComponent& panel, CQuotationViewBase& list, std::function<void()> onSelected = {})
{
    list.rowSelectedHook = [&panel, onSelected = std::move (onSelected)] (const juce::String& code, const juce::String& blockPath)
    {
        runCallback (onSelected);
        postOpenStockCommand ({ .sender = panel.getComponentName(), .code = code, .blockPath = blockPath });
    };
}
