// The names that sentences of articles use: marks say what is so, words stand for figures and names, exhibits are tables and charts.
// A name that isn't here doesn't compile, neither in a sentence nor where its fact is found. To add one, write it below the file that finds it.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

namespace market
{
inline constexpr std::string_view markNames[] {
    // ArticleReporter.cpp
    "beforeOpening", "atOpening", "duringTrade", "closed", "sectorDuringTrade", "hasTrade", "up", "down", "movedClearly", "movedStrongly",
    "limitUp", "limitDown", "flowWithPrice", "flowAgainstPrice", "highest", "lowest", "atLimitAgain", "streakUp", "streakDown", "longUp",
    "longDown", "moreTrade", "muchMoreTrade", "lessTrade", "amountChanged", "againstMarket", "aheadOfMarket", "behindMarket",
    // ArticleCompany.cpp
    "order", "purchase", "price", "plant", "fine", "drug", "stores", "supply", "sale", "halt", "licence", "placement", "land", "lostOrder",
    "abroad", "jointVenture", "lawsuit", "fleet", "bond", "capital", "badLoans", "credit", "offices", "financeFine", "seatsPublished",
    "institutions", "incomeUp", "incomeDown", "loses", "turned", "losesLess", "losesMore", "profitUp", "profitDown", "marginUp", "marginDown",
    "companyNews", "results", "asUsual", "northbound", "buying", "selling", "margin", "earns", "beatsIndustry", "lagsIndustry",
    // ArticleEvents.cpp
    "audited", "preview", "dividend", "changeOfControl", "purchaseOfAssets", "awaitsApproval", "halts", "resumes", "planFailed", "swing", "rises",
    "executivesTraded", "buys", "sells", "severalExecutives", "sellsLater", "listing",
    // ArticleFormalities.cpp
    "directorResigns", "meeting", "pledge", "subsidy", "guarantee", "accountingRules", "boardMeeting", "cashInvestment", "registration",
    "saleByShareholder", "patent", "inBlocks", "guaranteed", "buyback",
    // ArticleMarkets.cpp
    "severalLimitUps", "mostRise", "mostFall", "allMoveAlike", "rallies", "slides", "severalRise", "severalFall", "wholeMarket", "aboutMainIndex",
    "movedFar", "allUp", "allDown", "industriesRise", "industriesFall", "marketDuringTrade", "noon", "anyLimitUps", "severalOfOneIndustry",
    "marketFlows", "marketSeats",
    // ArticleResearch.cpp: research papers, which know none of the marks above. unknown: there is no report yet; fresh: the paper is the
    // first one after a report; up, down: the profit of the latest quarter or year; ahead, behind: beside others of the industry
    "unknown", "fresh", "annual", "firstQuarter", "finance", "st", "up", "down", "little", "incomeUp", "incomeDown", "beatsIncome", "lagsIncome",
    "marginUp", "marginDown", "grossUp", "grossDown", "unsteady", "fading", "loses", "losesMore", "moreSoFar", "ahead", "behind", "peersFall",
    // From a profit to a loss, or back; mixed: there are both in the last four quarters; grossSteady: neither sales nor the gross margin explain it
    "turned", "mixed", "grossSteady",
    // The price beside earnings: that of others, and the share's own of a year
    "cheap", "dear", "below", "above", "lowest", "highest", "suspended", "sinceUp", "pays",
    // What is expected of the year, and of the rest of it; turns: from a profit to a loss, or back; stretched, covered: too little for the
    // price, enough for it
    "expected", "grows", "shrinks", "turns", "stretched", "covered", "raised", "lowered", "same", "easy", "hard", "indebted", "solid", "owed",
    "stored", "liked", "upgraded", "downgraded", "byGrowth", "byPrice", "byLatest", "ratedUp",
    // The trade, for its risks
    "bank", "broker", "insurer", "lender", "chips", "software", "hardware", "telecom", "media", "drugs", "devices", "pharmacy", "liquor", "food",
    "household", "retail", "farming", "materials", "metals", "fuel", "power", "newEnergy", "machinery", "cars", "building", "property",
    "transport",
    // What the paper is about; open: something can be added to that in the headline
    "about_faster", "about_slower", "about_recovers", "about_turnsDown", "about_rises", "about_falls", "about_highest", "about_lowest",
    "about_apart", "about_even", "about_latestFaster", "about_latestSlower", "about_margins", "about_peers", "about_plain", "about_turned",
    "about_again", "about_loss", "about_equity", "about_lossSoFar", "about_book", "about_rated", "about_cheaper", "about_dearer",
    "about_farDearer", "about_low", "about_high", "about_like", "about_sinceUp", "about_sinceDown", "about_outlook", "about_revised",
    "about_progress", "about_pays", "about_news", "open", "news_order", "news_abroad", "news_supply", "news_lostOrder", "news_purchase",
    "news_placement", "news_plant", "news_price", "news_halt", "news_lawsuit", "news_drug"
};

inline constexpr std::string_view wordNames[] {
    // ArticleReporter.cpp
    "name", "code", "exchange", "fullDate", "date", "clock", "points", "price", "percent", "move", "shortMove", "amount", "flow", "flowPart",
    "moveOfDayBefore", "move5", "move20", "streak", "streakMove", "daysAtLimit", "moveAtLimit", "timesAverage", "amountMove", "amountPercent",
    "flow5", "index", "indexMove", "excess",
    // ArticleCompany.cpp
    "reason", "seatsNet", "institutions", "year", "shortReport", "reportedPeriod", "income", "incomeMove", "profit", "profitMove",
    "profitPercent", "margin", "formerMargin", "place", "percentage", "shops", "interestRate", "deal", "dealPart", "days", "until", "held",
    "heldBefore", "balance", "balanceMove", "region", "concepts", "industry", "pe", "pb", "medianPe", "turnover", "peers", "risingPeers", "rank",
    "industryMove",
    // ArticleEvents.cpp
    "report", "lastDay", "assets", "equity", "debt", "eps", "roe", "period", "startYear", "low", "high", "profitBefore", "least", "most",
    "recordDate", "exDate", "payment", "newShares", "paid", "allShares", "paidInAll", "close", "closeDate", "yield", "daysSuspended",
    "mostDaysSuspended", "firstDate", "lastDate", "lastPrice", "numberOfDays", "direction", "deviation", "threshold", "trader", "people", "post",
    "shares", "tradeDate", "planned", "board", "freeShares",
    // ArticleFormalities.cpp; Articles.cpp: number
    "number", "patents", "partForSale", "meeting", "meetingDate", "pledgedPart", "guarantee", "guaranteePart", "subsidy", "subsidyPart",
    "invested", "proposal", "firstMonth", "monthEnd", "lowest", "highest", "boughtBack", "boughtPart", "boughtMoney",
    // ArticleMarkets.cpp
    "members", "rising", "falling", "risersAndFallers", "limitUps", "limitDowns", "today", "average", "averagePercent", "moveOfLargeCompanies",
    "best", "worst", "bestWithPercent", "worstWithPercent", "bestTwo", "worstTwo", "kindOfSector", "sectors", "flowRank", "others", "farthest",
    "bestIndustry", "secondIndustry", "worstIndustry", "limitUpIndustry", "limitUpsOfIndustry", "inflows", "outflows", "sharesWithSeats",
    "tradedByInstitutions", "mostBought", "mostBoughtMoney", "mostSold", "mostSoldMoney",
    // ArticleResearch.cpp: research papers, which know none of the words above. period: the latest quarter or year; soFar: the year up to
    // its end; last: the last whole year; short: for headlines; sum: of a profit or a loss
    "name", "trade", "thesis", "watched", "period", "periodFull", "formerPeriod", "yearAgo", "lastYear", "run", "result", "income", "incomeMove",
    "incomePercent", "move", "percent", "formerMove", "earned", "soFar", "soFarFull", "soFarIncome", "soFarIncomeMove", "soFarResult",
    "soFarMove", "soFarPercent", "soFarLoss", "lastIncome", "lastIncomeMove", "lastResult", "lastMove", "quarterIncome", "quarterIncomeMove",
    "quarterResult", "quarterMove", "margin", "formerMargin", "shortMargin", "grossMargin", "formerGrossMargin", "shortGross", "worstGrowth",
    "bestGrowth", "lossMove", "lossPart", "yearLoss", "sum", "soFarSum", "formerSum", "peers", "earningPeers", "published", "peersMove",
    "peersPercent", "ahead", "lastDate", "pb", "pe", "shortPe", "medianPe", "gap", "exactGap", "lower", "ratioDays", "formerDate", "since",
    "sinceMove", "span", "expectedYear", "expectedProfit", "expectedResult", "expectedMove", "expectedPercent", "expectedPe", "shortExpectedPe",
    "formerExpected", "revision", "progress", "formerProgress", "rest", "restProfit", "restMove", "restPercent", "yield", "shortYield", "cash",
    "payout", "debt", "medianDebt", "owedMove", "storedMove", "newsDate", "newsDeal", "newsPart", "newsShortPart", "newsYear", "newsPercentage",
    "newsProfit", "newsOfProfit", "dilution", "rating", "ratingText", "basis", "priceText", "growthTurn", "ratedPercent", "growthMove",
    "formerPe", "formerMedian"
};

inline constexpr std::string_view exhibitNames[] {
    "line", "peers", "report", "seats",
    "dividend", "swing", "executives", "listing", "pledge", "registration", "cash", "proposals", "votes",
    "leaders", "losers", "indices", "sectors", "limits", "flows",
    "summary", "quarters", "years", "ratios"             // of research papers: ArticleResearchExhibits.cpp
};

// Checks the name of a mark, a word or an exhibit. This runs while the program is compiled, so a wrong name stops the compiler.
constexpr std::string_view checkName (std::string_view name, std::span<const std::string_view> names)
{
    if (std::ranges::find (names, name) == names.end())
        throw "This name isn't in ArticleNames.h";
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
