// Charts of lessons and introductions: a share's bars and minutes, how industries took turns, and what examples of choosing give.
#include <algorithm>
#include <array>
#include <limits>
#include <ranges>

#include "market/ChartRecords.h"
#include "market/Northbound.h"
#include "market/ShareFigures.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
using market::Exchange;

static json::Object codeAndName (const v1::ObjInfo& info) { return { { "code", info.code }, { "name", info.name } }; }

// Adds the figure of one day to the record of that day's bar. If `list` has no figure of the day, the record gets no member `name`.
template <typename Entry, typename Figure>
static void addFigureOfDay (json::Object& record, const char* name, const std::vector<Entry>& list, int64_t day, Figure Entry::*figure)
{
    const auto found = std::ranges::lower_bound (list, day, {}, &Entry::day);
    if (found != list.end() && found->day == day)
        record.add (name, (*found).*figure);
}

// Adds how much money orders of each size brought into a share on a day, less what they took out. Some bars don't have these sums.
static void addMoneyFlows (json::Object& record, const v1::HisQuote& bar)
{
    if (! market::hasFlows (bar))
        return;
    record.add ("superLarge", bar.superLargeIn - bar.superLargeOut).add ("large", bar.largeIn - bar.largeOut);
    record.add ("medium", bar.mediumIn - bar.mediumOut).add ("small", bar.smallIn - bar.smallOut);
}

// Writes a share's day bars with the figures that indicators show below the chart. `newestDays` is how many days back from now these figures go.
static json::Array barsWithFigures (const Exchange& exchange, const v1::ObjInfo& info, const std::vector<v1::HisQuote>& bars, int newestDays)
{
    const auto& figures = exchange.figures();
    const auto* industry = exchange.industryOf (info.code);
    const auto ratios = figures.priceEarnings (info.code, newestDays);
    const auto industryRatios = industry != nullptr ? figures.medianPriceEarnings (industry->code, newestDays) : std::vector<market::DayFigure>();
    const auto northboundHoldings = figures.northbound (info.code);
    const auto marginTrading = figures.marginTrading (info.code, newestDays);
    json::Array records;
    for (const auto& bar : bars)
    {
        auto record = dayRecord (bar, info);
        addMoneyFlows (record, bar);
        addFigureOfDay (record, "pe", ratios, bar.time, &market::DayFigure::value);
        addFigureOfDay (record, "industryPe", industryRatios, bar.time, &market::DayFigure::value);
        addFigureOfDay (record, "held", northboundHoldings, bar.time, &market::DayHolding::shares);
        addFigureOfDay (record, "margin", marginTrading, bar.time, &market::DayMargin::netBuying);
        addFigureOfDay (record, "balance", marginTrading, bar.time, &market::DayMargin::balance);
        records.add (record);
    }
    return records;
}

// A share's code, name and day bars: `barsUntilDay` bars up to `day`, and those of the `daysAfter` trading days after it.
json::Value makeBars (Library& library, const std::string& code, int64_t day, int daysAfter, int barsUntilDay)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    const int dayNumber = market::tradingDayNumber (day), lastShownDayNumber = dayNumber + daysAfter;
    const int daysSince = market::tradingDayNumber (exchange.now()) - dayNumber;
    const int newestDays = barsUntilDay + daysSince;
    auto bars = exchange.dayBars (info->code, static_cast<size_t> (newestDays), exchange.now(), market::Adjustment::forward);
    std::erase_if (bars, [&] (const v1::HisQuote& bar) { return market::tradingDayNumber (bar.time) > lastShownDayNumber; });
    return codeAndName (*info).add ("bars", barsWithFigures (exchange, *info, bars, newestDays));
}

// What a company earned in each year, and at the end what research houses expect for the year after them.
static json::Array yearsOf (const market::ShareFigures& figures, const std::string& code)
{
    json::Array years;
    const auto addYear = [&] (int year, const market::YearFigures& results, bool isExpected)
    {
        years.add (json::Object { { "year", year }, { "income", results.income }, { "profit", results.profit }, { "expected", isExpected } });
    };
    for (const auto& results : figures.yearlyResults (code))
        addYear (market::yearOf (results.year), results, false);         // `year` is a date: the last day of that year
    const auto forecast = figures.forecasts (code).back();
    const int expectedYear = market::yearOf (forecast.year) + 1;         // a forecast has the date of the results before it
    addYear (expectedYear, forecast, true);
    return years;
}

// Whether a company has all figures that the lessons on indicators show: northbound holdings, margin trading, forecasts and a profit.
static bool hasAllFigures (const market::ShareFigures& figures, const v1::Dyna& quote)
{
    constexpr int latestDays = 5;
    const bool isProfitable = quote.pe > 0;
    return ! figures.northbound (quote.code).empty() && ! figures.marginTrading (quote.code, latestDays).empty()
        && ! figures.forecasts (quote.code).empty() && isProfitable;
}

// The newest hour bars of a share before `end`, as the charts of lessons take them.
static json::Array hourRecords (const Exchange& exchange, const std::string& code, int64_t end)
{
    constexpr int hourPeriod = 4, shownHours = 80;
    json::Array hours;
    for (const auto& bar : exchange.bars (code, hourPeriod, shownHours, end, market::Adjustment::forward))
    {
        const auto time = market::timeText (bar.time).substr (5, 11);    // "05-10 10:30"
        hours.add (json::Object { { "time", time }, { "open", bar.open }, { "high", bar.high }, { "low", bar.low }, { "close", bar.close } });
    }
    return hours;
}

// Chooses the share that lessons on indicators take as their example: the most traded one of those that have all figures for them. The answer has its
// bars by day and by hour, the days on which executives, trading seats or the main force bought it, and what the company earned in each year.
json::Value makeExampleShare (Library& library)
{
    constexpr int shownDaysOfBuyers = 60;
    const auto& exchange = library.exchange;
    const auto& figures = exchange.figures();
    const auto day = lastClosedDay (exchange), endOfDay = day + market::secondsPerDay;
    auto quotes = exchange.quotesOn (allShareCodes (exchange), day);
    std::ranges::sort (quotes, std::greater(), &v1::Dyna::amount);
    const auto example = std::ranges::find_if (quotes, [&] (const v1::Dyna& quote) { return hasAllFigures (figures, quote); });
    if (example == quotes.end())
        return json::Object();

    const auto hours = hourRecords (exchange, example->code, endOfDay);
    json::Array buyers;
    for (const auto& [buyingDay, bitsOfBuyers] : figures.buyersByDay (example->code, shownDaysOfBuyers))
        buyers.add (json::Object { { "date", market::dateText (buyingDay) }, { "flags", bitsOfBuyers } });
    constexpr int daysAfter = 0, shownDays = 180;
    const auto shareWithDayBars = makeBars (library, example->code, day, daysAfter, shownDays);
    return json::Object { { "share", shareWithDayBars }, { "hours", hours }, { "buyers", buyers },
                          { "years", yearsOf (figures, example->code) } };
}

// Which part of his capital a user was advised to hold in shares on the latest days, and what northbound investors have bought today by each minute.
json::Value makeAdvice (Library& library)
{
    constexpr int shownDays = 60;
    json::Array weights, times, shanghai, shenzhen;
    for (const auto& weight : library.positionAdvice.weights (shownDays))
        weights.add (json::Object { { "date", market::dateText (weight.time) }, { "tenths", weight.tenths } });

    const auto seed = library.settings.market.seed;      // the simulated market is made up from this number
    for (const auto& minute : market::northboundMinutes (library.exchange, seed, market::Channel::shanghai))
    {
        times.add (market::timeText (minute.time).substr (11, 5));       // "10:30"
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
    const auto sharesOfFunds = Pool::find ("gongmu")->items (library);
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
// The largest shares of an industry on one day. One of them, the outsider, moved apart from the others.
struct Group
{
    const v1::stBlock* industry = nullptr;
    std::vector<v1::Dyna> quotes;
    size_t outsider = 0;                                 // its place in `quotes`
    double clearness = -std::numeric_limits<double>::infinity();
};

// How clearly one share moved apart from the others on a day: the distance between its change and the nearest of theirs, less the distance between
// their lowest and highest change. The result is largest where the others moved alike.
double clearnessOf (const std::vector<v1::Dyna>& quotes, size_t outsider)
{
    std::vector<double> otherChanges;
    for (size_t i = 0; i < quotes.size(); ++i)
        if (i != outsider)
            otherChanges.push_back (quotes[i].changePercent);
    const auto [lowest, highest] = std::ranges::minmax (otherChanges);
    const double own = quotes[outsider].changePercent;
    const double distanceFromOthers = std::max (own - highest, lowest - own);
    return distanceFromOthers - (highest - lowest);
}

// Finds the industry in which one of the five largest shares moved apart from the other four most clearly on that day.
Group findClearestGroup (const Exchange& exchange, int64_t day)
{
    constexpr size_t sharesInGroup = 5;
    Group clearest;
    for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
    {
        auto quotes = exchange.quotesOn (industry->members, day);
        std::erase_if (quotes, [] (const v1::Dyna& quote) { return ! (quote.last > 0); });               // suspended
        if (quotes.size() < sharesInGroup)
            continue;
        std::ranges::sort (quotes, std::greater(), &v1::Dyna::circulatingValue);
        quotes.resize (sharesInGroup);
        for (size_t outsider = 0; outsider < sharesInGroup; ++outsider)
        {
            const double clearness = clearnessOf (quotes, outsider);
            if (clearness > clearest.clearness)
                clearest = { industry, quotes, outsider, clearness };
        }
    }
    return clearest;
}
}

// An example for a lesson: five shares of an industry, of which one moved apart from the others on a day. Their closes begin ten trading days before
// that day, and end five days after it.
json::Value makeGroup (Library& library)
{
    constexpr int daysBefore = 10, daysAfter = 5;
    const auto& exchange = library.exchange;
    const auto lastClosed = lastClosedDay (exchange);
    const int lastDayNumber = market::tradingDayNumber (lastClosed), dayNumber = lastDayNumber - daysAfter;
    const auto day = market::midnightOf (dayNumber), end = lastClosed + market::secondsPerDay;
    const auto group = findClearestGroup (exchange, day);
    if (group.industry == nullptr)
        return json::Object();

    json::Array shares, dates;
    for (const auto& quote : group.quotes)
    {
        json::Array closes;
        for (const auto& bar : exchange.dayBars (quote.code, daysBefore + 1 + daysAfter, end, market::Adjustment::forward))
            closes.add (bar.close);
        shares.add (json::Object { { "code", quote.code }, { "name", quote.name }, { "change", quote.changePercent }, { "closes", closes } });
    }
    for (int number = dayNumber - daysBefore; number <= lastDayNumber; ++number)
        dates.add (market::dateText (market::midnightOf (number)));
    return json::Object { { "industry", stockCard (exchange, group.industry->code) }, { "day", market::dateText (day) }, { "odd", group.outsider },
                          { "dates", dates }, { "shares", shares } };
}

// Chooses shares by one condition after another, as a lesson shows it. Each step has its condition and the shares that are left.
std::vector<ScreeningStep> screenShares (const Exchange& exchange, int64_t day)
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

// How many shares are left after each condition, in the lesson on choosing shares.
json::Value makeScreening (Library& library)
{
    const auto day = lastClosedDay (library.exchange);
    json::Array steps;
    for (const auto& step : screenShares (library.exchange, day))
        steps.add (json::Object { { "condition", step.condition }, { "count", step.codes.size() } });
    return json::Object { { "day", market::dateText (day) }, { "steps", steps } };
}

// One minute of a chart, with the money since the opening. `line` is a share's average price, or an index in which all members weigh the same.
static json::Object minuteRecord (const v1::HisQuote& minute, const v1::ObjInfo& info)
{
    return { { "time", market::timeText (minute.time).substr (11, 5) },
             { "price", minute.close },
             { "line", info.isIndex() ? minute.leadingLine : minute.averagePrice },
             { "volume", minute.volume / info.sharesPerLot },
             { "net", market::mainForceNetOf (minute) },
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

// The last closed day of a security by the minute; without a code, that of the most traded share. Shares also have a quote, and bars of earlier days.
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
    constexpr int noDaysAfter = 0;
    const auto shareWithDayBars = makeBars (library, info->code, day, noDaysAfter);
    const auto quote = exchange.quotesOn (std::array { info->code }, day).front();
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
