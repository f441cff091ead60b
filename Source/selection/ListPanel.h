// How a page makes its list of picked shares.
#pragma once

#include "selection/ResultList.h"

inline CExtendSelectStockResult* showListIn (InnerPanel& panel, const PanelContext& contextOfList, ListKind kind)
{
    const auto makeList = [kind] (const PanelContext& context) { return std::make_unique<CExtendSelectStockResult> (context, kind); };
    panel.show (contextOfList, {}, makeList);
    return static_cast<CExtendSelectStockResult*> (panel.get());
}
