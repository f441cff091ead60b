// One security's present day, as trades or as traded prices, and the rows of it that a panel shows.
#pragma once

#include <dvex/lookups.h>

#include "QZ_Common/LiveObject.h"
#include "QZ_Common/Text.h"
#include "stock/StockFigures.h"

// Those rows of a growing list that a panel shows: the last ones, or the same rows all the time after the user has paged up.
class ShownRows
{
public:
    void clear();                                        // back to the end of an empty list
    void setRowsPerPage (int numRowsThatFit);
    void listChanged (const auto& list, auto newFirst) { listChanged (static_cast<int> (list.size()), static_cast<int> (newFirst - list.begin())); }

    bool pageUp();                                       // false: there is nothing above
    bool pageDown();

    int  getFirst() const;
    int  getEnd() const;                                 // the row behind the last one on show

private:
    void listChanged (int newLength, int newPlaceOfFirstRow);
    int getFirstRowOfLastPage() const;
    bool isLastRowOnShow() const { return getEnd() == listLength; }
    bool areShownRowsGone() const { return firstRow >= listLength; }
    bool hasRoomForTwoRowsAtMost() const { return rowsPerPage < 3; }     // then the latest rows are shown after each change

    int rowsPerPage = 0, listLength = 0;
    int firstRow = 0;                                    // on show, unless the last page is
    bool isOnLastPage = true;
    bool followsNewRows = false;                         // goes to the last page when new rows come
};

class DayData
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void onTickDataChanged() = 0;
    };

    virtual ~DayData() = default;

    void setCode (const juce::String& code);             // an empty code changes nothing
    void pause() { unsubscribe(); }                      // keeps the records; setCode brings what came meanwhile

    const v1::ObjInfo& getSecurity() const { return security; }
    int    getDecimals() const { return getPriceDecimals (security); }
    juce::String formatLots (int64_t shares) const { return formatFixed (static_cast<double> (shares) / getSharesPerLot (security), 0); }
    double getPreviousClose() const { return previousClose; }

    ShownRows shownRows;
    Listener* listener = nullptr;

protected:
    virtual void subscribe (const std::string& code) = 0;
    virtual void unsubscribe() = 0;
    virtual void clear() = 0;                                    // the records and shownRows

    // Takes over a message of the exchange about one security. Its head has the last price of the day before
    // (`previousClose`). It mostly also has records, such as today's trades, which takeRecords() reads.
    template <typename Head, typename TakeRecords> void messageArrived (const Head& head, TakeRecords takeRecords)
    {
        previousClose = head.previousClose;

        // Some messages only say that all earlier records are outdated, for instance when a new trading day begins.
        const bool areEarlierRecordsOutdated = head.clear;
        if (areEarlierRecordsOutdated)
            clear();
        else
            takeRecords();
        if (listener != nullptr)
            listener->onTickDataChanged();
    }

    double previousClose = 0;

private:
    v1::ObjInfo security;
};

// The trades, oldest first.
class CTick_Data : public DayData
{
public:
    const std::vector<v1::Tick>& getTrades() const { return ticks; }

    void mergeTicks (const std::vector<v1::Tick>& batch);

private:
    void subscribe (const std::string& code) override;
    void unsubscribe() override { subscription = nullptr; }
    void clear() override;
    void arrived (const norvek::Ticks& message);
    void replacePeriod (const std::vector<v1::Tick>& newTrades);

    std::vector<v1::Tick> ticks;
    std::unique_ptr<LiveObject<ITick>> subscription;
};

// A traded price with the day's volume at it.
struct PriceLevel
{
    double  price = 0;
    int64_t total = 0, buy = 0, sell = 0;                // shares
};

// The prices, lowest first.
class CTickGraph_Data : public DayData
{
public:
    const std::vector<PriceLevel>& getLevels() const { return levels; }
    double  getPercentOfDay (const PriceLevel& level) const;
    int64_t getMaxVolume() const { return maxVolume; }                 // of any price, today

    void setPriceVolume (const std::vector<v1::stPriVol>& records);      // new prices, and known ones with new volumes

private:
    void subscribe (const std::string& code) override;
    void unsubscribe() override { subscription = nullptr; }
    void clear() override;
    void arrived (const norvek::PriceVolume& message);
    int64_t toComparable (double price) const;
    std::vector<PriceLevel>::iterator findPosition (double price);
    PriceLevel& findOrAddLevel (double price);
    void updateTotals();

    std::vector<PriceLevel> levels;
    int64_t dayVolume = 0, maxVolume = 0;
    std::unique_ptr<LiveObject<IPriVol>> subscription;
};
