// The names that sentences of articles use: marks say what is so, words stand for figures and names, exhibits are tables and charts.
// A name that isn't here doesn't compile, neither in a sentence nor where its fact is found. To add one, write it below the file that finds it.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

namespace market
{
inline constexpr std::string_view markNames[] {
    // ArticleReporter.cpp: any article but research papers. When it was written; now: about a sector, during trade
    "before", "opened", "running", "closed", "now",
    // There was trade; clear: the price moved by 2 % or more, strong: by 5 %. limits: this isn't the first day at the price limit
    "known", "up", "down", "clear", "strong", "limitUp", "limitDown", "limits",
    // Three days or more in a row, and five; the highest and lowest price of 60 days
    "streakUp", "streakDown", "longUp", "longDown", "highest", "lowest",
    "more", "much", "less", "otherAmount",               // trade beside that of the five days before
    "flowWithPrice", "flowAgainstPrice",                 // the money of the main force, beside the price
    // A sector or an index that rose more, or fell more, than the market; againstMarket: while the market went the other way
    "ahead", "behind", "againstMarket",
    // ArticleCompany.cpp: company: what papers tell of one, results: of its report; turned: from a loss to a profit
    "company", "results", "incomeUp", "incomeDown", "profitUp", "profitDown", "marginUp", "marginDown",
    "loses", "losesLess", "losesMore", "turned",
    // Who buys or sells for days on end, northbound or on margin; whose trading seats were published
    "northbound", "margin", "buying", "selling", "listed", "institutions",
    "earns", "beats", "lags",                            // it has earned money; it rose more or less than its industry
    // What companies decide or run into
    "order", "purchase", "price", "plant", "fine", "drug", "stores", "supply", "sale", "placement", "land", "lostOrder", "abroad",
    "jointVenture", "halt", "licence", "lawsuit", "fleet", "bond", "capital", "badLoans", "credit", "offices", "financeFine", "asUsual",
    // ArticleEvents.cpp: announcements of what happens
    "preview", "audited", "dividend", "listing",
    "halts", "resumes", "control", "assets", "approval", "planFailed",   // suspensions and their reasons
    "swing", "rises", "traded",                          // unusual movements; traded: so did executives meanwhile
    "buys", "sells", "sellsLater", "several",            // executives; several: of them
    // ArticleFormalities.cpp: other announcements
    "meeting", "pledge", "subsidy", "guarantee", "board", "cash", "reduction", "patent", "accounting", "director", "registration",
    "buyback", "guaranteed", "blocks",
    // ArticleMarkets.cpp: sectors and indices. broad, narrow: most shares rise, fall; oneWay: all of them; wholeMarket: about all shares
    "limitUps", "broad", "narrow", "oneWay", "wholeMarket", "rallies", "slides", "haveRisers", "haveFallers",
    // main: the index that everybody looks at; far: one of the three has moved far
    "main", "allUp", "allDown", "far", "sectorsRise", "sectorsFall",
    // The whole market during trade; crowded: several shares of one industry are at their upper limit
    "marketDuringTrade", "noon", "crowded",
    "marketFlows", "marketSeats",                        // in the evening: where the main force put its money, and what institutions did
    // ArticleResearch.cpp: research papers, which know none of the marks above. unknown: there is no report yet; fresh: the paper is the
    // first one after a report; up, down: the profit of the latest quarter or year; ahead, behind: beside others of the industry
    "unknown", "fresh", "annual", "firstQuarter", "finance", "st",
    "up", "down", "little", "incomeUp", "incomeDown", "beatsIncome", "lagsIncome", "marginUp", "marginDown", "grossUp", "grossDown",
    "unsteady", "fading", "loses", "losesMore", "moreSoFar", "ahead", "behind", "peersFall",
    // From a profit to a loss, or back; mixed: there are both in the last four quarters; grossSteady: neither sales nor the gross margin explain it
    "turned", "mixed", "grossSteady",
    // The price beside earnings: that of others, and the share's own of a year
    "cheap", "dear", "below", "above", "lowest", "highest", "suspended", "sinceUp", "pays",
    // What is expected of the year, and of the rest of it; turns: from a profit to a loss, or back; stretched, covered: too little for the
    // price, enough for it
    "expected", "grows", "shrinks", "turns", "stretched", "covered", "raised", "lowered", "same", "easy", "hard",
    "indebted", "solid", "owed", "stored",
    "liked", "upgraded", "downgraded", "byGrowth", "byPrice", "byLatest", "ratedUp",
    // The trade, for its risks
    "bank", "broker", "insurer", "lender", "chips", "software", "hardware", "telecom", "media", "drugs", "devices", "pharmacy", "liquor",
    "food", "household", "retail", "farming", "materials", "metals", "fuel", "power", "newEnergy", "machinery", "cars", "building",
    "property", "transport",
    // What the paper is about; open: something can be added to that in the headline
    "about_faster", "about_slower", "about_recovers", "about_turnsDown", "about_rises", "about_falls", "about_highest", "about_lowest",
    "about_apart", "about_even", "about_latestFaster", "about_latestSlower", "about_margins", "about_peers", "about_plain",
    "about_turned", "about_again", "about_loss", "about_equity", "about_lossSoFar", "about_book",
    "about_rated", "about_cheaper", "about_dearer", "about_farDearer", "about_low", "about_high", "about_like",
    "about_sinceUp", "about_sinceDown", "about_outlook", "about_revised", "about_progress", "about_pays", "about_news", "open",
    "news_order", "news_abroad", "news_supply", "news_lostOrder", "news_purchase", "news_placement", "news_plant", "news_price",
    "news_halt", "news_lawsuit", "news_drug"
};

inline constexpr std::string_view wordNames[] {
    // ArticleReporter.cpp: any article but research papers. An index has points in place of a price
    "name", "code", "exchange", "fullDate", "date", "clock",
    "price", "points", "percent", "move", "shortMove", "amount", "flow", "flowShare",
    "move5", "move20", "yesterday", "streak", "streakMove", "limits", "limitsMove", "ratio", "amountMove", "amountPercent", "flow5",
    "index", "indexMove", "excess",
    // ArticleCompany.cpp. deal: a sum of money, dealPart: beside the income of the year
    "reason", "seatsNet", "institutions",
    "year", "shortReport", "span", "income", "incomeMove", "profit", "profitMove", "profitPercent", "margin", "formerMargin",
    "place", "percentage", "count", "rate", "deal", "dealPart",
    "days", "until", "held", "heldBefore", "balance", "balanceMove",
    "region", "concepts", "trade", "pe", "pb", "medianPe", "turnover", "risingPeers", "peers", "rank", "industryMove",
    // ArticleEvents.cpp
    "report", "end", "assets", "equity", "debt", "eps", "roe",
    "period", "startYear", "low", "high", "former", "least", "most",
    "payment", "paid", "bonus", "allShares", "paidInAll", "recordDate", "exDate", "close", "closeDate", "yield",
    "longest", "rested", "firstDate", "lastDate", "lastPrice",
    "direction", "deviation", "threshold", "trader", "people", "post", "shares", "planned", "tradeDate", "board", "freeShares",
    // ArticleFormalities.cpp; Articles.cpp: the number of an announcement
    "number", "patents", "meeting", "meetingDate", "proposal", "reducedPart", "pledgedPart", "guarantee", "guaranteePart",
    "subsidy", "subsidyPart", "invested", "firstMonth", "monthEnd", "lowest", "highest", "boughtBack", "boughtPart", "boughtMoney",
    // ArticleMarkets.cpp
    "members", "rising", "falling", "sides", "limitUps", "limitDowns", "today", "average", "averagePercent", "largeMove",
    "best", "worst", "first", "last", "leaders", "losers", "kind", "sectors", "flowRank",
    "others", "farthest", "bestSector", "secondSector", "worstSector",
    "limitTrade", "limitsOfTrade", "inflows", "outflows", "traded", "bestMoney", "worstMoney",
    // ArticleResearch.cpp: research papers, which know none of the words above. period: the latest quarter or year; soFar: the year up to
    // its end; last: the last whole year; short: for headlines; sum: of a profit or a loss
    "name", "trade", "thesis", "watched",
    "period", "periodFull", "formerPeriod", "yearAgo", "lastYear", "run",
    "result", "income", "incomeMove", "incomePercent", "move", "percent", "formerMove", "earned",
    "soFar", "soFarFull", "soFarIncome", "soFarIncomeMove", "soFarResult", "soFarMove", "soFarPercent", "soFarLoss",
    "lastIncome", "lastIncomeMove", "lastResult", "lastMove",
    "quarterIncome", "quarterIncomeMove", "quarterResult", "quarterMove",
    "margin", "formerMargin", "shortMargin", "grossMargin", "formerGrossMargin", "shortGross", "worstGrowth", "bestGrowth",
    "lossMove", "lossPart", "yearLoss", "sum", "soFarSum", "formerSum",
    "peers", "earningPeers", "published", "peersMove", "peersPercent", "ahead",
    "lastDate", "pb", "pe", "shortPe", "medianPe", "gap", "exactGap", "lower", "ratioDays", "formerDate", "since", "sinceMove", "span",
    "expectedYear", "expectedProfit", "expectedResult", "expectedMove", "expectedPercent", "expectedPe", "shortExpectedPe", "formerExpected",
    "revision", "progress", "formerProgress", "rest", "restProfit", "restMove", "restPercent",
    "yield", "shortYield", "cash", "payout", "debt", "medianDebt", "owedMove", "storedMove",
    "newsDate", "newsDeal", "newsPart", "newsShortPart", "newsYear", "newsPercentage", "newsProfit", "newsOfProfit", "dilution",
    "rating", "ratingText", "basis", "priceText", "growthTurn", "ratedPercent", "growthMove", "formerPe", "formerMedian"
};

inline constexpr std::string_view exhibitNames[] {
    "line", "peers", "report", "seats",
    "dividend", "swing", "executives", "listing", "pledge", "registration", "cash", "proposals", "votes",
    "leaders", "losers", "indices", "sectors", "limits", "flows",
    "summary", "quarters", "years", "ratios"             // of research papers: ArticleResearchExhibits.cpp
};

void nameIsNotInArticleNames();                          // there is no such function: the compiler says so where a name is wrong

constexpr std::string_view checkName (std::string_view name, std::span<const std::string_view> names)
{
    if (std::ranges::find (names, name) == names.end())
        nameIsNotInArticleNames();
    return name;
}

template <const auto& names> struct CheckedName
{
    consteval CheckedName (const char* text) : name (checkName (text, names)) {}
    bool operator== (const CheckedName&) const = default;
    std::string_view name;
};
using Mark = CheckedName<markNames>;
using Word = CheckedName<wordNames>;
using ExhibitName = CheckedName<exhibitNames>;
} // namespace market
