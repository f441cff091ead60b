// A panel of several lists speaks for them: the linked panels know its name only.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/PageCommands.h"

// onChosen marks the list as the one in use, before the linked panels are told.
inline void speakFor (const BaseComponent& panel, CQuotationViewBase& list, std::function<void()> onChosen)
{
    list.rowSelectedHook = [&panel, onChosen = std::move (onChosen)] (const juce::String& code, const juce::String& blockId)
    {
        onChosen();
        postOpenStockCommand ({ .sender = panel.getComponentName(), .code = code, .blockPath = blockId });
    };
}
