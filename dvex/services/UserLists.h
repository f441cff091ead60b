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

    struct Format
    {
        const char* file;
        json::Object (*writeEntry) (const Entry&);
        Entry (*readEntry) (const rapidjson::Value&);
        List (*makeSamples) (Library&);                  // what the sample account demo16 has at first
    };

    explicit UserLists (Format itsFormat) : format (itsFormat) {}

    // What the user has kept; empty if he has kept nothing yet.
    List read (Library& library, const std::string& userId)
    {
        std::lock_guard lock (mutex);
        loadIfNeeded (library);
        return listsByUser[userId];
    }

    // Lets `apply` change the user's list, and saves it. If it can't be saved, the list stays as it was, and the user's request fails.
    template <typename Apply> auto change (Library& library, const std::string& userId, Apply apply)
    {
        std::lock_guard lock (mutex);
        loadIfNeeded (library);
        auto& list = listsByUser[userId];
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
    // Reads the lists of all users from the file, once for each start of the library.
    void loadIfNeeded (Library& library)
    {
        const bool isLoaded = loadedFor.lock().get() == &library;
        if (isLoaded)
            return;
        loadedFor = library.weak_from_this();
        listsByUser.clear();
        readFile();
        addSamples (library);
    }

    // An example of how the file is built, by which a damaged one is recognised. "*" stands for any user.
    std::string exampleOfFile() const { return json::Object { { "*", json::Array().add (format.writeEntry ({})) } }.text(); }

    void readFile()
    {
        const auto root = runtime::readOwnJson (format.file, exampleOfFile());           // null without a usable file
        if (! root.IsObject())
            return;
        for (const auto& [userId, entries] : root.GetObject())
        {
            auto& list = listsByUser[userId.GetString()];
            for (const auto& entry : entries.GetArray())
                list.push_back (format.readEntry (entry));
        }
    }

    // Gives the sample account its first entries, unless the file already has a list for it.
    void addSamples (Library& library)
    {
        const auto account = library.accounts.byName ("demo16");
        if (! account || listsByUser.contains (account->userid))
            return;
        listsByUser[account->userid] = format.makeSamples (library);
        save();                                          // if that fails, the next change saves them
    }

    // Writes the lists of all users to the file, which only its owner may read. False: that isn't possible now.
    bool save() const
    {
        json::Object root;
        for (const auto& [userId, list] : listsByUser)
        {
            json::Array entries;
            for (const auto& entry : list)
                entries.add (format.writeEntry (entry));
            root.add (userId, entries);
        }
        runtime::makeFolder ("market/accounts", 0700);
        return runtime::writeFile (format.file, root.text(), 0600);
    }

    const Format format;
    std::mutex mutex;
    std::weak_ptr<Library> loadedFor;                    // the run of the library that the lists belong to
    std::map<std::string, List> listsByUser;
};

std::vector<std::string> watchListOf (Library& library, const std::string& userId);   // the codes under 自选股
}
