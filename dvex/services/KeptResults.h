// Results that take long to compute. The six that were asked for last are kept until the exchange is started anew.
#pragma once

#include <algorithm>
#include <mutex>
#include <optional>

#include "services/Library.h"

namespace service
{
template <typename Key, typename Result> class KeptResults
{
public:
    // The result that belongs to a key. If it isn't kept, the first thread that asks for it computes it, and others wait.
    template <typename Compute> Result get (const Key& key, const Compute& compute)
    {
        const auto entry = entryOf (key);
        std::lock_guard lock (entry->mutex);
        if (! entry->result)
            entry->result = compute();
        return *entry->result;
    }

private:
    static constexpr size_t mostResults = 6;
    struct Entry { Key key; std::mutex mutex {}; std::optional<Result> result {}; };

    // Drops all entries if they were computed with another library than the one that is running.
    void dropEntriesOfOtherLibrary (const std::shared_ptr<Library>& running)
    {
        if (libraryOfEntries.lock() != running)
            entries.clear();
        libraryOfEntries = running;
    }

    // Finds the entry for a key among results that are kept because they take long to compute. If there is none, it
    // makes an empty one, which the caller fills. The entry that was asked for last is always the last one in the list.
    std::shared_ptr<Entry> entryOf (const Key& key)
    {
        std::lock_guard lock (mutex);

        // Results can't be used any more once the library, which has the market's data, was started anew.
        dropEntriesOfOtherLibrary (Library::running());
        const auto found = std::ranges::find (entries, key, &Entry::key);
        const auto entry = found != entries.end() ? *found : std::make_shared<Entry> (key);

        // Move the entry to the end of the list, or add it there.
        std::erase (entries, entry);
        entries.push_back (entry);

        // If there are too many, drop the first one, which was asked for longest ago.
        if (entries.size() > mostResults)
            entries.erase (entries.begin());
        return entry;
    }

    std::mutex mutex;
    std::weak_ptr<Library> libraryOfEntries;             // another one is made when the exchange is started anew
    std::vector<std::shared_ptr<Entry>> entries;         // the last one was asked for last
};
}
