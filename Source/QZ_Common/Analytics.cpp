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
constexpr size_t queueLimit = 1000;
constexpr int batchSize = 50, flushInterval = 5000;
}

// The events that wait to be sent, and the thread that sends them.
class Analytics::Sender final : private juce::Thread
{
public:
    explicit Sender (const Start& settings)
        : Thread ("analytics"), address (settings.address), queueFile (settings.queueFile), distinctId (settings.distinctId)
    {
        juce::StringArray unsentEvents;
        queueFile.readLines (unsentEvents);
        for (auto& event : unsentEvents)
            if (event.isNotEmpty())
                events.push_back (event);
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
        isChangedSinceSaving = true;
        while (events.size() > queueLimit)
            events.pop_front();
    }

    void flush() { notify(); }

    juce::String getDistinctId() const { return distinctId; }
    void setDistinctId (const juce::String& id) { distinctId = id; }

private:
    void run() override
    {
        // If a server hangs up while the program writes to it, this signal would end the program.
        sigset_t signals;
        sigemptyset (&signals);
        sigaddset (&signals, SIGPIPE);
        pthread_sigmask (SIG_BLOCK, &signals, nullptr);

        while (! threadShouldExit())
        {
            wait (flushInterval);
            while (! threadShouldExit() && sendOldestEvents()) {}
            save();
        }
    }

    // Sends the oldest events to the server. False: there were none, or the server didn't take them.
    bool sendOldestEvents()
    {
        const auto oldest = takeOldestEvents();
        if (oldest.isEmpty())
            return false;
        const bool isSent = post (oldest);
        if (isSent)
            noteChange();
        else
            putBack (oldest);
        return isSent;
    }

    // Removes the oldest events from the queue, and returns them.
    juce::StringArray takeOldestEvents()
    {
        const std::lock_guard lock (mutex);
        juce::StringArray oldest;
        for (; ! events.empty() && oldest.size() < batchSize; events.pop_front())
            oldest.add (events.front());
        return oldest;
    }

    // Events that couldn't be sent return to the front of the queue, in their old order.
    void putBack (const juce::StringArray& unsentEvents)
    {
        const std::lock_guard lock (mutex);

        // This begins with the latest event. If the queue has no room for all of them, the oldest are lost.
        for (int i = unsentEvents.size() - 1; i >= 0 && events.size() < queueLimit; --i)
            events.push_front (unsentEvents[i]);
    }

    void noteChange() { const std::lock_guard lock (mutex); isChangedSinceSaving = true; }

    // Writes events as the server reads them. It doesn't read the last two characters, as the toolkit tells it too small a length.
    static juce::String encode (const juce::StringArray& batch)
    {
        const juce::String unreadCharacters = "&&";
        return "&data_list=" + urlEncode (juce::Base64::toBase64 ("[" + batch.joinIntoString (",") + "]")) + unreadCharacters;
    }

    // Sends events to the server. False: the server didn't take them.
    bool post (const juce::StringArray& batch)
    {
        auto newRequest = std::make_unique<juce::WebInputStream> (juce::URL (address).withPOSTData (encode (batch)), false);
        newRequest->withConnectionTimeout (5000);

        // The running request is kept in the member `request`: so the destructor can cancel it from another thread.
        setRequest (std::move (newRequest));
        const bool isAccepted = request->connect (nullptr) && request->getStatusCode() == 200;
        setRequest (nullptr);
        return isAccepted;
    }

    // Keeps the running request, so that the destructor can cancel it.
    void setRequest (std::unique_ptr<juce::WebInputStream> newRequest) { const std::lock_guard lock (mutex); request = std::move (newRequest); }

    void save()
    {
        juce::StringArray unsentEvents;
        {
            const std::lock_guard lock (mutex);
            if (! isChangedSinceSaving)
                return;
            isChangedSinceSaving = false;
            for (auto& event : events)
                unsentEvents.add (event);
        }
        replaceFile (queueFile, unsentEvents.joinIntoString ("\n"), { .ownerOnly = true });
    }

    const juce::String address;
    const juce::File queueFile;
    juce::String distinctId;                             // message thread only

    std::mutex mutex;                                    // for what follows
    std::deque<juce::String> events;                     // each as JSON
    bool isChangedSinceSaving = false;
    std::unique_ptr<juce::WebInputStream> request;       // the running one, which the destructor cancels
};

Analytics::Analytics() = default;

Analytics::~Analytics() { stop(); clearSingletonInstance(); }

void Analytics::start (const Start& settings)
{
    if (settings.address.isNotEmpty() && settings.distinctId.isNotEmpty())
        sender = std::make_unique<Sender> (settings);
}

void Analytics::stop() { sender.reset(); }

void Analytics::registerProperties (const Properties& properties)
{
    for (auto& property : properties)
        commonProperties.set (property.name, property.value);
}

void Analytics::track (const juce::String& event, const Properties& properties)
{
    if (sender == nullptr)
        return;
    auto all = commonProperties;
    for (auto& property : properties)
        all.set (property.name, property.value);

    sender->add ({ { "type", "track" }, { "event", event }, { "properties", makeObject (all) } });
}

// From now on, events are recorded under the user's id. The event "$SignUp" tells the server that the former id was his, too.
void Analytics::login (const juce::String& userId)
{
    if (sender == nullptr || userId.isEmpty() || userId == sender->getDistinctId())
        return;
    const auto oldId = sender->getDistinctId();
    sender->setDistinctId (userId);
    sender->add ({ { "type", "track_signup" }, { "event", "$SignUp" }, { "original_id", oldId }, { "properties", makeObject (commonProperties) } });
}

void Analytics::clearLogin (const juce::String& distinctId) { if (sender != nullptr) sender->setDistinctId (distinctId); }

void Analytics::flush() { if (sender != nullptr) sender->flush(); }
