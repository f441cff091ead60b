// The market data library: its start, look-ups, search, and the time until an answer is there without simulated delay.
#include <condition_variable>
#include <mutex>

#include <benchmark/benchmark.h>
#include <dvex/dvex.h>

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

}

BENCHMARK_MAIN();
