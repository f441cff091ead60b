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
}

// The sum of the scores about capital that are known; noScore if none is.
int PositionScores::getCapitalSum() const
{
    int sum = 0, count = 0;
    for (const int score : capital)
        if (score != noScore)
        {
            sum += score;
            ++count;
        }
    return count > 0 ? sum : noScore;
}

PositionData::PositionData()
    : advice ([this] (const juce::var& answer) { readAdvice (answer); }),
      earlier ([this] (const juce::var& answer)
      {
          bool hasChanged = false;
          for (const auto& record : readElements (readNested (answer, "object")))
              if (addRecord (record))
                  hasChanged = true;
          if (hasChanged)
              historyChanged.call();
      })
{
    pushes = adviceFeed().keepCallback ([this] (const std::string& json, const std::string&) { readPush (json); });
    renewed = adviceFeed().renewed.keep ([this]
    {
        advice.askAgain();
        earlier.askAgain();
    });
    advice.failedOrRecovered = [this] { scoresChanged.call(); };
    earlier.failedOrRecovered = [this] { historyChanged.call(); };
    advice.ask (holdingAdvice::get);
    earlier.ask (holdingAdvice::getHistory);
}

// Asks again at once for what hasn't been answered so far.
void PositionData::reload()
{
    for (auto* question : { &advice, &earlier })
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

// Takes over the scores of one category, for instance "qingxumian", the sentiment. Returns false if there are none in the content.
bool PositionData::readCategory (const juce::String& name, const juce::var& content)
{
    const auto readScore = [&] (const char* key, int& score)
    {
        if (! content.hasProperty (key))
            return false;
        score = readInt (content, key);
        return true;
    };
    if (name == "weightScores")
        return addRecord (content);
    if (name == "qingxumian")
        return readScore ("emotionalFinalScores", scores.sentiment);
    if (name == "dapanzoushi")
        return readScore ("score", scores.trend);
    if (name == "jibenmian")
        return readScore ("score", scores.fundamentals);

    bool hasCapitalScore = false;                        // "zijinmian", the only category that is left
    for (size_t i = 0; i < std::size (capitalKeys); ++i)
        if (readScore (capitalKeys[i], scores.capital[i]))
            hasCapitalScore = true;
    return hasCapitalScore;
}

// The exchange has answered with today's advice and its reasons. Some of them may be missing.
void PositionData::readAdvice (const juce::var& answer)
{
    bool hasContent = false;
    for (const auto* name : categories)
        if (readCategory (name, answer[name]))
            hasContent = true;
    if (! hasContent)
        return advice.askAgainLater();
    scoresChanged.call();
    historyChanged.call();
}

// The exchange has sent a change of the advice, or of one of its reasons. The path says which.
void PositionData::readPush (const std::string& json)
{
    const auto push = parseNode (json);
    for (const juce::String name : categories)
        if (push.path.contains (name))
        {
            if (push.value.isObject() && readCategory (name, push.value))
                (name == "weightScores" ? historyChanged : scoresChanged).call();
            return;
        }
}
