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
    void hurry();                                              // something was changed by hand: look now, not in seconds
    uint64_t hurriedCount() const { return hurries; }

private:
    void pulse (bool hurried);
    void startPulse();

    Executor& executor;
    mutable std::mutex mutex;
    std::unordered_map<std::string, Pointer> entries;
    std::atomic<uint64_t> lastKey { 0 }, hurries { 0 };
    bool pulsing = false, finished = false;
};
}
