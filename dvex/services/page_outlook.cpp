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

    // The program's lists show the change in 5 days from `quote`, as a fraction. Take the same, so that text and lists
    // agree. Without trade today, `quote` has no change.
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

    // The latest day is left out of highs and lows: a price can only turn at the highs and lows of earlier days.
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

// Writes for a web page at which price (`level`) a rise or a fall may stop, and how far that is from the present price.
// The note tells what the level means, such as the highest price of 20 days, or why there is none.
json::Value levelRecord (const char* name, const Level* level, const char* noteWithoutLevel, double presentPrice, int decimals)
{
    if (level == nullptr)
        return json::Object { { "name", name }, { "note", noteWithoutLevel } };
    const double distanceInPercent = 100 * (level->price / presentPrice - 1);
    return json::Object { { "name", name }, { "price", level->price }, { "text", fixedText (level->price, decimals) }, { "note", level->meaning },
                          { "distance", distanceInPercent } };
}

// Finds the two prices at which the present price may turn: the nearest level above it (压力), where a rise may stop, and
// the nearest below it (支撑), where a fall may stop. Levels are averages, highs and lows of the latest months.
json::Array nearestTurningPoints (Bars bars, int decimals)
{
    const auto levels = levelsOf (bars);
    if (levels.empty())
        return {};

    // An unknown level is NaN: it is neither above nor below the price, and so never chosen.
    const double price = bars.back().close;
    const Level *above = nullptr, *below = nullptr;
    for (const auto& level : levels)
    {
        if (level.price > price && (above == nullptr || level.price < above->price))
            above = &level;
        if (level.price < price && (below == nullptr || level.price > below->price))
            below = &level;
    }

    // Without a level above, the note says "new high of 60 days"; without one below, "new low of 60 days".
    return json::Array (std::array { levelRecord ("压力", above, "创60日新高", price, decimals),
                                     levelRecord ("支撑", below, "创60日新低", price, decimals) });
}

bool haveSameSign (double a, double b) { return (a > 0 && b > 0) || (a < 0 && b < 0); }

// Large orders, those of big investors, bring money into a share if they buy more of it than they sell. Otherwise, they
// take money out. Counts for how many days in a row they have done the same as on the latest day.
size_t daysOfSameFlow (Bars bars)
{
    // Each bar holds the trade of a day, the last one that of the latest day. Go back from there.
    const double latestFlow = market::mainForceNetOf (bars.back());
    size_t days = 0;
    while (days < bars.size() && haveSameSign (latestFlow, market::mainForceNetOf (bars[bars.size() - 1 - days])))
        ++days;
    return days;
}

// Tells users how much money large orders (主力) brought into a security (流入) or took out of it (流出), today and in five
// days. `bars` has one entry for each trading day. `dayName` is what texts call the latest day, such as "今日" (today).
std::string moneyFlowText (Bars bars, bool isTradedToday, const std::string& dayName)
{
    // Of some securities, these sums aren't known.
    if (bars.empty() || ! market::hasFlows (bars.back()))
        return {};

    // Net sums: what came in, less what went out.
    const double net = market::mainForceNetOf (bars.back()), amountOfAllTrade = bars.back().amount;
    double net5Days = 0;
    for (const auto& bar : bars.last (std::min (daysPerWeek, bars.size())))
        net5Days += market::mainForceNetOf (bar);
    const auto daysInRow = daysOfSameFlow (bars);

    // "Today, large orders brought in ..., which is ... percent of all trade; in 5 days, ..."
    std::string text;
    if (isTradedToday)
        text += dayName + "主力净" + market::flowText (net) + "，占成交额" + fixedText (100 * std::abs (net) / amountOfAllTrade, 1) + "%；";
    text += "5日净" + market::flowText (net5Days) + "。";

    // "Money has come in for ... days in a row", or gone out. Fewer than three days aren't worth a word.
    if (daysInRow >= 3)
        text += "已连续" + std::to_string (daysInRow) + "天" + (net > 0 ? "净流入。" : "净流出。");
    return text;
}

// The shares of a list that rose most today, the strongest first. Each becomes a card: its name, price and change for a
// web page.
json::Array cardsOfStrongest (const Exchange& exchange, const std::vector<std::string>& codes, size_t count)
{
    // Leave out shares without trade today: their change is NaN, which can't be sorted.
    const auto changes = exchange.fieldValues (codes, fieldIds::change);
    std::vector<size_t> tradedPlaces;
    for (size_t place = 0; place < codes.size(); ++place)
        if (! std::isnan (changes[place]))
            tradedPlaces.push_back (place);
    keepLargest (tradedPlaces, count, [&] (size_t place) { return changes[place]; });
    return json::Array (tradedPlaces | std::views::transform ([&] (size_t place) { return stockCard (exchange, codes[place]); }));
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

// Lists the concepts that a share belongs to, those that rose most today first. A concept is a group of shares with a
// common theme, such as artificial intelligence.
json::Array conceptsToday (const Exchange& exchange, const std::string& code)
{
    // The sectors of a share are its concepts, its industry and its region.
    std::vector<v1::Dyna> quotes;
    for (const auto* sector : exchange.sectorsOf (code))
        if (sector->kind == market::blockKinds::theme)
            quotes.push_back (exchange.snapshot (sector->code).quote);
    std::ranges::stable_sort (quotes, std::greater(), &v1::Dyna::changePercent);
    return json::Array (quotes | std::views::transform ([] (const v1::Dyna& quote) { return stockCard (quote); }));
}

// Tells in Chinese what a company earned or lost this year so far, and how that compares with the same time of the year
// before. After a change between profit and loss, there is no growth in percent: `profitGrowth` is NaN.
std::string profitText (const v1::Financial& figures)
{
    const double profit = figures.supplement()->netProfit, growth = figures.profitGrowth;
    const auto period = periodText (figures), money = moneyText (profit);
    const bool hasGrowth = ! std::isnan (growth);

    // "In the first three quarters of 2026, a net profit of 320 million, 12.00% more (or less) than a year before."
    if (profit > 0 && hasGrowth)
        return period + "净利润" + money + "，" + (growth > 0 ? "同比增长" : "同比下降") + percentText (growth) + "。";

    // "Back from loss to profit: a net profit of …"
    if (profit > 0)
        return period + "扭亏为盈，净利润" + money + "。";

    // "A loss of …, 12.00% smaller (or larger) than a year before." Here, growth above 0 means a smaller loss.
    if (hasGrowth)
        return period + "亏损" + money + "，" + (growth > 0 ? "同比减亏" : "同比多亏") + percentText (growth) + "。";

    // "From profit to loss: a loss of …"
    return period + "由盈转亏，亏损" + money + "。";
}

// Tells in Chinese what a company earned, and how expensive its share is for that: `pe` is the price divided by the
// profit of the last four quarters. Beside it stands the usual value, the median of the industry.
std::string resultsText (const Exchange& exchange, const v1::Dyna& quote, const IndustryDiagnosis& industry)
{
    // "No report has been published yet."
    const auto figures = exchange.financial (quote.code);
    if (figures == nullptr)
        return "尚未披露财报。";
    auto text = profitText (*figures);

    // "The last four quarters together brought a loss." Then `pe` is negative, and says nothing about the price.
    if (quote.pe < 0)
        text += "近四个季度合计亏损。";

    // "Price-to-profit ratio 12.00, median of the industry 15.00."
    const bool hasMedian = industry.medianPriceToProfit > 0;
    const auto medianText = hasMedian ? "，行业中位数" + fixedText (industry.medianPriceToProfit, 2) : "";
    if (quote.pe > 0)
        text += "市盈率" + fixedText (quote.pe, 2) + medianText + "。";
    return text;
}

// Adds the score of a company, which says how good its share is, and its place among the scores of its industry, from 1
// for the best. A company without a score, for instance a new one, has -1 instead: then nothing is added.
void addScore (json::Object& answer, const IndustryDiagnosis& industry, const std::string& code)
{
    const int score = industry.of (code).score;
    const auto isBetter = [score] (const Diagnosis& other) { return other.score > score; };
    if (score >= 0)
        answer.add ("score", score).add ("scorePlace", std::ranges::count_if (industry.members, isBetter) + 1);
}

// Adds what there is to know about the company behind a share: its score, how its industry does, what it earned, and
// its "concepts", which are themes that join companies of different industries.
void addCompany (json::Object& answer, Library& library, const v1::Dyna& quote)
{
    const auto& exchange = library.exchange;

    // The whole industry is scored, as the answer also tells which place the company takes in it.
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

// For the page beside a chart: how a share, an index or a sector does now. A sector joins the shares of an industry, a
// region or a theme.
json::Value makeOutlook (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* security = exchange.find (code);
    if (security == nullptr)
        return json::Object();
    const auto quote = exchange.snapshot (security->code).quote;
    json::Object answer { { "name", security->name } };
    addPriceAndMoney (answer, exchange, *security, quote);

    // An index or a sector has no company. The page shows how many of its shares rise or fall, and which rose most.
    if (const auto* indexOrSector = exchange.findBlock (security->code))
    {
        constexpr size_t shownShares = 8;
        answer.add ("rising", quote.rising).add ("falling", quote.falling).add ("count", indexOrSector->members.size());
        answer.add ("leaders", cardsOfStrongest (exchange, indexOrSector->members, shownShares));
    }
    else
        addCompany (answer, library, quote);
    return answer;
}
}
