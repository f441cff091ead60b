// Rising and falling stages by the crossings of two averages, as the indicator "orva" colours them.
#include <dvex/statistics.h>

#include "market/Averages.h"
#include "services/Service.h"

namespace service
{
namespace
{
struct Stage { bool rising = false; double change = 0; };               // percent

// A stage lasts from the close of the day that changed the colour to the next such close; the last one still runs.
std::vector<Stage> stagesOf (const std::vector<v1::HisQuote>& bars)
{
    constexpr size_t fastDays = 5, slowDays = 10;
    const auto rises = [&] (size_t i)
    {
        const auto known = std::span (bars).first (i + 1);
        return market::averageClose (known, fastDays) >= market::averageClose (known, slowDays);
    };
    std::vector<Stage> stages;
    size_t start = 0;                                    // of the present stage; 0: it began before the first averages
    for (size_t i = slowDays; i < bars.size(); ++i)
    {
        const bool rose = rises (i - 1), changed = rises (i) != rose, last = i + 1 == bars.size();
        if (start > 0 && (changed || last))
            stages.push_back ({ rose, (bars[i].close / bars[start].close - 1) * 100 });
        if (changed)
            start = i;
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
    std::string ratio() const { return json::numberText (count > 0 ? rounded (100.0 * successes / count) : 0); }
};

std::string timeText (int64_t time) { return market::dateText (time) + " 00:00:00"; }
}
}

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
        double value = 1;
        for (const auto& stage : stagesOf (bars))
        {
            (stage.rising ? rising : falling).add (stage.rising ? stage.change : -stage.change);
            if (stage.rising)
                value *= 1 + stage.change / 100;
        }
        const json::Object row { { "secCode", security->code }, { "firstDate", timeText (bars.front().time) },
                                 { "latestDate", timeText (bars.back().time) }, { "days", bars.size() },
                                 { "totalEarning", rounded ((value - 1) * 100) },
                                 { "attackTimes", rising.count }, { "winRatio", rising.ratio() },
                                 { "maxEarning", rounded (rising.best) }, { "avgEarningRatio", rounded (rising.average()) },
                                 { "avoidTimes", falling.count }, { "avoidRatio", falling.ratio() },
                                 { "maxAvoidLoss", rounded (falling.best) }, { "avgAvoidLoss", rounded (falling.average()) } };
        return json::Object { { "msg", "成功" }, { "state", true }, { "data", json::Object { { "list", json::Array().add (row) } } } }.text();
    });
}
