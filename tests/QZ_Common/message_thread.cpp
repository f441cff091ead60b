#include <thread>

#include <gtest/gtest.h>

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LiveObject.h"
#include "tests/support/MessageLoop.h"

using dvex::getter_indicator;

namespace
{
struct Receiver
{
    std::vector<std::string> texts;
    JUCE_DECLARE_WEAK_REFERENCEABLE (Receiver)
};

// In place of a family of the library: one callback, called from another thread.
struct Family
{
    using Feed = DataFeed<std::string>;

    Feed feed { [this] (Feed::Callback newCallback) { ++subscribed; callback = std::move (newCallback); }, [this] { ++unsubscribed; } };

    void push (const std::string& text, getter_indicator status)
    {
        std::thread ([&] { callback (text, status); }).join();
    }

    Feed::Callback callback;
    int subscribed = 0, unsubscribed = 0;
};
}

TEST (MessageThread, bringsCopiesInOrderOnlyWhileTheReceiverLives)
{
    auto receiver = std::make_unique<Receiver>();
    auto callback = toMessageThread (*receiver, [] (Receiver& self, const std::string& text)
    {
        EXPECT_TRUE (juce::MessageManager::getInstance()->isThisTheMessageThread());
        self.texts.push_back (text);
    });

    std::thread ([&]
    {
        for (std::string text : { "a", "b", "c" })
        {
            callback (text);
            text = "changed";
        }
    }).join();

    EXPECT_TRUE (receiver->texts.empty());
    ASSERT_TRUE (waitUntil ([&] { return receiver->texts.size() == 3; }));
    EXPECT_EQ (receiver->texts, (std::vector<std::string> { "a", "b", "c" }));

    std::thread ([&] { callback (std::string ("late")); }).join();
    receiver.reset();                                    // a call on its way finds nobody
    runMessageLoop (20);
}

TEST (MessageThread, survivesReceiversThatGoWhileOtherThreadsCall)
{
    std::atomic<bool> stop { false };
    std::mutex mutex;
    std::function<void (std::string)> current;

    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back ([&]
        {
            while (! stop)
            {
                std::function<void (std::string)> callback;
                {
                    const std::lock_guard lock (mutex);
                    callback = current;
                }
                if (callback)
                    callback ("text");
                std::this_thread::sleep_for (std::chrono::microseconds (200));
            }
        });

    size_t received = 0;
    for (int i = 0; i < 200; ++i)
    {
        Receiver receiver;
        {
            const std::lock_guard lock (mutex);
            current = toMessageThread (receiver, [] (Receiver& self, const std::string& text) { self.texts.push_back (text); });
        }
        runMessageLoop (2);
        received += receiver.texts.size();
    }
    stop = true;
    for (auto& thread : threads)
        thread.join();
    EXPECT_GT (received, 0u);
}

TEST (CallbackList, takesChangesWhileItCalls)
{
    CallbackList<int> list;
    std::vector<int> called;
    int second = 0;
    const int first = list.add ([&] (int)
    {
        called.push_back (1);
        list.remove (second);
        list.add ([&] (int) { called.push_back (9); });  // not in this round
    });
    second = list.add ([&] (int) { called.push_back (2); });
    list.add ([&] (int) { called.push_back (3); });

    list.call (0);
    EXPECT_EQ (called, (std::vector<int> { 1, 3 }));

    EXPECT_EQ (list.add ({}), -1);
    list.remove (-1);
    list.remove (first);
    called.clear();
    list.call (0);
    EXPECT_EQ (called, (std::vector<int> { 3, 9 }));
}

TEST (CallbackList, handleEndsItsCallbackAndOutlivesTheList)
{
    int calls = 0;
    auto list = std::make_unique<CallbackList<>>();
    auto first = list->subscribe ([&] { ++calls; });
    {
        const auto second = list->subscribe ([&] { calls += 10; });
        list->call();
        EXPECT_EQ (calls, 11);
    }
    list->call();
    EXPECT_EQ (calls, 12);

    first = list->subscribe ([&] { calls += 100; list = nullptr; });    // replaces the former callback; a call destroys the list
    auto last = list->subscribe ([&] { calls += 1000; });
    list->call();
    EXPECT_EQ (calls, 1112);
    first.reset();
}

TEST (DataFeed, sharesOneSubscriptionAmongItsListeners)
{
    Family family;
    std::string first, second;
    const int a = family.feed.addCallback ([&] (const std::string& text) { first = text; });
    const int b = family.feed.addCallback ([&] (const std::string& text) { second = text; });
    EXPECT_EQ (family.subscribed, 1);

    family.push ("news", getter_indicator::data);
    ASSERT_TRUE (waitUntil ([&] { return second == "news"; }));
    EXPECT_EQ (first, "news");

    family.push ("", getter_indicator::failed);          // no data: nobody hears of it
    runMessageLoop (20);
    EXPECT_EQ (first, "news");

    family.feed.removeCallback (a);
    EXPECT_EQ (family.unsubscribed, 0);
    family.push ("late", getter_indicator::data);
    family.feed.removeCallback (b);
    EXPECT_EQ (family.unsubscribed, 1);
    runMessageLoop (20);
    EXPECT_EQ (second, "news");

    const int c = family.feed.addCallback ([] (const std::string&) {});
    EXPECT_EQ (family.subscribed, 2);
    family.feed.removeCallback (c);
}

TEST (DataFeed, renewsAfterAGrowingPause)
{
    Family family;
    int received = 0;
    family.feed.addCallback ([&] (const std::string&) { ++received; });

    auto secondsToRenewal = [&]
    {
        const int before = family.subscribed;
        const auto start = juce::Time::getMillisecondCounterHiRes();
        family.push ("", getter_indicator::ended);
        EXPECT_TRUE (waitUntil ([&] { return family.subscribed > before; }));
        return juce::roundToInt ((juce::Time::getMillisecondCounterHiRes() - start) / 1000);
    };

    EXPECT_EQ (secondsToRenewal(), 1);
    EXPECT_EQ (secondsToRenewal(), 2);

    family.push ("data", getter_indicator::data);
    ASSERT_TRUE (waitUntil ([&] { return received == 1; }));
    EXPECT_EQ (secondsToRenewal(), 1);
    EXPECT_EQ (family.unsubscribed, 3);
}
