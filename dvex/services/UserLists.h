// What users keep at the exchange: a list for each of them, all in one file under market/accounts.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

#include "runtime/Files.h"
#include "services/Service.h"

namespace service
{

// What became of a change that a user asked for. The numbers are those that the program gets.
enum ChangeResult { accepted = 0, invalidName = 400, notSignedIn = 401, notFound = 404, nameTaken = 409 };

template <typename Entry>
class UserLists
{
public:
    using List = std::vector<Entry>;

    struct Form
    {
        const char* file;
        json::Object (*write) (const Entry&);
        Entry (*read) (const rapidjson::Value&);
        List (*samples) (Library&);                      // what the sample account demo16 has at first
    };

    explicit UserLists (Form itsForm) : form (itsForm) {}

    List read (Library& library, const std::string& userId)
    {
        std::lock_guard lock (mutex);
        load (library);
        return users[userId];
    }

    // What can't be saved is not changed, and the request fails.
    template <typename Apply> auto change (Library& library, const std::string& userId, Apply apply)
    {
        std::lock_guard lock (mutex);
        load (library);
        auto& list = users[userId];
        auto former = list;
        auto result = apply (list);
        if (! save())
        {
            list = std::move (former);
            throw std::runtime_error ("The change can't be saved");
        }
        return result;
    }

private:
    // Read anew for each run of the library: tests start it in other folders.
    void load (Library& library)
    {
        const bool isLoaded = ! loadedFor.expired() && loadedFor.lock() == Library::running();
        if (isLoaded)
            return;
        loadedFor = Library::running();
        users.clear();
        const json::Object example { { "*", json::Array().add (form.write ({})) } };             // any user with one entry
        const auto root = runtime::readOwnJson (form.file, example.text());
        if (root.IsObject())
            for (const auto& user : root.GetObject())
            {
                auto& list = users[user.name.GetString()];                       // an empty list counts, too
                for (const auto& entry : user.value.GetArray())
                    list.push_back (form.read (entry));
            }

        constexpr auto sampleAccount = "demo16";         // has lists from the beginning
        if (const auto account = library.accounts.byName (sampleAccount); account && ! users.contains (account->userid))
        {
            users[account->userid] = form.samples (library);
            save();
        }
    }

    bool save() const
    {
        json::Object root;
        for (const auto& [userId, list] : users)
        {
            json::Array entries;
            for (const auto& entry : list)
                entries.add (form.write (entry));
            root.add (userId, entries);
        }
        runtime::makeFolder ("market/accounts", 0700);
        return runtime::writeFile (form.file, root.text(), 0600);
    }

    const Form form;
    std::mutex mutex;
    std::weak_ptr<Library> loadedFor;
    std::map<std::string, List> users;
};

std::vector<std::string> watchListOf (Library& library, const std::string& userId);   // the codes under 自选股

}
