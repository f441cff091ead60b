// For panels that hold several lists: the linked panels know the name of the panel only, not those of its lists.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Callback.h"

// Other panels of a page, such as a chart, show what the user selects in a panel with lists. They only know the panel
// by its name, not its lists. So each selection in this list is sent in the panel's name, after a call of `onSelected`.
inline void showSelectionInOtherPanels (const BaseComponent& panel, CQuotationViewBase& list, std::function<void()> onSelected = {})
{
    list.rowSelectedHook = [&panel, onSelected = std::move (onSelected)] (const juce::String& code, const juce::String& blockPath)
    {
        runCallback (onSelected);
        postOpenStockCommand ({ .sender = panel.getComponentName(), .code = code, .blockPath = blockPath });
    };
}
