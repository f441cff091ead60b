// Opening a page, and switching between two that are open, with the panels of this build.
#include <benchmark/benchmark.h>
#include <dvex/lifecycle.h>

#include "bench/Screen.h"
#include "shell/PageHost.h"
#include "shell/Panels.h"

namespace
{
// The main window's page area in a folder laid out like the program's.
class Frame
{
public:
    Frame()
    {
        tabs.setSize (1920, 20);
        host.setVisible (true);
        host.setSize (1920, 942);
        host.openFirstPage();
    }

    // Until the page has been painted and its panels have their first command.
    void open (const char* file)
    {
        host.openPage ({ .file = file, .params = { .code = "SH600000" } });
        juce::MessageManager::getInstance()->runDispatchLoopUntil (0);
        picture.paint (host, host.getLocalBounds());
    }

private:
    LabelPageComponent tabs;
    PageHost host { tabs };
    WindowPicture picture { 1920, 942 };
};

void openPage (benchmark::State& state, const char* file)
{
    Frame frame;
    for (auto _ : state)
    {
        frame.open (file);
        state.PauseTiming();
        frame.open ("web_blank.json");
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE (openPage, home, "home.json")->Unit (benchmark::kMillisecond);
BENCHMARK_CAPTURE (openPage, ranking, "ranklist.json")->Unit (benchmark::kMillisecond);

void switchBetweenTwoPages (benchmark::State& state)
{
    Frame frame;
    for (auto _ : state)
    {
        frame.open ("mystock.json");
        frame.open ("ranklist.json");
    }
}
BENCHMARK (switchBetweenTwoPages)->Unit (benchmark::kMillisecond);
}

int main (int argc, char** argv)
{
    setenv ("TZ", "Asia/Shanghai", 1);
    const auto folder = juce::File::createTempFile ("pages");
    folder.createDirectory();
    folder.setAsCurrentWorkingDirectory();
    juce::ChildProcess build;
    build.start (juce::StringArray { "cmake", "-DFROM=" DATA_FOLDER, "-DTO=" + folder.getFullPathName(), "-P", DATA_FOLDER "/lay_out.cmake" });
    build.readAllProcessOutput();

    benchmark::Initialize (&argc, argv);
    dvx_init ("[net]\ndelay=0\n");
    {
        juce::ScopedJuceInitialiser_GUI toolkit;
        registerPanels (*PanelFactory::getInstance());
        benchmark::RunSpecifiedBenchmarks();
    }
    dvx_fini();
    folder.deleteRecursively();
}
