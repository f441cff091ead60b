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
    struct Group { std::string name; std::vector<std::string> codes; };

    explicit Remembered (runtime::Executor& threads) : executor (threads) {}

    std::vector<v1::Minimal> recent();
    void setRecent (std::vector<v1::Minimal> securities);

    std::vector<Group> groups (const std::string& user);
    void putGroup (const std::string& user, const Group& group);
    void clearGroups (const std::string& user);

    void save();                                         // when something changed

private:
    void load();
    void changed();
    static std::string textOf (const std::vector<v1::Minimal>& browsed, const std::map<std::string, std::vector<Group>>& users);

    runtime::Executor& executor;
    std::mutex mutex, saving;
    std::vector<v1::Minimal> browsed;
    std::map<std::string, std::vector<Group>> users;
    bool loaded = false, unsaved = false;
};
}
