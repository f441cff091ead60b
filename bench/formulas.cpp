// Formulas against the same indicators written by hand, and one formula over the whole market.
#include "formula/FormulaRunner.h"
#include "formula/FormulaStore.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <thread>

namespace {

using Bars = std::vector<v1::HisQuote>;
using Line = std::vector<double>;
using Lines = std::array<Line, 3>;

// Prices that nobody can foresee: from simpler ones the processor learns which way each branch goes.
Bars makeBars (int count, int seed = 0)
{
    Bars bars (static_cast<size_t> (count));
    std::minstd_rand numbers (static_cast<uint32_t> (seed + 1));
    double close = 10;
    for (int i = 0; i < count; ++i)
    {
        auto& bar = bars[static_cast<size_t> (i)];
        bar.time = 1514908800 + i * 86400ll;
        bar.open = close;
        const double chance = static_cast<double> (numbers() % 1024) / 1023 - 0.5;
        bar.close = close = std::max (close + chance * 0.4 + std::sin (i * 0.7 + seed) * 0.1 + std::cos (i * 0.013) * 0.02, 1.0);
        bar.high = std::max (bar.open, close) + 0.1;
        bar.low = std::min (bar.open, close) - 0.1;
        bar.volume = 1000 + i % 100;
    }
    return bars;
}

// By hand: one pass over the bars wherever the indicator allows it, into lines that are there already.
namespace hand {

void ma (const Bars& bars, Lines& out)
{
    constexpr size_t n = 20;
    double sum = 0;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        sum += bars[i].close;
        if (i >= n)
            sum -= bars[i - n].close;
        out[0][i] = sum / n;
    }
}

void ema (const Bars& bars, Lines& out)
{
    double value = bars[0].close;
    for (size_t i = 0; i < bars.size(); ++i)
        out[0][i] = value = (2 * bars[i].close + 11 * value) / 13;
}

void macd (const Bars& bars, Lines& out)
{
    double fast = bars[0].close, slow = fast, dea = 0;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        fast = (2 * bars[i].close + 11 * fast) / 13;
        slow = (2 * bars[i].close + 25 * slow) / 27;
        const double diff = fast - slow;
        dea = (2 * diff + 8 * dea) / 10;
        out[0][i] = diff;
        out[1][i] = dea;
        out[2][i] = 2 * (diff - dea);
    }
}

void kdj (const Bars& bars, Lines& out)
{
    constexpr size_t n = 9;
    double k = 50, d = 50;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        double high = bars[i].high, low = bars[i].low;
        for (size_t j = i + 1 > n ? i + 1 - n : 0; j < i; ++j)
        {
            high = std::max (high, bars[j].high);
            low = std::min (low, bars[j].low);
        }
        k = (2 * k + (bars[i].close - low) / (high - low) * 100) / 3;
        d = (2 * d + k) / 3;
        out[0][i] = k;
        out[1][i] = d;
        out[2][i] = 3 * k - 2 * d;
    }
}

void rsi (const Bars& bars, Lines& out)
{
    constexpr double periods[] { 6, 12, 24 };
    double up[3] {}, all[3] {};
    for (size_t i = 1; i < bars.size(); ++i)
    {
        const double change = bars[i].close - bars[i - 1].close;
        for (size_t k = 0; k < 3; ++k)
        {
            up[k] = (std::max (change, 0.0) + (periods[k] - 1) * up[k]) / periods[k];
            all[k] = (std::abs (change) + (periods[k] - 1) * all[k]) / periods[k];
            out[k][i] = up[k] / all[k] * 100;
        }
    }
}

void boll (const Bars& bars, Lines& out)
{
    constexpr size_t n = 20;
    double sum = 0, squares = 0;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        const double close = bars[i].close, left = i >= n ? bars[i - n].close : 0;
        sum += close - left;
        squares += close * close - left * left;
        const double mean = sum / n, deviation = std::sqrt (std::max (squares - sum * mean, 0.0) / (n - 1));
        out[0][i] = mean;
        out[1][i] = mean + 2 * deviation;
        out[2][i] = mean - 2 * deviation;
    }
}

// A running sum for each statistical moment, nothing else.
void relate (const Bars& bars, Lines& out)
{
    constexpr size_t n = 20;
    double a = 0, b = 0, aa = 0, bb = 0, ab = 0;
    for (size_t i = 0; i < bars.size(); ++i)
    {
        const auto add = [&] (const v1::HisQuote& bar, double sign)
        {
            a += sign * bar.close;
            b += sign * bar.high;
            aa += sign * bar.close * bar.close;
            bb += sign * bar.high * bar.high;
            ab += sign * bar.close * bar.high;
        };
        add (bars[i], 1);
        if (i >= n)
            add (bars[i - n], -1);
        out[0][i] = (ab - a * b / n) / std::sqrt ((aa - a * a / n) * (bb - b * b / n));
    }
}

}

// As a library of indicators does it: over columns of their own, one pass each.
namespace columns {

void obv (const Line& close, const Line& volume, Lines& out)
{
    double sum = 0;
    for (size_t i = 1; i < close.size(); ++i)
        out[0][i] = sum += close[i] > close[i - 1] ? volume[i] : close[i] < close[i - 1] ? -volume[i] : 0;
}

void roc (const Line& close, const Line&, Lines& out)
{
    constexpr size_t n = 12;
    for (size_t i = n; i < close.size(); ++i)
        out[0][i] = close[i - n] != 0 ? (close[i] / close[i - n] - 1) * 100 : 0;
}

void wma (const Line& close, const Line&, Lines& out)
{
    constexpr size_t n = 20;
    double sum = 0, weighted = 0;
    for (size_t i = 0; i < close.size(); ++i)
    {
        weighted += n * close[i] - sum;
        sum += close[i] - (i >= n ? close[i - n] : 0);
        out[0][i] = weighted / (n * (n + 1) / 2);
    }
}

void deviation (const Line& close, const Line&, Lines& out)
{
    constexpr size_t n = 20;
    double sum = 0, squares = 0;
    for (size_t i = 0; i < close.size(); ++i)
    {
        const double left = i >= n ? close[i - n] : 0;
        sum += close[i] - left;
        squares += close[i] * close[i] - left * left;
        const double mean = sum / n, variance = squares / n - mean * mean;
        out[0][i] = variance > 0 ? std::sqrt (variance) : 0;
    }
}

}

struct Indicator
{
    const char* name;
    const char* source;
};
constexpr Indicator indicators[] {
    { "MA", "MA1:MA(CLOSE,20);" },
    { "EMA", "EXP1:EMA(CLOSE,12);" },
    { "MACD", "INPUT:SHORT(12),LONG(26),MID(9);DIFF:EMA(CLOSE,SHORT)-EMA(CLOSE,LONG);DEA:EMA(DIFF,MID);MACD:2*(DIFF-DEA),COLORSTICK;" },
    { "KDJ", "INPUT:N(9),M1(3,2,100),M2(3,2,100);RSV:=(CLOSE-LLV(LOW,N))/(HHV(HIGH,N)-LLV(LOW,N))*100;K:SMA(RSV,M1,1);D:SMA(K,M2,1);J:3*K-2*D;" },
    { "RSI", "INPUT:N1(6,2,100),N2(12,2,100),N3(24,2,100);LC:=REF(CLOSE,1);UP:=MAX(CLOSE-LC,0);AB:=ABS(CLOSE-LC);"
             "RSI1:SMA(UP,N1,1)/SMA(AB,N1,1)*100;RSI2:SMA(UP,N2,1)/SMA(AB,N2,1)*100;RSI3:SMA(UP,N3,1)/SMA(AB,N3,1)*100;" },
    { "BOLL", "INPUT:N(20,2,300),P(2,1,10);MID:MA(CLOSE,N);UPPER:MID+P*STD(CLOSE,N);LOWER:MID-P*STD(CLOSE,N);" },
    { "RELATE", "X:RELATE(CLOSE,HIGH,20);" },
    { "OBV", "LC:=REF(CLOSE,1);VA:=IF(CLOSE>LC,VOL,IF(CLOSE<LC,0-VOL,0));OBV:SUM(VA,0);" },
    { "ROC", "INPUT:N(12);ROC:100*(CLOSE-REF(CLOSE,N))/REF(CLOSE,N);" },
    { "WMA", "X:WMA(CLOSE,20);" },
    { "STDDEV", "X:STDP(CLOSE,20);" },
};

std::shared_ptr<CFormula> compile (const char* source)
{
    auto formula = makeFormula (0);
    formula->setSource (source);
    if (formula->checkSource().isError())
        std::abort();
    return formula;
}

constexpr int manyBars = 1000000;

template <auto function> void byHand (benchmark::State& state)
{
    const auto bars = makeBars (manyBars);
    Lines out { Line (bars.size()), Line (bars.size()), Line (bars.size()) };
    for (auto _ : state)
    {
        function (bars, out);
        benchmark::DoNotOptimize (out);
        benchmark::ClobberMemory();
    }
}

template <auto function> void byColumns (benchmark::State& state)
{
    const auto bars = makeBars (manyBars);
    Line close, volume;
    for (const auto& bar : bars)
    {
        close.push_back (bar.close);
        volume.push_back (static_cast<double> (bar.volume));
    }
    Lines out { Line (bars.size()), Line (bars.size()), Line (bars.size()) };
    for (auto _ : state)
    {
        function (close, volume, out);
        benchmark::DoNotOptimize (out);
        benchmark::ClobberMemory();
    }
}

void byFormula (benchmark::State& state, const Indicator& indicator)
{
    const auto formula = compile (indicator.source);
    CFormulaRunner runner;
    runner.setBars (makeBars (manyBars));
    runner.runFormula (*formula);                     // takes its memory once
    for (auto _ : state)
        benchmark::DoNotOptimize (runner.runFormula (*formula));
}

// Selection: one formula over every security, each with bars of its own.
class Selector : public CFormulaExecuter
{
public:
    explicit Selector (const std::vector<Bars>& marketToUse) : market (marketToUse) {}
    std::vector<v1::HisQuote> getBarSeries (const std::string& code, int) override { return market[static_cast<size_t> (std::stoi (code))]; }
    void onResults (const CFormula&, const CResults& results) override { found += results[2].line->data->getLast() > 0 ? 1 : 0; }

    const std::vector<Bars>& market;
    int found = 0;
};

void wholeMarket (benchmark::State& state)
{
    constexpr int securities = 5000;
    static const auto market = []
    {
        std::vector<Bars> result;
        for (int i = 0; i < securities; ++i)
            result.push_back (makeBars (500, i));
        return result;
    }();
    const auto formula = compile (indicators[2].source);
    for (auto _ : state)
    {
        std::atomic<int> next { 0 };
        std::vector<std::thread> threads;
        for (int i = 0; i < state.range (0); ++i)
            threads.emplace_back ([&]
            {
                Selector selector (market);
                for (int security; (security = next++) < securities;)
                    selector.run (formula, std::to_string (security), 5);
                benchmark::DoNotOptimize (selector.found);
            });
        for (auto& thread : threads)
            thread.join();
    }
}

}

int main (int argc, char** argv)
{
    const std::pair<const char*, void (*) (benchmark::State&)> hands[] {
        { "MA", byHand<hand::ma> }, { "EMA", byHand<hand::ema> }, { "MACD", byHand<hand::macd> }, { "KDJ", byHand<hand::kdj> },
        { "RSI", byHand<hand::rsi> }, { "BOLL", byHand<hand::boll> }, { "RELATE", byHand<hand::relate> },
        { "OBV", byColumns<columns::obv> }, { "ROC", byColumns<columns::roc> }, { "WMA", byColumns<columns::wma> },
        { "STDDEV", byColumns<columns::deviation> } };
    for (size_t i = 0; i < std::size (indicators); ++i)
    {
        benchmark::RegisterBenchmark ((std::string (indicators[i].name) + "/by hand").c_str(), hands[i].second)
            ->Unit (benchmark::kMillisecond);
        benchmark::RegisterBenchmark ((std::string (indicators[i].name) + "/formula").c_str(), byFormula, indicators[i])
            ->Unit (benchmark::kMillisecond);
    }
    benchmark::RegisterBenchmark ("MACD/5000 securities, threads", wholeMarket)->Arg (1)->Arg (8)->Unit (benchmark::kMillisecond)->UseRealTime();
    benchmark::Initialize (&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
