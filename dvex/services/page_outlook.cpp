// 专家分析: what there is to know about the security on the chart beside it now, in the order of weight.
#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>

#include "market/Averages.h"
#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "services/Diagnosis.h"
#include "services/PageFigures.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::averageClose, market::Exchange, market::fixedText, market::moveText;
namespace fieldIds = market::fieldIds;
using Bars = std::span<const v1::HisQuote>;

constexpr size_t daysPerWeek = 5, daysPerMonth = 20, daysPerQuarter = 60;               // of trade

// The change of the price in the last `days` trading days, in percent. It is unknown for a security that is newer.
double changeSince (Bars bars, size_t days)
{
    return bars.size() > days ? 100 * (bars.back().close / bars[bars.size() - 1 - days].close - 1) : dvex::unknown;
}

// Whether the price stood above its average of 20 days, or at it, this number of days ago.
bool wasAboveAverage (Bars bars, size_t daysAgo)
{
    const auto barsUntilThen = bars.first (bars.size() - daysAgo);
    return barsUntilThen.back().close >= averageClose (barsUntilThen, daysPerMonth);
}

// Tells users whether a price stands above (上方) or below (下方) its average of 20 days (20日均线), and for how many days
// it has done so. `bars` has one entry for each trading day, and always more than 20.
std::string sideText (Bars bars, const std::string& nameOfLastDay)
{
    // The oldest 20 days (`daysPerMonth`) only serve to form the average.
    const size_t comparedDays = bars.size() - daysPerMonth;

    // Go back day by day until the price stood on the other side of the average.
    const bool isAbove = wasAboveAverage (bars, 0);
    size_t days = 1;
    while (days < comparedDays && wasAboveAverage (bars, days) == isAbove)
        ++days;
    const std::string side = isAbove ? "在20日均线上方" : "在20日均线下方";

    // The price was on this side on all compared days: "for more than ... days".
    if (days == comparedDays)
        return side + "已超过" + std::to_string (days) + "天。";

    // "It has only just risen above the average today", or "fallen below".
    if (days == 1)
        return side + "，" + nameOfLastDay + "刚" + (isAbove ? "站上。" : "跌破。");

    // "This is day 3", for instance.
    return side + "，第" + std::to_string (days) + "天。";
}

// Tells users how a price moved in 5 and in 20 trading days, and for how long it has been above or below its average.
// `bars` has one entry for each day. `dayName` is what texts call the latest day, such as "今日" (today).
std::string trendText (Bars bars, const v1::Dyna& quote, const std::string& dayName)
{
    // "Listed for only ... trading days: there is no trend yet."
    if (bars.size() <= daysPerMonth)
        return "上市仅" + std::to_string (bars.size()) + "个交易日，走势尚未形成。";

    // `quote` only has the change in 5 days, so the change in 20 days is computed from the bars.
    const double change20Days = changeSince (bars, daysPerMonth);

    // `quote` has the change in 5 days as a fraction, but only if there was trade today.
    const bool isTradedToday = quote.last > 0;
    const double change5Days = isTradedToday ? 100 * quote.change5Days : changeSince (bars, daysPerWeek);

    // Without trade today, the latest price is from an earlier day, and the text names no day.
    const auto sideOfAverage = sideText (bars, isTradedToday ? dayName : "");
    return "5日" + moveText (change5Days) + "，20日" + moveText (change20Days) + "。" + sideOfAverage;
}

struct Level { const char* meaning; double price; };

// Prices at which a rise or a fall often stops: the averages (均线), highs (最高) and lows (最低) of the latest 20 and 60
// trading days, which are a month and a quarter. `bars` has one entry for each trading day.
std::vector<Level> levelsOf (Bars bars)
{
    // A security with 20 days or fewer is too new for such prices.
    if (bars.size() <= daysPerMonth)
        return {};

    // The latest day is left out of highs and lows, so that its price can be above or below all of them.
    const auto daysBefore = bars.first (bars.size() - 1);
    const auto month = daysBefore.last (daysPerMonth);

    // If a security is newer than a quarter, the highs and lows of the quarter are those of all its days.
    const auto quarter = daysBefore.last (std::min (daysPerQuarter, daysBefore.size()));
    const auto highest = [] (Bars days) { return std::ranges::max (days, {}, &v1::HisQuote::high).high; };
    const auto lowest = [] (Bars days) { return std::ranges::min (days, {}, &v1::HisQuote::low).low; };

    // The average of 60 days is unknown if there are fewer days. The latest day counts in averages.
    const double averageOfQuarter = bars.size() < daysPerQuarter ? dvex::unknown : averageClose (bars, daysPerQuarter);
    return { { "20日均线", averageClose (bars, daysPerMonth) }, { "60日均线", averageOfQuarter },
             { "20日最高", highest (month) }, { "20日最低", lowest (month) }, { "60日最高", highest (quarter) }, { "60日最低", lowest (quarter) } };
}

// A price at which a rise or a fall may stop, and how far it is from the present one. The note tells what that price means, or why there is none.
json::Value levelRecord (const char* name, const Level* level, const char* noteWithoutLevel, double price, int decimals)
{
    if (level == nullptr)
        return json::Object { { "name", name }, { "note", noteWithoutLevel } };
    return json::Object { { "name", name }, { "price", level->price }, { "text", fixedText (level->price, decimals) }, { "note", level->meaning },
                          { "distance", 100 * (level->price / price - 1) } };
}

// The nearest level above the present price (压力), at which a rise may stop, and the nearest below (支撑), at which a fall may stop.
json::Array nearestTurningPoints (Bars bars, int decimals)
{
    const auto levels = levelsOf (bars);
    if (levels.empty())
        return {};
    const double price = bars.back().close;
    const Level *above = nullptr, *below = nullptr;
    for (const auto& level : levels)
    {
        if (level.price > price && (above == nullptr || level.price < above->price))
            above = &level;
        if (level.price < price && (below == nullptr || level.price > below->price))
            below = &level;
    }
    return json::Array (std::array { levelRecord ("压力", above, "创60日新高", price, decimals),        // note without a level above: "new high of 60 days"
                                     levelRecord ("支撑", below, "创60日新低", price, decimals) });     // note without a level below: "new low of 60 days"
}

bool haveSameSign (double a, double b) { return (a > 0 && b > 0) || (a < 0 && b < 0); }

// For how many days in a row large orders have brought money into a security, or have taken it out.
size_t daysOfSameFlow (Bars bars)
{
    const double latestFlow = market::mainForceNetOf (bars.back());
    size_t days = 0;
    while (days < bars.size() && haveSameSign (latestFlow, market::mainForceNetOf (bars[bars.size() - 1 - days])))
        ++days;
    return days;
}

// How much money large orders brought or took away today and in five days, and for how many days in a row, if these are at least three.
std::string moneyFlowText (Bars bars, bool isTraded, const std::string& today)
{
    if (bars.empty() || ! market::hasFlows (bars.back()))
        return {};
    const double net = market::mainForceNetOf (bars.back()), amount = bars.back().amount;
    double net5Days = 0;
    for (const auto& bar : bars.last (std::min (daysPerWeek, bars.size())))
        net5Days += market::mainForceNetOf (bar);
    const auto daysInRow = daysOfSameFlow (bars);

    std::string text;
    if (isTraded)
        text += today + "主力净" + market::flowText (net) + "，占成交额" + fixedText (100 * std::abs (net) / amount, 1) + "%；";
    text += "5日净" + market::flowText (net5Days) + "。";
    if (daysInRow >= 3)
        text += "已连续" + std::to_string (daysInRow) + "天" + (net > 0 ? "净流入。" : "净流出。");
    return text;
}

// Cards of the shares that rose most today, the strongest first. Suspended shares are left out.
json::Array cardsOfStrongest (const Exchange& exchange, const std::vector<std::string>& codes, size_t count)
{
    const auto changes = exchange.fieldValues (codes, fieldIds::change);
    std::vector<size_t> places;                          // of the shares that were traded
    for (size_t place = 0; place < codes.size(); ++place)
        if (! std::isnan (changes[place]))
            places.push_back (place);
    keepLargest (places, count, [&] (size_t place) { return changes[place]; });
    return json::Array (places | std::views::transform ([&] (size_t place) { return stockCard (exchange, codes[place]); }));
}

// How the industry of a share does today, and which place the share takes in it: the one that rose most has place 1.
json::Value industryToday (const Exchange& exchange, const v1::stBlock& industry, const std::string& code)
{
    // `rising` and `falling` count the shares of the industry that rose or fell. The leaders are those that rose most.
    constexpr size_t shownLeaders = 3;
    const auto quote = exchange.snapshot (industry.code).quote;
    json::Object record { { "code", industry.code }, { "name", industry.name }, { "change", quote.changePercent },
                          { "rising", quote.rising }, { "falling", quote.falling }, { "count", industry.members.size() },
                          { "leaders", cardsOfStrongest (exchange, industry.members, shownLeaders) } };

    // A share without trade today has no change (NaN), and so no place.
    const double ownChange = exchange.fieldValues (std::array { code }, fieldIds::change)[0];
    const bool isTradedToday = ! std::isnan (ownChange);
    if (! isTradedToday)
        return record;
    const auto changes = exchange.fieldValues (industry.members, fieldIds::change);
    const auto countOfStronger = std::ranges::count_if (changes, [&] (double change) { return change > ownChange; });
    const auto countOfTraded = std::ranges::count_if (changes, [] (double change) { return ! std::isnan (change); });
    return record.add ("place", countOfStronger + 1).add ("of", countOfTraded);
}

// The concepts that a share belongs to, those that rose most today first.
json::Array conceptsToday (const Exchange& exchange, const std::string& code)
{
    std::vector<v1::Dyna> quotes;
    for (const auto* sector : exchange.sectorsOf (code))
        if (sector->kind == market::blockKinds::theme)   // a concept, not an industry
            quotes.push_back (exchange.snapshot (sector->code).quote);
    std::ranges::stable_sort (quotes, std::greater(), &v1::Dyna::changePercent);
    return json::Array (quotes | std::views::transform ([] (const v1::Dyna& quote) { return stockCard (quote); }));
}

// "2026年前三季度净利润3.20亿，同比增长12.00%。" After a change between profit and loss, there is no growth in percent.
std::string profitText (const v1::Financial& figures)
{
    const double profit = figures.supplement()->netProfit, growth = figures.profitGrowth;
    const auto period = periodText (figures), money = moneyText (profit);
    const bool hasGrowth = ! std::isnan (growth);
    if (profit > 0 && hasGrowth)
        return period + "净利润" + money + "，" + (growth > 0 ? "同比增长" : "同比下降") + percentText (growth) + "。";
    if (profit > 0)
        return period + "扭亏为盈，净利润" + money + "。";
    if (hasGrowth)
        return period + "亏损" + money + "，" + (growth > 0 ? "同比减亏" : "同比多亏") + percentText (growth) + "。";
    return period + "由盈转亏，亏损" + money + "。";
}

// What a company earned, and how its price compares with that, beside the industry.
std::string resultsText (const Exchange& exchange, const v1::Dyna& quote, const IndustryDiagnosis& industry)
{
    const auto figures = exchange.financial (quote.code);
    if (figures == nullptr)
        return "尚未披露财报。";
    auto text = profitText (*figures);
    if (quote.pe < 0)
        text += "近四个季度合计亏损。";
    const bool hasMedian = industry.medianPriceToProfit > 0;
    const auto medianText = hasMedian ? "，行业中位数" + fixedText (industry.medianPriceToProfit, 2) : "";
    if (quote.pe > 0)
        text += "市盈率" + fixedText (quote.pe, 2) + medianText + "。";
    return text;
}

// Adds the score of a company, if it has one, and its place among the scores of its industry.
void addScore (json::Object& answer, const IndustryDiagnosis& industry, const std::string& code)
{
    const int score = industry.of (code).score;
    const auto isBetter = [score] (const Diagnosis& other) { return other.score > score; };
    if (score >= 0)
        answer.add ("score", score).add ("scorePlace", std::ranges::count_if (industry.members, isBetter) + 1);
}

// Adds what there is to know about a company: its score, its industry, its concepts and its results.
void addCompany (json::Object& answer, Library& library, const v1::Dyna& quote)
{
    const auto& exchange = library.exchange;
    const auto diagnosis = library.diagnoses.diagnoseWithIndustry (quote.code);
    addScore (answer, *diagnosis, quote.code);
    if (const auto* industry = exchange.industryOf (quote.code))
        answer.add ("industry", industryToday (exchange, *industry, quote.code));
    answer.add ("concepts", conceptsToday (exchange, quote.code)).add ("results", resultsText (exchange, quote, *diagnosis));
}

// Adds how the price of a security has moved, at which prices ("levels") it may turn, and how much money large orders
// brought in or took out. If its trade is suspended (停牌), the text tells since when.
void addPriceAndMoney (json::Object& answer, const Exchange& exchange, const v1::ObjInfo& security, const v1::Dyna& quote)
{
    // 60 days, and 20 before them for their averages. `forward` removes the drops in price that dividends cause.
    constexpr size_t days = daysPerQuarter + daysPerMonth;
    const auto bars = exchange.bars (security.code, market::dayPeriod, days, exchange.now(), market::Adjustment::forward);
    const auto dayName = nameOfLatestDay (exchange);
    const bool isTradedToday = quote.last > 0;

    // Each day on which the security was traded has a bar. If the last day that is over has none, the trade is
    // suspended. Today's bar doesn't matter: it may be missing because the exchange hasn't opened yet.
    const bool isSuspended = ! bars.empty() && bars.back().time < lastClosedDay (exchange);

    // "Suspended after May 10. Before that, ..."
    const auto beginning = isSuspended ? dayText (bars.back().time) + "之后停牌。停牌前" : "";
    const auto trend = beginning + trendText (bars, quote, dayName);
    answer.add ("trend", trend).add ("levels", nearestTurningPoints (bars, security.decimals));
    answer.add ("money", isSuspended ? "" : moneyFlowText (bars, isTradedToday, dayName)).add ("today", dayName);
}
}

// Tells the user how a security does now, and what there is to know about its company, or about the shares of a sector.
json::Value makeOutlook (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* security = exchange.find (code);
    if (security == nullptr)
        return json::Object();
    const auto quote = exchange.snapshot (security->code).quote;
    json::Object answer { { "name", security->name } };
    addPriceAndMoney (answer, exchange, *security, quote);
    if (const auto* sector = exchange.findBlock (security->code))
    {
        constexpr size_t shownShares = 8;
        answer.add ("rising", quote.rising).add ("falling", quote.falling).add ("count", sector->members.size());
        answer.add ("leaders", cardsOfStrongest (exchange, sector->members, shownShares));
    }
    else
        addCompany (answer, library, quote);
    return answer;
}
}
