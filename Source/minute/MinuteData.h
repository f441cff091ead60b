// The minutes of one security: its live day with up to four days before it, or one past day alone. Failed requests are repeated.
#pragma once

#include <map>
#include <ranges>
#include <set>

#include "QZ_Common/LiveObject.h"
#include "minute/ValueRanges.h"

constexpr int64_t latestMinute = -1;                                             // in place of a time
constexpr bool isLatestWanted (int64_t time) { return time == latestMinute; }

class Min_Data
{
public:
    using Minutes = std::vector<v1::HisQuote>;

    struct Listener
    {
        virtual ~Listener() = default;
        virtual void minDataChanged() = 0;
        virtual void minDataEmpty (bool /*dataBack*/) {}                         // false: the past day has no minutes; true: something else is chosen
    };

    static constexpr int maxDays = 5;

    // What is shown: each of these does nothing when it is shown already.
    void setCode (const juce::String& code);                                     // its live day and the days before it
    void setCodeForDate (const juce::String& code, int yyyymmdd);                // that day alone
    void setDays (int count);                                                    // 1 to 5, up to the live day; others are ignored
    void reload();                                                               // after the connection came back
    void setActive (bool isActive);                                              // a hidden chart costs nothing and keeps its days

    juce::String getCode() const { return choice.code; }
    juce::String getName() const { return juce::String (info.name); }
    const v1::ObjInfo& getInfo() const { return info; }
    int getNumDays() const { return choice.numDays; }                            // how many are wanted
    int countDaysToShow() const;                                                 // of the wanted ones; a young share has fewer
    bool isShowingLiveDay() const { return choice.isLiveDay(); }                 // or else a past day alone
    bool isMainIndex() const;
    int getDecimals() const { return info.decimals > 0 ? info.decimals : 2; }
    bool isKnownSecurity() const { return ! info.code.empty(); }

    // Days on show, ascending: date as yyyymmdd, minutes. A day that has just begun is empty.
    auto getShownDays() const { return std::ranges::subrange (days.lower_bound (firstShownDate), days.end()); }
    int getNumShownDays() const { return (int) std::ranges::distance (getShownDays()); }
    bool hasFailed() const { return isFailing && days.empty(); }                 // no minutes could be had; they are asked for again
    double getPreviousClose() const { return previousClose; }                    // 0 before the first answer
    ValueRange getRange() const { return range; }                                // even around the previous close

    const v1::HisQuote* getRecordAt (int64_t time) const;                        // or latestMinute; null: there is none
    const v1::HisQuote* getLatestRecord() const;
    const v1::HisQuote* getRecordAtOrLatest (int64_t time) const;                // the latest for minutes that are still to come, too

    std::vector<std::pair<int, int>> getTradingPeriods() const;                  // from, to as hhmm

    Listener* listener = nullptr;

private:
    struct Choice
    {
        juce::String code {};
        int pastDate = 0;                                                        // 0: the live day, with those before it
        int numDays = 1;
        bool isLiveDay() const { return pastDate == 0; }
        bool operator== (const Choice&) const = default;
    };

    void show (const Choice& newChoice);
    void startAgain();
    void subscribeIfActive();
    void forgetDays();
    void reportFailure();
    void reportWhetherEmpty (bool isEmpty);
    void liveArrived (const norvek::GluedMinChart& chart);
    void pastArrived (int date, const norvek::GluedMinChart& chart, dvex::getter_indicator status);
    void requestMissingDays();
    void requestDatesWithMinutes();
    void datesArrived (const std::vector<std::string>& dates);
    void requestDatesLater() { areDatesRequested = false; retry.schedule(); }
    void requestIfMissing (int date);
    std::vector<int> getEarlierDates() const;                                    // wanted beside the live day, newest first
    void refreshShownDays();
    int findFirstShownDate() const;
    void updateRange();

    Choice choice;
    v1::ObjInfo info;
    std::unique_ptr<LiveObject<IMinStock>> liveMinutes;
    bool active = true;
    int requestNumber = 0;
    RequestNumber requests;                                                      // another choice, or another day, makes earlier requests void
    Renewal retry { [this] { requestMissingDays(); } };

    int liveDate = 0, firstShownDate = 0;
    std::map<int, Minutes> days;
    std::vector<int> datesWithMinutes;                                           // at the exchange, newest first
    bool areDatesRequested = false, isFailing = false;
    std::set<int> requestedDates;                                                // their minutes are on their way
    double previousClose = 0;
    ValueRange range;

    JUCE_DECLARE_WEAK_REFERENCEABLE (Min_Data)
};

using MinuteData = Min_Data;

bool isAfterHours (int64_t time);                                                // of the STAR market: from 15:05
