// Rising and falling stages by the crossings of two averages, as the indicator "orva" colours them.
#include <dvex/statistics.h>

#include <optional>

#include "market/Averages.h"
#include "services/Service.h"

namespace service
{
namespace
{
struct Stage { bool rising = false; double change = 0; };               // percent

// The stages of a share. In a rising stage the average of 5 days is at least that of 10 days, in a falling stage it is lower.
// A stage lasts from the close of the day on which the averages cross until the close at their next crossing. The last stage still runs.
std::vector<Stage> stagesOf (const std::vector<v1::HisQuote>& bars)
{
    constexpr size_t fastDays = 5, slowDays = 10;
    const auto isRisingOn = [&] (size_t i)
    {
        const auto barsUntilDay = std::span (bars).first (i + 1);
        return market::averageClose (barsUntilDay, fastDays) >= market::averageClose (barsUntilDay, slowDays);
    };
    std::vector<Stage> stages;
    std::optional<size_t> firstDay;                      // of the present stage; none before the first crossing
    for (size_t i = slowDays; i < bars.size(); ++i)
    {
        const bool wasRising = isRisingOn (i - 1);
        const bool haveCrossed = isRisingOn (i) != wasRising;
        const bool isLastDay = i + 1 == bars.size();
        if (firstDay && (haveCrossed || isLastDay))
            stages.push_back ({ wasRising, (bars[i].close / bars[*firstDay].close - 1) * 100 });
        if (haveCrossed)
            firstDay = i;
    }
    return stages;
}

double rounded (double value) { return std::round (value * 100) / 100; }

struct Sums
{
    int count = 0, successes = 0;
    double best = 0, total = 0;

    void add (double gain)
    {
        ++count;
        successes += gain > 0 ? 1 : 0;
        best = std::max (best, gain);
        total += gain;
    }
    double average() const { return count > 0 ? total / count : 0; }
    std::string successPercent() const { return json::numberText (count > 0 ? rounded (100.0 * successes / count) : 0); }
};

std::string timeText (int64_t time) { return market::dateText (time) + " 00:00:00"; }
}
}

// What somebody would have earned who held a share only in its rising stages, and the losses that he avoided in the falling ones.
void dvex::QZdata_getLiShiShouYiTongJi (const std::string& code, JsonCallback callback)
{
    using namespace service;
    answer ("dvex::QZdata_getLiShiShouYiTongJi", { code }, std::move (callback), [code] (Library& library)
    {
        const auto* security = library.exchange.find (code);
        if (security == nullptr || security->type != market::securityTypes::share)
            return json::Object { { "msg", "没有数据" }, { "state", false } }.text();
        const auto bars = library.exchange.dayBars (security->code, 1200, library.exchange.now() + market::secondsPerDay,
                                                    market::Adjustment::forward);
        if (bars.empty())
            return json::Object { { "msg", "没有数据" }, { "state", false } }.text();
        Sums rising, falling;
        double capital = 1;
        for (const auto& stage : stagesOf (bars))
        {
            if (stage.rising)
            {
                rising.add (stage.change);
                capital *= 1 + stage.change / 100;
            }
            else
                falling.add (-stage.change);             // a loss that was avoided counts as a gain
        }
        const json::Object row { { "secCode", security->code }, { "firstDate", timeText (bars.front().time) },
                                 { "latestDate", timeText (bars.back().time) }, { "days", bars.size() },
                                 { "totalEarning", rounded ((capital - 1) * 100) },
                                 { "attackTimes", rising.count }, { "winRatio", rising.successPercent() },
                                 { "maxEarning", rounded (rising.best) }, { "avgEarningRatio", rounded (rising.average()) },
                                 { "avoidTimes", falling.count }, { "avoidRatio", falling.successPercent() },
                                 { "maxAvoidLoss", rounded (falling.best) }, { "avgAvoidLoss", rounded (falling.average()) } };
        return json::Object { { "msg", "成功" }, { "state", true }, { "data", json::Object { { "list", json::Array().add (row) } } } }.text();
    });
}
