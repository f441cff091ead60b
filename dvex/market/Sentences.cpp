#include "Sentences.h"

#include "Random.h"

namespace market
{
// The program writes articles from sentences, each with a condition. The condition "company !limitUp" is met if the
// facts of the article have the flag "company", but not the flag "limitUp".
bool Facts::meet (Condition condition) const
{
    for (auto rest = condition.text; ! rest.empty();)
    {
        // This also removes the flag from `rest`.
        const auto flag = takeFirstFlag (rest);
        if (flags.contains (flag.name) != flag.isWanted)
            return false;
    }
    return true;
}

// Fills the gaps in a sentence of an article: each name in braces, such as "{price}", is replaced by what the facts
// tell of it. If they lack one of the names, the sentence can't be used, and the result is empty.
std::string Facts::fillIn (Wording wording) const
{
    std::string result;
    auto rest = wording.text;
    for (auto open = rest.find ('{'); open != std::string_view::npos; open = rest.find ('{'))
    {
        // There always is a closing brace: the program doesn't compile with a `Wording` that lacks one.
        const auto close = rest.find ('}', open);
        const auto name = rest.substr (open + 1, close - open - 1);
        const auto fact = words.find (name);
        if (fact == words.end() || fact->second.empty())
            return {};
        result.append (rest.substr (0, open)).append (fact->second);
        rest.remove_prefix (close + 1);
    }
    return result.append (rest);
}

// The program writes articles from sentences, each with a condition. This finds the first one that fits the facts of
// the article, and fills them in. If there is none, the result is empty.
std::string firstSentenceThatFits (std::span<const Sentence> sentences, const Facts& facts)
{
    for (const auto& sentence : sentences)
        if (auto text = facts.textOf (sentence); ! text.empty())
            return text;
    return {};
}

static int paragraphOf (int place) { return place / 10; }
struct PlaceInArticle { int number, paragraph; std::vector<std::string> possibleTexts; };

// The program writes articles from sentences. An article has numbered places, and several sentences are written for
// each, of which one will be chosen. This lists the places, each with the sentences that fit the facts of the article.
static std::vector<PlaceInArticle> listPlaces (std::span<const Sentence> sentences, const Facts& facts)
{
    std::vector<PlaceInArticle> places;
    for (const auto& sentence : sentences)
    {
        // The sentences of a place follow each other, so another number begins a new place.
        if (places.empty() || places.back().number != sentence.place)
            places.push_back ({ .number = sentence.place, .paragraph = paragraphOf (sentence.place), .possibleTexts = {} });

        // The text is empty if the sentence doesn't fit.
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

// Writes an article, as a list of paragraphs. `sentences` offers several for each place in the article: one of those
// that fit the facts is taken. Articles with another `version` say the same in other sentences.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t random, unsigned version)
{
    std::vector<std::string> paragraphs;
    int latestParagraph = -1;
    for (const PlaceInArticle& place : listPlaces (sentences, facts))
    {
        // Some places stay empty, as no sentence fits.
        if (place.possibleTexts.empty())
            continue;
        const auto& text = chooseText (place, random, version);

        // Headings, tables and charts can't be joined with other texts.
        if (place.paragraph == latestParagraph && canBeJoined (paragraphs.back(), text))
            paragraphs.back() += text;
        else
            paragraphs.push_back (text);
        latestParagraph = place.paragraph;
    }
    return paragraphs;
}
} // namespace market
