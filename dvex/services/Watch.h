// Live data of one security or block for one callback of the program: the whole state first, then the changes, computed only
// when something has changed and the callback has taken the last one.
#pragma once

#include <cstring>

#include "services/Library.h"

namespace service
{
template <typename Message> class Watch : public Callback<const Message&, Status>
{
public:
    using Base = Callback<const Message&, Status>;

    Watch (Library& owner, std::string kindOfObject, std::string labelText, typename Base::Function callback)
        : Base (owner.executor, std::move (kindOfObject), std::move (labelText), std::move (callback)), library (owner), exchange (owner.exchange)
    {
    }

    // Sends the whole state after a delay, as a real server would. An empty message comes first while the servers can't be reached,
    // or if a tester has ordered that, to see how the program copes.
    void begin()
    {
        const auto call = kind + "::addCallback";
        library.calls.record (call, { label });
        const auto orderedByTester = library.calls.takePlannedOutcome (call);
        const auto delay = orderedByTester.delay ? Milliseconds (*orderedByTester.delay) : library.delay();
        library.executor.postAfter (delay, [self = this->shared_from_this(), this, orderedByTester]
        {
            const bool hasFailed = orderedByTester.kind == Outcome::Kind::failed || library.connection.isBlocked();
            const bool isEmptyFirst = hasFailed || orderedByTester.kind != Outcome::Kind::normal;
            if (! isEmptyFirst)
                return runInTurn ([this] { sendState(); });
            runInTurn ([this, hasFailed] { send (Message {}, hasFailed ? Status::failed : Status::data); });
            library.executor.postAfter (leastPause, [self, this] { runInTurn ([this] { sendState(); }); });
        });
    }

    // Sends what has changed since the last message, unless the callback is still busy. After each message comes a pause, which most watches skip if
    // the check is urgent, because a tester has changed the market. After a lost connection, sendState() sends the whole state instead.
    void checkForChanges (Clock::time_point now, bool isUrgent) override
    {
        const bool isPausing = now < endOfPause.load() && (! isUrgent || pausesEvenIfUrgent);
        if (needsWholeState() || ended || isBusy() || isPausing)
            return;

        const auto day = exchange.currentDay();
        const auto count = changeCount();
        const bool isNewDay = sentDay.exchange (day) != day;
        const bool hasChanged = sentChangeCount.exchange (count) != count;
        if (! isNewDay && ! hasChanged)
            return;
        endOfPause = now + leastPause;
        runInTurn ([this, isNewDay]
        {
            if (needsWholeState())                       // the connection was lost since this check began
                return;
            const bool hasChangesToSend = ! isNewDay || beginNewDay();
            if (hasChangesToSend)
                sendChanges();
        });
    }

    bool needsChecks() const override { return ! ended; }

    // The connection waits until no watch holds this pointer any more: then all have sent their state.
    void connectionReturned (std::shared_ptr<void> heldUntilSent) override { runInTurn ([this, heldUntilSent] { sendState(); }); }

    void end() override
    {
        runInTurn ([this]
        {
            const bool hadEnded = ended.exchange (true);
            if (! hadEnded)
                send (Message {}, Status::ended);
        });
    }

protected:
    using Base::ended, Base::isBusy, Base::kind, Base::label, Base::runInTurn, Base::send;

    virtual void sendSnapshot (bool receiverHasOldState) = 0;
    virtual void sendChanges() = 0;
    virtual bool beginNewDay() { return true; }          // tells the callback of it; false: there are no changes to send besides
    virtual uint64_t changeCount() const = 0;

    Library& library;
    const market::Exchange& exchange;
    const std::string code = upperCase (label);          // as the exchange writes it
    bool pausesEvenIfUrgent = false;

private:
    // Sends the whole state, once for each connection.
    void sendState()
    {
        const auto connection = library.connection.number();
        const bool isConnected = connection != 0;
        if (! needsWholeState() || ended || ! isConnected)
            return;
        sentDay = exchange.currentDay();
        sentChangeCount = changeCount();
        const bool receiverHasOldState = hasEverSentState;
        hasEverSentState = true;
        sendSnapshot (receiverHasOldState);
        endOfPause = Clock::now() + leastPause;
        connectionOfState = connection;
    }

    // Whether the callback hasn't got the whole state from the present connection yet. Afterwards, it needs only changes.
    bool needsWholeState() const { return connectionOfState == 0 || connectionOfState != library.connection.number(); }

    std::atomic<uint64_t> connectionOfState { 0 };       // its number; 0: the state wasn't sent yet
    bool hasEverSentState = false;
    std::atomic<int64_t> sentDay { 0 };
    std::atomic<uint64_t> sentChangeCount { 0 };
    std::atomic<Clock::time_point> endOfPause { Clock::time_point() };
};

// Finds the first of these bars or minutes that must be sent: the last one that was sent if it has changed since, or else the next.
inline std::vector<v1::HisQuote>::const_iterator firstUnsent (const std::vector<v1::HisQuote>& quotes, const v1::HisQuote& lastSent)
{
    const auto found = std::ranges::lower_bound (quotes, lastSent.time, {}, &v1::HisQuote::time);
    const bool isUnchanged = found != quotes.end() && std::memcmp (&*found, &lastSent, sizeof (lastSent)) == 0;
    return isUnchanged ? std::next (found) : found;
}

// The object that `get` returns: the interface has no data of its own, so everything is in here.
template <typename Interface, typename Label> struct Object : Interface { Label label; };

// The object from which the program gets live data of one security, such as its trades. Null: the code is unknown, or the exchange isn't running.
template <typename Interface> std::shared_ptr<Interface> findObject (const std::string& code)
{
    const auto library = Library::running();
    if (! library || library->exchange.find (code) == nullptr)
        return nullptr;
    const auto object = std::make_shared<Object<Interface, std::string>>();
    object->label = code;
    return object;
}

// Begins to send live data to a callback, and returns the key with which removeWatch ends that. `kind` is the interface, "ITick" for instance.
// `label` says which data are wanted, mostly by the code of a security.
template <typename WatchType, typename... MoreArguments>
std::string addWatch (const std::string& kind, const std::string& label, MoreArguments&&... arguments)
{
    const auto library = Library::running();
    if (! library)
        return kind + " ended";                          // no watch has this key
    const auto key = kind + " " + label + " " + library->registrations.newKey();
    const auto watch = std::make_shared<WatchType> (*library, kind, label, std::forward<MoreArguments> (arguments)...);
    library->registrations.add (key, watch);
    watch->begin();
    return key;
}

// Ends a watch. Its key begins with the kind and label, so that nobody ends a watch on other data by mistake. Returns how many have ended.
inline unsigned removeWatch (const std::string& kind, const std::string& label, const std::string& key)
{
    const auto library = Library::running();
    return library && key.starts_with (kind + " " + label + " ") && library->registrations.remove (key) ? 1 : 0;
}
}
