#include "Sentences.h"

#include <algorithm>

#include "Random.h"

namespace market
{
bool Facts::fit (std::string_view when) const
{
    while (! when.empty())
    {
        const auto mark = when.substr (0, when.find (' '));
        const bool isWanted = mark[0] != '!';
        if (marks.contains (mark.substr (isWanted ? 0 : 1)) != isWanted)
            return false;
        when.remove_prefix (std::min (when.size(), mark.size() + 1));
    }
    return true;
}

std::string Facts::filled (std::string_view text) const
{
    std::string result;
    for (size_t open; (open = text.find ('{')) != std::string_view::npos;)
    {
        const auto close = text.find ('}', open);
        const auto word = words.find (text.substr (open + 1, close - open - 1));
        if (word == words.end() || word->second.empty())
            return {};
        result.append (text.substr (0, open)).append (word->second);
        text.remove_prefix (close + 1);
    }
    return result.append (text);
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
        const auto& chosen = fitting[(mix (bits, static_cast<uint64_t> (place)) % fitting.size() + turn) % fitting.size()];
        const bool standsAlone = chosen[0] == '#' || chosen[0] == '@';
        if (standsAlone || paragraph != place / 10)
            paragraphs.emplace_back();
        paragraphs.back() += chosen;
        paragraph = standsAlone ? 0 : place / 10;
    }
    return paragraphs;
}
} // namespace market
