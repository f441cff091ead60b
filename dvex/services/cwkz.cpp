// Position advice: scores of the market every five minutes, and the weight that follows from them.
#include <dvex/cwkz.h>

#include "market/Northbound.h"
#include "services/Service.h"

namespace
{
using service::Library;

constexpr size_t historyDays = 250;

json::Value writeWeight (const market::PositionWeight& weight)
{
    return json::Object { { "modifyTime", weight.time }, { "weightScore", weight.tenths } };
}

// What the position advice says of each category: trend, fundamentals, sentiment and money, and the newest weight, if there is one.
std::vector<std::pair<std::string, json::Value>> categoriesOf (Library& library)
{
    const auto scores = library.positionAdvice.scores();
    std::vector<std::pair<std::string, json::Value>> list
    {
        { "dapanzoushi", json::Object { { "score", scores.trend } } },
        { "jibenmian", json::Object { { "score", scores.fundamentals } } },
        { "qingxumian", json::Object { { "emotionalFinalScores", scores.sentiment } } },
        { "zijinmian", json::Object { { "balanceScores", scores.balance }, { "purchaseScores", scores.purchase },
                                      { "shMeasuringVolScores", scores.shanghaiVolume }, { "szMeasuringVolScores", scores.shenzhenVolume } } },
    };
    const auto newestWeight = library.positionAdvice.weights (1);
    if (! newestWeight.empty())
        list.emplace_back ("weightScores", writeWeight (newestWeight.back()));
    return list;
}

void watch (Library& library, const service::Arguments&, service::Look);
service::Family advice { "cwkz", watch };

// Sends the scores to a subscriber whenever five minutes of the exchange's clock are over.
void watch (Library& library, const service::Arguments& arguments, service::Look look)
{
    constexpr int64_t fiveMinutes = 5 * 60;
    if (look.hasNewPeriodBegun (fiveMinutes))
        for (const auto& [name, content] : categoriesOf (library))
            advice.pushToSubscribers (arguments, service::nodeMessage ("/cwkz/" + name, content.text));
}
}

void cwkz::get (JsonCallback callback)
{
    service::answer ("cwkz::get", {}, std::move (callback), [] (Library& library)
    {
        json::Object answer;
        for (const auto& [name, content] : categoriesOf (library))
            answer.add (name, content);
        return answer.text();
    });
}

// The recommended weight of shares on each day of the past year.
void cwkz::getHistory (JsonCallback callback)
{
    service::answer ("cwkz::getHistory", {}, std::move (callback), [] (Library& library)
    {
        json::Array list;
        for (const auto& weight : library.positionAdvice.weights (historyDays))
            list.add (writeWeight (weight));
        return json::Object { { "object", json::serialized (list) } }.text();
    });
}

void cwkz::subscribe (JsonCallback callback) { advice.subscribe ({}, std::move (callback)); }
void cwkz::unsubscribe() { advice.unsubscribe ({}); }
