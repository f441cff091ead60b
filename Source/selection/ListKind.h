// The lists of picked shares, by what picks them. Columns, first order, head and past results follow from the kind.
#pragma once

namespace ListKind
{
enum Number
{
    conditions = 0,                                      // of the user: the panel "SelectStockResult"
    featureIndicator = 1,
    fundsRevealed = 2, contested = 3,                    // who buys, and what several of them buy
    basic = 4, whiteHorse = 5, research = 6, forecast = 7, combined = 8, funds = 9, technical = 10, choice = 11,         // strategies
    oneKey = 13, holdings = 14, northbound = 15, marginTrading = 16
};
}
