// Charts of lessons and introductions: a share's bars and minutes, how industries took turns, and what examples of choosing give.
#include <algorithm>
#include <array>
#include <limits>
#include <ranges>

#include "market/ChartRecords.h"
#include "market/Northbound.h"
#include "market/ShareFigures.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
using market::Exchange, market::yearOf, market::yearOfForecast;

static json::Object codeAndName (const v1::ObjInfo& info) { return { { "code", info.code }, { "name", info.name } }; }

// Finds the entry of a day in a list that is sorted by day. Null if there is none.
template <typename Entry> static const Entry* findDay (const std::vector<Entry>& list, int64_t day)
{
    const auto found = std::ranges::lower_bound (list, day, {}, &Entry::day);
    return found != list.end() && found->day == day ? &*found : nullptr;
}

// Adds how much money orders of each size brought into a share on a day, less what they took out. Some bars don't have these sums.
static void addMoneyFlows (json::Object& record, const v1::HisQuote& bar)
{
    if (! market::hasFlows (bar))
        return;
    record.add ("superLarge", bar.superLargeIn - bar.superLargeOut).add ("large", bar.largeIn - bar.largeOut);
    record.add ("medium", bar.mediumIn - bar.mediumOut).add ("small", bar.smallIn - bar.smallOut);
}

// Writes the bars of a share for a web chart, with the figures that indicators show below the prices. A bar holds the
// prices and the trade of one day. The figures are read for the latest `daysToRead` trading days.
static json::Array barsWithFigures (const Exchange& exchange, const v1::ObjInfo& info, const std::vector<v1::HisQuote>& bars, int daysToRead)
{
    // Price-earnings ratios ("pe"): the price as a multiple of the yearly profit, for the company and for its industry.
    const auto& figures = exchange.figures();
    const auto* industry = exchange.industryOf (info.code);
    const auto ratios = figures.priceEarnings (info.code, daysToRead);
    const auto industryRatios = industry != nullptr ? figures.medianPriceEarnings (industry->code, daysToRead) : std::vector<market::DayFigure>();

    // What foreign investors hold ("northbound"), and what investors bought with borrowed money ("margin trading").
    const auto northboundHoldings = figures.northbound (info.code);
    const auto marginTrading = figures.marginTrading (info.code, daysToRead);

    // A figure that isn't known for a day is left out of its record.
    json::Array records;
    for (const auto& bar : bars)
    {
        auto record = dayRecord (bar, info);
        addMoneyFlows (record, bar);
        if (const auto* ratio = findDay (ratios, bar.time))
            record.add ("pe", ratio->value);
        if (const auto* ratio = findDay (industryRatios, bar.time))
            record.add ("industryPe", ratio->value);
        if (const auto* holding = findDay (northboundHoldings, bar.time))
            record.add ("held", holding->shares);
        if (const auto* margin = findDay (marginTrading, bar.time))
            record.add ("margin", margin->netBuying).add ("balance", margin->balance);
        records.add (record);
    }
    return records;
}

// A share's chart around a certain day, for web pages: `barsUntilDay` bars up to `day`, and those of the `daysAfter`
// trading days after it. A bar holds the prices and the trade of one day.
json::Value makeBars (Library& library, const std::string& code, int64_t day, int daysAfter, int barsUntilDay)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    // Days are read back from today, enough of them to reach the first day of the chart.
    const int dayNumber = market::tradingDayNumber (day), today = market::tradingDayNumber (exchange.now());
    const int daysToRead = barsUntilDay + (today - dayNumber);

    // A dividend lowers the price of a share. `forward` lowers the earlier prices, too, so that no fall appears.
    auto bars = exchange.dayBars (info->code, static_cast<size_t> (daysToRead), exchange.now(), market::Adjustment::forward);

    // Drop the bars after the end of the chart.
    const int lastDayNumber = dayNumber + daysAfter;
    std::erase_if (bars, [=] (const v1::HisQuote& bar) { return market::tradingDayNumber (bar.time) > lastDayNumber; });

    // Add figures such as the price-earnings ratio to each bar. Like the bars, these figures are read back from today,
    // so `daysToRead` days reach the first bar of the chart.
    return codeAndName (*info).add ("bars", barsWithFigures (exchange, *info, bars, daysToRead));
}

// For a chart: what a company took in (`income`) and what it kept of that (`profit`) in each of the latest years, and
// at the end what analysts expect by their newest forecast.
static json::Array profitsByYear (const market::ShareFigures& figures, const std::string& code)
{
    json::Array years;
    for (const auto& past : figures.yearlyResults (code))
        years.add (json::Object { { "year", yearOf (past.lastDay) }, { "income", past.income }, { "profit", past.profit }, { "expected", false } });

    // Some companies are followed by no analyst.
    const auto forecasts = figures.forecasts (code);
    if (forecasts.empty())
        return years;

    // The newest forecast is the last one.
    const auto& next = forecasts.back();
    return years.add (json::Object { { "year", yearOfForecast (next) }, { "income", next.income }, { "profit", next.profit }, { "expected", true } });
}

// Whether a company has all figures that the lessons on indicators show: northbound holdings, margin trading, forecasts and a profit.
static bool hasAllFigures (const market::ShareFigures& figures, const v1::Dyna& quote)
{
    constexpr int latestDays = 5;
    const bool isProfitable = quote.pe > 0;
    return ! figures.northbound (quote.code).empty() && ! figures.marginTrading (quote.code, latestDays).empty()
        && ! figures.forecasts (quote.code).empty() && isProfitable;
}

// The prices of a share in the last 80 hours of trade until the end of a day.
static json::Array pricesByHour (const Exchange& exchange, const std::string& code, int64_t lastDay)
{
    constexpr int hourPeriod = 4, shownHours = 80;
    json::Array hours;
    for (const auto& bar : exchange.bars (code, hourPeriod, shownHours, lastDay + market::secondsPerDay, market::Adjustment::forward))
    {
        const auto time = market::timeText (bar.time).substr (5, 11);    // "05-10 10:30"
        hours.add (json::Object { { "time", time }, { "open", bar.open }, { "high", bar.high }, { "low", bar.low }, { "close", bar.close } });
    }
    return hours;
}

// Lessons on web pages explain the figures that one can find on a share. As their example, this finds the share that was
// traded for most money on a day, among those that have all these figures. Empty: no share has them all.
static std::string findExampleShare (const Exchange& exchange, int64_t day)
{
    // `amount` is the money.
    auto quotes = exchange.quotesOn (allShareCodes (exchange), day);
    std::ranges::sort (quotes, std::greater(), &v1::Dyna::amount);
    for (const auto& quote : quotes)
        if (hasAllFigures (exchange.figures(), quote))
            return quote.code;
    return {};
}

// The share that web pages take as their example when they explain charts: its prices by day and by hour, who bought
// it, and what its company earned in each year.
json::Value makeExampleShare (Library& library)
{
    const auto& exchange = library.exchange;
    const auto lastDay = lastClosedDay (exchange);
    const auto code = findExampleShare (exchange, lastDay);
    if (code.empty())
        return json::Object();

    // The chart of daily prices has 180 days up to `lastDay`, and none after it.
    constexpr int daysUntilLastDay = 180, daysAfterLastDay = 0;

    // Each bit of `flags` stands for a kind of investor that bought the share on that day, such as funds.
    constexpr int daysOfBuyers = 60;
    json::Array buyers;
    for (const auto& [midnight, flags] : exchange.figures().buyersByDay (code, daysOfBuyers))
        buyers.add (json::Object { { "date", market::dateText (midnight) }, { "flags", flags } });
    return json::Object { { "share", makeBars (library, code, lastDay, daysAfterLastDay, daysUntilLastDay) },
                          { "hours", pricesByHour (exchange, code, lastDay) },
                          { "buyers", buyers }, { "years", profitsByYear (exchange.figures(), code) } };
}

// For two charts: the part of his capital that a user was advised to hold in shares, and what foreign ("northbound") investors have bought today.
json::Value makeAdvice (Library& library)
{
    constexpr int shownDays = 60;
    json::Array weights, times, shanghai, shenzhen;
    for (const auto& weight : library.positionAdvice.weights (shownDays))
        weights.add (json::Object { { "date", market::dateText (weight.time) }, { "tenths", weight.tenths } });

    const auto seed = library.settings.market.seed;      // the simulated market is made up from this number
    for (const auto& minute : market::northboundMinutes (library.exchange, seed, market::Channel::shanghai))
    {
        times.add (market::clockText (minute.time));     // the same as in Shenzhen
        shanghai.add (minute.bought - minute.sold);
    }
    for (const auto& minute : market::northboundMinutes (library.exchange, seed, market::Channel::shenzhen))
        shenzhen.add (minute.bought - minute.sold);
    return json::Object { { "weights", weights }, { "times", times }, { "shanghai", shanghai }, { "shenzhen", shenzhen } };
}

// The ten shares of which investment funds hold the largest part.
json::Value makeHoldings (Library& library)
{
    constexpr size_t shownShares = 10;
    struct Holding { std::string code; double percent = 0; };
    std::vector<Holding> holdings;
    const auto sharesOfFunds = Pool::find ("gongmu")->items (library);           // "gongmu": investment funds
    for (const auto& share : *sharesOfFunds)
    {
        const auto heldPercent = json::text (json::parse (share.record.text), "heldRatio");
        holdings.push_back ({ share.code, std::strtod (heldPercent.c_str(), nullptr) });
    }
    std::ranges::stable_sort (holdings, std::greater(), &Holding::percent);
    json::Array rows;
    for (const auto& [code, percent] : holdings | std::views::take (shownShares))
        rows.add (codeAndName (*library.exchange.find (code)).add ("part", percent));
    return json::Object { { "rows", rows } };
}

namespace
{
// Some shares of an industry. One of them, the outsider, moved unlike the others.
struct Group
{
    const v1::stBlock* industry = nullptr;
    std::vector<v1::Dyna> quotes;
    size_t outsider = 0;                                 // its place in `quotes`
    double contrast = -std::numeric_limits<double>::infinity();
};

// How clearly one share, the outsider, moved unlike the others on a day. The result is high if its price changed much
// more or much less than all others, while these changed alike. A lesson shows the clearest example.
double contrastWithOthers (const std::vector<v1::Dyna>& quotes, size_t outsider)
{
    std::vector<double> otherChanges;
    for (size_t i = 0; i < quotes.size(); ++i)
        if (i != outsider)
            otherChanges.push_back (quotes[i].changePercent);
    const auto [lowest, highest] = std::ranges::minmax (otherChanges);
    const double ownChange = quotes[outsider].changePercent;

    // How far the outsider is above the highest or below the lowest of the others. Between them, this is negative.
    const double distanceFromOthers = std::max (ownChange - highest, lowest - ownChange);
    const double distanceAmongOthers = highest - lowest;
    return distanceFromOthers - distanceAmongOthers;
}

constexpr size_t sharesInGroup = 5;

// The five largest shares of an industry that were traded on a day, or fewer if there aren't five.
std::vector<v1::Dyna> largestShares (const Exchange& exchange, const v1::stBlock& industry, int64_t day)
{
    auto quotes = exchange.quotesOn (industry.members, day);
    std::erase_if (quotes, [] (const v1::Dyna& quote) { return ! (quote.last > 0); });
    std::ranges::sort (quotes, std::greater(), &v1::Dyna::circulatingValue);
    quotes.resize (std::min (quotes.size(), sharesInGroup));
    return quotes;
}

// Finds the industry in which one of the five largest shares stood out most from the other four on a day.
Group findGroupWithOutsider (const Exchange& exchange, int64_t day)
{
    Group best;
    for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
    {
        const auto quotes = largestShares (exchange, *industry, day);
        if (quotes.size() < sharesInGroup)
            continue;
        for (size_t outsider = 0; outsider < quotes.size(); ++outsider)
        {
            const double contrast = contrastWithOthers (quotes, outsider);
            if (contrast > best.contrast)
                best = { .industry = industry, .quotes = quotes, .outsider = outsider, .contrast = contrast };
        }
    }
    return best;
}
}

static int64_t tradingDayBefore (int64_t day, int count) { return market::midnightOf (market::tradingDayNumber (day) - count); }

// A lesson compares how several shares moved on a certain day. Describes one of the shares: its change on that day,
// from `quote`, and its closing prices for a chart. The chart ends on `lastDay`, some days later.
static json::Object shareWithCloses (const Exchange& exchange, const v1::Dyna& quote, int64_t lastDay, size_t shownDays)
{
    // A dividend lowers the price of a share. `forward` lowers the earlier prices, too, so that no fall appears.
    const auto endOfLastDay = lastDay + market::secondsPerDay;
    const auto bars = exchange.dayBars (quote.code, shownDays, endOfLastDay, market::Adjustment::forward);
    const json::Array closes (bars | std::views::transform (&v1::HisQuote::close));
    return { { "code", quote.code }, { "name", quote.name }, { "change", quote.changePercent }, { "closes", closes } };
}

// An example for a lesson: five shares of an industry, of which one, the outsider, moved unlike the others.
json::Value makeGroup (Library& library)
{
    constexpr int shownDays = 16, daysAfterExample = 5;
    const auto& exchange = library.exchange;
    const auto lastDay = lastClosedDay (exchange), exampleDay = tradingDayBefore (lastDay, daysAfterExample);
    const auto group = findGroupWithOutsider (exchange, exampleDay);
    if (group.industry == nullptr)
        return json::Object();
    json::Array dates, shares;
    for (int daysAgo = shownDays - 1; daysAgo >= 0; --daysAgo)
        dates.add (market::dateText (tradingDayBefore (lastDay, daysAgo)));
    for (const auto& quote : group.quotes)
        shares.add (shareWithCloses (exchange, quote, lastDay, shownDays));
    return json::Object { { "industry", stockCard (exchange, group.industry->code) }, { "day", market::dateText (exampleDay) },
                          { "odd", group.outsider }, { "dates", dates }, { "shares", shares } };
}

// An example of how to search for shares: each condition leaves fewer of them than the one before. Returns these steps,
// each with its condition and the shares that are left.
std::vector<ScreeningStep> screenShares (const Exchange& exchange, int64_t day)
{
    // The share was traded on this day. Its price is less than 30 times the company's yearly profit per share (pe, which
    // is negative after a loss), and less than 3 times the company's own capital per share (pb). All shares together are
    // worth more than 10 billion yuan. The price rose by more than 5% in five days.
    struct Condition { const char* text; bool (*holds) (const v1::Dyna& quote); };
    static constexpr Condition conditions[] {
        { "当天有成交",   [] (const auto& quote) { return quote.last > 0; } },
        { "市盈率0到30",  [] (const auto& quote) { return quote.pe > 0 && quote.pe < 30; } },
        { "市净率低于3",  [] (const auto& quote) { return quote.pb > 0 && quote.pb < 3; } },
        { "市值高于百亿", [] (const auto& quote) { return quote.totalValue > 1e10; } },
        { "五日涨超5%",   [] (const auto& quote) { return quote.change5Days > 0.05; } } };

    auto quotes = exchange.quotesOn (allShareCodes (exchange), day);
    std::vector<ScreeningStep> steps;
    for (const auto& [text, holds] : conditions)
    {
        std::erase_if (quotes, std::not_fn (holds));
        steps.push_back ({ text, codesOf (quotes) });
    }
    return steps;
}

// How many shares are left after each condition, in the lesson on choosing shares.
json::Value makeScreening (Library& library)
{
    const auto day = lastClosedDay (library.exchange);
    json::Array steps;
    for (const auto& step : screenShares (library.exchange, day))
        steps.add (json::Object { { "condition", step.condition }, { "count", step.codes.size() } });
    return json::Object { { "day", market::dateText (day) }, { "steps", steps } };
}

// One minute of a chart that shows a day of a share or an index. The chart has a second line beside the price.
static json::Object minuteRecord (const v1::HisQuote& minute, const v1::ObjInfo& info)
{
    // For a main index: its course if all its companies weighed the same. Other indices have no such line. For a share:
    // its average price since the opening.
    const double secondLine = info.isIndex() ? minute.leadingLine : minute.averagePrice;

    // Charts count the traded shares in lots, which are packets of shares.
    const auto lots = minute.volume / info.sharesPerLot;

    // How much money large, medium and small orders have brought in since the opening, less what they took out.
    const double netOfLarge = market::mainForceNetOf (minute);
    const double netOfMedium = minute.mediumIn - minute.mediumOut, netOfSmall = minute.smallIn - minute.smallOut;
    return { { "time", market::clockText (minute.time) }, { "price", minute.close }, { "line", secondLine }, { "volume", lots },
             { "net", netOfLarge }, { "medium", netOfMedium }, { "small", netOfSmall } };
}

// The quote beside a share's minute chart. Trade is counted in lots.
static json::Object quoteRecord (const v1::Dyna& quote, const v1::ObjInfo& info)
{
    return { { "open", quote.open }, { "high", quote.high }, { "low", quote.low }, { "last", quote.last }, { "change", quote.changePercent },
             { "amplitude", quote.amplitude }, { "volume", quote.volume / info.sharesPerLot }, { "turnover", quote.turnover },
             { "volumeRatio", quote.volumeRatio }, { "circulatingShares", quote.circulatingShares }, { "pe", quote.pe } };
}

static std::string mostTraded (const Exchange& exchange, int64_t day)
{
    const auto quotes = exchange.quotesOn (allShareCodes (exchange), day);
    return std::ranges::max_element (quotes, {}, &v1::Dyna::amount)->code;
}

// For lessons: the prices of a share or an index in each minute of the latest day that is over. Without a `code`, it is
// the share that was traded most on that day.
json::Value makeMinutes (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto day = lastClosedDay (exchange);
    const auto* info = exchange.find (code.empty() ? mostTraded (exchange, day) : code);
    if (info == nullptr)
        return json::Object();

    const auto chart = exchange.minutes (info->code, day);
    const json::Array minutes (chart.minutes | std::views::transform ([&] (const auto& minute) { return minuteRecord (minute, *info); }));
    auto answer = codeAndName (*info);
    answer.add ("day", market::dateText (day)).add ("previousClose", chart.head.previousClose).add ("minutes", minutes);
    if (info->isIndex())
        return answer;

    // Of a share, lessons also show the figures of that day, and a chart of the 60 days up to it.
    constexpr int daysAfter = 0, barsUntilDay = 60;
    const auto quote = exchange.quotesOn (std::array { info->code }, day).front();
    const auto shareWithDayBars = makeBars (library, info->code, day, daysAfter, barsUntilDay);
    return answer.add ("share", shareWithDayBars).add ("quote", quoteRecord (quote, *info));
}

// How much each industry rose or fell on each of the ten latest closed days.
json::Value makeIndustryDays (Library& library)
{
    constexpr size_t shownDays = 10;
    const auto& exchange = library.exchange;
    const auto endOfLastDay = lastClosedDay (exchange) + market::secondsPerDay;
    const auto industries = exchange.sectorsOfType (v1::eBlockType::industry);
    json::Array dates, rows;
    for (const auto* industry : industries)
    {
        json::Array changes;
        for (const auto& bar : exchange.dayBars (industry->code, shownDays, endOfLastDay))
        {
            changes.add (changeOf (bar));
            if (industry == industries.front())          // the dates are the same for all industries
                dates.add (market::dateText (bar.time));
        }
        rows.add (json::Object { { "code", industry->code }, { "name", industry->name }, { "changes", changes } });
    }
    return json::Object { { "days", dates }, { "rows", rows } };
}
}
