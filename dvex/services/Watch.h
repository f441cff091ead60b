// A live registration of one of the object interfaces: the whole state first, then the changes, computed only when
// something has changed and the receiver has taken the last one.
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

    // Sends the first state, after the delay that a real exchange would have. Called once, when the watch has been registered.
    void begin()
    {
        const auto name = this->kind + "::addCallback";
        library.calls.record (name, { this->label });
        const auto outcome = library.calls.takePlannedOutcome (name);
        const auto wait = outcome.delay ? Milliseconds (*outcome.delay) : library.delay();
        library.executor.postAfter (wait, [self = this->shared_from_this(), this, outcome]
        {
            const bool isOutOfReach = library.connection.isBlocked();
            if (outcome.kind == Outcome::Kind::normal && ! isOutOfReach)
                return startSnapshot();

            // The connection is blocked, or a tester has planned another first answer. The receiver gets an answer without data,
            // and the present state after a short pause.
            this->runInTurn ([this, failed = isOutOfReach || outcome.kind == Outcome::Kind::failed]
            {
                this->send (Message {}, failed ? Status::failed : Status::data);
            });
            library.executor.postAfter (leastPause, [self, this] { startSnapshot(); });
        });
    }

    // Sends what has changed since the last message, if the receiver has taken that.
    void checkForChanges (Clock::time_point now, bool isUrgent) override
    {
        const bool mustPause = ! (isUrgent && urgentCheckSkipsPause);
        const bool isPausing = mustPause && now < nextTurn.load();
        if (! isLive() || this->ended || this->isBusy() || isPausing)
            return;

        const auto day = exchange.currentDay();
        const auto count = changeCount();
        if (day == seenDay && count == seenCount)
            return;
        const auto formerDay = seenDay.exchange (day);
        const bool isNewDay = formerDay != day;
        seenCount = count;
        nextTurn = now + leastPause;
        this->runInTurn ([this, isNewDay]
        {
            if (isLive() && (! isNewDay || beginNewDay()))
                sendChanges();
        });
    }

    bool needsChecks() const override { return ! this->ended; }
    void connectionReturned (std::shared_ptr<void> heldUntilSent) override { startSnapshot (std::move (heldUntilSent)); }
    void end() override
    {
        this->runInTurn ([this]
        {
            if (! this->ended.exchange (true))
                this->send (Message {}, Status::ended);
        });
    }

protected:
    virtual void sendSnapshot (bool receiverHasOldState) = 0;
    virtual void sendChanges() = 0;
    virtual bool beginNewDay() { return true; }          // false: nothing more to send now
    virtual uint64_t changeCount() const = 0;

    Library& library;
    const market::Exchange& exchange;
    const std::string code = upperCase (this->label);    // as the exchange writes it
    bool urgentCheckSkipsPause = true;

private:
    void startSnapshot (std::shared_ptr<void> heldUntilSent = {})
    {
        this->runInTurn ([this, heldUntilSent = std::move (heldUntilSent)]
        {
            const auto connection = library.connection.number();
            if (isLive() || this->ended || connection == 0)
                return;
            seenDay = exchange.currentDay();
            seenCount = changeCount();
            const bool receiverHasOldState = sentBefore;
            sentBefore = true;
            sendSnapshot (receiverHasOldState);
            nextTurn = Clock::now() + leastPause;
            liveConnection = connection;
        });
    }

    // The receiver has the present state and gets changes. After a lost connection, the next connection brings a new snapshot.
    bool isLive() const { return liveConnection != 0 && liveConnection == library.connection.number(); }

    std::atomic<uint64_t> liveConnection { 0 };
    bool sentBefore = false;
    std::atomic<int64_t> seenDay { 0 };
    std::atomic<uint64_t> seenCount { 0 };
    std::atomic<Clock::time_point> nextTurn { Clock::time_point() };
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

template <typename Interface> std::shared_ptr<Interface> findObject (const std::string& code)             // null: unknown
{
    const auto library = Library::running();
    using ObjectOfCode = Object<Interface, std::string>;
    return library && library->exchange.find (code) != nullptr ? std::make_shared<ObjectOfCode> (ObjectOfCode { {}, code }) : nullptr;
}

// Registers a watch and returns its key. The key begins with interface and label, so that an object can't remove another's watch.
template <typename WatchType, typename... Arguments>
std::string addWatch (const std::string& kind, const std::string& label, Arguments&&... arguments)
{
    const auto library = Library::running();
    if (! library)
        return kind + " ended";                          // a key that belongs to no watch
    const auto key = kind + " " + label + " " + library->registrations.newKey();
    const auto watch = std::make_shared<WatchType> (*library, kind, label, std::forward<Arguments> (arguments)...);
    library->registrations.add (key, watch);
    watch->begin();
    return key;
}

inline unsigned removeWatch (const std::string& kind, const std::string& label, const std::string& key)
{
    const auto library = Library::running();
    return library && key.starts_with (kind + " " + label + " ") && library->registrations.remove (key) ? 1 : 0;
}
}
