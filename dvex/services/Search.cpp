#include "services/Search.h"

#include <algorithm>
#include <tuple>

#include <dvex/lookups.h>

#include "market/Listings.h"
#include "services/Library.h"

namespace service
{
namespace
{
// Initials are the first letters of a name as it is pronounced. 行 has two pronunciations: most input tables read "xing", but in 银行 or 排行 it is
// "hang". So names with it are also found by the initials with an H. Empty for other names.
std::string initialsInOtherPronunciation (std::string name)
{
    const std::string character = "行", readAsH = "河";
    const auto position = name.find (character);
    return position == std::string::npos ? std::string() : market::initialsOfText (name.replace (position, character.size(), readAsH));
}

// The list 创业板报价 (quotes of the growth board) is also found by the initials of 创业板 alone. Empty for names that don't end with 报价.
std::string initialsWithoutQuotes (std::string_view name)
{
    constexpr std::string_view quotes = "报价";
    return name.ends_with (quotes) ? market::initialsOfText (name.substr (0, name.size() - quotes.size())) : std::string();
}
}

// Whether a search with this mask finds the entry. Each kind of entry has its own bits in the mask; blocks have two.
bool Search::isWanted (const Entry& entry, int mask)
{
    constexpr int stocks = 1, functions = 2, indicators = 4, blocks = 8 + 16, indices = 32;
    static constexpr int bitsOfKinds[] { stocks, indices, blocks, functions, indicators };      // in the order of Kind
    return (bitsOfKinds[static_cast<size_t> (entry.kind)] & mask) != 0;
}

// Lets the search find a security by its keys. 贵州茅台 is also found by an end of its name such as 茅台, and *ST by ST.
void Search::addSecurity (const v1::ObjInfo& security)
{
    auto& entry = securities.emplace_back();             // stays in its place: there is room for all securities, so keys can point to it
    entry.info = security;
    if (security.isBlock())
        entry.kind = Kind::blocks;
    else if (security.isIndex())
        entry.kind = Kind::indices;

    const std::string initials (exchange.initialsOf (security.code));
    const bool hasStar = security.name.starts_with ('*');
    entry.keys = { upperCase (security.name), upperCase (security.code), upperCase (security.shortCode),
                   initials, initialsInOtherPronunciation (security.name), hasStar ? '*' + initials : std::string() };
    for (const auto& key : entry.keys)
        if (! key.empty())
            keysOfSecurities.push_back ({ .text = key, .entry = &entry, .isEndOfName = false });

    const std::string_view name = entry.keys.front();
    for (size_t i = 1; i < name.size(); ++i)
    {
        const bool beginsChineseCharacter = static_cast<unsigned char> (name[i]) >= 0xc0;        // in UTF-8
        if (beginsChineseCharacter || name[i - 1] == '*')
            keysOfSecurities.push_back ({ .text = name.substr (i), .entry = &entry, .isEndOfName = true });
    }
}

// Makes the search for securities ready, if that wasn't done yet.
void Search::prepare()
{
    std::call_once (prepared, [this]
    {
        securities.reserve (exchange.securities().size());
        for (const auto& security : exchange.securities())
            addSecurity (security);
        std::ranges::sort (keysOfSecurities, {}, &Key::text);
    });
}

// Replaces the functions or the indicators that the search finds. An indicator has no code: its name serves as code.
void Search::setEntries (Kind kind, const std::vector<std::string>& shortCodes, const std::vector<std::string>& names)
{
    const bool isIndicator = kind == Kind::indicators;
    constexpr int kindOfFunctions = 9001, kindOfIndicators = 9002;       // by which the program tells what was found
    std::vector<Entry> entries (std::min (shortCodes.size(), names.size()));
    for (size_t i = 0; i < entries.size(); ++i)
    {
        const auto& shortCode = shortCodes[i];
        const auto& name = names[i];
        entries[i].kind = kind;
        entries[i].keys = { upperCase (name), upperCase (shortCode), market::initialsOfText (name), initialsInOtherPronunciation (name),
                            initialsWithoutQuotes (name) };
        auto& info = entries[i].info;
        info.code = isIndicator ? name : shortCode;
        info.name = name;
        info.shortCode = shortCode;
        info.kind = isIndicator ? kindOfIndicators : kindOfFunctions;
        info.subKind = info.kind;
    }
    std::unique_lock lock (mutex);
    functionsAndIndicators[kind].swap (entries);
}

// The securities of which a key or an end of the name begins with the text, each with its best match.
std::vector<Search::Found> Search::findSecurities (const std::string& text, int mask)
{
    prepare();
    std::vector<Found> found;
    for (auto key = std::ranges::lower_bound (keysOfSecurities, text, {}, &Key::text);
         key != keysOfSecurities.end() && key->text.starts_with (text); ++key)
    {
        const auto matchOfKey = key->text == text ? whole : beginning;
        if (isWanted (*key->entry, mask))
            found.push_back ({ key->isEndOfName ? withinName : matchOfKey, key->entry });
    }
    std::ranges::sort (found, {}, [] (const Found& each) { return std::pair (each.entry, each.match); });
    const auto worseMatches = std::ranges::unique (found, {}, &Found::entry);
    found.erase (worseMatches.begin(), worseMatches.end());
    return found;
}

// Finds securities, functions and indicators whose code, name or initials begin with a text, and securities that have it in their name. Best first.
Search::Matches Search::find (const std::string& anyCaseText, int mask, size_t limit)
{
    if (anyCaseText.empty())
        return {};
    const auto text = upperCase (anyCaseText);
    auto found = findSecurities (text, mask);
    std::shared_lock lock (mutex);
    for (const auto& [kind, entries] : functionsAndIndicators)
        for (const auto& entry : entries)
        {
            const auto beginsWithText = [&] (const std::string& key) { return key.starts_with (text); };
            if (! isWanted (entry, mask) || std::ranges::none_of (entry.keys, beginsWithText))
                continue;
            const bool isWholeKey = std::ranges::find (entry.keys, text) != entry.keys.end();
            found.push_back ({ isWholeKey ? whole : beginning, &entry });
        }

    const auto wantedCount = std::min (limit, found.size());
    const auto bestFirst = [] (const Found& each) { return std::tie (each.match, each.entry->kind, each.entry->info.shortCode, each.entry); };
    std::ranges::partial_sort (found, found.begin() + static_cast<ptrdiff_t> (wantedCount), {}, bestFirst);
    Matches matches { {}, found.size() };
    for (size_t i = 0; i < wantedCount; ++i)
        matches.best.push_back (found[i].entry->info);
    return matches;
}
}

using service::Library, service::Search;

// Keyboard search: gives the callback the best matches for a text, of the kinds in the mask. Returns the number of all matches.
int v1::QZdata_SpiritChange (const std::string& text, int max, const std::function<void (const std::vector<ObjInfo>&)>& callback, int mask)
{
    const auto library = Library::running();
    const auto matches = library ? library->search.find (text, mask, static_cast<size_t> (std::max (max, 0))) : Search::Matches();
    if (callback)
        callback (matches.best);
    return static_cast<int> (matches.count);
}

// The program names its function keys, so that the keyboard search finds them.
void v1::QZdata_updateFunctionKeyInfo (const std::vector<std::string>& keys, const std::vector<std::string>& names, int)
{
    if (const auto library = Library::running())
        library->search.setEntries (Search::Kind::functions, keys, names);
}

// The program names its indicators, so that the keyboard search finds them.
void v1::QZdata_updateFormulaInfo (const std::vector<std::string>& initials, const std::vector<std::string>& names, int)
{
    if (const auto library = Library::running())
        library->search.setEntries (Search::Kind::indicators, initials, names);
}
