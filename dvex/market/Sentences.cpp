#include "Sentences.h"

#include "Random.h"

namespace market
{
// Whether the facts have all flags that a condition names, and none of those with a "!" before their names.
bool Facts::meet (Condition condition) const
{
    for (auto rest = condition.text; ! rest.empty();)
    {
        const auto flag = takeFirstFlag (rest);
        if (flags.contains (flag.name) != flag.isWanted)
            return false;
    }
    return true;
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
std::string firstSentenceThatFits (std::span<const Sentence> sentences, const Facts& facts)
{
    for (const auto& sentence : sentences)
        if (auto text = facts.textOf (sentence); ! text.empty())
            return text;
    return {};
}

static int paragraphOf (int place) { return place / 10; }
struct PlaceInArticle { int number, paragraph; std::vector<std::string> possibleTexts; };

// Lists the places in an article, each with the sentences that may stand there: those that fit the facts.
static std::vector<PlaceInArticle> listPlaces (std::span<const Sentence> sentences, const Facts& facts)
{
    std::vector<PlaceInArticle> places;
    for (const auto& sentence : sentences)
    {
        if (places.empty() || places.back().number != sentence.place)
            places.push_back ({ .number = sentence.place, .paragraph = paragraphOf (sentence.place), .possibleTexts = {} });
        if (auto text = facts.textOf (sentence); ! text.empty())
            places.back().possibleTexts.push_back (std::move (text));
    }
    return places;
}

// Chooses one of the texts for a place in an article. Each version of the article takes the next one.
static const std::string& chooseText (const PlaceInArticle& place, uint64_t random, unsigned version)
{
    const auto count = place.possibleTexts.size(), choiceOfFirstVersion = randomBits (random, static_cast<uint64_t> (place.number)) % count;
    return place.possibleTexts[(choiceOfFirstVersion + version) % count];
}

static bool standsAlone (const std::string& text) { return text.starts_with ('#') || text.starts_with ('@'); }       // a heading, table or chart
static bool canBeJoined (const std::string& text, const std::string& next) { return ! standsAlone (text) && ! standsAlone (next); }

// Writes an article, as a list of paragraphs. Each version of the article says the same in other sentences.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version)
{
    std::vector<std::string> paragraphs;
    int latestParagraph = -1;
    for (const PlaceInArticle& place : listPlaces (sentences, facts))
    {
        if (place.possibleTexts.empty())
            continue;
        const auto& text = chooseText (place, random, version);
        if (place.paragraph == latestParagraph && canBeJoined (paragraphs.back(), text))
            paragraphs.back() += text;
        else
            paragraphs.push_back (text);
        latestParagraph = place.paragraph;
    }
    return paragraphs;
}
} // namespace market
