// The lists of picked shares, by what picks them. Columns, first order, head and past results follow from the kind.
#pragma once

enum class ListKind
{
    conditions,                                          // of the user: the panel "SelectStockResult"
    featureIndicator,
    fundsRevealed, contested,                            // what one kind of funds buys, and what any of them buys
    basic, whiteHorse, research, forecast, combined, funds, technical, choice,   // strategies
    signalCombination, holdings, northbound, marginTrading
};
