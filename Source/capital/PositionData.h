// How much of one's capital the advice is to hold, why, and what it was on earlier days.
#pragma once

#include <map>

#include <dvex/cwkz.h>

#include "QZ_Common/DataFeeds.h"
#include "QZ_Common/LibraryQuestion.h"

constexpr int noScore = -200;

struct PositionScores                                    // -100 to 100, or noScore
{
    int sentiment = noScore, trend = noScore, fundamentals = noScore;
    std::array<int, 4> capital { noScore, noScore, noScore, noScore };           // to be added up

    int getCapitalSum() const;
};

struct PositionRecord { int64_t modifyTime = 0; int weightScore = 0; };          // tenths

class PositionData
{
public:
    PositionData();

    const PositionScores& getScores() const { return scores; }
    const std::map<int, PositionRecord>& getHistory() const { return history; }  // by Beijing date, yyyymmdd
    const PositionRecord* findRecord (int64_t time) const;                       // of that day; null: there was no advice

    bool lacksScores() const { return scoresQuestion.hasFailed() && scores.trend == noScore; }       // they could not be had, and are asked for again
    bool lacksHistory() const { return historyQuestion.hasFailed(); }

    CallbackList<> scoresChanged, historyChanged;
    void reload();                                       // asks for what has not been answered

private:
    void readScores (const juce::var& answer);
    void readHistory (const juce::var& answer);
    void readNewAdvice (const std::string& json);
    bool updateCategory (const juce::String& category, const juce::var& content);
    bool addRecord (const juce::var& content);

    PositionScores scores;
    std::map<int, PositionRecord> history;
    LibraryQuestion scoresQuestion, historyQuestion;
    CallbackHandle newAdviceCallback, reconnectedCallback;
};
