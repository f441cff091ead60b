// Rising and falling stages by the crossings of two averages, as the indicator "orva" colours them.
#include <dvex/statistics.h>

#include <span>

#include "market/Averages.h"
#include "services/Service.h"

namespace service
{
namespace
{
struct Stage { bool rising = false; double change = 0; };               // percent
constexpr size_t daysOfShortAverage = 5, daysOfLongAverage = 10;     // days

// A share is rising while its average price of 5 days is at least that of 10 days.
bool isRising (const std::vector<v1::HisQuote>& days, size_t day)
{
    const auto daysUntilThen = std::span (days).first (day + 1);
    return market::averageClose (daysUntilThen, daysOfShortAverage) >= market::averageClose (daysUntilThen, daysOfLongAverage);
}

// The days on which a share begins to rise or to fall, and the last day.
std::vector<size_t> turningDaysOf (const std::vector<v1::HisQuote>& days)
{
    std::vector<size_t> turningDays;
    for (size_t day = daysOfLongAverage; day < days.size(); ++day)
        if (day + 1 == days.size() || isRising (days, day) != isRising (days, day - 1))
            turningDays.push_back (day);
    return turningDays;
}

// Divides the past of a share into stages in which it rises or falls.
std::vector<Stage> stagesOf (const std::vector<v1::HisQuote>& days)
{
    const auto turningDays = turningDaysOf (days);
    std::vector<Stage> stages;
    for (size_t i = 1; i < turningDays.size(); ++i)
    {
        const size_t firstDay = turningDays[i - 1], lastDay = turningDays[i];
        stages.push_back ({ isRising (days, firstDay), (days[lastDay].close / days[firstDay].close - 1) * 100 });
    }
    return stages;
}

// What somebody gained who held a share in some stages, in percent.
struct Gains
{
    int count = 0, countAboveZero = 0;
    double best = 0, sum = 0, capital = 1;

    void add (double gain)
    {
        ++count;
        if (gain > 0)
            ++countAboveZero;
        best = std::max (best, gain);
        sum += gain;
        capital *= 1 + gain / 100;
    }
    double total() const { return (capital - 1) * 100; }
    double average() const { return count > 0 ? sum / count : 0; }
    std::string percentAboveZero() const { return json::numberText (count > 0 ? rounded (100.0 * countAboveZero / count) : 0); }
};

std::string timeText (int64_t time) { return market::dateText (time) + " 00:00:00"; }

// What somebody gained who held a share while it was rising. Average prices decide what counts as rising, so the price
// itself may be lower at the end: such a gain is below 0.
Gains gainsWhileRising (const std::vector<Stage>& stages)
{
    Gains gains;
    for (const auto& stage : stages)
        if (stage.rising)
            gains.add (stage.change);
    return gains;
}

// Which losses somebody avoided who didn't hold a share while it was falling. A fall by 5% is an avoided loss of 5.
Gains lossesAvoidedWhileFalling (const std::vector<Stage>& stages)
{
    Gains avoidedLosses;
    for (const auto& stage : stages)
        if (! stage.rising)
            avoidedLosses.add (-stage.change);
    return avoidedLosses;
}

// Tells what somebody would have gained who held a share only while it was rising, and which losses he would have
// avoided while it was falling. Both are in percent.
json::Object resultOf (const std::string& code, const std::vector<v1::HisQuote>& days)
{
    const auto stages = stagesOf (days);
    const auto gains = gainsWhileRising (stages), avoidedLosses = lossesAvoidedWhileFalling (stages);
    return { { "secCode", code }, { "firstDate", timeText (days.front().time) }, { "latestDate", timeText (days.back().time) },
             { "days", days.size() }, { "totalEarning", rounded (gains.total()) }, { "attackTimes", gains.count },
             { "winRatio", gains.percentAboveZero() }, { "maxEarning", rounded (gains.best) }, { "avgEarningRatio", rounded (gains.average()) },
             { "avoidTimes", avoidedLosses.count }, { "avoidRatio", avoidedLosses.percentAboveZero() },
             { "maxAvoidLoss", rounded (avoidedLosses.best) }, { "avgAvoidLoss", rounded (avoidedLosses.average()) } };
}
}
}

// Answers with what somebody would have gained who held a share only while it was rising.
void dvex::QZdata_getLiShiShouYiTongJi (const std::string& code, JsonCallback callback)
{
    using namespace service;
    answer ("dvex::QZdata_getLiShiShouYiTongJi", ForLog { code }, std::move (callback), [code] (Library& library)
    {
        const auto* security = library.exchange.find (code);
        const bool isShare = security != nullptr && security->type == market::securityTypes::share;
        constexpr size_t mostDays = 1200;
        const auto end = library.exchange.now() + market::secondsPerDay;
        std::vector<v1::HisQuote> days;
        if (isShare)
            days = library.exchange.dayBars (security->code, mostDays, end, market::Adjustment::forward);
        if (days.empty())
            return json::Object { { "msg", "没有数据" }, { "state", false } }.text();
        const json::Object data { { "list", json::Array().add (resultOf (security->code, days)) } };
        return json::Object { { "msg", "成功" }, { "state", true }, { "data", data } }.text();
    });
}
