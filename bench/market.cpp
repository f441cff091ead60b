// The market data library: its start, look-ups, search, and the time until an answer is there without simulated delay.
#include <condition_variable>
#include <mutex>

#include <benchmark/benchmark.h>
#include <dvex/dvex.h>
#include <dvex/market/Exchange.h>
#include <dvex/market/LimitUps.h>
#include <dvex/market/PeriodFlows.h>

namespace {

constexpr const char* settings = "[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=0\n";

// Waits for the one call of a callback.
class Waiter
{
public:
    void done()
    {
        std::lock_guard lock (mutex);
        called = true;
        changed.notify_all();
    }
    void wait()
    {
        std::unique_lock lock (mutex);
        changed.wait (lock, [this] { return called; });
        called = false;
    }

private:
    std::mutex mutex;
    std::condition_variable changed;
    bool called = false;
};

void startOfTheLibrary (benchmark::State& state)
{
    for (auto _ : state)
    {
        dvx_init (settings);
        state.PauseTiming();
        dvx_fini();
        state.ResumeTiming();
    }
}
BENCHMARK (startOfTheLibrary)->Unit (benchmark::kMillisecond)->Iterations (10);

class Running : public benchmark::Fixture
{
public:
    void SetUp (benchmark::State&) override { dvx_init (settings); }
    void TearDown (benchmark::State&) override { dvx_fini(); }
};

BENCHMARK_F (Running, securityByCode) (benchmark::State& state)
{
    v1::ObjInfo info;
    for (auto _ : state)
        benchmark::DoNotOptimize (v1::QZdata_GetGoodsinfo (info, "SH600000", 0));
}

BENCHMARK_F (Running, searchOfOneLetter) (benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize (v1::QZdata_SpiritChange ("Z", 50, [] (const auto&) {}, 63));
}

BENCHMARK_DEFINE_F (Running, sortOfAllShares) (benchmark::State& state)
{
    Waiter waiter;
    const auto sort = [&] { IBlockSort::get_once ({ "qz_1_sec_8" }, [&] (auto&&...) { waiter.done(); }); waiter.wait(); };
    sort();                                                  // the first one computes the day
    for (auto _ : state)
        sort();
}
BENCHMARK_REGISTER_F (Running, sortOfAllShares)->Unit (benchmark::kMillisecond)->UseRealTime();

// Six conditions, on figures and on quotes. The first run also reads what companies have published.
void filterOnce()
{
    Waiter waiter;
    filter::QZdata_f10Filter ("", { "qz_1_sec_8" },
                              { "ROE>3 and GrossMargin>30 and DebtRatio<50 "
                                "and NewPrice>5 and IncomeRatio>0 and IncomeRatio<60" },
                              {}, [&] (auto&&...) { waiter.done(); });
    waiter.wait();
}

BENCHMARK_DEFINE_F (Running, firstFilterOfAllShares) (benchmark::State& state)
{
    for (auto _ : state)
        filterOnce();
}
BENCHMARK_REGISTER_F (Running, firstFilterOfAllShares)->Unit (benchmark::kMillisecond)->Iterations (1)->MeasureProcessCPUTime();

BENCHMARK_DEFINE_F (Running, filterOfAllShares) (benchmark::State& state)
{
    filterOnce();
    for (auto _ : state)
        filterOnce();
}
BENCHMARK_REGISTER_F (Running, filterOfAllShares)->Unit (benchmark::kMillisecond)->MeasureProcessCPUTime();

BENCHMARK_F (Running, quoteAfterSubscribing) (benchmark::State& state)
{
    Waiter waiter;
    const auto quote = IFullQuoteStock::get ("SH600000");
    for (auto _ : state)
    {
        const auto key = quote->addCallback ([&] (auto&&...) { waiter.done(); });
        waiter.wait();
        quote->removeCallback (key);
    }
}

BENCHMARK_F (Running, fiveHundredBarsAfterSubscribing) (benchmark::State& state)
{
    Waiter waiter;
    const auto bars = IKStock::get ({ "SH600000", 5 });
    for (auto _ : state)
    {
        const auto key = bars->addCallback ([&] (auto&&...) { waiter.done(); });
        waiter.wait();
        bars->removeCallback (key);
    }
}

// What the machine pays for adding and removing, without any data.
BENCHMARK_F (Running, subscribeAndRemove) (benchmark::State& state)
{
    const auto quote = IFullQuoteStock::get ("SH600000");
    for (auto _ : state)
        quote->removeCallback (quote->addCallback ([] (auto&&...) {}));
}

// --- the simulated exchange alone

market::Settings standing()
{
    market::Settings settings;
    settings.start = market::parseTime ("2024-05-10 10:30:00");
    settings.speed = 0;
    return settings;
}

void exchangeStart (benchmark::State& state)
{
    for (auto _ : state)
        market::Exchange exchange (standing());
}
BENCHMARK (exchangeStart)->Unit (benchmark::kMillisecond);

// All A shares by change, three seconds after the last time.
void exchangeRanking (benchmark::State& state)
{
    market::Exchange exchange (standing());
    const auto& codes = exchange.findBlock ("qz_1_sec_8")->members;
    exchange.fieldValues (codes, 199);
    for (auto _ : state)
    {
        exchange.moveClock (exchange.now() + 3);
        benchmark::DoNotOptimize (exchange.fieldValues (codes, 199));
    }
}
BENCHMARK (exchangeRanking)->Unit (benchmark::kMillisecond)->Iterations (1000);

// All shares, as every three seconds while somebody follows the limit-ups.
void exchangeLimitUps (benchmark::State& state)
{
    market::Exchange exchange (standing());
    market::LimitUps limitUps (exchange);
    benchmark::DoNotOptimize (limitUps.today());
    for (auto _ : state)
    {
        state.PauseTiming();
        exchange.moveClock (exchange.now() + 3);
        state.ResumeTiming();
        benchmark::DoNotOptimize (limitUps.today());
    }
}
BENCHMARK (exchangeLimitUps)->Unit (benchmark::kMillisecond)->Iterations (500);

void exchangeQuote (benchmark::State& state, const char* code)
{
    market::Exchange exchange (standing());
    exchange.snapshot (code);
    for (auto _ : state)
    {
        exchange.moveClock (exchange.now() + 3);
        benchmark::DoNotOptimize (exchange.snapshot (code));
    }
}
BENCHMARK_CAPTURE (exchangeQuote, share, "SH600000")->Unit (benchmark::kMicrosecond)->Iterations (1000);
BENCHMARK_CAPTURE (exchangeQuote, index, "SH000001")->Unit (benchmark::kMicrosecond)->Iterations (1000);

// Main-force amounts of all shares and sectors over a year.
void exchangeYearOfFlows (benchmark::State& state)
{
    const market::Exchange exchange (standing());
    const auto last = exchange.currentDay() - market::secondsPerDay, first = last - 365 * market::secondsPerDay;
    for (auto _ : state)
    {
        benchmark::DoNotOptimize (exchange.periodFlows().ofShares (first, last));
        benchmark::DoNotOptimize (exchange.periodFlows().ofSectors (first, last));
    }
}
BENCHMARK (exchangeYearOfFlows)->Unit (benchmark::kMillisecond)->MeasureProcessCPUTime();

void exchangeTenYears (benchmark::State& state)
{
    const market::Exchange exchange (standing());
    for (auto _ : state)
        benchmark::DoNotOptimize (exchange.bars ("SH600000", 5, 100000, 0x7fffffff, market::Adjustment::forward));
}
BENCHMARK (exchangeTenYears)->Unit (benchmark::kMicrosecond);

// The first chart of an index or a sector: its days follow from those of its members.
void exchangeFirstBars (benchmark::State& state, const char* code)
{
    for (auto _ : state)
    {
        state.PauseTiming();
        auto exchange = std::make_unique<market::Exchange> (standing());
        state.ResumeTiming();
        benchmark::DoNotOptimize (exchange->bars (code, 5, 300, 0x7fffffff, market::Adjustment::none));
        state.PauseTiming();
        exchange.reset();
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE (exchangeFirstBars, wholeMarket, "SH000001")
    ->Unit (benchmark::kMillisecond)->Iterations (5)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK_CAPTURE (exchangeFirstBars, largeIndex, "SH000300")
    ->Unit (benchmark::kMillisecond)->Iterations (5)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK_CAPTURE (exchangeFirstBars, growthIndex, "SZ399006")
    ->Unit (benchmark::kMillisecond)->Iterations (5)->MeasureProcessCPUTime()->UseRealTime();

}

BENCHMARK_MAIN();
