// Live data of one security or block for one callback of the program: all data first, then what changes.
#pragma once

#include <cstring>

#include "services/Library.h"

namespace service
{
// What a test of the program wants to be sent instead of the true data.
inline bool wantsFailure (const Outcome& testOutcome) { return testOutcome.kind == Outcome::Kind::failed; }
inline bool wantsEmptyMessage (const Outcome& testOutcome) { return testOutcome.kind != Outcome::Kind::normal && ! wantsFailure (testOutcome); }

template <typename Message> class Watch : public Callback<const Message&, Status>
{
public:
    using Base = Callback<const Message&, Status>;

    Watch (Library& owner, std::string itsInterface, std::string labelText, typename Base::Function callback)
        : Base (owner.executor, std::move (itsInterface), std::move (labelText), std::move (callback)), library (owner), exchange (owner.exchange) {}

    // Begins to send live data to a callback that has just subscribed to it. The first message has all data so far.
    // As from a real server, it takes a moment to arrive.
    void sendAllSoon()
    {
        // The latest calls are kept, so that developers can list them. Tests can plan what becomes of a call: that it
        // fails, for instance, or takes longer.
        const auto callName = interfaceName + "::addCallback";
        library.calls.record (callName, { label });
        const auto testOutcome = library.calls.takePlannedOutcome (callName);
        const auto wait = testOutcome.delay ? Milliseconds (*testOutcome.delay) : library.simulatedDelay();

        // `self` keeps this object alive until then.
        library.executor.postAfter (wait, [self = this->shared_from_this(), this, testOutcome] { startSending (testOutcome); });
    }

    // Is called each second, and sends the receiver of live data what has changed since the last message. `isUrgent`:
    // somebody has changed the simulated market by hand, to test the program.
    void checkForChanges (Clock::time_point now, bool isUrgent) override
    {
        // Mostly, about three seconds must pass between two messages. The receiver isn't ready while it is busy with an
        // earlier one, or before it has got all data for the first time.
        if (isTooEarly (now, isUrgent) || ! isReadyForUpdate())
            return;

        // replaceIfNew() also notes the present value as the one that was sent, so both calls are always needed.
        const bool isNewDay = replaceIfNew (sentDay, exchange.currentDay());
        const bool hasNewData = replaceIfNew (sentChangeCount, changeCount());
        if (! isNewDay && ! hasNewData)
            return;
        nextUpdateTime = now + leastPause;
        runInTurn ([this, isNewDay] { sendUpdate (isNewDay); });
    }

    bool needsChecks() const override { return ! ended; }

    // Sends all data again. The connection counts as restored when nobody holds the pointer any more.
    void connectionReturned (std::shared_ptr<void> heldUntilSent) override { runInTurn ([this, heldUntilSent] { sendSnapshotIfNeeded(); }); }

    // Tells the callback that no more data will come.
    void end() override { runInTurn ([this] { if (! ended.exchange (true)) send (Message {}, Status::ended); }); }

protected:
    using Base::ended, Base::isBusy, Base::interfaceName, Base::label, Base::runInTurn, Base::send;

    virtual void sendSnapshot (bool receiverHasOldData) = 0;
    virtual void sendChanges() = 0;
    virtual void sendNewDay() { sendChanges(); }         // the first update of a day
    virtual uint64_t changeCount() const { return exchange.changeCount (code); }         // another number: there may be new data

    Library& library;
    const market::Exchange& exchange;
    const std::string code = upperCase (label);          // as the exchange writes it
    bool pausesEvenIfUrgent = false;

private:
    bool isTooEarly (Clock::time_point now, bool isUrgent) const { return now < nextUpdateTime.load() && (! isUrgent || pausesEvenIfUrgent); }
    bool isReadyForUpdate() const { return ! isBusy() && ! ended && ! needsSnapshot(); }

    // Puts the present value in the place of the one that was sent last. False: they are the same.
    template <typename Value> static bool replaceIfNew (std::atomic<Value>& sent, Value present) { return sent.exchange (present) != present; }

    // Sends all data so far to a callback that has subscribed to live data. If the server can't be reached, the
    // callback first gets an empty message with the status `failed`, and the data once the server can be reached again.
    // Tests can ask for an empty message, too.
    void startSending (const Outcome& testOutcome)
    {
        if (library.connection.isBlocked() || wantsFailure (testOutcome))
            sendEmptyMessageThenAll (Status::failed);
        else if (wantsEmptyMessage (testOutcome))
            sendEmptyMessageThenAll (Status::data);
        else
            sendAll();
    }

    void sendEmptyMessageThenAll (Status status)
    {
        runInTurn ([this, status] { send (Message {}, status); });
        library.executor.postAfter (leastPause, [self = this->shared_from_this(), this] { sendAll(); });
    }

    void sendAll() { runInTurn ([this] { sendSnapshotIfNeeded(); }); }

    // Sends all data, unless they were already sent since the program connected to the server.
    void sendSnapshotIfNeeded()
    {
        const auto connection = library.connection.number();
        if (connection == noConnection || connection == connectionOfSnapshot || ended)
            return;
        sentDay = exchange.currentDay();
        sentChangeCount = changeCount();
        sendSnapshot (receiverHasOldData());             // Data from an earlier connection may have to be cleared first.
        nextUpdateTime = Clock::now() + leastPause;
        connectionOfSnapshot = connection;
    }

    // Sends what has changed. If the connection was lost meanwhile, this isn't needed: all data will be sent again.
    void sendUpdate (bool isNewDay)
    {
        if (needsSnapshot())
            return;
        if (isNewDay)
            sendNewDay();
        else
            sendChanges();
    }

    bool receiverHasOldData() const { return connectionOfSnapshot != noConnection; }
    bool needsSnapshot() const { return ! receiverHasOldData() || connectionOfSnapshot != library.connection.number(); }

    static constexpr uint64_t noConnection = 0;
    std::atomic<uint64_t> connectionOfSnapshot { noConnection };         // the number of the one through which all data were sent
    std::atomic<int64_t> sentDay { 0 };
    std::atomic<uint64_t> sentChangeCount { 0 };
    std::atomic<Clock::time_point> nextUpdateTime { Clock::time_point() };
};

// Finds the first bar of a chart that must be sent to bring the receiver up to date. A bar holds the prices of a
// minute, a day or the like. `lastSent` may have changed since it was sent, as its minute or day wasn't over.
inline std::vector<v1::HisQuote>::const_iterator firstNewOrChanged (const std::vector<v1::HisQuote>& bars, const v1::HisQuote& lastSent)
{
    // The bars are in the order of time. Find the one that was sent last, or the next one if it is missing.
    const auto found = std::ranges::lower_bound (bars, lastSent.time, {}, &v1::HisQuote::time);

    // If it is still the same, the receiver only needs what comes after it.
    const bool isUnchanged = found != bars.end() && std::memcmp (&*found, &lastSent, sizeof (lastSent)) == 0;
    return isUnchanged ? std::next (found) : found;
}

// The object that `get` returns: the interface has no data of its own, so everything is in here.
template <typename Interface, typename Label> struct Object : Interface { Label label; };

// The code of the security whose data an object brings.
template <typename Interface> const std::string& labelOf (Interface& object) { return static_cast<Object<Interface, std::string>&> (object).label; }

// Makes the object through which the program subscribes to live data of one security, such as a share. Null: there is
// no security with this code, or the simulated exchange (the library) isn't running.
template <typename Interface> std::shared_ptr<Interface> makeObject (const std::string& code)
{
    const auto library = Library::running();
    if (! library || library->exchange.find (code) == nullptr)
        return nullptr;

    // The object remembers whose data the program wants.
    auto object = std::make_shared<Object<Interface, std::string>>();
    object->label = code;
    return object;
}

// Subscribes a callback to live data from the simulated exchange (the library): it gets all data first, then what
// changes. `label` says whose data, mostly by the code of a share. `WatchType` is the class that sends this kind of
// data. The callback is the last of `optionsAndCallback`. Returns a key for removeWatch(), which ends the subscription.
template <typename WatchType, typename... MoreArguments>
std::string addWatch (const std::string& interfaceName, const std::string& label, MoreArguments&&... optionsAndCallback)
{
    // If the exchange isn't running, there is no subscription. The caller still gets a key, but removeWatch() will find
    // nothing under this key.
    const auto library = Library::running();
    if (! library)
        return interfaceName + " ended";

    // The key begins with the kind of data and the label, so that nobody ends another subscription by mistake.
    const auto key = interfaceName + " " + label + " " + library->registrations.newKey();

    const auto watch = std::make_shared<WatchType> (*library, interfaceName, label, std::forward<MoreArguments> (optionsAndCallback)...);

    // A registered watch is asked each second to send what has changed.
    library->registrations.add (key, watch);
    watch->sendAllSoon();
    return key;
}

// Ends a watch. Its key begins with the interface and label, so that nobody ends a watch on other data by mistake. Returns how many have ended.
inline unsigned removeWatch (const std::string& interfaceName, const std::string& label, const std::string& key)
{
    const auto library = Library::running();
    return library && key.starts_with (interfaceName + " " + label + " ") && library->registrations.remove (key) ? 1 : 0;
}
}
