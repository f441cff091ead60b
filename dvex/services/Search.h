// Keyboard search over securities, blocks, and the function keys and indicators that the program names.
#pragma once

#include <array>
#include <mutex>
#include <shared_mutex>

#include "market/Exchange.h"

namespace service
{
class Search
{
public:
    explicit Search (const market::Exchange& market) : exchange (market) {}

    // The best matches, at most `limit`; `count` is the number of all.
    std::vector<v1::ObjInfo> find (const std::string& text, int mask, size_t limit, size_t& count) const;
    void prepare() const { securities(); }
    void setRows (int kind, const std::vector<std::string>& codes, const std::vector<std::string>& names);

private:
    enum class Rank { stocks, indices, blocks, functions, indicators };              // among matches that are equally good, the first come first

    struct Row
    {
        std::array<std::string, 6> keys;                 // what the text is compared with, in capitals
        std::string order;                               // among rows of one kind
        int maskBits = 0;                                // a search whose mask has one of them finds the row
        Rank rank = Rank::stocks;
        const v1::ObjInfo* security = nullptr;
        v1::ObjInfo own;                                 // functions and indicators
    };

    enum Match { whole, beginning, withinName };         // the best first
    struct Found { Match match; const Row* row; };

    const std::vector<Row>& securities() const;
    // Beginnings of keys are found by binary search: imports of lists ask for tens of thousands.
    void collectSecurities (const std::string& text, int mask, std::vector<Found>& found) const;
    static void collect (const std::vector<Row>& rows, const std::string& text, int mask, std::vector<Found>& found);

    const market::Exchange& exchange;
    mutable std::once_flag prepared;
    mutable std::vector<Row> securityRows;
    using Keys = std::vector<std::pair<std::string_view, const Row*>>;              // sorted
    mutable Keys securityKeys, nameEnds;                 // nameEnds: 茅台 and 台 of 贵州茅台
    mutable std::shared_mutex mutex;
    std::vector<Row> functions, indicators;
};
}
