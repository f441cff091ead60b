#include "capital/PositionData.h"

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Json.h"

namespace
{
JsonFeed& adviceFeed()
{
    static JsonFeed feed { holdingAdvice::subscribe, holdingAdvice::unsubscribe };
    return feed;
}

// The reasons for the advice: capital, sentiment, trend and fundamentals; and last the advice itself.
constexpr const char* categories[] { "zijinmian", "qingxumian", "dapanzoushi", "jibenmian", "weightScores" };
constexpr const char* capitalKeys[] { "balanceScores", "purchaseScores", "shMeasuringVolScores", "szMeasuringVolScores" };

// Returns false, and leaves the score as it is, if the content has none under this key.
bool readScore (const juce::var& content, const char* key, int& score)
{
    if (! content.hasProperty (key))
        return false;
    score = readInt (content, key);
    return true;
}
}

// The sum of the scores about capital that are known; noScore if none is.
int PositionScores::getCapitalSum() const
{
    int sum = 0, numKnown = 0;
    for (const int score : capital)
    {
        if (score == noScore)
            continue;
        sum += score;
        ++numKnown;
    }
    return numKnown > 0 ? sum : noScore;
}

PositionData::PositionData()
    : adviceQuestion ([this] (const juce::var& answer) { readAdvice (answer); }),
      historyQuestion ([this] (const juce::var& answer) { readHistory (answer); })
{
    pushes = adviceFeed().subscribe ([this] (const std::string& json, const std::string&) { readPush (json); });
    resumptions = adviceFeed().resumed.subscribe ([this]
    {
        adviceQuestion.askAgain();
        historyQuestion.askAgain();
    });
    adviceQuestion.failedOrRecovered = [this] { scoresChanged.call(); };
    historyQuestion.failedOrRecovered = [this] { historyChanged.call(); };
    adviceQuestion.ask (holdingAdvice::get);
    historyQuestion.ask (holdingAdvice::getHistory);
}

// Asks again at once for what hasn't been answered so far.
void PositionData::reload()
{
    for (auto* question : { &adviceQuestion, &historyQuestion })
        if (! question->isAnswered())
            question->askAgain();
}

// The advice of that day, or null if there was none.
const PositionRecord* PositionData::findRecord (int64_t time) const
{
    const auto record = history.find (getBeijingDate (time));
    return record != history.end() ? &record->second : nullptr;
}

// Keeps the latest advice of each day. Returns false if this is no advice, or one that a later one of the same day has replaced.
bool PositionData::addRecord (const juce::var& content)
{
    const PositionRecord record { readInt64 (content, "modifyTime"), readInt (content, "weightScore") };
    if (record.modifyTime <= 0 || ! content.hasProperty ("weightScore"))
        return false;                                    // a missing score isn't 0, which is the advice to hold nothing
    auto& latestOfDay = history[getBeijingDate (record.modifyTime)];
    if (record.modifyTime < latestOfDay.modifyTime)
        return false;
    latestOfDay = record;
    return true;
}

// Takes over the scores of one category. Returns false if there are none in the content.
bool PositionData::readCategory (const juce::String& category, const juce::var& content)
{
    if (category == "weightScores")
        return addRecord (content);
    if (category == "qingxumian")
        return readScore (content, "emotionalFinalScores", scores.sentiment);
    if (category == "dapanzoushi")
        return readScore (content, "score", scores.trend);
    if (category == "jibenmian")
        return readScore (content, "score", scores.fundamentals);

    bool hasScore = false;                               // "zijinmian" is left: capital, which has several scores
    for (size_t i = 0; i < std::size (capitalKeys); ++i)
        if (readScore (content, capitalKeys[i], scores.capital[i]))
            hasScore = true;
    return hasScore;
}

// The exchange has answered with today's advice and its reasons. Some of them may be missing.
void PositionData::readAdvice (const juce::var& answer)
{
    bool hasContent = false;
    for (const auto* category : categories)
        if (readCategory (category, answer[category]))
            hasContent = true;
    if (! hasContent)
        return adviceQuestion.askAgainLater();
    scoresChanged.call();
    historyChanged.call();
}

// The exchange has answered with the advice of earlier days.
void PositionData::readHistory (const juce::var& answer)
{
    bool hasChanged = false;
    for (const auto& record : readElements (readNested (answer, "object")))
        if (addRecord (record))
            hasChanged = true;
    if (hasChanged)
        historyChanged.call();
}

// The exchange has sent a change of the advice, or of one of its reasons. The path says which.
void PositionData::readPush (const std::string& json)
{
    const auto push = parsePush (json);
    for (const juce::String category : categories)
    {
        const bool isChanged = push.path.contains (category) && push.value.isObject() && readCategory (category, push.value);
        if (isChanged)
            return category == "weightScores" ? historyChanged.call() : scoresChanged.call();
    }
}
