#pragma once

#include "selection/ResultList.h"

// Makes a list of picked shares, and shows it in a panel of a page.
inline CExtendSelectStockResult* showListIn (InnerPanel& panel, const PanelContext& contextOfList, ListKind kind)
{
    const juce::var noSettings;
    panel.show (contextOfList, noSettings, [kind] (const auto& context) { return std::make_unique<CExtendSelectStockResult> (context, kind); });
    return static_cast<CExtendSelectStockResult*> (panel.get());                 // the list that was just made
}
