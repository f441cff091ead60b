// All live callbacks of the library, each under a key of its own.
#pragma once

#include <unordered_map>

#include "runtime/Registration.h"

namespace runtime
{
class Registrations
{
public:
    using Pointer = std::shared_ptr<Registration>;

    explicit Registrations (Executor& threads) : executor (threads) {}

    void add (const std::string& key, Pointer registration);   // closes the registration that had the key
    bool remove (const std::string& key);                      // returns when none of its calls runs any more
    Pointer find (const std::string& key) const;
    std::vector<Pointer> all() const;
    void closeAll();                                           // for good: no new ones are taken

    std::string newKey() { return std::to_string (++lastKey); }
    void sendChangesNow();                                     // something was changed by hand: don't wait for the next second
    uint64_t countChangesByHand() const { return changesByHand; }

private:
    void checkAfterOneSecond(), checkAllEachSecond(), checkAll (bool isUrgent);

    Executor& executor;
    mutable std::mutex mutex;
    std::unordered_map<std::string, Pointer> entries;
    std::atomic<uint64_t> lastKey { 0 }, changesByHand { 0 };
    bool isCheckScheduled = false, closedForGood = false;
};
}
