#include "services/Search.h"

#include <algorithm>
#include <mutex>
#include <tuple>

#include <dvex/lookups.h>

#include "market/Listings.h"
#include "services/Library.h"

namespace service
{
enum Kind { functionKey = 9001, indicator = 9002 };
enum Wanted { stocks = 1, functionKeys = 2, indicatorNames = 4, blocks = 8 + 16, indices = 32 };

namespace
{
constexpr size_t nameKey = 2;                            // the place of a security's name among the keys of its row

// 行 is read "xing" by most input tables and "hang" by people who say 银行 or 排行: both find them. Empty for names without it.
std::string otherInitials (std::string name)
{
    const std::string character = "行", readAsH = "河";
    const auto position = name.find (character);
    return position == std::string::npos ? std::string() : market::initialsOfText (name.replace (position, character.size(), readAsH));
}
}

const std::vector<Search::Row>& Search::securities() const
{
    std::call_once (prepared, [this]
    {
        securityRows.reserve (exchange.securities().size());
        for (const auto& security : exchange.securities())
        {
            Row row;
            const std::string initials (exchange.initialsOf (security.code));
            const bool hasStar = security.name.starts_with ('*');                // *ST: the share may lose its listing
            row.keys = { upperCase (security.code), upperCase (security.shortCode), upperCase (security.name),
                         initials, otherInitials (security.name), hasStar ? '*' + initials : std::string() };
            row.order = security.shortCode;
            row.maskBits = security.isBlock() ? blocks : security.isIndex() ? indices : stocks;
            row.rank = security.isBlock() ? Rank::blocks : security.isIndex() ? Rank::indices : Rank::stocks;
            row.security = &security;
            securityRows.push_back (std::move (row));
        }
        for (const auto& row : securityRows)
            for (const auto& key : row.keys)
                if (! key.empty())
                    securityKeys.emplace_back (key, &row);
        std::sort (securityKeys.begin(), securityKeys.end());
        for (const auto& row : securityRows)
        {
            const std::string_view name = row.keys[nameKey];
            for (size_t i = 1; i < name.size(); ++i)
            {
                // A name is also found by its end, from any Chinese character on, and *ST by ST.
                const bool beginsCharacter = static_cast<unsigned char> (name[i]) >= 0xc0;       // in UTF-8
                if (beginsCharacter || name[i - 1] == '*')
                    nameEnds.emplace_back (name.substr (i), &row);
            }
        }
        std::sort (nameEnds.begin(), nameEnds.end());
    });
    return securityRows;
}

// Replaces the indicators or the function keys that the search finds. An indicator has no code: its name serves as code.
void Search::setRows (int kind, const std::vector<std::string>& codes, const std::vector<std::string>& names)
{
    std::vector<Row> rows;
    for (size_t i = 0; i < std::min (codes.size(), names.size()); ++i)
    {
        Row row;
        row.own.code = kind == indicator ? names[i] : codes[i];
        row.own.name = names[i];
        row.own.shortCode = codes[i];
        row.own.kind = row.own.subKind = kind;

        // Who types cyb means the list 创业板报价, though its initials are cybbj. So this is a whole match.
        constexpr std::string_view quotes = "报价";
        const bool isQuoteList = names[i].ends_with (quotes);
        const auto initialsOfList = isQuoteList ? market::initialsOfText (names[i].substr (0, names[i].size() - quotes.size())) : std::string();
        row.keys = { upperCase (codes[i]), upperCase (names[i]), market::initialsOfText (names[i]), otherInitials (names[i]), initialsOfList };
        row.order = codes[i];
        row.maskBits = kind == indicator ? indicatorNames : functionKeys;
        row.rank = kind == indicator ? Rank::indicators : Rank::functions;
        rows.push_back (std::move (row));
    }
    std::unique_lock lock (mutex);
    (kind == indicator ? indicators : functions).swap (rows);
}

// Adds the function keys or indicators of which a key begins with the text. A search whose mask excludes them finds none.
void Search::collect (const std::vector<Row>& rows, const std::string& text, int mask, std::vector<Found>& found)
{
    for (const auto& row : rows)
        if ((row.maskBits & mask) != 0 && std::any_of (row.keys.begin(), row.keys.end(), [&] (const auto& key) { return key.starts_with (text); }))
            found.push_back ({ std::find (row.keys.begin(), row.keys.end(), text) != row.keys.end() ? whole : beginning, &row });
}

// Adds the securities that have the text at the beginning of a key or within their name.
void Search::collectSecurities (const std::string& text, int mask, std::vector<Found>& found) const
{
    securities();
    const auto first = found.size();
    for (const auto* keys : { &securityKeys, &nameEnds })
    {
        auto key = std::lower_bound (keys->begin(), keys->end(), text,
                                     [] (const auto& entry, const std::string& wanted) { return entry.first < wanted; });
        for (; key != keys->end() && key->first.starts_with (text); ++key)
            if ((key->second->maskBits & mask) != 0)
                found.push_back ({ keys == &nameEnds ? withinName : key->first == text ? whole : beginning, key->second });
    }

    // A security may be found by several keys. Of these, the best match is kept.
    const auto start = found.begin() + static_cast<ptrdiff_t> (first);
    std::sort (start, found.end(), [] (const auto& a, const auto& b) { return std::tie (a.row, a.match) < std::tie (b.row, b.match); });
    found.erase (std::unique (start, found.end(), [] (const auto& a, const auto& b) { return a.row == b.row; }), found.end());
}

// The best matches for a text, at most `limit`. `count` becomes the number of all matches.
std::vector<v1::ObjInfo> Search::find (const std::string& asked, int mask, size_t limit, size_t& count) const
{
    count = 0;
    if (asked.empty())
        return {};

    const auto text = upperCase (asked);
    std::vector<Found> found;
    collectSecurities (text, mask, found);
    std::shared_lock lock (mutex);
    collect (functions, text, mask, found);
    collect (indicators, text, mask, found);
    count = found.size();
    const auto wanted = std::min (limit, count);
    std::partial_sort (found.begin(), found.begin() + static_cast<ptrdiff_t> (wanted), found.end(), [] (const auto& a, const auto& b)
    {
        return std::tie (a.match, a.row->rank, a.row->order, a.row) < std::tie (b.match, b.row->rank, b.row->order, b.row);
    });

    std::vector<v1::ObjInfo> result;
    for (size_t i = 0; i < wanted; ++i)
        result.push_back (found[i].row->security != nullptr ? *found[i].row->security : found[i].row->own);
    return result;
}
}

// Keyboard search: hands on the best matches for what the user has typed so far, and returns the number of all matches.
int v1::QZdata_SpiritChange (const std::string& text, int max, const std::function<void (const std::vector<ObjInfo>&)>& callback, int mask)
{
    const auto library = service::Library::running();
    size_t count = 0;
    const auto found = library ? library->search.find (text, mask, static_cast<size_t> (std::max (max, 0)), count) : std::vector<ObjInfo>();
    if (callback)
        callback (found);
    return static_cast<int> (count);
}

// The program names its function keys, so that the keyboard search finds them.
void v1::QZdata_updateFunctionKeyInfo (const std::vector<std::string>& keys, const std::vector<std::string>& names, int)
{
    if (const auto library = service::Library::running())
        library->search.setRows (service::functionKey, keys, names);
}

// The program names its indicators, so that the keyboard search finds them.
void v1::QZdata_updateFormulaInfo (const std::vector<std::string>& initials, const std::vector<std::string>& names, int)
{
    if (const auto library = service::Library::running())
        library->search.setRows (service::indicator, initials, names);
}
