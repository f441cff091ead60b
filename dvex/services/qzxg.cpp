// Strategy pools and their stamps.
#include <dvex/qzxg.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <set>

#include "market/AnalystView.h"
#include "market/Buyers.h"
#include "market/NumberText.h"
#include "services/Pools.h"

namespace service
{
namespace
{
using market::fixedText, market::SignalSet;
enum PoolFlag { researchFlag = 1, basicFlag = 2, whiteHorseFlag = 4, forecastFlag = 8 };
constexpr int researchDays = 30;

PoolUpdates updates { "qzxg", {} };

// Pools that other requests tell of.
Pool oneKey { "yijiansandiao" }, indicators { "TeSeZhiBiao" }, researchTables { "YanBaoCeLue" };
Pool contested { "ZiJinQiangChouUpdateFlag", {}, Pool::Schedule::halfHourly };

//======================================================================================================================
Pool research { "MuBiao_YB", [] (Library& library, int64_t time)
{
    constexpr size_t atOnce = 500;
    const auto earliest = time - researchDays * market::secondsPerDay;
    std::vector<PoolItem> items;
    for (size_t first = 0;; first += atOnce)
    {
        const auto part = library.articles.latest (market::Subject::research, first, atOnce);
        for (const auto& paper : part.articles)
        {
            if (paper.time < earliest)
                return items;
            if (paper.time <= time)
                items.push_back ({ paper.code, json::Object { { "market_code", paper.code }, { "research_title", paper.title },
                                                              { "research_pdf_pc", "#addr#/info_detail/2?url=" + paper.link },
                                                              { "research_create_timestamp", paper.time * 1000 } } });
        }
        if (part.articles.size() < atOnce)
            return items;
    }
} };

Pool whiteHorse { "MuBiao_BM", [] (Library& library, int64_t)
{
    std::vector<std::string> codes;
    for (const auto& code : allShareCodes (library.exchange))
        if (const auto years = library.exchange.annualReports (code, 3);
            years.size() == 3 && std::all_of (years.begin(), years.end(), [] (const auto& year)
                                              { return year.equity > 0 && year.profit > 0.15 * year.equity; }))
            codes.push_back (code);
    return itemsOf (codes);
} };

// The rating that a company's last research paper gave. For a company without such a paper, the rating follows from its figures at `time`.
std::string ratingOf (const Library& library, const std::string& code, int64_t time)
{
    const auto paper = library.articles.dayOfFormerPaper (code, time);
    return nameOf (market::AnalystView (library.exchange, code, paper != 0 ? paper : time).rating());
}

Pool forecast { "MuBiao_YQ", [] (Library& library, int64_t time)
{
    std::vector<PoolItem> items;
    for (const auto& code : allShareCodes (library.exchange))
    {
        const auto expected = newestForecastOf (library.exchange, code);
        if (! (expected.growth > 0.2))
            continue;
        const auto bars = library.exchange.dayBars (code, 1, time, market::Adjustment::forward);
        const double close = bars.empty() ? 0 : bars.back().close;
        items.push_back ({ code, json::Object { { "marketCode", code }, { "erevenue", fixedText (expected.income, 0) },
                                                { "enet", fixedText (expected.profit, 0) }, { "eps", fixedText (expected.eps, 4) },
                                                { "epe", fixedText (close / expected.eps, 2) },
                                                { "compreRatingCn", ratingOf (library, code, time) } } });
    }
    return items;
} };

Pool basic { "MuBiao_JC", [] (Library& library, int64_t)
{
    std::vector<std::string> codes;
    for (const auto& code : allShareCodes (library.exchange))
        if (const auto pe = library.exchange.figures().priceEarnings (code, 1); ! pe.empty() && pe.back().value > 0 && pe.back().value < 60)
            codes.push_back (code);
    return itemsOf (codes);
} };

// The codes of the shares in a pool.
std::set<std::string> codesOf (Library& library, Pool& pool)
{
    std::set<std::string> codes;
    for (const auto items = pool.items (library); const auto& item : *items)     // held: another request may renew the pool meanwhile
        codes.insert (item.code);
    return codes;
}

// Tells for each share in which of these four pools it is: one bit for each pool.
std::map<std::string, int> flagsOfAll (Library& library)
{
    std::map<std::string, int> flags;
    for (const auto& [pool, flag] : { std::pair (&research, researchFlag), std::pair (&basic, basicFlag),
                                      std::pair (&whiteHorse, whiteHorseFlag), std::pair (&forecast, forecastFlag) })
        for (const auto& code : codesOf (library, *pool))
            flags[code] |= flag;
    return flags;
}

Pool combined { "MuBiao_ZH", [] (Library& library, int64_t time)
{
    std::vector<PoolItem> items;
    for (const auto& [code, flags] : flagsOfAll (library))
        if (std::popcount (static_cast<unsigned> (flags & ~basicFlag)) >= 2)
        {
            const auto expected = newestForecastOf (library.exchange, code);
            items.push_back ({ code, json::Object { { "marketCode", code }, { "eps", std::round (expected.eps * 10000) / 10000 },
                                                    { "compreRatingCn", ratingOf (library, code, time) } } });
        }
    return items;
} };

// The shares that gave at least one of these signals on the last five days.
std::vector<PoolItem> sharesWithAny (Library& library, int64_t time, std::initializer_list<const char*> names)
{
    SignalSet wanted = 0;
    for (const auto* name : names)
        wanted |= market::Signals::named (name);
    const auto picks = PickTable::at (library, time);
    std::vector<std::string> codes;
    for (const auto& code : allShareCodes (library.exchange))
        if (picks->gaveSignal (code, wanted))
            codes.push_back (code);
    return itemsOf (codes);
}

Pool technical { "MuBiao_JS", [] (Library& library, int64_t time) { return sharesWithAny (library, time, { "顺藤摸瓜", "空中加油" }); } };
Pool funds { "MuBiao_ZJ", [] (Library& library, int64_t time) { return sharesWithAny (library, time, { "快速增持", "火速增持", "极速增持" }); } };

Pool choice { "JingXuan", [] (Library& library, int64_t time)
{
    const auto picks = PickTable::at (library, time);
    std::set<std::string> bought;
    for (const auto kind : { market::Buyer::executives, market::Buyer::seats, market::Buyer::mainForce })
        for (const auto& purchase : library.exchange.buyers().pool (kind, time))
            bought.insert (purchase.code);

    std::vector<PoolItem> items;
    for (const auto& [code, flags] : flagsOfAll (library))
        if (picks->gaveSignal (code, market::Signals::named ("放量上攻")) && picks->gaveSignalOnLastDay (code, market::Signals::named ("趋势共振")))
            items.push_back ({ code, json::Object { { "marketCode", code }, { "flag", flags }, { "zjjmQc", bought.contains (code) ? 1 : 0 } } });
    return items;
} };

//======================================================================================================================
// The kinds of funds: what the buyers of the last days took.
struct FundsKind { qzxg::ZiJinType type; market::Buyer buyer; const char *amount, *mark; };

constexpr FundsKind fundsKinds[] { { qzxg::ZiJinType::executives, market::Buyer::executives, "executiveFunds", "gaoguan" },
                                   { qzxg::ZiJinType::seats, market::Buyer::seats, "seatFouds", "longhu" },
                                   { qzxg::ZiJinType::mainForce, market::Buyer::mainForce, "daDanFouds", "zhuli" } };

// All that one kind of buyer had bought when the pool was computed last. Many requests ask for the same time, so the last result is kept.
std::vector<market::Purchase> purchasesAt (Library& library, market::Buyer buyer, int64_t time)
{
    struct Known { std::weak_ptr<Library> owner; int64_t time = 0; std::vector<market::Purchase> purchases; };
    static std::mutex mutex;
    static std::map<market::Buyer, Known> all;

    std::lock_guard lock (mutex);
    auto& known = all[buyer];
    if (const auto running = Library::running(); known.time != time || known.owner.lock() != running)
        known = { running, time, library.exchange.buyers().pool (buyer, time) };
    return known.purchases;
}

// What one kind of buyer bought, if it meets one of the conditions that the user switched on and the share gave all signals that he wants.
// The list of trading seats goes back 20 days for its second condition, on the medium term. Without this condition, only the purchases of the newest
// day count, and only their money.
std::vector<market::Purchase> purchasesOf (Library& library, const FundsKind& kind, const qzxg::ZiJinRequest& request)
{
    const auto time = contested.computedAt (library) / 1000;
    const auto wanted = readSignals (request.signal);
    const auto picks = wanted.empty() ? nullptr : PickTable::at (library, time);
    const auto found = request.conditions.find (static_cast<int> (kind.type));
    const auto conditions = found != request.conditions.end() ? found->second : std::vector<int>();
    enum Condition { first, second, chosen };            // as market::Purchase has them
    const auto isOn = [&] (Condition condition) { return std::find (conditions.begin(), conditions.end(), condition) != conditions.end(); };

    auto purchases = purchasesAt (library, kind.buyer, time);
    if (kind.buyer == market::Buyer::seats && ! isOn (second))
    {
        std::erase_if (purchases, [] (const market::Purchase& purchase) { return ! (purchase.newest > 0); });
        for (auto& purchase : purchases)
            purchase.money = purchase.newest;
    }
    std::erase_if (purchases, [&] (const market::Purchase& purchase)
    {
        const bool fits = isOn (chosen) ? purchase.isBestChoice
                                       : conditions.empty() || (isOn (first) && purchase.meetsFirst) || (isOn (second) && purchase.meetsSecond);
        return ! fits || ! std::all_of (wanted.begin(), wanted.end(), [&] (auto signal) { return picks->gaveSignal (purchase.code, signal); });
    });
    return purchases;
}

// Marks in a record whether its share is also in one of the pools by company figures, or in the pool of choices.
class OtherPools
{
public:
    explicit OtherPools (Library& library) : targets (flagsOfAll (library)), chosen (codesOf (library, choice)) {}
    json::Object& addTo (json::Object& record, const std::string& code) const
    {
        return record.add ("msjcMb", targets.contains (code) ? 1 : 0).add ("msjcJx", chosen.contains (code) ? 1 : 0);
    }

private:
    const std::map<std::string, int> targets;
    const std::set<std::string> chosen;
};

// The conditions of a request as the list of requests shows them: "{0:[],1:[],2:[2]}", with the kind of buyer before the colon.
std::string writeConditions (const qzxg::ZiJinRequest& request)
{
    std::string text;
    for (const auto& [kind, conditions] : request.conditions)
    {
        text += (text.empty() ? "" : ",") + std::to_string (kind) + ":[";
        for (size_t i = 0; i < conditions.size(); ++i)
            text += (i > 0 ? "," : "") + std::to_string (conditions[i]);
        text += "]";
    }
    return "{" + text + "}";
}

// Answers the list of shares that one kind of buyer bought.
std::string answerFunds (Library& library, const FundsKind& kind, const qzxg::ZiJinRequest& request)
{
    const OtherPools others (library);
    json::Array list;
    for (const auto& purchase : purchasesOf (library, kind, request))
    {
        json::Object record { { "marketCode", purchase.code }, { kind.amount, purchase.money } };
        list.add (others.addTo (record, purchase.code));
    }
    return listAnswer (list);
}
}
}

using namespace service;

// When each pool was computed last. So the program knows which of its lists are out of date.
void qzxg::get (JsonCallback callback)
{
    answer ("qzxg::get", {}, std::move (callback), [] (Library& library)
    {
        json::Object all;
        for (auto* pool : Pool::all())
            all.add (pool->node, pool->computedAt (library));
        return all.text();
    });
}

// Tells the program of each pool that is computed anew.
void qzxg::subscribe (JsonCallback callback) { updates.subscribe (std::move (callback)); }
void qzxg::unsubscribe() { updates.unsubscribe(); }

// The shares of one strategy pool, or what one kind of buyer bought. The request may restrict them by signals.
void qzxg::QZdata_getCeLueXuanGu (ZiJinType type, const ZiJinRequest& request, JsonCallback callback)
{
    static const std::map<ZiJinType, Pool*> strategies {
        { ZiJinType::research, &research }, { ZiJinType::whiteHorse, &whiteHorse }, { ZiJinType::forecast, &forecast },
        { ZiJinType::basic, &basic }, { ZiJinType::combined, &combined }, { ZiJinType::technical, &technical },
        { ZiJinType::funds, &funds }, { ZiJinType::choice, &choice } };
    const auto signals = request.signal + (request.signal.empty() || request.overlays.empty() ? "" : ",") + request.overlays;
    answer ("qzxg::QZdata_getCeLueXuanGu",
            { std::to_string (static_cast<int> (type)), runtime::decoded (signals), writeConditions (request) },
            std::move (callback), [=] (Library& library)
    {
        if (const auto strategy = strategies.find (type); strategy != strategies.end())
            return strategy->second->answer (library, signals);
        for (const auto& kind : fundsKinds)
            if (kind.type == type)
                return answerFunds (library, kind, request);
        return refusal (404, "没有这个股池");
    });
}

// Brings together what executives, trading seats and the main force bought. Each share is listed once, with a mark for each kind of buyer that
// bought it. `byFunds` puts the largest sums first.
void qzxg::QZdata_getIntersection (const ZiJinRequest& request, JsonCallback callback, bool byFunds)
{
    answer ("qzxg::QZdata_getIntersection",
            { runtime::decoded (request.signal), writeConditions (request), byFunds ? "byFunds" : "" },
            std::move (callback), [=] (Library& library)
    {
        struct Bought { std::set<std::string> marks; double money = 0; };
        std::map<std::string, Bought> shares;
        for (const auto& kind : fundsKinds)
            for (const auto& purchase : purchasesOf (library, kind, request))
            {
                shares[purchase.code].marks.insert (kind.mark);
                shares[purchase.code].money += purchase.money;
            }
        std::vector<std::pair<std::string, Bought>> order (shares.begin(), shares.end());
        if (byFunds)
            std::stable_sort (order.begin(), order.end(), [] (const auto& a, const auto& b) { return a.second.money > b.second.money; });

        const OtherPools others (library);
        json::Array list;
        for (const auto& [code, bought] : order)
        {
            json::Object record { { "marketCode", code } };
            for (const char* mark : { "longhu", "zhuli", "gaoguan" })
                record.add (mark, bought.marks.contains (mark) ? 1 : 0);
            list.add (others.addTo (record, code));
        }
        return listAnswer (list);
    });
}

// The advisers who stand behind the strategies, with their licence numbers.
void qzxg::QZdata_getTeachers (const std::string& token, JsonCallback callback)
{
    answer ("qzxg::QZdata_getTeachers", { runtime::masked (token) }, std::move (callback), [] (Library&)
    {
        json::Array teachers;
        for (const auto& [title, text] : std::initializer_list<std::pair<const char*, const char*>> {
                 { "沈知远", "证券投资咨询（投资顾问）执业编号：A0000000000101，负责基本面与研报策略，从业十六年。" },
                 { "顾明澜", "证券投资咨询（投资顾问）执业编号：A0000000000102，负责资金面策略，长期跟踪主力资金与融资余额的变化，从业十二年。" },
                 { "陆以安", "证券投资咨询（投资顾问）执业编号：A0000000000103，负责技术面策略，从业九年。" },
                 { "程若川", "证券投资咨询（投资顾问）执业编号：A0000000000104，负责组合与风险控制，擅长中长线趋势跟踪，从业十四年。" } })
            teachers.add (json::Object { { "title", title }, { "certification_info", text } });
        return json::Object { { "success", true }, { "data", teachers } }.text();
    }, Library::Server::account);
}
