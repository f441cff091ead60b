#include "QZ_Common/Analytics.h"

#include <deque>
#include <mutex>

#include <csignal>

#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"

JUCE_IMPLEMENT_SINGLETON (Analytics)

namespace
{
constexpr size_t queueLimit = 1000, batchSize = 50;
constexpr int flushInterval = 5000;
}

// The queue, and the thread that empties it.
class Analytics::Sender final : private juce::Thread
{
public:
    explicit Sender (const Start& settings)
        : Thread ("analytics"), address (settings.address), queue (settings.queue), distinctId (settings.distinctId)
    {
        juce::StringArray lines;
        queue.readLines (lines);
        for (auto& line : lines)
            if (line.isNotEmpty())
                events.push_back (line);
        startThread();
    }

    ~Sender() override
    {
        signalThreadShouldExit();
        {
            const std::lock_guard lock (mutex);
            if (request != nullptr)
                request->cancel();
        }
        notify();
        waitForThreadToExit (-1);
        save();
    }

    void add (juce::NamedValueSet event)
    {
        event.set ("distinct_id", distinctId);
        event.set ("time", juce::Time::currentTimeMillis());

        const std::lock_guard lock (mutex);
        events.push_back (juce::JSON::toString (makeObject (event), true));
        changed = true;
        while (events.size() > queueLimit)
        {
            events.pop_front();
            ++dropped;
        }
    }

    void flush() { notify(); }

    juce::String getDistinctId() const { return distinctId; }
    void setDistinctId (const juce::String& id) { distinctId = id; }

private:
    void run() override
    {
        // A server that hangs up while we write would end the program.
        sigset_t signals;
        sigemptyset (&signals);
        sigaddset (&signals, SIGPIPE);
        pthread_sigmask (SIG_BLOCK, &signals, nullptr);

        while (! threadShouldExit())
        {
            wait (flushInterval);
            while (! threadShouldExit() && sendBatch()) {}
            save();
        }
    }

    bool sendBatch()                                     // true when there may be more to send
    {
        juce::StringArray batch;
        {
            const std::lock_guard lock (mutex);
            for (size_t i = 0; i < std::min (batchSize, events.size()); ++i)
                batch.add (events[i]);
            dropped = 0;
            if (batch.isEmpty())
                return false;
            // The toolkit sends an empty line ahead of this, without counting it: the server misses the last two letters, the "&&".
            const auto body = "&data_list=" + urlEncode (juce::Base64::toBase64 ("[" + batch.joinIntoString (",") + "]")) + "&&";
            request = std::make_unique<juce::WebInputStream> (juce::URL (address).withPOSTData (body), false);
            request->withConnectionTimeout (5000);
        }

        const bool sent = request->connect (nullptr) && request->getStatusCode() == 200;

        const std::lock_guard lock (mutex);
        request.reset();
        if (! sent)
            return false;
        // Some of the batch may have been dropped from a full queue meanwhile.
        const auto left = (size_t) batch.size() - std::min ((size_t) batch.size(), dropped);
        events.erase (events.begin(), events.begin() + (std::ptrdiff_t) left);
        changed = true;
        return true;
    }

    void save()
    {
        juce::StringArray lines;
        {
            const std::lock_guard lock (mutex);
            if (! std::exchange (changed, false))
                return;
            for (auto& event : events)
                lines.add (event);
        }
        replaceFile (queue, lines.joinIntoString ("\n"), { .ownerOnly = true });
    }

    const juce::String address;
    const juce::File queue;
    juce::String distinctId;                             // message thread only

    std::mutex mutex;                                    // for what follows
    std::deque<juce::String> events;
    size_t dropped = 0;                                  // since the last batch was taken
    bool changed = false;
    std::unique_ptr<juce::WebInputStream> request;
};

Analytics::Analytics() = default;

Analytics::~Analytics()
{
    stop();
    clearSingletonInstance();
}

void Analytics::start (const Start& settings)
{
    if (settings.address.isNotEmpty() && settings.distinctId.isNotEmpty())
        sender = std::make_unique<Sender> (settings);
}

void Analytics::stop() { sender.reset(); }

void Analytics::registerProperties (const Properties& properties)
{
    for (auto& property : properties)
        common.set (property.name, property.value);
}

void Analytics::track (const juce::String& event, const Properties& properties)
{
    if (sender == nullptr)
        return;
    auto all = common;
    for (auto& property : properties)
        all.set (property.name, property.value);

    sender->add ({ { "type", "track" }, { "event", event }, { "properties", makeObject (all) } });
}

void Analytics::login (const juce::String& userId)
{
    if (sender == nullptr || userId.isEmpty() || userId == sender->getDistinctId())
        return;
    const auto former = sender->getDistinctId();
    sender->setDistinctId (userId);
    sender->add ({ { "type", "track_signup" }, { "event", "$SignUp" }, { "original_id", former }, { "properties", makeObject (common) } });
}

void Analytics::clearLogin (const juce::String& distinctId)
{
    if (sender != nullptr)
        sender->setDistinctId (distinctId);
}

void Analytics::flush()
{
    if (sender != nullptr)
        sender->flush();
}
