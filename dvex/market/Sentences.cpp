#include "Sentences.h"

#include "Random.h"

namespace market
{
void Facts::mark (Mark mark, bool isSo)
{
    if (isSo)
        marks.insert (mark.name);
}

// Whether the facts have all marks that a condition names, and none of those with a "!" before their names.
bool Facts::meet (Condition condition) const
{
    for (auto rest = condition.text; ! rest.empty();)
    {
        const auto mark = takeFirstMark (rest);
        if (marks.contains (mark.name) != mark.isWanted)
            return false;
    }
    return true;
}

void Facts::tell (Word word, std::string text) { words[word.name] = std::move (text); }

std::string Facts::textOf (Word word) const
{
    const auto known = words.find (word.name);
    return known != words.end() ? known->second : std::string();
}

// Replaces each name in braces, such as "{price}", by what the facts tell of it. If the facts lack one of them, the result is empty.
std::string Facts::fillIn (Wording wording) const
{
    std::string result;
    auto rest = wording.text;
    for (auto open = rest.find ('{'); open != std::string_view::npos; open = rest.find ('{'))
    {
        const auto close = rest.find ('}', open);
        const auto word = words.find (rest.substr (open + 1, close - open - 1));
        if (word == words.end() || word->second.empty())
            return {};
        result.append (rest.substr (0, open)).append (word->second);
        rest.remove_prefix (close + 1);
    }
    return result.append (rest);
}

// The first sentence that fits the facts; empty if none does.
std::string sayFirst (std::span<const Sentence> sentences, const Facts& facts)
{
    for (const auto& sentence : sentences)
        if (auto text = facts.textOf (sentence); ! text.empty())
            return text;
    return {};
}

// Composes an article: for each place in it, one of the sentences that fit the facts is chosen at random. Another `version` has other sentences.
// Sentences for the places 10 to 19 are one paragraph, those for 20 to 29 the next. Headings ("#") and names of tables or charts ("@") stand alone.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version)
{
    std::vector<std::string> paragraphs;
    std::optional<int> openParagraph;                    // to which the next sentence may belong
    for (auto sentence = sentences.begin(); sentence != sentences.end();)
    {
        const int place = sentence->place;
        std::vector<std::string> fitting;
        for (; sentence != sentences.end() && sentence->place == place; ++sentence)
            if (auto text = facts.textOf (*sentence); ! text.empty())
                fitting.push_back (std::move (text));
        if (fitting.empty())
            continue;

        const auto first = randomBits (random, static_cast<uint64_t> (place)) % fitting.size();
        const auto& chosen = fitting[(first + version) % fitting.size()];
        const bool standsAlone = chosen[0] == '#' || chosen[0] == '@';
        const int paragraph = place / 10;
        if (standsAlone || paragraph != openParagraph)
            paragraphs.emplace_back();
        paragraphs.back() += chosen;
        openParagraph = standsAlone ? std::nullopt : std::optional (paragraph);
    }
    return paragraphs;
}
} // namespace market
