#include "Sentences.h"

#include "Random.h"

namespace market
{
void Facts::mark (Mark mark, bool isSo)
{
    if (isSo)
        marks.insert (mark.name);
}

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

std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t bits, unsigned turn)
{
    std::vector<std::string> paragraphs;
    int paragraph = 0;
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

        const auto first = mix (bits, static_cast<uint64_t> (place)) % fitting.size();
        const auto& chosen = fitting[(first + turn) % fitting.size()];
        const bool standsAlone = chosen[0] == '#' || chosen[0] == '@';
        if (standsAlone || paragraph != place / 10)
            paragraphs.emplace_back();
        paragraphs.back() += chosen;
        paragraph = standsAlone ? 0 : place / 10;
    }
    return paragraphs;
}
} // namespace market
