#include "Sentences.h"

#include "Random.h"

namespace market
{
void Facts::mark (Mark mark, bool isSo)
{
    if (isSo)
        marks.insert (mark.name);
}

// Whether all marks of a condition are there, and none that must not be.
bool Facts::fit (Condition when) const
{
    for (auto rest = when.text; ! rest.empty();)
    {
        const auto mark = cutMark (rest);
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

// The sentence with the words of the facts in the place of their names: "{price}". Empty if one of them isn't known.
std::string Facts::filled (Wording wording) const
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

std::string sayFirst (std::span<const Sentence> sentences, const Facts& facts)
{
    for (const auto& sentence : sentences)
        if (facts.fit (sentence.when))
            if (auto text = facts.filled (sentence.text); ! text.empty())
                return text;
    return {};
}

// Puts a text together: for each place, one of the sentences that fit the facts. Places 10 to 19 are one paragraph, 20 to 29 the next, and so on.
// `bits` chooses among the sentences; with another `turn`, the same text is worded differently.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t bits, unsigned turn)
{
    std::vector<std::string> paragraphs;
    constexpr int none = -1;
    int openParagraph = none;                            // the one that the next sentence may belong to
    while (! sentences.empty())
    {
        const int place = sentences[0].place;
        std::vector<std::string> fitting;
        for (; ! sentences.empty() && sentences[0].place == place; sentences = sentences.subspan (1))
            if (facts.fit (sentences[0].when))
                if (auto text = facts.filled (sentences[0].text); ! text.empty())
                    fitting.push_back (std::move (text));
        if (fitting.empty())
            continue;

        const auto first = randomBits (bits, static_cast<uint64_t> (place)) % fitting.size();
        const auto& chosen = fitting[(first + turn) % fitting.size()];
        const bool isHeading = chosen[0] == '#', isExhibit = chosen[0] == '@';   // both stand alone
        const int paragraph = isHeading || isExhibit ? none : place / 10;
        if (paragraph == none || paragraph != openParagraph)
            paragraphs.emplace_back();
        paragraphs.back() += chosen;
        openParagraph = paragraph;
    }
    return paragraphs;
}
} // namespace market
