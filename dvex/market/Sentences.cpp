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

// The first sentences of a list, as far as they are for the same place in an article.
static std::span<const Sentence> sentencesOfFirstPlace (std::span<const Sentence> sentences)
{
    const auto isElsewhere = [&] (const Sentence& sentence) { return sentence.place != sentences[0].place; };
    return { sentences.begin(), std::ranges::find_if (sentences, isElsewhere) };
}

// The texts of all sentences that fit the facts.
static std::vector<std::string> textsThatFit (std::span<const Sentence> sentences, const Facts& facts)
{
    std::vector<std::string> texts;
    for (const auto& sentence : sentences)
        if (auto text = facts.textOf (sentence); ! text.empty())
            texts.push_back (std::move (text));
    return texts;
}

// Chooses one of several sentences that say the same in an article. Each version of the article takes the next one. Empty if none fits the facts.
static std::string chooseText (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version)
{
    const auto texts = textsThatFit (sentences, facts);
    return texts.empty() ? std::string() : texts[(random % texts.size() + version) % texts.size()];
}

static bool isHeadingOrExhibit (const std::string& text) { return text.starts_with ('#') || text.starts_with ('@'); }

// Writes an article, as paragraphs. Each version of it says the same in other sentences.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version)
{
    constexpr int placesPerParagraph = 10, none = -1;
    std::vector<std::string> paragraphs;
    int openParagraph = none;
    while (! sentences.empty())
    {
        const auto choices = sentencesOfFirstPlace (sentences);
        const int place = choices[0].place, paragraph = place / placesPerParagraph;
        const auto text = chooseText (choices, facts, randomBits (random, static_cast<uint64_t> (place)), version);
        sentences = sentences.subspan (choices.size());
        if (text.empty())
            continue;
        const bool standsAlone = isHeadingOrExhibit (text);
        if (standsAlone || paragraph != openParagraph)
            paragraphs.emplace_back();
        paragraphs.back() += text;
        openParagraph = standsAlone ? none : paragraph;
    }
    return paragraphs;
}
} // namespace market
