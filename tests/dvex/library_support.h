// Starts the library in the test's folder, waits for answers, and talks to it through dvexctl.
#pragma once

#include <condition_variable>
#include <fstream>
#include <mutex>

#include <dlfcn.h>

#include <dvex/dvex.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace library_test
{
using Status = dvex::getter_indicator;
using std::chrono::milliseconds;

// What callbacks brought, in their order. Copies share it, so a late call never meets a dead test.
template <typename Item> class Received
{
public:
    void add (Item item) const
    {
        std::lock_guard lock (state->mutex);
        state->items.push_back (std::move (item));
        state->changed.notify_all();
    }
    std::vector<Item> items() const
    {
        std::lock_guard lock (state->mutex);
        return state->items;
    }
    size_t count() const { return items().size(); }
    void clear() const
    {
        std::lock_guard lock (state->mutex);
        state->items.clear();
    }
    // At least that many arrived within the time.
    bool waitFor (size_t number, milliseconds limit = milliseconds (30'000)) const
    {
        std::unique_lock lock (state->mutex);
        return state->changed.wait_for (lock, limit, [&] { return state->items.size() >= number; });
    }

private:
    struct State { std::mutex mutex; std::condition_variable changed; std::vector<Item> items; };
    std::shared_ptr<State> state = std::make_shared<State>();
};

struct Answer { std::string text; Status status = Status::failed; };

inline JsonCallback into (const Received<Answer>& received)
{
    return [received] (const std::string& text, const std::string&, Status status) { received.add ({ text, status }); };
}

// The one answer to the request that ask (callback) sends.
template <typename Ask> Answer answerOf (Ask ask)
{
    const Received<Answer> received;
    ask (into (received));
    return received.waitFor (1) ? received.items()[0] : Answer { "no answer", Status::failed };
}

struct CommandResult { int exitCode = -1; std::string output; };

// Runs dvexctl, which lies beside the library.
inline CommandResult control (const std::string& arguments)
{
    Dl_info library {};
    dladdr (reinterpret_cast<void*> (&dvx_init), &library);
    const std::string path = library.dli_fname;
    const auto command = path.substr (0, path.rfind ('/')) + "/dvexctl " + arguments + " 2>&1";
    CommandResult result;
    if (auto* pipe = popen (command.c_str(), "r"))
    {
        char buffer[4096];
        while (const auto count = fread (buffer, 1, sizeof (buffer), pipe))
            result.output.append (buffer, count);
        result.exitCode = WEXITSTATUS (pclose (pipe));
    }
    return result;
}

// The toolkit can't read members with an empty name, and a family without arguments has an empty label.
inline juce::var parsed (const std::string& text) { return juce::JSON::parse (juce::String (text).replace ("\"\":", "\"-\":")); }

// The elements of an array, empty for anything else.
inline std::vector<juce::var> rowsOf (const juce::var& list)
{
    return list.isArray() ? std::vector<juce::var> (list.getArray()->begin(), list.getArray()->end()) : std::vector<juce::var>();
}

// The latest requests of a kind, with their time and arguments, the newest last.
inline std::vector<juce::var> callsOf (const juce::String& name)
{
    auto calls = rowsOf (parsed (control ("status").output)["calls"]);
    std::erase_if (calls, [&] (const juce::var& call) { return call["call"] != name; });
    return calls;
}

// Subscriptions of a kind ("ITick") that the library serves now, for all codes together.
inline int countRegistrations (const char* kind)
{
    int count = 0;
    const auto status = parsed (control ("status").output);
    if (auto* labels = status["registrations"][kind].getDynamicObject())
        for (const auto& label : labels->getProperties())
            count += static_cast<int> (label.value);
    return count;
}

// A market that is quick to answer and does what control() says.
inline void startMarket (const std::string& time = "2024-05-10 10:30:00")
{
    dvx_init ("[market]\nstart=" + time + "\n[net]\ndelay=0-5\n[ctl]\non=1\n");
}

class LibraryTest : public testing::Test
{
protected:
    void SetUp() override { startMarket(); }
    void TearDown() override { dvx_fini(); }
};
}
