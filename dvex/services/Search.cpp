#include "services/Search.h"

#include <algorithm>
#include <ranges>
#include <tuple>

#include <dvex/lookups.h>

#include "market/Listings.h"
#include "services/Library.h"

namespace service
{
namespace
{
// The initials of a name with the character 行 for users who read that as "hang" instead of "xing". Empty for other names.
std::string initialsInOtherPronunciation (std::string name)
{
    const std::string xingOrHang = "行", alwaysHang = "航";
    const auto position = name.find (xingOrHang);
    if (position == std::string::npos)
        return {};
    return market::initialsOfText (name.replace (position, xingOrHang.size(), alwaysHang));
}

// The first letters of a name without 报价 ("quotes") at its end. Empty for other names.
std::string initialsWithoutQuotes (std::string_view name)
{
    constexpr std::string_view quotes = "报价";
    return name.ends_with (quotes) ? market::initialsOfText (name.substr (0, name.size() - quotes.size())) : std::string();
}

constexpr int functionKind = 9001, indicatorKind = 9002;         // as the program knows them

// Leaves only one match of each entry: the best, which has the lowest value of Match.
void keepBestMatches (auto& found)
{
    std::ranges::sort (found, {}, [] (const auto& each) { return std::pair (each.entry, each.match); });
    const auto worseMatches = std::ranges::unique (found, {}, [] (const auto& each) { return each.entry; });
    found.erase (worseMatches.begin(), worseMatches.end());
}

// Whether users may leave out what stands before this place in a name: they find 贵州茅台 by 茅台, and *ST by ST.
bool canSearchBeginAt (std::string_view name, size_t position)
{
    const bool isStartOfChineseCharacter = static_cast<unsigned char> (name[position]) >= 0xc0;
    return isStartOfChineseCharacter || name[position - 1] == '*';
}
}

// Whether a search for these kinds finds the entry. Each kind of entry has its own bit in `wantedKinds`, and blocks have two.
bool Search::isWanted (const Entry& entry, int wantedKinds)
{
    constexpr int stocks = 1, functions = 2, indicators = 4, blocks = 8 + 16, indices = 32;
    static constexpr int bitsOfKinds[] { stocks, indices, blocks, functions, indicators };      // in the order of Kind
    return (bitsOfKinds[static_cast<size_t> (entry.kind)] & wantedKinds) != 0;
}

// An entry for a security with all texts by which users find it: its name, its codes, and the first letters of the name.
Search::Entry Search::entryOf (const v1::ObjInfo& security) const
{
    const auto kindUnlessBlock = security.isIndex() ? Kind::indices : Kind::stocks;
    const std::string initials (exchange.initialsOf (security.code));
    const auto initialsWithStar = security.name.starts_with ('*') ? '*' + initials : std::string();
    return { .kind = security.isBlock() ? Kind::blocks : kindUnlessBlock,
             .keys = { upperCase (security.name), upperCase (security.code), upperCase (security.shortCode),
                       initials, initialsInOtherPronunciation (security.name), initialsWithStar }, .info = security };
}

// Lets the search field find a share, an index or a sector by its keys, such as its name and its codes. Users may also
// leave out the beginning of the name: they find 贵州茅台 by 茅台.
void Search::addToKeysOfSecurities (const Entry& entry)
{
    // What is added only points to the texts in `entry`, so the entry must never move.
    for (const auto& key : entry.keys)
        if (! key.empty())
            keysOfSecurities.push_back ({ .text = key, .entry = &entry, .isEndOfName = false });

    // The first key is always the name. `i` counts bytes, and a Chinese character has several: canSearchBeginAt() is
    // only true for the first of them.
    const std::string_view name = entry.keys.front();
    for (size_t i = 1; i < name.size(); ++i)
        if (canSearchBeginAt (name, i))
            keysOfSecurities.push_back ({ .text = name.substr (i), .entry = &entry, .isEndOfName = true });
}

void Search::prepare()
{
    std::call_once (prepared, [this]
    {
        securities.reserve (exchange.securities().size());
        for (const auto& security : exchange.securities())
            securities.push_back (entryOf (security));
        for (const auto& entry : securities)
            addToKeysOfSecurities (entry);
        std::ranges::sort (keysOfSecurities, {}, &Key::text);
    });
}

// The program has a search field. Users type the beginning of a name there, and find functions of the program, such as
// a list of prices. They also find indicators, which are curves for charts. This makes the entry of one function or
// indicator.
Search::Entry Search::entryOf (Kind kind, const std::string& shortCode, const std::string& name)
{
    // The program opens a function by its short code, but an indicator by its name.
    const auto infoKind = kind == Kind::indicators ? indicatorKind : functionKind;
    const auto& codeToOpen = kind == Kind::indicators ? name : shortCode;
    const v1::ObjInfo info { .code = codeToOpen, .name = name, .shortCode = shortCode, .kind = infoKind, .subKind = infoKind };

    // Users may type initials: the first letter of how each Chinese character of the name is pronounced. For 行, which is
    // read as "xing" or "hang", both letters work. Users may also leave out 报价 ("quotes") at the end of a name.
    return { .kind = kind, .keys = { upperCase (name), upperCase (shortCode), market::initialsOfText (name), initialsInOtherPronunciation (name),
                                     initialsWithoutQuotes (name) }, .info = info };
}

// Sets which functions or which indicators of the program users can find.
void Search::setEntries (Kind kind, const std::vector<std::string>& shortCodes, const std::vector<std::string>& names)
{
    std::vector<Entry> entries;
    for (size_t i = 0; i < std::min (shortCodes.size(), names.size()); ++i)
        entries.push_back (entryOf (kind, shortCodes[i], names[i]));
    const std::unique_lock lock (mutex);
    functionsAndIndicators[kind].swap (entries);
}

// Finds the securities of the wanted kinds that have a key, such as their code or name, which begins with a text.
std::vector<Search::Found> Search::findSecurities (const std::string& text, int wantedKinds)
{
    prepare();
    std::vector<Found> found;
    auto key = std::ranges::lower_bound (keysOfSecurities, text, {}, &Key::text);
    for (; key != keysOfSecurities.end() && key->text.starts_with (text); ++key)
        if (isWanted (*key->entry, wantedKinds))
            found.push_back ({ .match = matchOf (*key, text), .entry = key->entry });
    keepBestMatches (found);
    return found;
}

// Users find a share by typing the beginning of one of its keys, such as its name or its code. This tells how well a
// key fits the typed text. Only keys that begin with this text are passed to this function.
Search::Match Search::matchOf (const Key& key, const std::string& typedText)
{
    // Users may leave out the beginning of a name, and find 贵州茅台 by 茅台. This is the weakest match.
    if (key.isEndOfName)
        return endOfName;
    return key.text == typedText ? whole : beginning;
}

// Finds the functions and indicators of the program whose name, code or initials begin with a text.
std::vector<Search::Found> Search::findFunctionsAndIndicators (const std::string& text, int wantedKinds) const
{
    std::vector<Found> found;
    const auto beginsWithText = [&] (const std::string& key) { return key.starts_with (text); };
    for (const auto& entries : functionsAndIndicators | std::views::values)
        for (const auto& entry : entries)
            if (isWanted (entry, wantedKinds) && std::ranges::any_of (entry.keys, beginsWithText))
            {
                const bool isWholeKey = std::ranges::find (entry.keys, text) != entry.keys.end();
                found.push_back ({ isWholeKey ? whole : beginning, &entry });
            }
    return found;
}

// Finds what a user of the search field may mean by the typed text, such as the beginning of a share's name.
// `wantedKinds` has a bit for each kind to find. All matches are counted, but only the best are listed, up to `limit`.
Search::Matches Search::find (const std::string& typedText, int wantedKinds, size_t limit)
{
    if (typedText.empty())
        return {};
    const auto text = upperCase (typedText);
    auto found = findSecurities (text, wantedKinds);

    // The program may replace its functions and indicators at any time, but not while `found` points to them.
    const std::shared_lock lockOfFunctionsAndIndicators (mutex);
    std::ranges::copy (findFunctionsAndIndicators (text, wantedKinds), std::back_inserter (found));

    // The best match has the lowest value of `match`. Equal matches are sorted by kind, then by short code. If the
    // short codes are equal, too, the address of the entry decides, so that the order is always the same.
    const auto valuesToSortBy = [] (const Found& each) { return std::tie (each.match, each.entry->kind, each.entry->info.shortCode, each.entry); };

    // Put only the listed matches in order, as the others aren't shown.
    const auto listedCount = std::min (limit, found.size());
    const auto endOfListed = found.begin() + static_cast<ptrdiff_t> (listedCount);
    std::ranges::partial_sort (found, endOfListed, std::ranges::less(), valuesToSortBy);

    Matches matches { .best = {}, .count = found.size() };
    for (const auto& each : found | std::views::take (listedCount))
        matches.best.push_back (each.entry->info);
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

void v1::QZdata_updateFunctionKeyInfo (const std::vector<std::string>& keys, const std::vector<std::string>& names, int)
{
    if (const auto library = Library::running())
        library->search.setEntries (Search::Kind::functions, keys, names);
}

void v1::QZdata_updateFormulaInfo (const std::vector<std::string>& initials, const std::vector<std::string>& names, int)
{
    if (const auto library = Library::running())
        library->search.setEntries (Search::Kind::indicators, initials, names);
}
