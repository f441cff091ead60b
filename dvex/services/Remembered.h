// What the library keeps for the program between two runs: recently browsed securities and copies of watch lists.
#pragma once

#include <mutex>

#include <dvex/records.h>

#include "runtime/Executor.h"

namespace service
{
class Remembered
{
public:
    struct WatchList { std::string name; std::vector<std::string> codes; };

    explicit Remembered (runtime::Executor& threads) : executor (threads) {}

    std::vector<v1::Minimal> recentlyBrowsed();
    void setRecentlyBrowsed (std::vector<v1::Minimal> securities);

    std::vector<WatchList> watchListsOf (const std::string& user);
    void putWatchList (const std::string& user, const WatchList& list);
    void clearWatchLists (const std::string& user);

    void save();                                         // when something changed

private:
    std::unique_lock<std::mutex> lockAndLoad();
    void saveAfter (runtime::Milliseconds delay);
    std::string contentOfFile() const;

    runtime::Executor& executor;
    std::mutex mutex, savingMutex;
    std::vector<v1::Minimal> browsed;
    std::map<std::string, std::vector<WatchList>> listsByUser;
    bool isLoaded = false, hasUnsavedChanges = false;
};
}
