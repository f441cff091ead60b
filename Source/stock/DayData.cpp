#include "stock/DayData.h"

#include <cmath>

#include "QZ_Common/BeijingTime.h"

namespace
{
constexpr int emptyRowsBelow = 2, leastRowsForEmptyOnes = 6;

bool isEarlier (const v1::Tick& tick, int64_t time) { return tick.time < time; }
}

//======================================================================================================================
void RowWindow::clear()
{
    listLength = firstRow = 0;
    followsNewestRow = true;
}

// The first row on a page that follows the newest row. Below the newest row, two rows stay empty unless the page is very low.
int RowWindow::getFirstAtEnd() const
{
    const int emptyRows = rowsPerPage >= leastRowsForEmptyOnes ? emptyRowsBelow : 0;
    return std::max (0, listLength - rowsPerPage + emptyRows);
}

int RowWindow::getFirst() const { return followsNewestRow ? getFirstAtEnd() : firstRow; }
int RowWindow::getEnd() const { return followsNewestRow ? listLength : std::min (firstRow + rowsPerPage, listLength); }

// The panel has got another height. The last row on show stays on show; rows come or go at the top.
void RowWindow::setRoom (int rows)
{
    const int end = getEnd();
    followsNewestRow = end >= listLength;
    rowsPerPage = std::max (0, rows);
    firstRow = std::max (0, end - rowsPerPage);
}

// The list has got new rows, or has lost some. This decides whether the page follows the newest row from now on.
void RowWindow::setCount (int rows)
{
    const bool isTooLowToPage = rowsPerPage <= emptyRowsBelow;
    const bool hasLostItsRows = firstRow >= rows;
    const bool newRowsFollowThePage = hasPagedToLastRow && rows > listLength;
    if (isTooLowToPage || hasLostItsRows || newRowsFollowThePage)
        followsNewestRow = true;
    listLength = rows;
}

void RowWindow::moveTo (int row) { firstRow = std::max (0, row); }

// Shows the older rows above the page. Returns false if there are none.
bool RowWindow::pageUp()
{
    const int formerFirstRow = getFirst();
    if (formerFirstRow == 0)
        return false;
    firstRow = std::max (0, formerFirstRow - rowsPerPage);
    followsNewestRow = hasPagedToLastRow = false;
    return true;
}

// Shows the newer rows below the page. Returns false if the page follows the newest row already.
bool RowWindow::pageDown()
{
    if (followsNewestRow)
        return false;
    firstRow += rowsPerPage;
    followsNewestRow = firstRow >= getFirstAtEnd();
    hasPagedToLastRow = firstRow + rowsPerPage >= listLength;
    return true;
}

//======================================================================================================================
// Follows this security's trades of the day. What is known of another security goes.
void DayData::setCode (const juce::String& code)
{
    if (code.isEmpty())
        return;

    const auto newCode = code.toStdString();
    if (security.code != newCode)
    {
        unsubscribe();
        clear();
        window.clear();
        previousClose = 0;
    }

    const bool isKnownSecurity = v1::QZdata_GetGoodsinfo (security, newCode, 0);
    if (! isKnownSecurity)
        security.code = newCode;
    subscribe (newCode);
}

// Each message of the exchange begins with yesterday's closing price, and says whether a new trading day has begun.
void DayData::readHead (double dayPreviousClose, bool isNewDay)
{
    previousClose = dayPreviousClose;
    if (isNewDay)
    {
        clear();
        window.clear();
    }
}

void DayData::tellListener()
{
    if (listener != nullptr)
        listener->onTickDataChanged();
}

//======================================================================================================================
// Asks the exchange for the security's trades, unless they come already.
void CTick_Data::subscribe (const std::string& code)
{
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<ITick>> (code, [this] (const auto& message) { arrived (message); });
}

void CTick_Data::clear() { ticks.clear(); }

// The exchange has sent trades, or says that a new trading day has begun.
void CTick_Data::arrived (const norvek::Ticks& message)
{
    const auto head = ITick::to_tickhead (message);
    readHead (head.previousClose, head.clear);
    if (! head.clear)
        mergeTicks (ITick::to_tick (message));
    tellListener();
}

// Adds trades that the exchange has sent. They replace all known trades of the same span of time.
// The page that the user looks at still begins with the same trade, even if older ones came in above it.
void CTick_Data::mergeTicks (const std::vector<v1::Tick>& batch)
{
    if (batch.empty())
        return;

    const bool isNewDay = ! ticks.empty() && getBeijingDay (ticks.back().time) != getBeijingDay (batch.front().time);
    if (isNewDay)
    {
        ticks.clear();
        window.clear();
    }

    const auto firstRow = static_cast<size_t> (window.getFirst());
    const auto timeOfFirstRow = firstRow < ticks.size() ? ticks[firstRow].time : 0;

    const auto replacedBegin = std::lower_bound (ticks.begin(), ticks.end(), batch.front().time, isEarlier);
    const auto replacedEnd = std::lower_bound (replacedBegin, ticks.end(), batch.back().time + 1, isEarlier);
    const auto batchPosition = ticks.erase (replacedBegin, replacedEnd);
    ticks.insert (batchPosition, batch.begin(), batch.end());

    const auto newFirstRow = std::lower_bound (ticks.begin(), ticks.end(), timeOfFirstRow, isEarlier);
    window.moveTo (static_cast<int> (newFirstRow - ticks.begin()));
    window.setCount (static_cast<int> (ticks.size()));
}

//======================================================================================================================
// Asks the exchange for the volume traded at each price, unless it comes already.
void CTickGraph_Data::subscribe (const std::string& code)
{
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<IPriVol>> (code, [this] (const auto& message) { arrived (message); });
}

void CTickGraph_Data::clear()
{
    levels.clear();
    dayVolume = maxVolume = 0;
}

// The exchange has sent the volume traded at some prices, or says that a new trading day has begun.
void CTickGraph_Data::arrived (const norvek::PriceVolume& message)
{
    const auto head = IPriVol::to_pvhead (message);
    readHead (head.previousClose, head.clear);
    if (! head.clear)
        setPriceVolume (IPriVol::to_privol (message));
    tellListener();
}

// The price in whole units of its last decimal (10.25 is 1025), so that equal prices compare as equal.
int64_t CTickGraph_Data::toWholeUnits (double price) const { return std::llround (price * std::pow (10.0, getDecimals())); }

// How much of the day's volume was traded at this price, in percent.
double CTickGraph_Data::getPercentOfDay (const PriceLevel& level) const
{
    return dayVolume > 0 ? static_cast<double> (level.total) / static_cast<double> (dayVolume) * 100 : 0;
}

// Where this price stands in the list, or where it belongs if nothing was traded at it so far.
std::vector<PriceLevel>::iterator CTickGraph_Data::findPosition (double price)
{
    const auto isLower = [this] (const PriceLevel& level, int64_t wanted) { return toWholeUnits (level.price) < wanted; };
    return std::lower_bound (levels.begin(), levels.end(), toWholeUnits (price), isLower);
}

// Takes over the volumes that the exchange has sent for some prices.
// The page that the user looks at still begins with the same price, even if lower ones came in above it.
void CTickGraph_Data::setPriceVolume (const std::vector<v1::stPriVol>& records)
{
    const auto firstRow = static_cast<size_t> (window.getFirst());
    const auto priceOfFirstRow = firstRow < levels.size() ? levels[firstRow].price : 0;

    for (const auto& record : records)
    {
        auto level = findPosition (record.price);
        const bool isNewPrice = level == levels.end() || toWholeUnits (level->price) != toWholeUnits (record.price);
        if (isNewPrice)
            level = levels.insert (level, { .price = record.price });
        level->buy = record.buy;
        level->sell = record.sell;
        level->total = record.buy + record.sell;
    }

    dayVolume = 0;
    for (const auto& level : levels)
    {
        dayVolume += level.total;
        maxVolume = std::max (maxVolume, level.total);
    }
    window.moveTo (static_cast<int> (findPosition (priceOfFirstRow) - levels.begin()));
    window.setCount (static_cast<int> (levels.size()));
}
