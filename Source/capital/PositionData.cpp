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

// Reads the scores about capital that the content has. Returns false if there are none.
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

// Asks the exchange for the scores on which it bases its advice to hold shares, and for the history of this advice.
PositionData::PositionData()
    : scoresQuestion ([this] (const juce::var& answer) { readScores (answer); }),
      historyQuestion ([this] (const juce::var& answer) { readHistory (answer); })
{
    newAdviceCallback = adviceFeed().subscribe ([this] (const std::string& json, const std::string& /*always empty*/) { readNewAdvice (json); });
    reconnectedCallback = adviceFeed().resumed.subscribe ([this] { scoresQuestion.askAgain(); historyQuestion.askAgain(); });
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

// Keeps the latest advice of each day. Returns false if the content is no advice, or if there is a later advice of the same day.
bool PositionData::addRecord (const juce::var& content)
{
    const PositionRecord record { readInt64 (content, "modifyTime"), readInt (content, "weightScore") };
    const bool isAdvice = record.modifyTime > 0 && content.hasProperty ("weightScore");
    if (! isAdvice)
        return false;
    auto& latestOfDay = history[getBeijingDate (record.modifyTime)];
    if (record.modifyTime < latestOfDay.modifyTime)
        return false;
    latestOfDay = record;
    return true;
}

// Keeps what the exchange has sent about one category: the advice, or scores. Returns false if the content has neither.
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
    return readCapitalScores (content, scores.capital);
}

// The exchange has sent today's advice on holding shares, and the scores that explain the advice. The answer has
// several categories: one contains the advice, and each of the others contains scores, such as those of the trend.
void PositionData::readScores (const juce::var& answer)
{
    // Keep the scores, and add the advice to the history, which has the advice of each day.
    int numUpdated = 0;
    for (const auto* category : categories)
        if (updateCategory (category, answer[category]))
            ++numUpdated;
    if (numUpdated == 0)
        return scoresQuestion.askAgainLater();

    // Tell the views that show the scores or the history.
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

// The exchange has sent new advice, which is added to the history, or new scores.
void PositionData::readNewAdvice (const std::string& json)
{
    const auto message = parsePush (json);
    for (const juce::String category : categories)
    {
        const bool isUpdated = message.path.contains (category) && updateCategory (category, message.value);
        if (isUpdated && category == adviceCategory)
            historyChanged.call();
        else if (isUpdated)
            scoresChanged.call();
    }
}
