// One security's present day, as trades or as traded prices, and the rows of it that a panel shows.
#pragma once

#include <dvex/lookups.h>

#include "QZ_Common/LiveObject.h"

// The rows of a growing list that fit on a panel. At the list's end the window follows the newest ones, with two rows left
// empty below them where there is room; a page looked at further up stays where it is.
class RowWindow
{
public:
    void clear();                                        // back to the end of an empty list
    void setRoom (int rows);
    void setCount (int rows);                            // how long the list is
    void moveTo (int row);                               // this row leads the page, unless the page follows the end

    bool pageUp();                                       // false: nothing moved
    bool pageDown();

    int  getFirst() const;
    int  getEnd() const;                                 // behind the last row on show

private:
    int getFirstAtEnd() const;

    int rowsPerPage = 0, listLength = 0;
    int firstRow = 0;                                    // on show, unless the page follows the newest row
    bool followsNewestRow = true;
    bool hasPagedToLastRow = false;                      // so the page follows the next new row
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
    int    getDecimals() const { return security.decimals < 0 ? 2 : security.decimals; }
    double toHands (int64_t shares) const { return static_cast<double> (shares) / std::max (1, security.volUnit); }
    double getPreviousClose() const { return previousClose; }

    RowWindow window;
    Listener* listener = nullptr;

protected:
    virtual void subscribe (const std::string& code) = 0;        // does nothing when subscribed already
    virtual void unsubscribe() = 0;
    virtual void clear() = 0;                                    // the records

    // What begins each message. isNewDay: the records so far go, and those of the message are to be ignored.
    void readHead (double dayPreviousClose, bool isNewDay);
    void tellListener();

private:
    v1::ObjInfo security;
    double previousClose = 0;
};

// The trades, oldest first.
class CTick_Data : public DayData
{
public:
    const std::vector<v1::Tick>& getTicks() const { return ticks; }

    // A batch takes the place of all trades between its first and its last one.
    void mergeTicks (const std::vector<v1::Tick>& batch);

private:
    void subscribe (const std::string& code) override;
    void unsubscribe() override { subscription = nullptr; }
    void clear() override;
    void arrived (const norvek::Ticks& message);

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
    int64_t getMaxVolume() const { return maxVolume; }   // largest total of one price

    void setPriceVolume (const std::vector<v1::stPriVol>& records);      // new prices, and known ones with new volumes

private:
    void subscribe (const std::string& code) override;
    void unsubscribe() override { subscription = nullptr; }
    void clear() override;
    void arrived (const norvek::PriceVolume& message);
    int64_t toWholeUnits (double price) const;
    std::vector<PriceLevel>::iterator findPosition (double price);

    std::vector<PriceLevel> levels;
    int64_t dayVolume = 0, maxVolume = 0;
    std::unique_ptr<LiveObject<IPriVol>> subscription;
};
