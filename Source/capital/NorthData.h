// The day of the two northbound channels: their amounts, and a point each minute.
#pragma once

#include <map>

#include <dvex/bxzj.h>

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"

struct NorthChannel { bool isShanghai; const char* blockCode; };                 // its shares are a block
inline constexpr NorthChannel shanghaiChannel { true, "QZ885520" }, shenzhenChannel { false, "QZ885694" };

struct NorthAmounts { double used = 0, balance = 0, limit = 0, total = 0, bought = 0, sold = 0, netBuy = 0, netIn = 0; };    // yuan

struct NorthPoint { double netBuy = 0, netIn = 0; };                             // yuan, the day so far
constexpr int64_t getStartOfMinute (int64_t time) { return time / 60 * 60; }     // both in seconds

// Asks for the day's amounts, and passes them and each change of them to onAmounts.
class NorthAmountUpdates
{
public:
    NorthAmountUpdates (const NorthChannel& channel, std::function<void (const NorthAmounts&)> onAmounts);
    void reload() { question.askAgain(); }

private:
    void subscribeToChanges();
    void answerArrived (const juce::var& answer);
    void changeArrived (const juce::var& newAmounts);

    const NorthChannel channel;
    std::function<void (const NorthAmounts&)> tellAmounts;
    CallbackHandle changes, reconnections;
    LibraryQuestion question { [this] (const juce::var& answer) { answerArrived (answer); } };   // for the present amounts
};

class NorthChartData
{
public:
    explicit NorthChartData (const NorthChannel& channel);

    const std::map<int64_t, NorthPoint>& getPoints() const { return points; }    // by minute, of one day
    void startDayIfNew (int64_t time);                   // forgets the day before
    void reload();

    const NorthChannel channel;
    std::function<void()> onChanged = [] {};

private:
    void ask();
    void dayArrived (const juce::var& answer);
    void minuteArrived (const juce::var& point);
    bool addPoint (const juce::var& object);
    bool lacksMinutes() const;

    std::map<int64_t, NorthPoint> points;
    int dateOnShow = 0;                                  // yyyymmdd
    CallbackHandle pushes, resumptions, newDay;
    LibraryQuestion question;
};
