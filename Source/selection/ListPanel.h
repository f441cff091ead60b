#pragma once

#include "selection/ResultList.h"

// Makes a list of picked shares, shows it in a panel of a page, and returns it. `kind` tells what picks the shares,
// such as a strategy.
inline CExtendSelectStockResult* showListIn (InnerPanel& panel, const PanelContext& contextOfList, ListKind kind)
{
    const juce::var noSettings;
    panel.show (contextOfList, noSettings, [kind] (const auto& context) { return std::make_unique<CExtendSelectStockResult> (context, kind); });
    return static_cast<CExtendSelectStockResult*> (panel.get());
}
