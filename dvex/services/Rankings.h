// What the rankings of the web pages are made with. page_rankings.cpp names them all.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <ranges>
#include <span>

#include "market/NumberText.h"
#include "services/PageFigures.h"

namespace service
{
using market::codesOf, market::dayText, market::moneyText, market::percentText;
using Kind = FigureTable::Kind;
using Background = std::vector<FigureTable>;             // of one share, beside the table

constexpr size_t maxTableRows = 100;
constexpr int daysOfBackground = 250;

FigureTable::Row rowOf (const market::Exchange& exchange, const std::string& code, std::vector<json::Value> cells, std::string reason = {});
inline FigureTable::Row plainRow (std::vector<json::Value> cells) { return { {}, {}, {}, std::move (cells) }; }         // belongs to no security
// The cell for a figure. It is null if the figure isn't known. A figure that isn't finite stands for an unknown one.
inline json::Value orNull (double value) { return std::isfinite (value) ? json::Value (value) : json::null(); }
inline json::Value valueIf (bool isKnown, double value) { return isKnown ? orNull (value) : json::null(); }

// How often each name occurs in a list, the most frequent name first.
template <typename Each, typename NameOf> std::vector<std::pair<std::string, int>> namesByFrequency (const std::vector<Each>& list, NameOf nameOf)
{
    std::map<std::string, int> counts;
    for (const auto& each : list)
        ++counts[std::invoke (nameOf, each)];
    std::vector<std::pair<std::string, int>> mostFrequentFirst (counts.begin(), counts.end());
    std::ranges::stable_sort (mostFrequentFirst, std::greater(), &std::pair<std::string, int>::second);
    return mostFrequentFirst;
}

// "，列出成交额最大的100只" where there are more rows than a table has. The measure word says what the rows are: 只 stands for shares.
std::string noteIfTooMany (size_t count, const std::string& order, const char* measureWord = "只");

FigureTable::Fact shareFact (const market::Exchange& exchange, const char* title, const std::string& code, const std::string& note);

int newestTradedDay (const market::Exchange& exchange);                  // its number
std::string nameOfLatestDay (const market::Exchange& exchange);         // "今日", or "5月10日" on a Saturday, when prices are those of Friday
int64_t tradingDaysAgo (const market::Exchange& exchange, int days);     // midnight of that trading day

std::vector<double> changesOn (const market::Exchange& exchange, std::span<const std::string> codes, int day);

// How the price of a share changed after a day (its midnight), in percent; NaN: that day hasn't come yet. It knows the latest `days` trading days.
class PriceHistory
{
public:
    PriceHistory (const market::Exchange& exchange, const std::string& code, int days = daysOfBackground);
    double changeOnNextDay (int64_t day) const { return change (day, 1); }
    double changeWithin5Days (int64_t day) const { return change (day, 5); }
    double changeSince (int64_t time) const;             // from the first close after that time; NaN also without trade since then

private:
    double change (int64_t day, size_t later) const;
    std::vector<v1::HisQuote> bars;
};

// Pictures above a table.
json::Value pictureOfMoves (const std::string& title, const std::vector<double>& changes);           // NaN are left out; none: no picture
struct DayMoney { int64_t day = 0; double bought = 0, sold = 0; };
json::Value pictureOfDays (const std::string& title, const std::vector<DayMoney>& days);
struct NamedMoney { std::string code, name; double money = 0; };
json::Value pictureOfMoney (const std::string& title, const std::vector<NamedMoney>& list);          // came or went; code: may be empty
json::Value pictureOfIndustries (const market::Exchange& exchange, const std::string& title, const std::vector<std::string>& codes);

// By kind, as web_pages.tsv has it.
using MakeRanking = void (Library& library, const std::string& kind, FigureTable& table);
using MakeBackground = Background (Library& library, const std::string& code);

MakeRanking rankUnusualTrade, rankTraders, rankByInstitutions, rankBreakouts, rankLimitUps, rankExecutives, rankVisits;
MakeRanking rankForecasts, rankCheapShares, rankReports, listPicks, rankSectors, rankHotspots;
MakeBackground backgroundOfSeats, backgroundOfLimitUps, backgroundOfExecutives, backgroundOfVisits, backgroundOfResults, backgroundOfReports;
}
