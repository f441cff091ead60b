// What the import of a list, a key in the search field and the mark of watched securities cost.
#include <benchmark/benchmark.h>
#include <dvex/dvex.h>

#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "bench/Screen.h"
#include "mystock/KeyboardSpirit.h"
#include "mystock/MyStockManager.h"
#include "mystock/StockImport.h"
#include "widgets/LookAndFeelManager.h"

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
        out << juce::String (security.code).substring (2) << "\t" << juce::String (security.name) << "\t"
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
    WindowPicture picture (list.getWidth(), list.getHeight());
    const char* const texts[] { "6", "60", "600", "z", "zg", "03" };
    size_t i = 0;
    for (auto _ : state)
    {
        const juce::String text (texts[i++ % std::size (texts)]);
        list.handleKey (juce::KeyPress (static_cast<int> (text.getLastCharacter())), text);
        picture.paint (list, list.getLocalBounds());
    }
}
BENCHMARK (keyToPaintedList)->Unit (benchmark::kMillisecond);

// Lists ask this for each row that they fill in.
void isMyStock (benchmark::State& state)
{
    UserRecord user;
    user.userName = user.userId = "bench";
    user.level = 16;
    user.loginType = LoginType::password;
    changeUser (user);
    auto* manager = CMyStockMgr::getInstance();
    int next = 600000;
    for (int group = 0; group < CMyStockMgr::maxGroups && state.range (0) > 0; ++group)
    {
        juce::StringArray codes;
        for (int i = 0; i < CMyStockMgr::maxStocks; ++i)
            codes.add ("SH" + juce::String (next++));
        manager->addStocks (codes, group == 0 ? manager->getGroups().front().name : *manager->createGroup());
    }
    const juce::String code ("SZ300999");
    for (auto _ : state)
        benchmark::DoNotOptimize (manager->isMyStock (code));
}
BENCHMARK (isMyStock)->Arg (0)->Arg (2000);
}

int main (int argc, char** argv)
{
    juce::ScopedJuceInitialiser_GUI toolkit;
    const auto folder = juce::File::createTempFile ("bench");
    folder.createDirectory();
    folder.setAsCurrentWorkingDirectory();
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n");
    CLookAndFeelMgr::getInstance();
    benchmark::Initialize (&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    CLookAndFeelMgr::deleteInstance();
    CMyStockMgr::deleteInstance();
    dvx_fini();
    folder.deleteRecursively();
}
