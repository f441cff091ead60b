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
using market::Buyer, market::fixedText;
enum PoolFlag { researchFlag = 1, basicFlag = 2, whiteHorseFlag = 4, forecastFlag = 8 };
constexpr int researchDays = 30;

PoolUpdates updates { "qzxg", {} };

// Pools that other requests tell of.
Pool oneKey { "yijiansandiao" }, indicators { "TeSeZhiBiao" }, researchTables { "YanBaoCeLue" };
Pool boughtShares { "ZiJinQiangChouUpdateFlag", Pool::findNothing, Pool::Schedule::halfHourly };

Pool research { "MuBiao_YB", [] (Library& library, int64_t time)
{
    PoolItems items;
    const auto earliest = time - researchDays * market::secondsPerDay;
    for (const auto& paper : library.articles.between (market::Subject::research, earliest, time + 1))
        items.push_back ({ paper.code, json::Object { { "market_code", paper.code }, { "research_title", paper.title },
                                                      { "research_pdf_pc", "#addr#/info_detail/2?url=" + paper.link },
                                                      { "research_create_timestamp", paper.time * 1000 } } });
    return items;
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
    const auto paper = library.articles.dayOfLastPaper (code, time);
    return nameOf (market::AnalystView (library.exchange, code, paper != 0 ? paper : time).rating());
}

Pool forecast { "MuBiao_YQ", [] (Library& library, int64_t time)
{
    PoolItems items;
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

// Tells which shares are in the pools `research`, `basic`, `whiteHorse` and `forecast`: the flags of a share have one bit for each of its pools.
std::map<std::string, int> poolFlagsByCode (Library& library)
{
    const std::pair<Pool*, PoolFlag> pools[] { { &research, researchFlag }, { &basic, basicFlag },
                                               { &whiteHorse, whiteHorseFlag }, { &forecast, forecastFlag } };
    std::map<std::string, int> flagsByCode;
    for (const auto& [pool, flag] : pools)
        for (const auto& code : pool->codes (library))
            flagsByCode[code] |= flag;
    return flagsByCode;
}

Pool combined { "MuBiao_ZH", [] (Library& library, int64_t time)
{
    PoolItems items;
    for (const auto& [code, flags] : poolFlagsByCode (library))
        if (std::popcount (static_cast<unsigned> (flags & ~basicFlag)) >= 2)
        {
            const auto expected = newestForecastOf (library.exchange, code);
            items.push_back ({ code, json::Object { { "marketCode", code }, { "eps", std::round (expected.eps * 10000) / 10000 },
                                                    { "compreRatingCn", ratingOf (library, code, time) } } });
        }
    return items;
} };

// The shares that gave at least one of these signals on the last five trading days up to `time`.
PoolItems sharesWithAny (Library& library, int64_t time, std::initializer_list<const char*> signalNames)
{
    market::SignalSet wantedSignals = 0;
    for (const auto* name : signalNames)
        wantedSignals |= market::Signals::named (name);
    const auto recentSignals = RecentSignals::at (library, time);
    auto codes = allShareCodes (library.exchange);
    std::erase_if (codes, [&] (const std::string& code) { return ! recentSignals->gaveSignal (code, wantedSignals); });
    return itemsOf (codes);
}

Pool technical { "MuBiao_JS", [] (Library& library, int64_t time) { return sharesWithAny (library, time, { "顺藤摸瓜", "空中加油" }); } };
Pool funds { "MuBiao_ZJ", [] (Library& library, int64_t time) { return sharesWithAny (library, time, { "快速增持", "火速增持", "极速增持" }); } };

Pool choice { "JingXuan", [] (Library& library, int64_t time)
{
    const auto recentSignals = RecentSignals::at (library, time);
    std::set<std::string> bought;
    for (const auto kind : { Buyer::executives, Buyer::brokers, Buyer::largeInvestors })
        for (const auto& purchase : library.exchange.buyers().latestPurchases (kind, time))
            bought.insert (purchase.code);
    PoolItems items;
    for (const auto& [code, flags] : poolFlagsByCode (library))
        if (recentSignals->gaveSignal (code, market::Signals::named ("放量上攻"))
            && recentSignals->gaveSignalOnLastDay (code, market::Signals::named ("趋势共振")))
            items.push_back ({ code, json::Object { { "marketCode", code }, { "flag", flags }, { "zjjmQc", bought.contains (code) ? 1 : 0 } } });
    return items;
} };

struct KindOfBuyer { qzxg::StrategyPool pool; Buyer buyer; const char* moneyKey; };
constexpr KindOfBuyer kindsOfBuyers[] { { qzxg::StrategyPool::executives, Buyer::executives, "executiveFunds" },
                                        { qzxg::StrategyPool::seats, Buyer::brokers, "seatFouds" },
                                        { qzxg::StrategyPool::mainForce, Buyer::largeInvestors, "daDanFouds" } };

const std::map<qzxg::StrategyPool, Pool*> poolsOfStrategies {
    { qzxg::StrategyPool::research, &research }, { qzxg::StrategyPool::whiteHorse, &whiteHorse }, { qzxg::StrategyPool::forecast, &forecast },
    { qzxg::StrategyPool::basic, &basic }, { qzxg::StrategyPool::combined, &combined }, { qzxg::StrategyPool::technical, &technical },
    { qzxg::StrategyPool::funds, &funds }, { qzxg::StrategyPool::choice, &choice } };

// What one kind of buyer had bought at a time. Many requests ask for the same time, so these purchases are kept.
std::vector<market::Purchase> purchasesAt (Library& library, Buyer buyer, int64_t time)
{
    static KeptResults<std::pair<Buyer, int64_t>, std::vector<market::Purchase>> lastPurchases;
    return lastPurchases.get ({ buyer, time }, [&] { return library.exchange.buyers().latestPurchases (buyer, time); });
}

// The conditions for purchases that a user can switch on. What the first two mean differs from one kind of buyer to the next.
enum Condition { firstCondition, secondCondition, bestChoice };

// Whether the user sees a purchase. If he switched on `bestChoice`, only that counts. Otherwise it must meet one of his conditions, if he has any.
bool isWanted (const market::Purchase& purchase, const std::set<int>& conditions)
{
    if (conditions.contains (bestChoice))
        return purchase.isBestChoice;
    return conditions.empty() || (conditions.contains (firstCondition) && purchase.meetsFirstSearchCondition)
                              || (conditions.contains (secondCondition) && purchase.meetsSecondSearchCondition);
}

// Leaves only what was bought on the newest day, with the money that was paid on that day.
void keepNewestDay (std::vector<market::Purchase>& purchases)
{
    std::erase_if (purchases, [] (const market::Purchase& purchase) { return purchase.moneyOfNewestDay <= 0; });
    for (auto& purchase : purchases)
        purchase.money = purchase.moneyOfNewestDay;
}

std::set<int> conditionsFor (Buyer buyer, const qzxg::StrategyPoolRequest& request)
{
    const auto found = request.conditions.find (static_cast<int> (buyer));
    return found != request.conditions.end() ? std::set (found->second.begin(), found->second.end()) : std::set<int>();
}

// Whether a user wants only what brokers bought on the newest day. For purchases of more days, he switches on the second condition.
bool wantsOnlyNewestDay (Buyer buyer, const std::set<int>& conditions) { return buyer == Buyer::brokers && ! conditions.contains (secondCondition); }

// Finds the shares that one kind of buyer has bought lately, such as the executives of companies. The user can set
// conditions for the purchases, and ask for signals: patterns in the trade of a share that may announce a rise.
std::vector<market::Purchase> requestedPurchases (Library& library, Buyer buyer, const qzxg::StrategyPoolRequest& request)
{
    // Purchases are updated every half hour of trade. Until the next update, users see those of the last one.
    const auto timeOfLastUpdate = boughtShares.updateTime (library);

    // A function that tells whether a share gave all wanted signals.
    const auto gaveWantedSignals = signalCondition (library, timeOfLastUpdate, request.signal);
    const auto conditions = conditionsFor (buyer, request);
    auto purchases = purchasesAt (library, buyer, timeOfLastUpdate);

    // Of what brokers bought, only the newest day is shown, unless a condition asks for more days.
    if (wantsOnlyNewestDay (buyer, conditions))
        keepNewestDay (purchases);
    std::erase_if (purchases, [&] (const auto& purchase) { return ! isWanted (purchase, conditions) || ! gaveWantedSignals (purchase.code); });
    return purchases;
}

// Marks in the record of a share whether it is also in one of the pools by company figures ("msjcMb"), and in the pool `choice` ("msjcJx").
struct PoolMarks
{
    explicit PoolMarks (Library& library) : poolsByFigures (poolFlagsByCode (library)), choices (choice.codes (library)) {}
    json::Object& addTo (json::Object& record, const std::string& code) const
    {
        return record.add ("msjcMb", poolsByFigures.contains (code) ? 1 : 0).add ("msjcJx", choices.contains (code) ? 1 : 0);
    }

    const std::map<std::string, int> poolsByFigures;
    const std::set<std::string> choices;
};

// Joins two lists of names, such as "放量上攻,趋势共振". One of them may be empty.
std::string joinLists (const std::string& a, const std::string& b) { return a.empty() || b.empty() ? a + b : a + "," + b; }

// Writes the conditions of a request for the log: "{0:[],1:[],2:[2]}", with the kind of buyer before the colon.
std::string writeConditions (const qzxg::StrategyPoolRequest& request)
{
    std::vector<std::string> conditionsOfKinds;
    for (const auto& [kind, conditions] : request.conditions)
        conditionsOfKinds.push_back (std::to_string (kind) + ":" + json::Array (conditions).text());
    return "{" + runtime::joined (conditionsOfKinds, ",") + "}";
}

// Answers with the shares that one kind of buyer, such as brokers, bought, and for how much money. Each record also has
// marks that tell whether the share is in certain pools: the program's lists of shares that may be worth buying.
std::string answerPurchases (Library& library, const KindOfBuyer& kind, const qzxg::StrategyPoolRequest& request)
{
    const PoolMarks poolMarks (library);
    json::Array list;
    for (const auto& purchase : requestedPurchases (library, kind.buyer, request))
    {
        json::Object record { { "marketCode", purchase.code }, { kind.moneyKey, purchase.money } };
        list.add (poolMarks.addTo (record, purchase.code));
    }
    return listAnswer (list);
}

struct BoughtShare { std::set<Buyer> buyers; double money = 0; };

// The shares that executives, brokers or large investors bought, by code: who bought each of them, and for how much money together.
std::map<std::string, BoughtShare> sharesOfAnyBuyer (Library& library, const qzxg::StrategyPoolRequest& request)
{
    std::map<std::string, BoughtShare> sharesByCode;
    for (const auto& kind : kindsOfBuyers)
        for (const auto& purchase : requestedPurchases (library, kind.buyer, request))
        {
            auto& share = sharesByCode[purchase.code];
            share.buyers.insert (kind.buyer);
            share.money += purchase.money;
        }
    return sharesByCode;
}
}
}

using namespace service;

// Answers with the time at which each pool was updated last. A pool is a list of shares that are picked by a rule. So the
// program knows which of the lists that it has are out of date.
void qzxg::get (JsonCallback callback)
{
    // The answer is found later, on another thread.
    answer ("qzxg::get", {}, std::move (callback), [] (Library& library)
    {
        json::Object updateTimes;
        for (auto* pool : Pool::all())
            updateTimes.add (pool->name, pool->updateTimeInMilliseconds (library));
        return updateTimes.text();
    });
}

// Tells the program of each pool that is updated from now on.
void qzxg::subscribe (JsonCallback callback) { updates.subscribe (std::move (callback)); }
void qzxg::unsubscribe() { updates.unsubscribe(); }

// Answers a request for the shares in a pool: one of the program's lists of shares that may be worth buying. Either a
// strategy has chosen them, or one kind of buyer has bought them, such as the executives of companies.
void qzxg::QZdata_getCeLueXuanGu (StrategyPool pool, const StrategyPoolRequest& request, JsonCallback callback)
{
    // Users can ask for only those shares that gave certain signals: patterns in their trade that may announce a rise.
    // `overlays` are further signals. They only count in the pools of strategies, not for what a kind of buyer bought.
    const auto signals = joinLists (request.signal, request.overlays);
    const Arguments argumentsForLog { std::to_string (static_cast<int> (pool)), runtime::decoded (signals), writeConditions (request) };

    // The answer is found later, on another thread.
    answer ("qzxg::QZdata_getCeLueXuanGu", argumentsForLog, std::move (callback), [=] (Library& library)
    {
        if (poolsOfStrategies.contains (pool))
            return poolsOfStrategies.at (pool)->itemsAsJson (library, signals);

        // If the pool isn't that of a strategy, it belongs to a kind of buyer.
        for (const auto& kind : kindsOfBuyers)
            if (kind.pool == pool)
                return answerPurchases (library, kind, request);

        // The message says that there is no such pool.
        return refusal (404, "没有这个股池");
    });
}

// Answers a request for the shares that executives, brokers or large investors have bought lately. Despite the
// function's name, one of these buyers is enough. `byFunds` puts the largest sums of money first.
void qzxg::QZdata_getIntersection (const StrategyPoolRequest& request, JsonCallback callback, bool byFunds)
{
    const Arguments argumentsForLog { runtime::decoded (request.signal), writeConditions (request), byFunds ? "byFunds" : "" };

    // The answer is found later, on another thread.
    answer ("qzxg::QZdata_getIntersection", argumentsForLog, std::move (callback), [=] (Library& library)
    {
        const auto sharesByCode = sharesOfAnyBuyer (library, request);
        std::vector<std::pair<std::string, BoughtShare>> shares (sharesByCode.begin(), sharesByCode.end());
        if (byFunds)
            std::ranges::stable_sort (shares, std::greater(), [] (const auto& codeAndShare) { return codeAndShare.second.money; });
        const PoolMarks poolMarks (library);
        json::Array list;
        for (const auto& [code, share] : shares)
        {
            // The program knows the buyers by these Chinese names. A 1 says that they have bought the share.
            json::Object record { { "marketCode", code }, { "longhu", share.buyers.contains (Buyer::brokers) ? 1 : 0 },
                                  { "zhuli", share.buyers.contains (Buyer::largeInvestors) ? 1 : 0 },
                                  { "gaoguan", share.buyers.contains (Buyer::executives) ? 1 : 0 } };

            // Also tell whether the share is in other pools: the program's lists of shares that may be worth buying.
            list.add (poolMarks.addTo (record, code));
        }
        return listAnswer (list);
    });
}

// Answers with the advisers who stand behind the strategies, and their licence numbers. They are the same for every user.
void qzxg::QZdata_getTeachers (const std::string& token, JsonCallback callback)
{
    answer ("qzxg::QZdata_getTeachers", ForLog { runtime::masked (token) }, std::move (callback), [] (Library&)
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
