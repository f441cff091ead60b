// An owned subscription of one of the library's live objects: making it subscribes, destroying it ends it.
//
//     quote = std::make_unique<LiveObject<IFullQuoteStock>> (code, [this] (const auto& message) { show (IFullQuoteStock::to_dyna (message)); });
//
// The function runs on the message thread while the object lives, and may destroy it. A second one is called when the data can't be had.
#pragma once

#include <dvex/objects.h>

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"

namespace live_object
{
template <typename Callback> struct MessageOf;
template <typename Message> struct MessageOf<std::function<void (const Message&, dvex::getter_indicator)>> { using type = Message; };
}

template <typename Interface> class LiveObject
{
public:
    using Message = typename live_object::MessageOf<typename Interface::Callback>::type;
    using Function = std::function<void (const Message&)>;

    // Calls a function whenever the library has new data under this label, such as the code of a share.
    template <typename Label> LiveObject (const Label& label, Function function, std::function<void()> onFailure = {})
        : libraryObject (Interface::get (label)), onMessage (makeSafe (std::move (function))), tellFailure (makeSafe (std::move (onFailure)))
    {
        subscribe();
    }

    ~LiveObject() { unsubscribe(); }

    bool isKnownToLibrary() const { return libraryObject != nullptr; }  // false: there is nothing under this label

private:
    // Asks the library for data about the object. What still arrives from earlier subscriptions is ignored.
    void subscribe()
    {
        if (libraryObject != nullptr)
            callbackKey = libraryObject->addCallback (passOnLatest (*this, subscriptions, &LiveObject::messageArrived));
    }

    void unsubscribe()
    {
        subscriptions.ignoreAnswers();                   // Messages may still be on their way.
        if (! callbackKey.empty())
            libraryObject->removeCallback (callbackKey);
        callbackKey.clear();
    }

    // Gives new data to the owner. If the subscription has failed or ended, a new one starts after a pause.
    void messageArrived (const Message& message, dvex::getter_indicator status)
    {
        if (status == dvex::getter_indicator::ended)
            subscribeLater();
        else if (status == dvex::getter_indicator::failed)
        {
            subscribeLater();
            callSafely (tellFailure);
        }
        else
        {
            renewal.resetPause();
            callSafely (onMessage, message);
        }
    }

    void subscribeLater() { unsubscribe(); renewal.schedule(); }

    std::shared_ptr<Interface> libraryObject;
    std::shared_ptr<Function> onMessage;
    std::shared_ptr<std::function<void()>> tellFailure;
    std::string callbackKey;                             // empty: not subscribed
    RequestNumber subscriptions;
    Renewal renewal { [this] { subscribe(); } };

    JUCE_DECLARE_WEAK_REFERENCEABLE (LiveObject)
    JUCE_DECLARE_NON_COPYABLE (LiveObject)
};
