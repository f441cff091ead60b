// Position advice: scores of the market every five minutes, and the weight that follows from them.
#include <dvex/cwkz.h>

#include "market/Northbound.h"
#include "services/Service.h"

namespace
{
using service::Library;

json::Object writeWeight (const market::PositionWeight& weight) { return { { "modifyTime", weight.time }, { "weightScore", weight.tenths } }; }

// Scores of the money on the market: how much more large investors have bought than sold, in five days and on the
// latest day, and how much is traded in Shanghai and in Shenzhen.
json::Object writeMoneyScores (const market::PositionScores& scores)
{
    return { { "balanceScores", scores.netOfFiveDays }, { "purchaseScores", scores.netOfDay },
             { "shMeasuringVolScores", scores.shanghaiVolume }, { "szMeasuringVolScores", scores.shenzhenVolume } };
}

// The names under which the program gets the scores: Chinese words in Latin letters.
constexpr auto trendOfMarket = "dapanzoushi", fundamentals = "jibenmian", sentiment = "qingxumian", money = "zijinmian";

// Lists the scores of the market, which are high if much speaks for shares. The last entry is the weight: which part of
// their money users should hold in shares now. Each entry is a name and its value.
std::vector<std::pair<std::string, json::Value>> listAdvice (Library& library)
{
    const auto scores = library.positionAdvice.scores();
    std::vector<std::pair<std::string, json::Value>> list {
        { trendOfMarket, json::Object { { "score", scores.trend } } },
        { fundamentals, json::Object { { "score", scores.fundamentals } } },
        { sentiment, json::Object { { "emotionalFinalScores", scores.sentiment } } },
        { money, writeMoneyScores (scores) } };

    // Before the day's trade begins, there is no weight if the exchange knows too few earlier days.
    const auto latestWeights = library.positionAdvice.weights (1);
    if (! latestWeights.empty())
        list.emplace_back ("weightScores", writeWeight (latestWeights.front()));
    return list;
}

// The subscriber gets new advice every five minutes of the exchange's clock.
service::Feed subscribedAdvice { "cwkz", [] (Library& library, const service::Arguments& subscription, service::CheckTimes times)
{
    constexpr int64_t fiveMinutes = 5 * 60;
    if (times.hasNewPeriodBegun (fiveMinutes))
        for (const auto& [name, content] : listAdvice (library))
            subscribedAdvice.pushToSubscribers (subscription, service::nodeMessage ("/cwkz/" + name, content.text));
} };
}

// Which part of one's capital is best held in shares now, and the scores of the market from which this follows.
void cwkz::get (JsonCallback callback)
{
    service::answer ("cwkz::get", {}, std::move (callback), [] (Library& library)
    {
        json::Object answer;
        for (const auto& [name, content] : listAdvice (library))
            answer.add (name, content);
        return answer.text();
    });
}

// Which part of one's capital was best held in shares, on each trading day of the past year.
void cwkz::getHistory (JsonCallback callback)
{
    service::answer ("cwkz::getHistory", {}, std::move (callback), [] (Library& library)
    {
        constexpr size_t tradingDaysOfYear = 250;
        json::Array list;
        for (const auto& weight : library.positionAdvice.weights (tradingDaysOfYear))
            list.add (writeWeight (weight));
        return json::Object { { "object", json::serialized (list) } }.text();
    });
}

void cwkz::subscribe (JsonCallback callback) { subscribedAdvice.subscribe ({}, std::move (callback)); }
void cwkz::unsubscribe() { subscribedAdvice.unsubscribe ({}); }
