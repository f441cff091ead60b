// Keyboard search over securities, blocks, and the function keys and indicators that the program names.
#pragma once

#include <array>
#include <map>
#include <mutex>
#include <shared_mutex>

#include "market/Exchange.h"

namespace service
{
class Search
{
public:
    explicit Search (const market::Exchange& market) : exchange (market) {}

    enum class Kind { stocks, indices, blocks, functions, indicators };              // among equally good matches, the first kind comes first

    // `wantedKinds` has a bit for each kind to find, and `limit` says how many matches are listed.
    struct Matches { std::vector<v1::ObjInfo> best; size_t count = 0; };             // count: also of those beyond the limit
    Matches find (const std::string& text, int wantedKinds, size_t limit);
    void prepare();
    void setEntries (Kind kind, const std::vector<std::string>& shortCodes, const std::vector<std::string>& names);

private:
    struct Entry
    {
        Kind kind = Kind::stocks;
        std::array<std::string, 6> keys;                 // by whose beginnings it is found, in capitals; the name is the first
        v1::ObjInfo info;
    };
    struct Key { std::string_view text; const Entry* entry; bool isEndOfName; };     // as 茅台 is that of 贵州茅台

    enum Match { whole, beginning, endOfName };          // the best first
    struct Found { Match match; const Entry* entry; };

    static Match matchOf (const Key& key, const std::string& typedText);
    static bool isWanted (const Entry& entry, int wantedKinds);
    static Entry entryOf (Kind kind, const std::string& shortCode, const std::string& name);
    Entry entryOf (const v1::ObjInfo& security) const;
    void addToKeysOfSecurities (const Entry& entry);
    std::vector<Found> findSecurities (const std::string& text, int wantedKinds);
    std::vector<Found> findFunctionsAndIndicators (const std::string& text, int wantedKinds) const;

    const market::Exchange& exchange;
    std::once_flag prepared;
    std::vector<Entry> securities;
    std::vector<Key> keysOfSecurities;                   // sorted, for binary search: imports of lists ask for tens of thousands
    std::shared_mutex mutex;
    std::map<Kind, std::vector<Entry>> functionsAndIndicators;       // that the program has named
};
}
