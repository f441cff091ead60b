// The names that sentences of articles use: flags say what is so, words stand for figures and names, exhibits are tables and charts.
// A name that isn't here doesn't compile, neither in a sentence nor where its fact is found. To add one, write it below the file that finds it.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

namespace market
{
inline constexpr std::string_view flagNames[] {
    // ArticleReporter.cpp
    "beforeOpening", "atOpening", "duringTrade", "closed", "sectorDuringTrade", "hasTrade", "up", "down", "movedClearly", "movedStrongly",
    "limitUp", "limitDown", "flowWithPrice", "flowAgainstPrice", "highest", "lowest", "atLimitAgain", "streakUp", "streakDown", "longUp",
    "longDown", "moreTrade", "muchMoreTrade", "lessTrade", "amountChanged", "againstMarket", "aheadOfMarket", "behindMarket",
    // ArticleCompany.cpp
    "order", "purchase", "price", "plant", "fine", "drug", "stores", "supply", "sale", "halt", "licence", "placement", "land", "lostOrder",
    "abroad", "jointVenture", "lawsuit", "fleet", "bond", "capital", "badLoans", "credit", "offices", "financeFine", "seatsPublished",
    "institutionsTraded", "incomeUp", "incomeDown", "loses", "turned", "losesLess", "losesMore", "profitUp", "profitDown", "marginUp", "marginDown",
    "companyNews", "results", "asUsual", "northbound", "buying", "selling", "margin", "earns", "beatsIndustry", "lagsIndustry",
    // ArticleEvents.cpp
    "audited", "preview", "dividend", "changeOfControl", "purchaseOfAssets", "awaitsApproval", "halts", "resumes", "planFailed", "swing", "rises",
    "executivesTraded", "buys", "sells", "severalExecutives", "sellsLater", "listing",
    // ArticleFormalities.cpp
    "directorResigns", "meeting", "pledge", "subsidy", "guarantee", "accountingRules", "boardMeeting", "cashInvestment", "registration",
    "saleByShareholder", "patent", "inBlocks", "guaranteed", "buyback",
    // ArticleMarkets.cpp
    "severalLimitUps", "mostRise", "mostFall", "allMoveAlike", "rallies", "slides", "severalRise", "severalFall", "coversAllIndustries",
    "aboutMainIndex", "movedFar", "allUp", "allDown", "twoIndustriesRise", "anyIndustryFalls", "marketDuringTrade", "noon", "anyLimitUps",
    "severalOfOneIndustry", "marketFlows", "aboutInstitutions",
    // ArticleResearch.cpp: research papers, which know none of the flags above. about_: what a paper is about
    "riskWarning", "newReport", "finance", "loses", "turned", "upgraded", "downgraded", "annual", "firstQuarter", "profitsAndLosses", "incomeUp",
    "incomeDown", "profitUp", "profitDown", "growsLittle", "beatsIncome", "lagsIncome", "weakLastQuarter", "marginUp", "marginDown", "grossMarginUp",
    "grossMarginDown", "otherExpenses", "unsteadyProfit", "losesMore", "losesMoreSoFar", "aheadOfPeers", "behindPeers", "peersFall", "suspended",
    "priceUp", "cheaper", "dearer", "muchCheaper", "muchDearer", "lowestPe", "highestPe", "hasForecast", "forecastUp", "forecastDown",
    "forecastTurns", "growsTooSlowly", "growsFastEnough", "forecastRaised", "forecastLowered", "restSteady", "restMayFall", "restMustRise",
    "paysMuch", "order", "abroad", "supply", "lostOrder", "purchase", "placement", "plant", "price", "halt", "lawsuit", "drug", "indebted",
    "littleDebt", "unpaidBillsGrow", "unsoldGoodsGrow", "recommended", "becauseOfGrowth", "becauseOfPrice", "becauseOfReport", "ratedProfitUp",
    "about_noFinancialReport", "about_newRating", "about_fasterGrowth", "about_slowerGrowth", "about_recovery", "about_newFall", "about_profitAlone",
    "about_steadyProfit", "about_fasterQuarter", "about_slowerQuarter", "about_margin", "about_profit", "about_longRise", "about_longFall",
    "about_highestProfit", "about_lowestProfit", "about_turn", "about_quartersSinceTurn", "about_loss", "about_lossOfEquity", "about_lossSoFar",
    "about_peers", "about_bookValue", "about_usualPe", "about_priceRise", "about_priceFall", "about_cheaper", "about_dearer", "about_twiceAsDear",
    "about_lowPe", "about_highPe", "about_forecast", "about_newForecast", "about_progress", "about_dividend", "about_news", "about_growth",
    "about_causes", "about_valuation"
};

inline constexpr std::string_view wordNames[] {
    // ArticleReporter.cpp
    "name", "code", "exchange", "fullDate", "date", "clock", "points", "price", "percent", "move", "shortMove", "amount", "flow", "flowPart",
    "moveOfDayBefore", "move5", "move20", "streak", "streakMove", "daysAtLimit", "moveAtLimit", "timesAverage", "amountMove", "amountPercent",
    "flow5", "index", "indexMove", "excess",
    // ArticleCompany.cpp
    "reason", "seatsNet", "institutionsNet", "year", "shortReport", "reportedPeriod", "income", "incomeMove", "profit", "profitMove",
    "profitPercent", "margin", "formerMargin", "place", "percentage", "shops", "interestRate", "deal", "dealPart", "days", "until", "held",
    "heldBefore", "balance", "balanceMove", "region", "concepts", "industry", "pe", "pb", "medianPe", "turnover", "peers", "risingPeers", "rank",
    "industryMove",
    // ArticleEvents.cpp
    "report", "lastDay", "assets", "equity", "debt", "eps", "roe", "period", "firstDay", "low", "high", "profitBefore", "least", "most",
    "recordDate", "exDate", "payment", "newShares", "paid", "allShares", "paidInAll", "close", "closeDate", "yield", "daysSuspended",
    "mostDaysSuspended", "firstDate", "lastDate", "lastPrice", "numberOfDays", "direction", "deviation", "threshold", "trader", "people", "post",
    "shares", "tradeDate", "planned", "board", "freeShares",
    // ArticleFormalities.cpp; Articles.cpp: number
    "number", "patents", "partForSale", "meeting", "meetingDate", "pledgedPart", "guarantee", "guaranteePart", "subsidy", "subsidyPart",
    "invested", "proposal", "firstMonth", "monthEnd", "lowest", "highest", "boughtBack", "boughtPart", "boughtMoney",
    // ArticleMarkets.cpp
    "members", "rising", "falling", "risersAndFallers", "limitUps", "limitDowns", "today", "average", "averagePercent", "moveOfLargeCompanies",
    "best", "worst", "bestWithPercent", "worstWithPercent", "bestTwo", "worstTwo", "kindOfSector", "sectors", "flowRank", "others", "farthest",
    "bestIndustry", "secondIndustry", "worstIndustry", "limitUpIndustry", "limitUpsOfIndustry", "inflows", "outflows", "sharesPublished",
    "tradedByInstitutions", "mostBought", "mostBoughtMoney", "mostSold", "mostSoldMoney",
    // ArticleResearch.cpp: research papers, which know none of the words above
    "name", "rating", "industry", "whatToWatch", "firstRisk", "secondRisk", "period", "periodWithYear", "periodBefore", "soFar", "soFarWithYear",
    "yearBefore", "income", "incomeMove", "result", "profitMove", "soFarIncome", "soFarIncomeMove", "soFarResult", "soFarMove", "yearIncome",
    "yearIncomeMove", "yearResult", "yearMove", "quarterIncome", "quarterIncomeMove", "quarterResult", "quarterMove", "wholeYear", "profit",
    "soFarProfit", "incomePercent", "profitPercent", "soFarPercent", "moveBefore", "margin", "marginBefore", "shortMargin", "grossMargin",
    "grossMarginBefore", "shortGrossMargin", "inARow", "worstGrowth", "bestGrowth", "soFarProfitBefore", "lossOfFourQuarters", "lossOfEquity",
    "peersWithGrowth", "peersWithProfit", "peersWithReport", "lead", "peersMove", "peersPercent", "priceDate", "pb", "medianPe", "pe", "shortPe",
    "lastPaperDate", "timeSinceLastPaper", "pricePercent", "priceMove", "peGap", "exactPeGap", "lowerDays", "comparedDays", "expectedYear",
    "expectedProfit", "expectedResult", "expectedMove", "expectedPercent", "expectedPe", "shortExpectedPe", "expectedBefore", "revision",
    "earnedPart", "earnedPartBefore", "rest", "restProfit", "restMove", "restPercent", "yield", "shortYield", "dividend", "payout", "newsDate",
    "deal", "dealPart", "year", "percentage", "shortDealPart", "dilution", "dealProfit", "dealPartOfProfit", "headline", "debt", "medianDebt",
    "unpaidMove", "unsoldMove", "ratingText", "basis", "priceText", "roseOrFell", "ratedPercent", "ratedMove", "peBefore", "medianPeBefore"
};

inline constexpr std::string_view exhibitNames[] {
    "line", "peers", "report", "seats",
    "dividend", "swing", "executives", "listing", "pledge", "registration", "cash", "proposals", "votes",
    "leaders", "losers", "indices", "sectors", "limits", "flows",
    "summary", "quarters", "years", "ratios"             // of research papers: ArticleResearchExhibits.cpp
};

// Checks the name of a flag, a word or an exhibit. This runs while the program is compiled, so a wrong name stops the compiler.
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
using Flag = CheckedName<flagNames>;
using Word = CheckedName<wordNames>;
using ExhibitName = CheckedName<exhibitNames>;
} // namespace market
