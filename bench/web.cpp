// How long a user waits for a web page, with a host that waits from the start and with a new one, and what a host costs
// beside a bare window of the same engine with the same page.
#include <algorithm>
#include <cstdio>
#include <functional>
#include <future>
#include <vector>

#include <dvex/http.h>
#include <dvex/lifecycle.h>

#include "platform/display/Display.h"
#include "platform/paths/Paths.h"
#include "web/Browser.h"
#include "web/BrowserPool.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
struct Page final : private BrowserListener
{
    Page() : browser (std::make_unique<CCefBrowser> (nextId += 10))
    {
        browser->listener = this;
        window.setSize (1200, 700);
        browser->setSize (1200, 700);
        window.addAndMakeVisible (*browser);
        window.addToDesktop (0);
        window.setVisible (true);
    }

    void hostMessageArrived (const HostMessage& message) override { loaded |= message.text == "OnLoadEnd"; }

    double load (const juce::String& address)
    {
        const auto start = juce::Time::getMillisecondCounterHiRes();
        loaded = false;
        browser->loadURL (address);
        while (! loaded && juce::Time::getMillisecondCounterHiRes() - start < 20000)
            juce::MessageManager::getInstance()->runDispatchLoopUntil (1);
        return juce::Time::getMillisecondCounterHiRes() - start;
    }

    static inline uint32_t nextId = 100000;
    juce::Component window;
    std::unique_ptr<CCefBrowser> browser;
    bool loaded = false;
};

double median (std::vector<double> values)
{
    std::sort (values.begin(), values.end());
    return values[values.size() / 2];
}

// As the host gets it: the exchange adds the scripts and styles that pages share.
std::string askForPage (const std::string& server, const std::string& path)
{
    std::promise<std::string> page;
    dvex::QZdata_get (server, 443, path, [&] (const std::string& text, const std::string&, dvex::getter_indicator) { page.set_value (text); });
    return page.get_future().get();
}

juce::String textOf (const juce::File& file) { return file.loadFileAsString(); }

// Memory of a process and all that it has started, shared parts counted in part: less while other programs have the engine open, too.
int64_t kilobytesOf (int process)
{
    int64_t sum = 0;
    for (const auto& line : juce::StringArray::fromLines (textOf ("/proc/" + juce::String (process) + "/smaps_rollup")))
        if (line.startsWith ("Pss:"))
            sum += line.retainCharacters ("0123456789").getLargeIntValue();
    const auto children = textOf ("/proc/" + juce::String (process) + "/task/" + juce::String (process) + "/children");
    for (const auto& child : juce::StringArray::fromTokens (children, false))
        if (child.isNotEmpty())
            sum += kilobytesOf (child.getIntValue());
    return sum;
}
}

int main()
{
    const auto runFolder = platform::runFolder().getSiblingFile ("Tarnwick");         // the program's, not the benchmark's
    runFolder.setAsCurrentWorkingDirectory();
    platform::prepareDisplay();
    const juce::ScopedJuceInitialiser_GUI toolkit;
    dvx_init ("[net]\ndelay=1-3\n");
    CLookAndFeelMgr::getInstance();

    const std::string server = "https://web.tarnwick.test", path = "/agreement?style=black", address = server + path;
    constexpr int runs = 7;
    std::vector<double> waiting, fresh;
    for (int i = 0; i < runs; ++i)
    {
        fresh.push_back (Page().load (address));
        Page page;
        page.browser->launchHost();
        juce::MessageManager::getInstance()->runDispatchLoopUntil (3000);
        waiting.push_back (page.load (address));
    }
    std::printf ("a page in a waiting host: %.0f ms, in a new one: %.0f ms\n", median (waiting), median (fresh));

    {
        Page page;
        page.load (address);
        juce::MessageManager::getInstance()->runDispatchLoopUntil (2000);
        const auto file = juce::File::createTempFile ("html");
        const auto served = askForPage (server, path);
        file.replaceWithData (served.data(), served.size());
        juce::ChildProcess bare;
        bare.start (juce::StringArray { platform::runFolder().getChildFile ("bench_bare_page").getFullPathName(),
                                        "file://" + file.getFullPathName() });
        juce::MessageManager::getInstance()->runDispatchLoopUntil (4000);
        int64_t host = 0, window = 0;
        const auto children = textOf ("/proc/self/task/" + juce::File ("/proc/self").getLinkedTarget().getFileName() + "/children");
        for (const auto& child : juce::StringArray::fromTokens (children, false))
            if (child.isNotEmpty())
                (textOf ("/proc/" + child + "/comm").startsWith ("QZ_Browser") ? host : window) += kilobytesOf (child.getIntValue());
        std::printf ("memory of a host: %.0f MB, of a bare window: %.0f MB\n", (double) host / 1024, (double) window / 1024);
        bare.kill();
        file.deleteFile();
    }
    CWebComponentMgr::deleteInstance();
    CLookAndFeelMgr::deleteInstance();
    dvx_fini();
}
