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

// Takes the sentences for one place in an article off the beginning of a list, and returns the texts of those that fit the facts.
static std::vector<std::string> takeTexts (int place, std::span<const Sentence>& sentences, const Facts& facts)
{
    std::vector<std::string> texts;
    for (; ! sentences.empty() && sentences[0].place == place; sentences = sentences.subspan (1))
        if (auto text = facts.textOf (sentences[0]); ! text.empty())
            texts.push_back (std::move (text));
    return texts;
}

// Chooses one of several texts that say the same. Each version of an article takes the next one.
static const std::string& chooseText (const std::vector<std::string>& texts, uint64_t random, unsigned version)
{
    return texts[(random % texts.size() + version) % texts.size()];
}

static bool standsAlone (const std::string& text) { return text.starts_with ('#') || text.starts_with ('@'); }       // a heading, table or chart

// Writes an article, as paragraphs. For each place in it there are several sentences, and each version of the article takes others.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version)
{
    constexpr int placesPerParagraph = 10;
    std::vector<std::string> paragraphs;
    int latestParagraph = -1;
    while (! sentences.empty())
    {
        const int place = sentences[0].place, paragraph = place / placesPerParagraph;
        const auto texts = takeTexts (place, sentences, facts);
        if (texts.empty())
            continue;
        const auto& text = chooseText (texts, randomBits (random, static_cast<uint64_t> (place)), version);
        if (paragraph != latestParagraph || standsAlone (text) || standsAlone (paragraphs.back()))
            paragraphs.emplace_back();
        paragraphs.back() += text;
        latestParagraph = paragraph;
    }
    return paragraphs;
}
} // namespace market
