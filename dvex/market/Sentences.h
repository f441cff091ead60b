// Texts as tables: for each place in a text there are several sentences, and one of those that fit the facts is taken.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "ArticleNames.h"

namespace market
{
// Flags of the facts that must be there, with "!" that must not, divided by blanks: "company !limitUp".
struct Condition
{
    consteval Condition (const char* text);
    std::string_view text;
};

// "{price}" stands for a word of the facts, without which the text isn't used. "#" begins a heading, "@" the name of a table or chart.
struct Wording
{
    consteval Wording (const char* text);
    std::string_view text;
};

// Tables of them are `const`: of a `constexpr` one, clang checks all names at once and gives up.
struct Sentence
{
    int place;                                           // the sentences of one place follow each other; tens are paragraphs
    Condition condition;
    Wording wording;
};

class Facts
{
public:
    void setFlag (Flag flag, bool isSo = true) { if (isSo) flags.insert (flag.name); }
    bool has (Flag flag) const { return flags.contains (flag.name); }
    bool meet (Condition condition) const;

    void tell (Word word, std::string text) { words[word.name] = std::move (text); }
    std::string textOf (Word word) const { return words.contains (word.name) ? words.at (word.name) : ""; }
    std::string fillIn (Wording wording) const;
    std::string textOf (const Sentence& sentence) const { return meet (sentence.condition) ? fillIn (sentence.wording) : ""; }

private:
    std::set<std::string_view> flags;
    std::map<std::string_view, std::string> words;
};

std::string firstSentenceThatFits (std::span<const Sentence> sentences, const Facts& facts);
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version);

struct WantedFlag { std::string_view name; bool isWanted; };

// Takes the first flag off a condition such as "company !limitUp". A "!" before a flag says that the flag must not be there.
constexpr WantedFlag takeFirstFlag (std::string_view& condition)
{
    const auto flag = condition.substr (0, condition.find (' '));
    condition.remove_prefix (std::min (condition.size(), flag.size() + 1));
    const bool isWanted = ! flag.starts_with ('!');
    return { isWanted ? flag : flag.substr (1), isWanted };
}

// Checks the names of all flags in a condition while the program is compiled.
consteval Condition::Condition (const char* itsText) : text (itsText)
{
    for (auto rest = text; ! rest.empty();)
        checkName (takeFirstFlag (rest).name, flagNames);
}

// The name in the braces that open at a place in a text, such as "price" in "{price}".
constexpr std::string_view nameInBraces (std::string_view text, size_t open) { return text.substr (open + 1, text.find ('}', open) - open - 1); }

// Takes a text for an article. The program doesn't compile if the text has an unknown name in braces, or an unknown table or chart after "@".
consteval Wording::Wording (const char* itsText) : text (itsText)
{
    if (text.starts_with ('@'))
        checkName (text.substr (1), exhibitNames);
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] == '{')
            checkName (nameInBraces (text, i), wordNames);
}
} // namespace market
