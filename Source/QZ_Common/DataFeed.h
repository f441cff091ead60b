// The program's only subscription of a request family, which is one header of the library. It subscribes with its first
// listener and unsubscribes with its last. When the library ends the subscription, it is renewed after a growing pause.
#pragma once

#include <dvex/status.h>

#include "QZ_Common/CallbackList.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"

template <typename... Answer> class DataFeed             // Answer: the callback's arguments before the status
{
public:
    using Callback = std::function<void (const Answer&..., dvex::getter_indicator)>;   // given to the library

    DataFeed (std::function<void (Callback)> subscribeFunction, std::function<void()> unsubscribeFunction)
        : subscribeAtLibrary (std::move (subscribeFunction)), unsubscribeAtLibrary (std::move (unsubscribeFunction)) {}

    ~DataFeed()
    {
        if (subscribed)
            unsubscribeAtLibrary();
    }

    // From now on, the function is called on the message thread whenever data arrive.
    int addCallback (std::function<void (const Answer&...)> callback)
    {
        const int id = listeners.add (std::move (callback));
        if (isSubscriptionMissing())
            startSubscription();
        return id;
    }

    void removeCallback (int id)
    {
        listeners.remove (id);
        if (listeners.isEmpty())
            stopSubscription();
    }

    [[nodiscard]] CallbackHandle subscribe (std::function<void (const Answer&...)> callback)        // it is called until its handle is destroyed
    {
        const int id = addCallback (std::move (callback));
        return CallbackHandle ([id, weak = juce::WeakReference<DataFeed> (this)]
        {
            if (weak != nullptr)
                weak->removeCallback (id);
        });
    }

    CallbackList<> resumed;                              // a subscription that had ended began anew: ask for what was missed

private:
    bool isSubscriptionMissing() const { return ! listeners.isEmpty() && ! subscribed && ! renewal.isScheduled(); }

    // Asks the library for data. What still arrives from earlier subscriptions is ignored.
    void startSubscription()
    {
        subscribed = true;
        subscribeAtLibrary (passOnLatest (*this, subscriptionNumber, &DataFeed::answerArrived));
    }

    // Ends the subscription by which the market data library sends new data, such as prices.
    void stopSubscription()
    {
        // If the library has ended the subscription before, a new one may be planned.
        renewal.cancel();

        // Data that are still on their way from the library's thread no longer count.
        subscriptionNumber.ignoreAnswers();
        if (subscribed)
        {
            subscribed = false;
            unsubscribeAtLibrary();
        }
    }

    // Passes new data on to all listeners. If the library has ended the subscription, a new one starts after a pause.
    void answerArrived (const Answer&... answer, dvex::getter_indicator status)
    {
        if (status == dvex::getter_indicator::failed)
            return;
        if (status == dvex::getter_indicator::ended)
        {
            stopSubscription();
            return renewal.schedule();
        }
        renewal.resetPause();
        listeners.call (answer...);
    }

    std::function<void (Callback)> subscribeAtLibrary;
    std::function<void()> unsubscribeAtLibrary;
    CallbackList<const Answer&...> listeners;
    RequestNumber subscriptionNumber;
    bool subscribed = false;
    Renewal renewal { [this]
    {
        startSubscription();
        resumed.call();                                  // may destroy this object
    } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (DataFeed)
    JUCE_DECLARE_NON_COPYABLE (DataFeed)
};

using JsonFeed = DataFeed<std::string, std::string>;     // of nearly all families; its second text is always empty
