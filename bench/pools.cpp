// What pools cost the market data library, in milliseconds of processor time: the first answer, which computes the pool, and another.
//
//   bench_pools
#include <chrono>
#include <cstdio>
#include <ctime>
#include <future>
#include <map>

#include <dvex/dvex.h>

namespace
{
using Ask = std::function<void (JsonCallback)>;

double getCost (const Ask& ask)
{
    const auto now = [] { return 1e3 * static_cast<double> (std::clock()) / CLOCKS_PER_SEC; };
    const double start = now();
    std::promise<void> done;
    ask ([&] (const std::string&, const std::string&, dvex::getter_indicator) { done.set_value(); });
    done.get_future().wait();
    return now() - start;
}

Ask strategy (qzxg::ZiJinType type)
{
    return [=] (JsonCallback callback) { qzxg::QZdata_getCeLueXuanGu (type, { .signal = "" }, std::move (callback)); };
}

// 历史表现 of the latest month, its first answer
template <typename Call> Ask past (const Call& call)
{
    return [=] (JsonCallback callback) { call (std::string(), std::string(), qzxg::TitleTech::gain20, true, callback, 1, 195); };
}
}

int main()
{
    using enum qzxg::ZiJinType;
    const std::pair<const char*, Ask> pools[] {
        { "combination", [] (JsonCallback callback) { yjsd::getResult ("qz_1_sec_8", "orva蓝变粉,操盘提醒站上中轨", false, std::move (callback), 1, 4000); } },
        { "margin trading", [] (JsonCallback callback) { lrcl::getResult ("", std::move (callback)); } },
        { "northbound", [] (JsonCallback callback) { bxzj::getYouXuan ("", std::move (callback)); } },
        { "holdings", [] (JsonCallback callback) { jgcc::getResult (jgcc::PositionType::publicFunds, "", std::move (callback)); } },
        { "research", strategy (research) }, { "white horse", strategy (whiteHorse) }, { "forecast", strategy (forecast) },
        { "basic", strategy (basic) }, { "combined", strategy (combined) }, { "technical", strategy (technical) },
        { "funds", strategy (funds) }, { "choice", strategy (choice) }, { "main force", strategy (mainForce) },
        { "past signals", past ([] (auto... rest) { qzxg::QZdata_getLiShiZhanJi ("趋势共振", rest...); }) },
        { "past contested", past ([] (auto... rest) { qzxg::QZdata_get20Intersection (rest...); }) },
        { "past seats", past ([] (auto... rest) { qzxg::QZdata_get20CeLueXuanGu (seats, "基础", rest...); }) },
        { "past combination", past ([] (auto... rest) { yjsd::getHistoryResult (yjsd::TypeGroup (1), rest...); }) },
        { "past northbound", past ([] (auto... rest) { bxzj::getHistoryResult (rest...); }) },
        { "past margin", past ([] (auto... rest) { lrcl::getHistoryResult (rest...); }) },
    };
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=0\n");
    std::printf ("%-16s %8s %8s\n", "", "first", "again");
    for (const auto& [name, ask] : pools)
    {
        const double first = getCost (ask);
        std::printf ("%-16s %8.1f %8.1f\n", name, first, getCost (ask));
    }
    dvx_fini();
}
