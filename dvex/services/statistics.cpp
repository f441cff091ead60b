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
    const auto isRisingOn = [&] (size_t day)
    {
        const auto barsUntilDay = std::span (bars).first (day + 1);
        return market::averageClose (barsUntilDay, fastDays) >= market::averageClose (barsUntilDay, slowDays);
    };
    std::vector<Stage> stages;
    std::optional<double> firstClose;                    // of the present stage; none before the first crossing
    for (size_t day = slowDays; day < bars.size(); ++day)
    {
        const bool wasRising = isRisingOn (day - 1);
        const bool haveCrossed = isRisingOn (day) != wasRising;
        const bool isLastDay = day + 1 == bars.size();
        if (firstClose && (haveCrossed || isLastDay))
            stages.push_back ({ wasRising, (bars[day].close / *firstClose - 1) * 100 });
        if (haveCrossed)
            firstClose = bars[day].close;
    }
    return stages;
}

double rounded (double value) { return std::round (value * 100) / 100; }

// What somebody gained who held a share in some stages, in percent.
struct Gains
{
    int count = 0, successes = 0;
    double best = 0, total = 0;

    void add (double gain)
    {
        ++count;
        if (gain > 0)
            ++successes;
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
        constexpr size_t mostDays = 1200;
        const auto* security = library.exchange.find (code);
        const bool isShare = security != nullptr && security->type == market::securityTypes::share;
        const auto end = library.exchange.now() + market::secondsPerDay;
        std::vector<v1::HisQuote> bars;
        if (isShare)
            bars = library.exchange.dayBars (security->code, mostDays, end, market::Adjustment::forward);
        if (bars.empty())
            return json::Object { { "msg", "没有数据" }, { "state", false } }.text();

        Gains rising, falling;
        double capital = 1;
        for (const auto& stage : stagesOf (bars))
        {
            if (stage.rising)
            {
                rising.add (stage.change);
                capital *= 1 + stage.change / 100;
            }
            else
                falling.add (-stage.change);             // an avoided loss counts as a gain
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
