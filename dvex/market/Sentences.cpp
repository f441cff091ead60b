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

// Takes the sentences for the first place in an article off a list, and returns the texts of those that fit the facts.
static std::vector<std::string> takeTextsOfPlace (std::span<const Sentence>& sentences, const Facts& facts)
{
    std::vector<std::string> texts;
    const int firstPlace = sentences.front().place;
    for (; ! sentences.empty() && sentences.front().place == firstPlace; sentences = sentences.subspan (1))
        if (auto text = facts.textOf (sentences.front()); ! text.empty())
            texts.push_back (std::move (text));
    return texts;
}

// Chooses one of several texts that say the same in an article. The first version of the article takes any of them, and each later one the next.
static const std::string& chooseText (const std::vector<std::string>& texts, uint64_t random, unsigned version)
{
    const auto choiceOfFirstVersion = random % texts.size();
    return texts[(choiceOfFirstVersion + version) % texts.size()];
}

// Composes an article, as paragraphs. For each place in it, there are several sentences, and one that fits the facts is chosen at random. Each
// `version` of the article chooses another one. Headings ("#") and names of tables or charts ("@") are paragraphs of their own.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version)
{
    std::vector<std::string> paragraphs;
    std::optional<int> openParagraph;                    // to which the next sentence may belong
    while (! sentences.empty())
    {
        const int place = sentences.front().place;
        const auto texts = takeTextsOfPlace (sentences, facts);
        if (texts.empty())
            continue;
        const auto& chosen = chooseText (texts, randomBits (random, static_cast<uint64_t> (place)), version);
        const bool standsAlone = chosen[0] == '#' || chosen[0] == '@';
        const int paragraph = place / 10;                // places 10 to 19 are one paragraph, 20 to 29 the next
        if (standsAlone || paragraph != openParagraph)
            paragraphs.emplace_back();
        paragraphs.back() += chosen;
        openParagraph = standsAlone ? std::nullopt : std::optional (paragraph);
    }
    return paragraphs;
}
} // namespace market
