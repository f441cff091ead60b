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
using market::Signals;
using Picks = std::vector<Signals::Pick>;

constexpr int64_t longestRange = 366 * market::secondsPerDay;
constexpr int quietDays = 10, recentDays = 5;            // quiet days before a pick that is news; days within which a combination's signals lie
enum { in3Days, in10Days, in20Days };                    // the places in Signals::Outcome

struct Days { int64_t first = 0, last = 0, newest = 0; };        // newest: the last one that is over

struct Question
{
    std::string start {}, end {};
    qzxg::TitleTech sort = qzxg::TitleTech::gain20;
    bool descending = true;
    int page = 1, pageSize = 1;
};

int64_t daysBefore (const Library& library, int64_t day, int count)
{
    const auto all = library.exchange.tradingDays();
    const auto place = std::upper_bound (all.begin(), all.end(), day) - all.begin() - 1;
    return all[static_cast<size_t> (std::max<std::ptrdiff_t> (0, place - count))];
}

Days daysOf (const Library& library, const Question& question)
{
    Days days;
    days.newest = lastClosedDay (library.exchange);
    days.last = question.end.empty() ? days.newest : std::min (days.newest, market::parseTime (question.end));
    days.first = question.start.empty() ? market::monthsBefore (days.last, 1) : market::parseTime (question.start);
    if (days.first <= 0 || days.last <= 0 || days.last - days.first > longestRange)
        days.last = days.first - 1;                      // nothing lies between them
    return days;
}

//======================================================================================================================
// Of `marked`, which is sorted by code and day, the days that follow `quietDays` days without one of the same share.
Picks firstOnes (const Library& library, const Picks& marked, const Days& days)
{
    const auto all = library.exchange.tradingDays();
    const auto placeOf = [&] (int64_t day) { return std::lower_bound (all.begin(), all.end(), day) - all.begin(); };
    const auto isRepeated = [&] (const Signals::Pick& pick, const Signals::Pick& before)
    {
        return pick.code == before.code && placeOf (pick.day) - placeOf (before.day) <= quietDays;
    };
    Picks first;
    for (size_t i = 0; i < marked.size(); ++i)
        if (marked[i].day >= days.first && (i == 0 || ! isRepeated (marked[i], marked[i - 1])))
            first.push_back (marked[i]);
    return first;
}

using Fits = std::function<bool (const market::Purchase&)>;

Picks boughtBy (const Library& library, Buyer buyer, const Days& days, const Fits& fits = {})
{
    Picks picks;
    for (const auto& purchase : library.exchange.buyers().purchases (buyer, daysBefore (library, days.first, quietDays),
                                                                     days.last, library.exchange.now()))
        if (! fits || fits (purchase))
            picks.push_back ({ purchase.code, purchase.day });
    return picks;
}

Fits fitsOf (const std::string& pool)
{
    static const std::map<std::string, Fits> pools {
        { "基础", {} }, { "综合优选", [] (const auto& p) { return p.isBestChoice; } },
        { "连续增持", [] (const auto& p) { return p.meetsFirst; } },  { "集中增持", [] (const auto& p) { return p.meetsSecond; } },
        { "短期", [] (const auto& p) { return p.meetsFirst; } },      { "中期", [] (const auto& p) { return p.meetsSecond; } },
        { "火速增持", [] (const auto& p) { return p.meetsFirst; } },  { "主导增持", [] (const auto& p) { return p.meetsSecond; } },
        { "连续+集中", [] (const auto& p) { return p.meetsAny(); } }, { "短期+中期", [] (const auto& p) { return p.meetsAny(); } },
        { "火速+主导", [] (const auto& p) { return p.meetsAny(); } } };
    const auto found = pools.find (pool);
    return found != pools.end() ? found->second : [] (const market::Purchase&) { return false; };
}

Picks contested (const Library& library, const Days& days)
{
    Picks all;
    for (const auto buyer : { Buyer::executives, Buyer::seats, Buyer::mainForce })
    {
        const auto picks = boughtBy (library, buyer, days);
        all.insert (all.end(), picks.begin(), picks.end());
    }
    const auto order = [] (const auto& pick) { return std::tie (pick.code, pick.day); };
    std::ranges::sort (all, {}, order);
    all.erase (std::unique (all.begin(), all.end(), [&] (const auto& a, const auto& b) { return order (a) == order (b); }), all.end());
    return all;
}

Picks northbound (const Library& library, const Days& days)
{
    Picks all;
    const auto start = daysBefore (library, days.first, quietDays);
    for (const auto day : library.exchange.tradingDays())
        if (day >= start && day <= days.last)
            for (auto& code : library.exchange.buyers().northboundChoice (day + market::clock_times::close))
                all.push_back ({ std::move (code), day });
    std::ranges::sort (all, {}, [] (const auto& pick) { return std::tie (pick.code, pick.day); });
    return all;
}

// Days on which a share of a pool gave all the signals. Pools are chosen by company figures, and those of today count for earlier days, too.
Picks companyPicks (Library& library, qzxg::ZiJinType type, std::vector<std::string> signals, const Days& days)
{
    using qzxg::ZiJinType;
    static const std::map<ZiJinType, std::vector<const char*>> pools {
        { ZiJinType::research, { "MuBiao_YB" } }, { ZiJinType::whiteHorse, { "MuBiao_BM" } },
        { ZiJinType::forecast, { "MuBiao_YQ" } }, { ZiJinType::basic, { "MuBiao_JC" } },
        { ZiJinType::combined, { "MuBiao_ZH" } },
        { ZiJinType::choice, { "MuBiao_YB", "MuBiao_BM", "MuBiao_YQ", "MuBiao_JC" } } };
    if (signals.empty())
        signals = { "放量上攻", "趋势共振" };             // as the choice pool asks for
    auto codes = allShares (library.exchange);
    if (const auto nodes = pools.find (type); nodes != pools.end())
    {
        std::set<std::string> members;
        for (const auto* node : nodes->second)
            for (const auto items = Pool::find (node)->items (library); const auto& item : *items)
                members.insert (item.code);
        codes.assign (members.begin(), members.end());
    }
    return library.exchange.signals().firstDays (codes, signals, days.first, days.last, quietDays, recentDays);
}

// Bought on credit on three days running, as is known the next day, while the price is above its average of 20 days.
Picks marginPool (Library& library, const Days& days)
{
    constexpr size_t averagedDays = 20;
    const auto start = daysBefore (library, days.first, quietDays);
    const auto calendar = library.exchange.tradingDays();
    const auto placeOf = [&] (int64_t day) { return static_cast<int> (std::lower_bound (calendar.begin(), calendar.end(), day) - calendar.begin()); };
    const int length = placeOf (library.exchange.currentDay()) - placeOf (start) + 5;    // some more: the first day is compared with those before it
    Picks all;
    for (const auto& code : allShares (library.exchange))
    {
        const auto margin = library.exchange.figures().marginTrading (code, length);
        std::vector<v1::HisQuote> bars;
        for (size_t i = 2; i < margin.size(); ++i)
        {
            const auto day = calendar[static_cast<size_t> (placeOf (margin[i].day) + 1)];
            if (day < start || day > days.last || margin[i].netBuying <= 0 || margin[i - 1].netBuying <= 0 || margin[i - 2].netBuying <= 0)
                continue;
            if (bars.empty())
                bars = library.exchange.dayBars (code, static_cast<size_t> (length) + averagedDays, days.last + market::secondsPerDay,
                                                 market::Adjustment::forward);
            const std::span known (bars.begin(), std::ranges::upper_bound (bars, day, {}, &v1::HisQuote::time));
            if (known.size() >= averagedDays && market::averageClose (known, 1) > market::averageClose (known, averagedDays))
                all.push_back ({ code, day });
        }
    }
    return all;
}

//======================================================================================================================
// What a question gave. It is kept, as the same one is asked again for each order and page.
struct Results { std::string source; Days days; Picks picks; std::vector<Signals::Outcome> outcomes; };

using Find = std::function<Picks (Library&, const Days&)>;

std::shared_ptr<const Results> resultsOf (Library& library, const std::string& source, const Days& days, const Find& find)
{
    static std::mutex mutex;
    static std::weak_ptr<Library> owner;
    static std::vector<std::shared_ptr<const Results>> known;    // newest last
    {
        std::lock_guard lock (mutex);
        if (const auto running = Library::running(); owner.lock() != running)
        {
            owner = running;
            known.clear();
        }
        for (const auto& results : known)
            if (results->source == source && results->days.first == days.first
                && results->days.last == days.last && results->days.newest == days.newest)
                return results;
    }
    auto results = std::make_shared<Results> (Results { source, days, days.first <= days.last ? find (library, days) : Picks(), {} });
    results->outcomes = library.exchange.signals().outcomes (results->picks, days.newest);

    std::lock_guard lock (mutex);
    constexpr size_t kept = 6;
    if (known.size() == kept)
        known.erase (known.begin());
    known.push_back (results);
    return results;
}

double valueOf (const Results& results, size_t i, qzxg::TitleTech sort)
{
    const auto& outcome = results.outcomes[i];
    const auto field = static_cast<size_t> (sort);       // three gains, three amplitudes, then the day
    return field < 3 ? outcome.gain[field] : field < 6 ? outcome.amplitude[field - 3] : static_cast<double> (results.picks[i].day);
}

void answerPast (const std::string& call, const std::string& source, const Question& question, JsonCallback callback, const Find& find)
{
    answer (call, { source, question.start, question.end, std::to_string (static_cast<int> (question.sort)),
                    question.descending ? "descending" : "ascending", std::to_string (question.page) },
            std::move (callback), [=] (Library& library)
    {
        if (question.page < 1 || question.pageSize < 1)
            return refusal (400, "页码有误");
        const auto days = daysOf (library, question);
        const auto results = resultsOf (library, call + source, days, find);

        std::vector<std::pair<double, size_t>> order;
        for (size_t i = 0; i < results->picks.size(); ++i)
            order.emplace_back (valueOf (*results, i, question.sort), i);
        std::stable_sort (order.begin(), order.end(), [&] (const auto& a, const auto& b)
        {
            return question.descending ? a.first > b.first : a.first < b.first;
        });

        json::Array list;
        const auto rounded = [] (double value) { return std::round (100 * value) / 100; };
        const auto begin = static_cast<size_t> (question.page - 1) * static_cast<size_t> (question.pageSize);
        for (size_t place = begin; place < order.size() && place < begin + static_cast<size_t> (question.pageSize); ++place)
        {
            const auto i = order[place].second;
            const auto& [gain, amplitude, change] = results->outcomes[i];
            list.add (json::Object { { "marketCode", results->picks[i].code },
                                     { "currentDates", market::timeText (results->picks[i].day + market::clock_times::close) },
                                     { "zhangfu", rounded (gain[in20Days]) }, { "zhenfu", rounded (amplitude[in20Days]) },
                                     { "zhangfu10", rounded (gain[in10Days]) }, { "zhenfu10", rounded (amplitude[in10Days]) },
                                     { "zhangfu3", rounded (gain[in3Days]) }, { "zhenfu3", rounded (amplitude[in3Days]) } });
        }
        return dataAnswer (json::Object { { "total", static_cast<int64_t> (order.size()) }, { "pageNum", question.page },
                                          { "startTime", market::timeText (days.first) },
                                          { "endTime", market::timeText (std::max (days.first, days.last)) }, { "list", list } });
    });
}
}
}

namespace service
{
static Picks signalPicks (Library& library, const Days& days, const std::string& signal)
{
    return library.exchange.signals().firstDays (allShares (library.exchange), { signal }, days.first, days.last, quietDays);
}

// What a record tells of: a strategy by its name, with the picks of its 历史表现, or signals joined by ",".
static Find sourceOf (const std::string& text)
{
    using qzxg::ZiJinType;
    const auto pool = [] (ZiJinType type) { return [=] (Library& library, const Days& days) { return companyPicks (library, type, {}, days); }; };
    static const std::map<std::string, Find> strategies {
        { "融资策略", [] (Library& library, const Days& days) { return firstOnes (library, marginPool (library, days), days); } },
        { "北向优选", [] (Library& library, const Days& days) { return firstOnes (library, northbound (library, days), days); } },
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
    const auto signals = runtime::split (text, ",");
    const int within = signals.size() > 1 ? recentDays : 1;
    return [=] (Library& library, const Days& days)
    {
        return library.exchange.signals().firstDays (allShares (library.exchange), signals, days.first, days.last, quietDays, within);
    };
}

json::Value makeRecord (Library& library, const std::string& text)
{
    constexpr int followed = 20;                         // trading days
    const auto newest = lastClosedDay (library.exchange), last = daysBefore (library, newest, followed);
    const auto days = daysOf (library, { .start = market::dateText (market::monthsBefore (last, 1)), .end = market::dateText (last) });
    const auto results = resultsOf (library, "record " + text, days, sourceOf (text));

    const auto index = library.exchange.dayBars ("SH000001", 2 * followed + 30, newest + market::secondsPerDay);
    std::vector<std::pair<double, size_t>> order;
    double better = 0, ofIndex = 0;
    for (size_t i = 0; i < results->picks.size(); ++i)
    {
        const auto change = results->outcomes[i].change[in20Days];
        const auto day = std::ranges::lower_bound (index, results->picks[i].day, {}, &v1::HisQuote::time);
        const auto indexChange = index.end() - day > followed ? 100 * (day[followed].close / day->close - 1) : 0;
        order.emplace_back (change, i);
        ofIndex += indexChange;
        better += change > indexChange ? 1 : 0;
    }
    std::ranges::sort (order);

    json::Array changes, examples;
    for (const auto& [change, i] : order)
        changes.add (std::round (100 * change) / 100);
    const auto count = static_cast<double> (order.size());
    const auto wasSuspended = [&] (const Signals::Pick& pick)
    {
        const auto end = market::midnightOf (market::dayNumber (pick.day) + followed) + market::secondsPerDay;
        return library.exchange.dayBars (pick.code, followed + 1, end)[0].time != pick.day;
    };
    for (const double place : { 0.5, 0.1 })              // one as they mostly are, and a bad one
        if (! order.empty())
        {
            auto example = order.begin() + static_cast<std::ptrdiff_t> (place * count);
            while (example + 1 != order.end() && wasSuspended (results->picks[example->second]))
                ++example;
            const auto& [change, i] = *example;
            const auto& pick = results->picks[i];
            examples.add (json::Object { { "day", market::dateText (pick.day) }, { "change", change },
                                         { "highest", results->outcomes[i].gain[in20Days] },
                                         { "share", makeBars (library, pick.code, pick.day, followed) } });
        }
    return json::Object { { "first", market::dateText (days.first) }, { "last", market::dateText (days.last) }, { "changes", changes },
                          { "index", ofIndex / count }, { "better", 100 * better / count }, { "examples", examples } };
}
}

using namespace service;

void qzxg::QZdata_getLiShiZhanJi (const std::string& name, const std::string& start, const std::string& end, TitleTech sort,
                                  bool descending, JsonCallback callback, int page, int pageSize)
{
    const auto signal = runtime::decoded (name);
    answerPast ("qzxg::QZdata_getLiShiZhanJi", signal, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [=] (Library& library, const Days& days) { return signalPicks (library, days, signal); });
}

void qzxg::QZdata_get20CeLueXuanGu (ZiJinType type, const std::string& pool, const std::string& start, const std::string& end,
                                    TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize)
{
    const auto name = runtime::decoded (pool);
    answerPast ("qzxg::QZdata_get20CeLueXuanGu", std::to_string (static_cast<int> (type)) + " " + name,
                { start, end, sort, descending, page, pageSize }, std::move (callback), [=] (Library& library, const Days& days)
    {
        if (type <= ZiJinType::mainForce)
            return firstOnes (library, boughtBy (library, static_cast<Buyer> (type), days, fitsOf (name)), days);
        if (type == ZiJinType::contested)
            return firstOnes (library, contested (library, days), days);
        return companyPicks (library, type, runtime::split (name, ","), days);
    });
}

void qzxg::QZdata_get20Intersection (const std::string& start, const std::string& end, TitleTech sort, bool descending,
                                     JsonCallback callback, int page, int pageSize)
{
    answerPast ("qzxg::QZdata_get20Intersection", {}, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [] (Library& library, const Days& days) { return firstOnes (library, contested (library, days), days); });
}

void yjsd::getHistoryResult (TypeGroup group, const std::string& start, const std::string& end, qzxg::TitleTech sort,
                             bool descending, JsonCallback callback, int page, int pageSize)
{
    static const std::vector<std::string> groups[] {
        { "蓝变粉" }, { "蓝变粉", "站上中轨" }, { "蓝变粉", "站上中轨", "吸筹完毕" }, { "蓝变粉", "站上中轨", "开始进场" },
        { "蓝变粉", "开始进场", "吸筹完毕" }, { "蓝变粉", "中期彩带蓝变粉" } };
    const auto number = static_cast<size_t> (group);
    answerPast ("yjsd::getHistoryResult", std::to_string (number), { start, end, sort, descending, page, pageSize },
                std::move (callback), [=] (Library& library, const Days& days)
    {
        return number < std::size (groups)
             ? library.exchange.signals().firstDays (allShares (library.exchange), groups[number],
                                                     days.first, days.last, quietDays, recentDays)
             : Picks();
    });
}

void bxzj::getHistoryResult (const std::string& start, const std::string& end, qzxg::TitleTech sort, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    answerPast ("bxzj::getHistoryResult", {}, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [] (Library& library, const Days& days) { return firstOnes (library, northbound (library, days), days); });
}

void lrcl::getHistoryResult (const std::string& start, const std::string& end, qzxg::TitleTech sort, bool descending,
                             JsonCallback callback, int page, int pageSize)
{
    answerPast ("lrcl::getHistoryResult", {}, { start, end, sort, descending, page, pageSize }, std::move (callback),
                [] (Library& library, const Days& days) { return firstOnes (library, marginPool (library, days), days); });
}
