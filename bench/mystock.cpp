// What the import of a list and a key in the search field cost. ranklist.cpp shows what watched securities cost a list.
#include <benchmark/benchmark.h>
#include <dvex/dvex.h>

#include "mystock/KeyboardSpirit.h"
#include "mystock/StockImport.h"

namespace
{
// As trading programs export a list: code, name, price, change, volume.
juce::String makeExport (int lines)
{
    std::vector<std::string> codes;
    v1::stBlock block;
    v1::QZdata_GetBlockInfo ("qz_1_sec_8", block);
    juce::MemoryOutputStream out;
    for (int i = 0; i < lines; ++i)
    {
        v1::Minimal security;
        v1::QZdata_GetCNName (security, block.members[static_cast<size_t> (i) % block.members.size()]);
        out << juce::String (security.code).substring (2) << "\t" << juce::String::fromUTF8 (security.name.c_str()) << "\t"
            << juce::String (10.0 + i % 977 * 0.13, 2) << "\t" << juce::String (i % 19 * 0.53 - 4.9, 2) << "\t" << (i + 1) * 7919 << "\r\n";
    }
    return out.toUTF8();
}

void importText (benchmark::State& state)
{
    const auto text = makeExport (static_cast<int> (state.range (0)));
    size_t found = 0;
    for (auto _ : state)
        found = extractStocks (text).size();
    state.counters["found"] = static_cast<double> (found);
}
BENCHMARK (importText)->Arg (500)->Arg (5000)->Unit (benchmark::kMillisecond);

void keyToPaintedList (benchmark::State& state)
{
    keyboardspirit list { {} };
    list.setSize (300, 270);
    const char* const texts[] { "6", "60", "600", "z", "zg", "03" };
    size_t i = 0;
    for (auto _ : state)
    {
        const juce::String text (texts[i++ % std::size (texts)]);
        list.handleKey (juce::KeyPress (static_cast<int> (text.getLastCharacter())), text);
        benchmark::DoNotOptimize (list.createComponentSnapshot (list.getLocalBounds()));
    }
}
BENCHMARK (keyToPaintedList)->Unit (benchmark::kMillisecond);
}

int main (int argc, char** argv)
{
    juce::ScopedJuceInitialiser_GUI toolkit;
    const auto folder = juce::File::createTempFile ("bench");
    folder.createDirectory();
    folder.setAsCurrentWorkingDirectory();
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n");
    benchmark::Initialize (&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    dvx_fini();
    folder.deleteRecursively();
}
