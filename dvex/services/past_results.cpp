// What was picked on which day, and what became of it: feature indicators, kinds of funds, strategies, combinations, the
// northbound choice and the margin pool.
#include <dvex/bxzj.h>
#include <dvex/lrcl.h>
#include <dvex/yjsd.h>

#include <algorithm>
#include <set>

#include "market/Averages.h"
#include "market/Buyers.h"
#include "market/ShareFigures.h"
#include "services/PageFigures.h"
#include "services/Pools.h"

namespace service
{
namespace
{
using market::Buyer;
using market::Exchange;
using market::Signals;
using Picks = std::vector<Signals::Pick>;

constexpr int64_t longestRange = 366 * market::secondsPerDay;
constexpr int quietDaysBeforePick = 10;                  // a share that was picked on one of these days isn't picked anew
constexpr int daysForAllSignals = 5;                     // the signals of a combination lie within so many days
enum { in3Days, in10Days, in20Days };                    // the places in Signals::Outcome

struct Days { int64_t first = 0, last = 0, lastClosed = 0; };    // lastClosed: the latest trading day that is over

struct Question
{
    std::string start {}, end {};
    qzxg::TitleTech sort = qzxg::TitleTech::gain20;
    bool descending = true;
    int page = 1, pageSize = 1;
};

// The trading day that lies `count` trading days before `day`; at the earliest the first one of the calendar.
int64_t tradingDayBefore (const Library& library, int64_t day, int count)
{
    const auto calendar = library.exchange.tradingDays();
    const auto place = std::upper_bound (calendar.begin(), calendar.end(), day) - calendar.begin() - 1;
    return calendar[static_cast<size_t> (std::max<std::ptrdiff_t> (0, place - count))];
}

// The days whose picks a page asks for. If it names none, these are the month up to the last closed day.
Days daysAskedFor (const Library& library, const Question& question)
{
    Days days;
    days.lastClosed = lastClosedDay (library.exchange);
    days.last = question.end.empty() ? days.lastClosed : std::min (days.lastClosed, market::parseTime (question.end));
    days.first = question.start.empty() ? market::monthsBefore (days.last, 1) : market::parseTime (question.start);

    const bool isUnreadable = days.first <= 0 || days.last <= 0;
    if (isUnreadable || days.last - days.first > longestRange)
        days.last = days.first - 1;                      // a range that ends before it begins has no picks
    return days;
}

// A share that was picked shortly before isn't picked anew. To know that, a search begins some days before the first day that is asked for.
int64_t firstDayToSearch (const Library& library, const Days& days) { return tradingDayBefore (library, days.first, quietDaysBeforePick); }

//======================================================================================================================
// Keeps the picks of the days that are asked for, without shares that had been picked shortly before. `picks` are sorted by code and day.
Picks withoutRepetitions (const Library& library, const Picks& picks, const Days& days)
{
    const auto calendar = library.exchange.tradingDays();
    const auto placeOf = [&] (int64_t day) { return std::lower_bound (calendar.begin(), calendar.end(), day) - calendar.begin(); };
    const auto isRepeated = [&] (const Signals::Pick& pick, const Signals::Pick& before)
    {
        return pick.code == before.code && placeOf (pick.day) - placeOf (before.day) <= quietDaysBeforePick;
    };
    Picks newPicks;
    for (size_t i = 0; i < picks.size(); ++i)
        if (picks[i].day >= days.first && (i == 0 || ! isRepeated (picks[i], picks[i - 1])))
            newPicks.push_back (picks[i]);
    return newPicks;
}

using PurchaseCondition = std::function<bool (const market::Purchase&)>;

// The shares that one kind of buyer bought, with the day. Without a condition every purchase counts.
Picks boughtBy (const Library& library, Buyer buyer, const Days& days, const PurchaseCondition& condition = {})
{
    const auto& buyers = library.exchange.buyers();
    Picks picks;
    for (const auto& purchase : buyers.purchases (buyer, firstDayToSearch (library, days), days.last, library.exchange.now()))
        if (! condition || condition (purchase))
            picks.push_back ({ purchase.code, purchase.day });
    return picks;
}

// Which purchases belong to a pool that the user chose by its name. Each kind of buyer has two conditions, and its own names for them.
// A pool with an unknown name stays empty.
PurchaseCondition conditionOfPool (const std::string& pool)
{
    const auto first = [] (const market::Purchase& purchase) { return purchase.meetsFirst; };
    const auto second = [] (const market::Purchase& purchase) { return purchase.meetsSecond; };
    const auto any = [] (const market::Purchase& purchase) { return purchase.meetsAny(); };
    static const std::map<std::string, PurchaseCondition> pools {
        { "基础", {} }, { "综合优选", [] (const market::Purchase& purchase) { return purchase.isBestChoice; } },
        { "连续增持", first }, { "集中增持", second }, { "连续+集中", any },             // executives
        { "短期", first },     { "中期", second },     { "短期+中期", any },             // trading seats
        { "火速增持", first }, { "主导增持", second }, { "火速+主导", any } };           // the main force
    const auto found = pools.find (pool);
    return found != pools.end() ? found->second : [] (const market::Purchase&) { return false; };
}

// The shares that executives, trading seats or the main force bought. A share that several of them bought on one day is listed once.
Picks boughtByAnyone (const Library& library, const Days& days)
{
    Picks all;
    for (const auto buyer : { Buyer::executives, Buyer::seats, Buyer::mainForce })
    {
        const auto picks = boughtBy (library, buyer, days);
        all.insert (all.end(), picks.begin(), picks.end());
    }
    const auto codeAndDay = [] (const auto& pick) { return std::tie (pick.code, pick.day); };
    std::ranges::sort (all, {}, codeAndDay);
    all.erase (std::unique (all.begin(), all.end(), [&] (const auto& a, const auto& b) { return codeAndDay (a) == codeAndDay (b); }), all.end());
    return all;
}

// The shares that northbound investors had bought much of, as was known at the close of each day.
Picks northboundPicks (const Library& library, const Days& days)
{
    Picks all;
    const auto start = firstDayToSearch (library, days);
    for (const auto day : library.exchange.tradingDays())
        if (day >= start && day <= days.last)
            for (auto& code : library.exchange.buyers().northboundChoice (day + market::clock_times::close))
                all.push_back ({ std::move (code), day });
    std::ranges::sort (all, {}, [] (const auto& pick) { return std::tie (pick.code, pick.day); });
    return all;
}

// Finds the days on which shares of a pool gave all the signals. Earlier days are searched for the shares that are in the pool today.
// A type without a pool means all shares.
Picks companyPicks (Library& library, qzxg::ZiJinType type, std::vector<std::string> signals, const Days& days)
{
    using qzxg::ZiJinType;
    static const std::map<ZiJinType, std::vector<const char*>> pools {
        { ZiJinType::research, { "MuBiao_YB" } }, { ZiJinType::whiteHorse, { "MuBiao_BM" } },
        { ZiJinType::forecast, { "MuBiao_YQ" } }, { ZiJinType::basic, { "MuBiao_JC" } },
        { ZiJinType::combined, { "MuBiao_ZH" } },
        { ZiJinType::choice, { "MuBiao_YB", "MuBiao_BM", "MuBiao_YQ", "MuBiao_JC" } } };
    if (signals.empty())
        signals = { "放量上攻", "趋势共振" };             // those by which the pool "JingXuan" chooses
    auto codes = allShareCodes (library.exchange);
    if (const auto poolNames = pools.find (type); poolNames != pools.end())
    {
        std::set<std::string> members;
        for (const auto* name : poolNames->second)
            for (const auto items = Pool::find (name)->items (library); const auto& item : *items)
                members.insert (item.code);
        codes.assign (members.begin(), members.end());
    }
    return library.exchange.signals().firstDays (codes, signals, days.first, days.last, quietDaysBeforePick, daysForAllSignals);
}

// Picks a share after three days in a row on which investors bought more of it on credit than they paid back, while its price is above its
// average of 20 days. The exchange publishes margin trading a day later, so the pick belongs to the day after the third one.
Picks marginPicks (Library& library, const Days& days)
{
    constexpr size_t averagedDays = 20;
    constexpr int daysToSpare = 5;                       // the first day is compared with those before it
    const auto start = firstDayToSearch (library, days);
    const auto calendar = library.exchange.tradingDays();                // also the coming ones
    const auto placeOf = [&] (int64_t day) { return static_cast<int> (std::lower_bound (calendar.begin(), calendar.end(), day) - calendar.begin()); };
    const int length = placeOf (library.exchange.currentDay()) - placeOf (start) + daysToSpare;
    Picks all;
    for (const auto& code : allShareCodes (library.exchange))
    {
        const auto margin = library.exchange.figures().marginTrading (code, length);
        std::vector<v1::HisQuote> bars;                  // read only for shares that were bought on three days
        for (size_t i = 2; i < margin.size(); ++i)
        {
            const auto publishingDay = calendar[static_cast<size_t> (placeOf (margin[i].day) + 1)];
            if (publishingDay < start || publishingDay > days.last)
                continue;
            const bool hasDayWithoutBuying = margin[i].netBuying <= 0 || margin[i - 1].netBuying <= 0 || margin[i - 2].netBuying <= 0;
            if (hasDayWithoutBuying)
                continue;

            if (bars.empty())
                bars = library.exchange.dayBars (code, static_cast<size_t> (length) + averagedDays, days.last + market::secondsPerDay,
                                                 market::Adjustment::forward);
            const std::span barsUntilThen (bars.begin(), std::ranges::upper_bound (bars, publishingDay, {}, &v1::HisQuote::time));
            if (barsUntilThen.size() >= averagedDays
                && market::averageClose (barsUntilThen, 1) > market::averageClose (barsUntilThen, averagedDays))
                all.push_back ({ code, publishingDay });
        }
    }
    return all;
}

//======================================================================================================================
// The picks that a question found, and what became of each.
struct Results { std::string source; Days days; Picks picks; std::vector<Signals::Outcome> outcomes; };

using FindPicks = std::function<Picks (Library&, const Days&)>;

// Finds picks and what became of them. Users sort a list and turn its pages, which asks for the same picks again: so the last results are kept.
std::shared_ptr<const Results> resultsOf (Library& library, const std::string& source, const Days& days, const FindPicks& findPicks)
{
    static std::mutex mutex;
    static std::weak_ptr<Library> owner;
    static std::vector<std::shared_ptr<const Results>> keptResults;      // newest last
    {
        std::lock_guard lock (mutex);
        if (const auto running = Library::running(); owner.lock() != running)
        {
            owner = running;                             // the library was started anew, perhaps with another market
            keptResults.clear();
        }
        for (const auto& results : keptResults)
            if (results->source == source && results->days.first == days.first
                && results->days.last == days.last && results->days.lastClosed == days.lastClosed)
                return results;
    }
    const bool hasDays = days.first <= days.last;
    auto results = std::make_shared<Results> (Results { source, days, hasDays ? findPicks (library, days) : Picks(), {} });
    results->outcomes = library.exchange.signals().outcomes (results->picks, days.lastClosed);

    std::lock_guard lock (mutex);
    constexpr size_t mostKept = 6;
    if (keptResults.size() == mostKept)
        keptResults.erase (keptResults.begin());
    keptResults.push_back (results);
    return results;
}

// The figure by which a list of past picks is sorted. `sort` numbers the columns: three gains, three amplitudes, then the day.
double sortedFigure (const Results& results, size_t pick, qzxg::TitleTech sort)
{
    const auto column = static_cast<size_t> (sort);
    if (column < 3)
        return results.outcomes[pick].gain[column];
    if (column < 6)
        return results.outcomes[pick].amplitude[column - 3];
    return static_cast<double> (results.picks[pick].day);
}

// A share that was picked, and how far it rose and moved within 3, 10 and 20 trading days.
json::Value pickRecord (const Signals::Pick& pick, const Signals::Outcome& outcome)
{
    const auto rounded = [] (double value) { return std::round (100 * value) / 100; };
    return json::Object { { "marketCode", pick.code },
                          { "currentDates", market::timeText (pick.day + market::clock_times::close) },
                          { "zhangfu", rounded (outcome.gain[in20Days]) }, { "zhenfu", rounded (outcome.amplitude[in20Days]) },
                          { "zhangfu10", rounded (outcome.gain[in10Days]) }, { "zhenfu10", rounded (outcome.amplitude[in10Days]) },
                          { "zhangfu3", rounded (outcome.gain[in3Days]) }, { "zhenfu3", rounded (outcome.amplitude[in3Days]) } };
}

// Answers one page of a list of past picks, sorted as the user wants it.
void answerPastPicks (const std::string& call, const std::string& source, const Question& question, JsonCallback callback,
                      const FindPicks& findPicks)
{
    answer (call, { source, question.start, question.end, std::to_string (static_cast<int> (question.sort)),
                    question.descending ? "descending" : "ascending", std::to_string (question.page) },
            std::move (callback), [=] (Library& library)
    {
        if (question.page < 1 || question.pageSize < 1)
            return refusal (400, "页码有误");
        const auto days = daysAskedFor (library, question);
        const auto results = resultsOf (library, call + source, days, findPicks);

        std::vector<std::pair<double, size_t>> order;    // the figure to sort by, and the place among the picks
        for (size_t i = 0; i < results->picks.size(); ++i)
            order.emplace_back (sortedFigure (*results, i, question.sort), i);
        std::stable_sort (order.begin(), order.end(), [&] (const auto& a, const auto& b)
        {
            return question.descending ? a.first > b.first : a.first < b.first;
        });

        json::Array list;
        const auto pageSize = static_cast<size_t> (question.pageSize);
        const auto pageBegin = static_cast<size_t> (question.page - 1) * pageSize;
        for (size_t row = pageBegin; row < order.size() && row < pageBegin + pageSize; ++row)
        {
            const auto pick = order[row].second;
            list.add (pickRecord (results->picks[pick], results->outcomes[pick]));
        }
        const auto end = std::max (days.first, days.last);               // a range without days ends before it begins
        return dataAnswer (json::Object { { "total", static_cast<int64_t> (order.size()) }, { "pageNum", question.page },
                                          { "startTime", market::timeText (days.first) }, { "endTime", market::timeText (end) },
                                          { "list", list } });
    });
}
}
}

namespace service
{
// The days on which any share gave a signal, after some days without it.
static Picks signalPicks (Library& library, const Days& days, const std::string& signal)
{
    return library.exchange.signals().firstDays (allShareCodes (library.exchange), { signal }, days.first, days.last, quietDaysBeforePick);
}

// How to find the past picks that a page asks for. `text` is the name of a strategy, or lists signals: "放量上攻,蓝变粉".
static FindPicks finderOf (const std::string& text)
{
    using qzxg::ZiJinType;
    const auto pool = [] (ZiJinType type) { return [=] (Library& library, const Days& days) { return companyPicks (library, type, {}, days); }; };
    static const std::map<std::string, FindPicks> strategies {
        { "融资策略", [] (Library& library, const Days& days) { return withoutRepetitions (library, marginPicks (library, days), days); } },
        { "北向优选", [] (Library& library, const Days& days) { return withoutRepetitions (library, northboundPicks (library, days), days); } },
        { "研报", pool (ZiJinType::research) }, { "白马", pool (ZiJinType::whiteHorse) }, { "预期", pool (ZiJinType::forecast) },
        { "基础", pool (ZiJinType::basic) }, { "综合", pool (ZiJinType::combined) },
        { "放量上攻,趋势共振", pool (ZiJinType::choice) },
        { "条件选股", [] (Library& library, const Days& days)
          {
              Picks picks;
              const auto steps = screened (library.exchange, days.last);
              for (const auto& code : steps.back().codes)
                  picks.push_back ({ code, days.last });
              return picks;
          } } };
    if (const auto found = strategies.find (text); found != strategies.end())
        return found->second;

    // Several signals seldom come on the same day, so they may lie some days apart.
    const auto signals = runtime::split (text, ",");
    const int within = signals.size() > 1 ? daysForAllSignals : 1;
    return [=] (Library& library, const Days& days)
    {
        return library.exchange.signals().firstDays (allShareCodes (library.exchange), signals, days.first, days.last, quietDaysBeforePick, within);
    };
}

namespace
{
constexpr int followedDays = 20;                         // trading days after a pick
struct PickChange { double change; size_t pick; };       // in these days, in percent; `pick`: its place in Results

// Whether a share wasn't traded on each of the days that followed its pick. Then its latest bars reach back beyond the day of the pick.
bool wasSuspendedAfter (const Exchange& exchange, const Signals::Pick& pick)
{
    const auto end = market::midnightOf (market::tradingDayNumber (pick.day) + followedDays) + market::secondsPerDay;
    return exchange.dayBars (pick.code, followedDays + 1, end)[0].time != pick.day;
}

// Two picks with their charts: one that did as most do, and a bad one. Suspended shares show little, so the next better pick takes their place.
json::Array exampleRecords (Library& library, const Results& results, const std::vector<PickChange>& worstFirst)
{
    constexpr double middle = 0.5, nearTheWorst = 0.1;   // as parts of the list
    json::Array examples;
    if (worstFirst.empty())
        return examples;
    for (const double part : { middle, nearTheWorst })
    {
        auto example = worstFirst.begin() + static_cast<std::ptrdiff_t> (part * static_cast<double> (worstFirst.size()));
        while (example + 1 != worstFirst.end() && wasSuspendedAfter (library.exchange, results.picks[example->pick]))
            ++example;
        const auto& pick = results.picks[example->pick];
        examples.add (json::Object { { "day", market::dateText (pick.day) }, { "change", example->change },
                                     { "highest", results.outcomes[example->pick].gain[in20Days] },
                                     { "share", makeBars (library, pick.code, pick.day, followedDays) } });
    }
    return examples;
}
}

// How a month's picks of a strategy or of signals did in the 20 trading days after them, beside the index. The month ends 20 days ago, so that
// these days are over for each pick.
json::Value makeTrackRecord (Library& library, const std::string& text)
{
    const auto newest = lastClosedDay (library.exchange), last = tradingDayBefore (library, newest, followedDays);
    const auto days = daysAskedFor (library, { .start = market::dateText (market::monthsBefore (last, 1)), .end = market::dateText (last) });
    const auto results = resultsOf (library, "record " + text, days, finderOf (text));

    const auto index = library.exchange.dayBars ("SH000001", 2 * followedDays + 30, newest + market::secondsPerDay);
    std::vector<PickChange> worstFirst;
    double picksAheadOfIndex = 0, sumOfIndexChanges = 0;
    for (size_t i = 0; i < results->picks.size(); ++i)
    {
        const auto change = results->outcomes[i].change[in20Days];
        const auto day = std::ranges::lower_bound (index, results->picks[i].day, {}, &v1::HisQuote::time);
        const auto indexChange = index.end() - day > followedDays ? 100 * (day[followedDays].close / day->close - 1) : 0;
        worstFirst.push_back ({ change, i });
        sumOfIndexChanges += indexChange;
        picksAheadOfIndex += change > indexChange ? 1 : 0;
    }
    std::ranges::sort (worstFirst, {}, [] (const PickChange& each) { return std::pair (each.change, each.pick); });

    json::Array changes;
    for (const auto& [change, pick] : worstFirst)
        changes.add (std::round (100 * change) / 100);
    const auto count = static_cast<double> (worstFirst.size());
    return json::Object { { "first", market::dateText (days.first) }, { "last", market::dateText (days.last) }, { "changes", changes },
                          { "index", sumOfIndexChanges / count }, { "better", 100 * picksAheadOfIndex / count },
                          { "examples", exampleRecords (library, *results, worstFirst) } };
}
}

using namespace service;

// 历史战绩: the past picks of one signal, and what became of them.
void qzxg::QZdata_getLiShiZhanJi (const std::string& name, const std::string& start, const std::string& end, TitleTech sort,
                                  bool descending, JsonCallback callback, int page, int pageSize)
{
    const auto signal = runtime::decoded (name);
    answerPastPicks ("qzxg::QZdata_getLiShiZhanJi", signal, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [=] (Library& library, const Days& days) { return signalPicks (library, days, signal); });
}

// The past picks of one pool: shares that a kind of buyer bought, or shares chosen by company figures that gave the signals in `pool`.
void qzxg::QZdata_get20CeLueXuanGu (ZiJinType type, const std::string& pool, const std::string& start, const std::string& end,
                                    TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize)
{
    const auto name = runtime::decoded (pool);
    answerPastPicks ("qzxg::QZdata_get20CeLueXuanGu", std::to_string (static_cast<int> (type)) + " " + name,
                { start, end, sort, descending, page, pageSize }, std::move (callback), [=] (Library& library, const Days& days)
    {
        const bool isKindOfBuyer = type <= ZiJinType::mainForce;         // these types have the numbers of market::Buyer
        if (isKindOfBuyer)
            return withoutRepetitions (library, boughtBy (library, static_cast<Buyer> (type), days, conditionOfPool (name)), days);
        if (type == ZiJinType::contested)
            return withoutRepetitions (library, boughtByAnyone (library, days), days);
        return companyPicks (library, type, runtime::split (name, ","), days);
    });
}

// The past picks of the list that brings together what executives, trading seats and the main force bought.
void qzxg::QZdata_get20Intersection (const std::string& start, const std::string& end, TitleTech sort, bool descending,
                                     JsonCallback callback, int page, int pageSize)
{
    answerPastPicks ("qzxg::QZdata_get20Intersection", {}, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [] (Library& library, const Days& days) { return withoutRepetitions (library, boughtByAnyone (library, days), days); });
}

// The past picks of a combination of signals. `group` is its number; an unknown one has no picks.
void yjsd::getHistoryResult (TypeGroup group, const std::string& start, const std::string& end, qzxg::TitleTech sort,
                             bool descending, JsonCallback callback, int page, int pageSize)
{
    static const std::vector<std::string> groups[] {
        { "蓝变粉" }, { "蓝变粉", "站上中轨" }, { "蓝变粉", "站上中轨", "吸筹完毕" }, { "蓝变粉", "站上中轨", "开始进场" },
        { "蓝变粉", "开始进场", "吸筹完毕" }, { "蓝变粉", "中期彩带蓝变粉" } };
    const auto number = static_cast<size_t> (group);
    answerPastPicks ("yjsd::getHistoryResult", std::to_string (number), { start, end, sort, descending, page, pageSize },
                std::move (callback), [=] (Library& library, const Days& days)
    {
        return number < std::size (groups)
             ? library.exchange.signals().firstDays (allShareCodes (library.exchange), groups[number],
                                                     days.first, days.last, quietDaysBeforePick, daysForAllSignals)
             : Picks();
    });
}

// 北向优选: the past picks by northbound money, and what became of them.
void bxzj::getHistoryResult (const std::string& start, const std::string& end, qzxg::TitleTech sort, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    answerPastPicks ("bxzj::getHistoryResult", {}, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [] (Library& library, const Days& days) { return withoutRepetitions (library, northboundPicks (library, days), days); });
}

// 融资策略: the past picks by buying on credit, and what became of them.
void lrcl::getHistoryResult (const std::string& start, const std::string& end, qzxg::TitleTech sort, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    answerPastPicks ("lrcl::getHistoryResult", {}, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [] (Library& library, const Days& days) { return withoutRepetitions (library, marginPicks (library, days), days); });
}
