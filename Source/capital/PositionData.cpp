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

constexpr const char* categories[] { "zijinmian", "qingxumian", "dapanzoushi", "jibenmian", "weightScores" };
constexpr const char* capitalKeys[] { "balanceScores", "purchaseScores", "shMeasuringVolScores", "szMeasuringVolScores" };
}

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
          bool known = false;
          for (const auto& record : readElements (readNested (answer, "object")))
              known |= addRecord (record);
          if (known)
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

void PositionData::reload()
{
    for (auto* question : { &advice, &earlier })
        if (! question->isAnswered())
            question->askAgain();
}

const PositionRecord* PositionData::findRecord (int64_t time) const
{
    const auto record = history.find (getBeijingDate (time));
    return record != history.end() ? &record->second : nullptr;
}

bool PositionData::addRecord (const juce::var& content)
{
    const PositionRecord record { readInt64 (content, "modifyTime"), readInt (content, "weightScore") };
    if (record.modifyTime <= 0 || ! content.hasProperty ("weightScore"))
        return false;                                    // no advice, which is not the advice to hold nothing
    auto& known = history[getBeijingDate (record.modifyTime)];
    if (record.modifyTime < known.modifyTime)
        return false;
    known = record;
    return true;
}

bool PositionData::readCategory (const juce::String& name, const juce::var& content)
{
    const auto read = [&] (const char* key, int& score)
    {
        if (! content.hasProperty (key))
            return false;
        score = readInt (content, key);
        return true;
    };
    if (name == "weightScores")
        return addRecord (content);
    if (name == "qingxumian")
        return read ("emotionalFinalScores", scores.sentiment);
    if (name == "dapanzoushi")
        return read ("score", scores.trend);
    if (name == "jibenmian")
        return read ("score", scores.fundamentals);
    bool found = false;                                  // "zijinmian"
    for (size_t i = 0; i < std::size (capitalKeys); ++i)
        found |= read (capitalKeys[i], scores.capital[i]);
    return found;
}

void PositionData::readAdvice (const juce::var& answer)
{
    bool known = false;
    for (const auto* name : categories)
        known |= readCategory (name, answer[name]);
    if (! known)
        return advice.askAgainLater();
    scoresChanged.call();
    historyChanged.call();
}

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
