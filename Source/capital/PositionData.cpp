#include "capital/PositionData.h"

#include <numeric>
#include <ranges>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"

namespace
{
JsonFeed& adviceFeed()
{
    static JsonFeed feed { holdingAdvice::subscribe, holdingAdvice::unsubscribe };
    return feed;
}

// The exchange sends the reasons for the advice and the advice itself, each under the name of its category.
constexpr const char *capital = "zijinmian", *sentiment = "qingxumian", *trend = "dapanzoushi", *fundamentals = "jibenmian";
constexpr const char* adviceCategory = "weightScores";
constexpr const char* categories[] { capital, sentiment, trend, fundamentals, adviceCategory };

// Reads the score that has this name in the content. Returns false if there is none.
bool readScore (const juce::var& content, const char* name, int& score)
{
    if (! content.hasProperty (name))
        return false;
    score = readInt (content, name);
    return true;
}

// The exchange advises which part of one's capital to hold in shares. Some of its reasons are four scores, which judge
// how money moves in the market. This copies those that `content` has, and returns whether it has any.
bool readCapitalScores (const juce::var& content, std::array<int, 4>& scores)
{
    constexpr std::array names { "balanceScores", "purchaseScores", "shMeasuringVolScores", "szMeasuringVolScores" };
    bool hasScore = false;
    for (size_t i = 0; i < names.size(); ++i)
        if (readScore (content, names[i], scores[i]))
            hasScore = true;
    return hasScore;
}
}

// The sum of the scores about capital that the exchange has sent. The result is noScore if it hasn't sent any of them.
int PositionScores::getCapitalSum() const
{
    auto knownScores = capital | std::views::filter ([] (int score) { return score != noScore; });
    return knownScores.empty() ? noScore : std::accumulate (knownScores.begin(), knownScores.end(), 0);
}

// Each day, the exchange advises how much of one's money to hold in shares. This object collects the scores that
// explain today's advice, and the history of the advice.
PositionData::PositionData()
    : scoresQuestion ([this] (const juce::var& answer) { readScores (answer); }),
      historyQuestion ([this] (const juce::var& answer) { readHistory (answer); })
{
    // The exchange sends new advice by itself. What it sent while the connection was lost has to be asked for.
    newAdviceCallback = adviceFeed().subscribe ([this] (const std::string& json, const std::string& /*always empty*/) { readNewAdvice (json); });
    reconnectedCallback = adviceFeed().resumed.subscribe ([this] { scoresQuestion.askAgain(); historyQuestion.askAgain(); });

    // If there is no answer, whoever shows the scores or the history is told, and can say so.
    scoresQuestion.failedOrRecovered = [this] { scoresChanged.call(); };
    historyQuestion.failedOrRecovered = [this] { historyChanged.call(); };
    scoresQuestion.ask (holdingAdvice::get);
    historyQuestion.ask (holdingAdvice::getHistory);
}

// Asks again at once for what hasn't been answered so far.
void PositionData::reload()
{
    for (auto* question : { &scoresQuestion, &historyQuestion })
        if (! question->isAnswered())
            question->askAgain();
}

// The advice of that day, or null if there was none.
const PositionRecord* PositionData::findRecord (int64_t time) const
{
    const auto record = history.find (getBeijingDate (time));
    return record != history.end() ? &record->second : nullptr;
}

// The exchange advises how many tenths of one's money to hold in shares (weightScore). This keeps the latest advice of
// each day. Returns false if the content is no advice, or if there is a later one of the same day.
bool PositionData::addRecord (const juce::var& content)
{
    const PositionRecord advice { readInt64 (content, "modifyTime"), readInt (content, "weightScore") };
    const bool isAdvice = advice.modifyTime > 0 && content.hasProperty ("weightScore");
    if (! isAdvice)
        return false;

    // On a new day, this adds an empty record with the time 0.
    auto& latestOfDay = history[getBeijingDate (advice.modifyTime)];
    if (advice.modifyTime < latestOfDay.modifyTime)
        return false;
    latestOfDay = advice;
    return true;
}

// The exchange advises how much of one's money to hold in shares, and explains this by scores, for instance for the
// mood of investors. This keeps what it has sent about one category: the advice, or one kind of score. The result is
// false if the content lacks it.
bool PositionData::updateCategory (const juce::String& category, const juce::var& content)
{
    if (category == adviceCategory)
        return addRecord (content);
    if (category == sentiment)
        return readScore (content, "emotionalFinalScores", scores.sentiment);
    if (category == trend)
        return readScore (content, "score", scores.trend);
    if (category == fundamentals)
        return readScore (content, "score", scores.fundamentals);

    // The only other category is about the capital in the market, and has several scores.
    return readCapitalScores (content, scores.capital);
}

// The exchange has answered which part of one's capital it advises to hold in shares today. The answer has several
// categories: one is the advice, and the others are scores, which are the reasons for it.
void PositionData::readScores (const juce::var& answer)
{
    int numUpdated = 0;
    for (const auto* category : categories)
        if (updateCategory (category, answer[category]))
            ++numUpdated;

    // An answer without any of them counts as a failure.
    if (numUpdated == 0)
        return scoresQuestion.askAgainLater();

    // The history has the advice of each day, also that of today.
    scoresChanged.call();
    historyChanged.call();
}

// The exchange has answered with the advice of earlier days.
void PositionData::readHistory (const juce::var& answer)
{
    bool hasNewAdvice = false;
    for (const auto& record : readElements (readNested (answer, "object")))
        hasNewAdvice |= addRecord (record);
    if (hasNewAdvice)
        historyChanged.call();
}

// The exchange has sent a message by itself. It has either new advice on which part of one's capital to hold in shares,
// or new scores, which are the reasons for it.
void PositionData::readNewAdvice (const std::string& json)
{
    // The path of the message names its category: the advice, or one kind of scores.
    const auto message = parsePush (json);
    for (const juce::String category : categories)
    {
        const bool isUpdated = message.path.contains (category) && updateCategory (category, message.value);

        // The history has the advice of each day, also that of today.
        if (isUpdated && category == adviceCategory)
            historyChanged.call();
        else if (isUpdated)
            scoresChanged.call();
    }
}
