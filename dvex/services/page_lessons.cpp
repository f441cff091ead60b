// Charts of lessons and introductions: a share's bars and minutes, how industries took turns, and what examples of choosing give.
#include <algorithm>
#include <ranges>

#include "market/ChartRecords.h"
#include "market/Northbound.h"
#include "market/ShareFigures.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
using market::Exchange;

constexpr int noLaterDays = 0;                            // for makeBars: the bars end with the day that is named

static json::Object codeAndName (const v1::ObjInfo& info) { return { { "code", info.code }, { "name", info.name } }; }

//======================================================================================================================
// Adds the figure of one day to the record of that day's bar. If `list` has no figure of the day, the record gets no member `name`.
template <typename Entry, typename Figure>
static void addFigureOfDay (json::Object& record, const char* name, const std::vector<Entry>& list, int64_t time, Figure Entry::*figure)
{
    const int day = market::tradingDayNumber (time);
    const auto found = std::ranges::lower_bound (list, market::midnightOf (day), {}, &Entry::day);
    if (found != list.end() && market::tradingDayNumber (found->day) == day)
        record.add (name, (*found).*figure);
}

// A share's day bars around `day`: up to `after` trading days later, and beginning `before` days earlier. Each has the figures that indicators
// show below the chart.
json::Value makeBars (Library& library, const std::string& code, int64_t day, int after, int before)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    const int lastDay = market::tradingDayNumber (day) + after;          // trading days are numbered
    const int daysSince = market::tradingDayNumber (exchange.now()) - market::tradingDayNumber (day);
    const int count = before + daysSince;

    // Bars are read up to today, so that their prices are adjusted as in today's chart. Those after `lastDay` are left out below.
    const auto end = exchange.now() + market::secondsPerDay;
    const auto bars = exchange.dayBars (info->code, static_cast<size_t> (count), end, market::Adjustment::forward);

    const auto& figures = exchange.figures();
    const auto* industry = exchange.industryOf (info->code);
    const auto ratios = figures.priceEarnings (info->code, count);
    const auto medians = industry != nullptr ? figures.medianPriceEarnings (industry->code, count) : std::vector<market::DayFigure>();
    const auto holdings = figures.northbound (info->code);
    const auto margins = figures.marginTrading (info->code, count);
    json::Array rows;
    for (const auto& bar : bars)
    {
        if (market::tradingDayNumber (bar.time) > lastDay)
            break;
        auto row = dayRecord (bar, *info);
        if (market::hasFlows (bar))
        {
            row.add ("superLarge", bar.superLargeIn - bar.superLargeOut);
            row.add ("large", bar.largeIn - bar.largeOut);
            row.add ("medium", bar.mediumIn - bar.mediumOut);
            row.add ("small", bar.smallIn - bar.smallOut);
        }
        addFigureOfDay (row, "pe", ratios, bar.time, &market::DayFigure::value);
        addFigureOfDay (row, "industryPe", medians, bar.time, &market::DayFigure::value);
        addFigureOfDay (row, "held", holdings, bar.time, &market::DayHolding::shares);
        addFigureOfDay (row, "margin", margins, bar.time, &market::DayMargin::netBuying);
        addFigureOfDay (row, "balance", margins, bar.time, &market::DayMargin::balance);
        rows.add (row);
    }
    return codeAndName (*info).add ("bars", rows);
}

//======================================================================================================================
// What a company earned in former years, and what is expected of the next one.
static json::Array yearsOf (const market::ShareFigures& figures, const std::string& code)
{
    const auto yearRecord = [] (int year, const market::YearFigures& results)
    {
        return json::Object { { "year", year }, { "income", results.income }, { "profit", results.profit } };
    };
    json::Array years;
    for (const auto& results : figures.yearlyResults (code))
        years.add (yearRecord (market::yearOf (results.year), results).add ("expected", false));

    const auto forecast = figures.forecasts (code).back();
    const int expectedYear = market::yearOf (forecast.year) + 1;         // a forecast names the year before, whose results it builds on
    years.add (yearRecord (expectedYear, forecast).add ("expected", true));
    return years;
}

// Whether a share can serve as the example for all indicators: it has northbound holdings, margin trading, a forecast and a profit.
static bool hasAllFigures (const market::ShareFigures& figures, const v1::Dyna& quote)
{
    constexpr int latestDays = 5;
    const auto& code = quote.code;
    return ! figures.northbound (code).empty() && ! figures.marginTrading (code, latestDays).empty() && ! figures.forecasts (code).empty()
        && quote.pe > 0;
}

// The example share of the lessons on indicators, with its days, its hours, who bought it, and its yearly results. It is the share that was
// traded most among those that have all these figures.
json::Value makeHistory (Library& library)
{
    constexpr int daysBefore = 180, hourPeriod = 4, shownHours = 80, daysOfBuyers = 60;
    const auto& exchange = library.exchange;
    const auto& figures = exchange.figures();
    const auto day = lastClosedDay (exchange);
    auto quotes = exchange.quotesOn (allShareCodes (exchange), day);
    std::ranges::sort (quotes, std::greater(), &v1::Dyna::amount);
    const auto busiest = std::ranges::find_if (quotes, [&] (const v1::Dyna& quote) { return hasAllFigures (figures, quote); });
    if (busiest == quotes.end())
        return json::Object();

    json::Array hours, buyers;
    for (const auto& bar : exchange.bars (busiest->code, hourPeriod, shownHours, day + market::secondsPerDay, market::Adjustment::forward))
        hours.add (json::Object { { "time", market::timeText (bar.time).substr (5, 11) }, { "open", bar.open }, { "high", bar.high },
                                  { "low", bar.low }, { "close", bar.close } });
    for (const auto& [buyingDay, kindsOfBuyers] : figures.buyersByDay (busiest->code, daysOfBuyers))        // a bit for each kind
        buyers.add (json::Object { { "date", market::dateText (buyingDay) }, { "flags", kindsOfBuyers } });
    return json::Object { { "share", makeBars (library, busiest->code, day, noLaterDays, daysBefore) }, { "hours", hours }, { "buyers", buyers },
                          { "years", yearsOf (figures, busiest->code) } };
}

// Which part of his capital a user was advised to hold in shares on the latest days, and what northbound investors bought today, minute by
// minute.
json::Value makeAdvice (Library& library)
{
    constexpr int adviceDays = 60;
    const auto minutesOf = [&] (market::Channel channel)
    {
        return market::northboundMinutes (library.exchange, library.settings.market.seed, channel);
    };
    json::Array weights, times, shanghai, shenzhen;
    for (const auto& weight : library.positionAdvice.weights (adviceDays))
        weights.add (json::Object { { "date", market::dateText (weight.time) }, { "tenths", weight.tenths } });
    for (const auto& minute : minutesOf (market::Channel::shanghai))
    {
        times.add (market::timeText (minute.time).substr (11, 5));
        shanghai.add (minute.bought - minute.sold);
    }
    for (const auto& minute : minutesOf (market::Channel::shenzhen))
        shenzhen.add (minute.bought - minute.sold);
    return json::Object { { "weights", weights }, { "times", times }, { "shanghai", shanghai }, { "shenzhen", shenzhen } };
}

// The ten shares of which investment funds hold the largest part.
json::Value makeHoldings (Library& library)
{
    constexpr size_t shown = 10;
    struct Holding { std::string code; double part = 0; };
    std::vector<Holding> holdings;
    const auto items = Pool::find ("gongmu")->items (library);
    for (const auto& item : *items)
        holdings.push_back ({ item.code, std::strtod (json::text (json::parse (item.record.text), "heldRatio").c_str(), nullptr) });
    std::ranges::stable_sort (holdings, std::greater(), &Holding::part);
    json::Array rows;
    for (const auto& [code, part] : holdings | std::views::take (shown))
        rows.add (codeAndName (*library.exchange.find (code)).add ("part", part));
    return json::Object { { "rows", rows } };
}

//======================================================================================================================
namespace
{
// The largest shares of an industry on one day. All but one moved alike.
struct Group
{
    const v1::stBlock* industry = nullptr;
    std::vector<v1::Dyna> quotes;
    size_t outsider = 0;                                 // the place of that one
    double clearness = 0;
};

// How clearly one share moved apart from the others: its distance from the nearest of them, less the distance between these themselves.
// The result is largest where the others moved alike.
double clearnessOf (const std::vector<v1::Dyna>& quotes, size_t outsider)
{
    double lowest = 100, highest = -100;                 // of the others, in percent
    for (size_t i = 0; i < quotes.size(); ++i)
        if (i != outsider)
        {
            lowest = std::min (lowest, quotes[i].changePercent);
            highest = std::max (highest, quotes[i].changePercent);
        }
    const double own = quotes[outsider].changePercent;
    const double distance = std::max (own - highest, lowest - own);
    return distance - (highest - lowest);
}

// Finds an example for a lesson: the industry in which one of the five largest shares went its own way most clearly on that day.
Group clearestGroup (const Exchange& exchange, int64_t day)
{
    constexpr size_t size = 5;
    Group best;
    for (const auto* block : exchange.sectorsOfType (v1::eBlockType::industry))
    {
        auto quotes = exchange.quotesOn (block->members, day);
        std::erase_if (quotes, [&] (const v1::Dyna& quote) { return ! (quote.last > 0); });              // suspended
        std::ranges::sort (quotes, std::greater(), &v1::Dyna::circulatingValue);
        if (quotes.size() < size)
            continue;
        quotes.resize (size);
        for (size_t outsider = 0; outsider < size; ++outsider)
        {
            const double clearness = clearnessOf (quotes, outsider);
            if (best.industry == nullptr || clearness > best.clearness)
                best = { block, quotes, outsider, clearness };
        }
    }
    return best;
}
}

// An example of a share that left the others of its industry, and of what came then: the closes of five shares, from ten trading days before
// that day until five days after it.
json::Value makeGroup (Library& library)
{
    constexpr size_t daysAfter = 5, daysBefore = 10;
    const auto& exchange = library.exchange;
    const auto calendar = exchange.tradingDays();
    const auto newest = std::ranges::upper_bound (calendar, lastClosedDay (exchange)) - 1;
    const auto day = newest - daysAfter;
    const auto end = *newest + market::secondsPerDay;
    const auto group = clearestGroup (exchange, *day);

    json::Array shares, dates;
    for (const auto& quote : group.quotes)
    {
        json::Array closes;
        for (const auto& bar : exchange.dayBars (quote.code, daysBefore + daysAfter + 1, end, market::Adjustment::forward))
            closes.add (bar.close);
        shares.add (json::Object { { "code", quote.code }, { "name", quote.name }, { "change", quote.changePercent }, { "closes", closes } });
    }
    for (auto date = day - daysBefore; date <= newest; ++date)
        dates.add (market::dateText (*date));
    const auto industry = group.industry != nullptr ? json::Value (stockCard (exchange, group.industry->code)) : json::Value();
    return json::Object { { "industry", industry }, { "day", market::dateText (*day) }, { "odd", group.outsider }, { "dates", dates },
                          { "shares", shares } };
}

//======================================================================================================================
// Chooses shares as a lesson shows it: each further condition leaves fewer. A step has its condition and the shares that are left.
std::vector<ScreeningStep> screened (const Exchange& exchange, int64_t day)
{
    struct Condition { const char* text; bool (*holds) (const v1::Dyna& quote); };
    static constexpr Condition conditions[]
    {
        { "当天有成交",  [] (const auto& q) { return q.last > 0; } },
        { "市盈率0到30", [] (const auto& q) { return q.pe > 0 && q.pe < 30; } },
        { "市净率低于3", [] (const auto& q) { return q.pb > 0 && q.pb < 3; } },
        { "市值高于百亿", [] (const auto& q) { return q.totalValue > 1e10; } },
        { "五日涨超5%",  [] (const auto& q) { return q.change5Days > 0.05; } },
    };
    auto quotes = exchange.quotesOn (allShareCodes (exchange), day);
    std::vector<ScreeningStep> steps;
    for (const auto& [text, holds] : conditions)
    {
        std::erase_if (quotes, std::not_fn (holds));
        steps.push_back ({ text, {} });
        for (const auto& quote : quotes)
            steps.back().codes.push_back (quote.code);
    }
    return steps;
}

// How many shares each further condition of the lesson on choosing shares leaves.
json::Value makeScreening (Library& library)
{
    const auto day = lastClosedDay (library.exchange);
    json::Array steps;
    for (const auto& step : screened (library.exchange, day))
        steps.add (json::Object { { "condition", step.condition }, { "count", step.codes.size() } });
    return json::Object { { "day", market::dateText (day) }, { "steps", steps } };
}

//======================================================================================================================
// One minute of a chart. Where a share has its average price, an index has the line that it would take if all its members weighed the same.
static json::Object minuteRecord (const v1::HisQuote& minute, const v1::ObjInfo& info)
{
    return { { "time", market::timeText (minute.time).substr (11, 5) },
             { "price", minute.close },
             { "line", info.isIndex() ? minute.leadingLine : minute.averagePrice },
             { "volume", minute.volume / info.sharesPerLot },
             { "net", market::mainForceNetOf (minute) },         // money since the opening
             { "medium", minute.mediumIn - minute.mediumOut },
             { "small", minute.smallIn - minute.smallOut } };
}

// The quote beside a share's minute chart. Trade is counted in lots.
static json::Object quoteRecord (const v1::Dyna& quote, const v1::ObjInfo& info)
{
    return { { "open", quote.open }, { "high", quote.high }, { "low", quote.low }, { "last", quote.last },
             { "change", quote.changePercent }, { "amplitude", quote.amplitude },
             { "volume", quote.volume / info.sharesPerLot }, { "turnover", quote.turnover }, { "volumeRatio", quote.volumeRatio },
             { "circulatingShares", quote.circulatingShares }, { "pe", quote.pe } };
}

// The share that was traded for the most money on a day.
static std::string mostTraded (const Exchange& exchange, int64_t day)
{
    const auto quotes = exchange.quotesOn (allShareCodes (exchange), day);
    return std::ranges::max_element (quotes, {}, &v1::Dyna::amount)->code;
}

// The last closed day of a security, minute by minute. Without a code it is the share that was traded most.
json::Value makeMinutes (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto day = lastClosedDay (exchange);
    const auto* info = exchange.find (code.empty() ? mostTraded (exchange, day) : code);
    if (info == nullptr)
        return json::Object();

    const auto minutes = exchange.minutes (info->code, day);
    json::Array rows;
    for (const auto& minute : minutes.minutes)
        rows.add (minuteRecord (minute, *info));
    auto answer = codeAndName (*info).add ("day", market::dateText (day)).add ("previousClose", minutes.head.previousClose).add ("minutes", rows);
    if (info->isIndex())
        return answer;
    const auto quote = exchange.quotesOn ({ &info->code, 1 }, day).front();
    return answer.add ("share", makeBars (library, info->code, day, noLaterDays)).add ("quote", quoteRecord (quote, *info));
}

// How much each industry rose or fell on each of the ten latest closed days.
json::Value makeIndustryDays (Library& library)
{
    constexpr size_t shown = 10;
    const auto end = lastClosedDay (library.exchange) + market::secondsPerDay;
    json::Array days, rows;
    const auto industries = library.exchange.sectorsOfType (v1::eBlockType::industry);
    for (const auto* block : industries)
    {
        json::Array changes;
        for (const auto& bar : library.exchange.dayBars (block->code, shown, end))
        {
            changes.add (changeOf (bar));
            if (block == industries.front())             // all have the same days
                days.add (market::dateText (bar.time));
        }
        rows.add (json::Object { { "code", block->code }, { "name", block->name }, { "changes", changes } });
    }
    return json::Object { { "days", days }, { "rows", rows } };
}
}
