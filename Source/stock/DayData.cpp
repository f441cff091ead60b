#include "stock/DayData.h"

#include <cmath>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Securities.h"

namespace
{
constexpr int emptyRowsBelow = 2, leastRowsForEmptyOnes = 6;

// The first row that a panel shows. If the panel shows none, an empty one.
template <typename Row> Row getFirstShown (const std::vector<Row>& rows, const ShownRows& shownRows)
{
    const auto first = static_cast<size_t> (shownRows.getFirst());
    return first < rows.size() ? rows[first] : Row();
}

bool isSameDay (const v1::Tick& a, const v1::Tick& b) { return getBeijingDayNumber (a.time) == getBeijingDayNumber (b.time); }
}

void ShownRows::clear()
{
    listLength = firstRow = 0;
    isOnLastPage = true;
}

// The first row on show while the panel shows the end of the list. Two rows stay empty below the last one, unless the panel is very low.
int ShownRows::getFirstRowOfLastPage() const
{
    const int emptyRows = rowsPerPage >= leastRowsForEmptyOnes ? emptyRowsBelow : 0;
    return std::max (0, listLength + emptyRows - rowsPerPage);
}

int ShownRows::getFirst() const { return isOnLastPage ? getFirstRowOfLastPage() : firstRow; }
int ShownRows::getEnd() const { return isOnLastPage ? listLength : std::min (firstRow + rowsPerPage, listLength); }

// A panel that shows some rows of a list has become higher or lower. The last row on show stays on show: if the panel
// showed the rows 10 to 19, and has room for 5 rows now, it shows the rows 15 to 19.
void ShownRows::setRowsPerPage (int numRowsThatFit)
{
    // Find out what is on show before the number of rows changes: in the example, endOfShownRows is 20. If the list
    // ends there, isOnLastPage keeps the panel at the end of the list.
    const int endOfShownRows = getEnd();
    isOnLastPage = isLastRowOnShow();

    rowsPerPage = std::max (0, numRowsThatFit);
    firstRow = std::max (0, endOfShownRows - rowsPerPage);
}

// A panel shows some rows of a list, and the list has changed. If the panel was at the end of the list, it shows the
// new end. Otherwise, it goes on showing the same rows, and `newPlaceOfFirstRow` tells where the first one is now.
void ShownRows::listChanged (int newLength, int newPlaceOfFirstRow)
{
    const bool hasNewRows = newLength > listLength;
    listLength = newLength;
    firstRow = newPlaceOfFirstRow;

    // The panel also goes to the end of the list if the rows on show are gone, if it has room for two rows at most, or
    // if rows were added after the user had paged down to the last row.
    if (areShownRowsGone() || hasRoomForTwoRowsAtMost() || (hasNewRows && followsNewRows))
        isOnLastPage = true;
}

// Shows the rows above those on show. Returns false if there are none.
bool ShownRows::pageUp()
{
    const int formerFirstRow = getFirst();
    if (formerFirstRow == 0)
        return false;
    firstRow = std::max (0, formerFirstRow - rowsPerPage);
    isOnLastPage = followsNewRows = false;
    return true;
}

// Shows the next page of a growing list, such as today's trades. Returns false if the last page is on show already.
bool ShownRows::pageDown()
{
    if (isOnLastPage)
        return false;
    const int firstRowOfLastPage = getFirstRowOfLastPage();
    firstRow = std::min (firstRow + rowsPerPage, firstRowOfLastPage);
    isOnLastPage = firstRow == firstRowOfLastPage;

    // Once the user sees the last row, the panel moves on by itself when new rows come.
    followsNewRows = isLastRowOnShow();
    return true;
}

// What is known about a security. Of a new one, this may be only its code.
static v1::ObjInfo getInfo (const juce::String& code)
{
    auto info = findSecurity (code);
    info.code = code.toStdString();
    return info;
}

// Follows what is traded of this security today.
void DayData::setCode (const juce::String& code)
{
    if (code.isEmpty())
        return;
    if (security.code != code.toStdString())
    {
        unsubscribe();
        clear();
        previousClose = 0;
    }
    security = getInfo (code);
    subscribe (security.code);                           // does nothing if it has subscribed already
}

// Asks the exchange for the security's trades, unless they come already.
void CTick_Data::subscribe (const std::string& code)
{
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<ITick>> (code, [this] (const auto& message) { arrived (message); });
}

void CTick_Data::clear()
{
    ticks.clear();
    shownRows.clear();
}

void CTick_Data::arrived (const norvek::Ticks& message)
{
    messageArrived (ITick::to_tickhead (message), [&] { mergeTicks (ITick::to_tick (message)); });
}

// Takes over the trades that the exchange has sent for a period. The panel goes on showing the same trades, or the latest ones.
void CTick_Data::mergeTicks (const std::vector<v1::Tick>& batch)
{
    if (batch.empty())
        return;
    if (! ticks.empty() && ! isSameDay (ticks.back(), batch.front()))
        clear();
    const auto firstShownTime = getFirstShown (ticks, shownRows).time;           // 0 if there are no trades
    replacePeriod (batch);
    shownRows.listChanged (ticks, std::ranges::lower_bound (ticks, firstShownTime, {}, &v1::Tick::time));
}

// Replaces all trades of a period by those that the exchange has sent for it.
void CTick_Data::replacePeriod (const std::vector<v1::Tick>& newTrades)
{
    const auto begin = std::ranges::lower_bound (ticks, newTrades.front().time, {}, &v1::Tick::time);
    const auto end = std::ranges::upper_bound (begin, ticks.end(), newTrades.back().time, {}, &v1::Tick::time);
    const auto gap = ticks.erase (begin, end);
    ticks.insert (gap, newTrades.begin(), newTrades.end());
}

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
    shownRows.clear();
}

void CTickGraph_Data::arrived (const norvek::PriceVolume& message)
{
    messageArrived (IPriVol::to_pvhead (message), [&] { setPriceVolume (IPriVol::to_privol (message)); });
}

// The price as a whole number (10.25 is 1025), so that equal prices compare as equal.
int64_t CTickGraph_Data::toComparable (double price) const { return std::llround (price * std::pow (10.0, getDecimals())); }

// How much of the day's volume was traded at this price, in percent.
double CTickGraph_Data::getPercentOfDay (const PriceLevel& level) const
{
    return dayVolume > 0 ? static_cast<double> (level.total) / static_cast<double> (dayVolume) * 100 : 0;
}

// Where this price stands in the list, or where it belongs if nothing was traded at it so far.
std::vector<PriceLevel>::iterator CTickGraph_Data::findPosition (double price)
{
    const auto toComparablePrice = [this] (const PriceLevel& level) { return toComparable (level.price); };
    return std::ranges::lower_bound (levels, toComparable (price), {}, toComparablePrice);
}

// The entry for this price in the list. A price at which nothing was traded so far gets a new entry.
PriceLevel& CTickGraph_Data::findOrAddLevel (double price)
{
    auto position = findPosition (price);
    const bool isKnownPrice = position != levels.end() && toComparable (position->price) == toComparable (price);
    if (! isKnownPrice)
        position = levels.insert (position, { .price = price });
    return *position;
}

// Takes over the volumes that the exchange has sent for some prices. The panel goes on showing the same prices as before.
void CTickGraph_Data::setPriceVolume (const std::vector<v1::stPriVol>& records)
{
    const auto firstShownPrice = getFirstShown (levels, shownRows).price;
    for (const auto& record : records)
    {
        auto& level = findOrAddLevel (record.price);
        level.buy = record.buy;
        level.sell = record.sell;
        level.total = record.buy + record.sell;
    }
    updateTotals();
    shownRows.listChanged (levels, findPosition (firstShownPrice));
}

// Adds up the day's volume, and updates the largest volume that any price has had so far.
void CTickGraph_Data::updateTotals()
{
    dayVolume = 0;
    for (const auto& level : levels)
    {
        dayVolume += level.total;
        maxVolume = std::max (maxVolume, level.total);
    }
}
