#include "stock/DayData.h"

#include <cmath>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Securities.h"

namespace
{
constexpr int emptyRowsBelow = 2, leastRowsForEmptyOnes = 6, leastRowsForPaging = 3;
}

//======================================================================================================================
void ShownRows::clear()
{
    listLength = firstRow = 0;
    followsEndOfList = true;
}

// The first row on show while the panel shows the end of the list. Two rows stay empty below the last one, unless the panel is very low.
int ShownRows::getFirstRowOfLastPage() const
{
    const int emptyRows = rowsPerPage >= leastRowsForEmptyOnes ? emptyRowsBelow : 0;
    return std::max (0, listLength + emptyRows - rowsPerPage);
}

int ShownRows::getFirst() const { return followsEndOfList ? getFirstRowOfLastPage() : firstRow; }
int ShownRows::getEnd() const { return followsEndOfList ? listLength : std::min (firstRow + rowsPerPage, listLength); }

// The panel has got another height. The last row on show stays on show, and rows come or go above it. If the end of the list is on show, the panel
// follows the end from now on.
void ShownRows::setRowsPerPage (int numRowsThatFit)
{
    const int endOfShownRows = getEnd();
    followsEndOfList = endOfShownRows == listLength;
    rowsPerPage = std::max (0, numRowsThatFit);
    firstRow = std::max (0, endOfShownRows - rowsPerPage);
}

// The list has got new rows, or has lost some. The panel goes on showing the same rows. But if the user has paged down to the last row, new rows
// make the panel follow the end of the list.
void ShownRows::setListLength (int newLength)
{
    const bool isPanelTooLowToPage = rowsPerPage < leastRowsForPaging;
    const bool areShownRowsGone = firstRow >= newLength;
    const bool hasNewRows = newLength > listLength;
    if (isPanelTooLowToPage || areShownRowsGone || (hasPagedDownToLastRow && hasNewRows))
        followsEndOfList = true;
    listLength = newLength;
}

void ShownRows::startAt (int row) { firstRow = std::max (0, row); }

// Shows the rows above those on show. Returns false if there are none.
bool ShownRows::pageUp()
{
    const int formerFirstRow = getFirst();
    if (formerFirstRow == 0)
        return false;
    firstRow = std::max (0, formerFirstRow - rowsPerPage);
    followsEndOfList = false;
    hasPagedDownToLastRow = false;
    return true;
}

// Shows the rows below those on show. Returns false if the panel follows the end of the list already.
bool ShownRows::pageDown()
{
    if (followsEndOfList)
        return false;
    firstRow += rowsPerPage;
    followsEndOfList = firstRow >= getFirstRowOfLastPage();

    // The user may see the last row, but not yet the empty rows below it. Then the panel follows the end of the list as soon as a new row comes.
    hasPagedDownToLastRow = getEnd() == listLength;
    return true;
}

//======================================================================================================================
// Follows what is traded of this security today, and forgets what was traded of the former security.
void DayData::setCode (const juce::String& code)
{
    if (code.isEmpty())
        return;

    const auto newCode = code.toStdString();
    if (security.code != newCode)
    {
        unsubscribe();
        clear();
        previousClose = 0;
    }

    security = findSecurity (code);
    security.code = newCode;                             // findSecurity leaves the code empty if the exchange doesn't know the security yet
    subscribe (newCode);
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

void CTick_Data::clear()
{
    ticks.clear();
    shownRows.clear();
}

// The exchange has sent trades, or a message that only says that a new trading day has begun.
void CTick_Data::arrived (const norvek::Ticks& message)
{
    const auto head = ITick::to_tickhead (message);
    const bool isNewDay = head.clear;
    previousClose = head.previousClose;
    if (isNewDay)
        clear();
    else
        mergeTicks (ITick::to_tick (message));
    tellListener();
}

// Adds a batch of trades that the exchange has sent. The panel goes on showing the same trades, even if older ones come in above them.
void CTick_Data::mergeTicks (const std::vector<v1::Tick>& batch)
{
    if (batch.empty())
        return;

    const bool isNewDay = ! ticks.empty() && getBeijingDayNumber (ticks.back().time) != getBeijingDayNumber (batch.front().time);
    if (isNewDay)
        clear();

    const auto firstShownRow = static_cast<size_t> (shownRows.getFirst());
    const auto firstShownTime = firstShownRow < ticks.size() ? ticks[firstShownRow].time : 0;
    replaceTicksBetweenEndsOf (batch);

    const auto firstShownTick = std::ranges::lower_bound (ticks, firstShownTime, {}, &v1::Tick::time);
    shownRows.startAt (static_cast<int> (firstShownTick - ticks.begin()));
    shownRows.setListLength (static_cast<int> (ticks.size()));
}

// The batch takes the place of all trades from its first one to its last one: after a lost connection, the exchange sends some trades again.
void CTick_Data::replaceTicksBetweenEndsOf (const std::vector<v1::Tick>& batch)
{
    const auto begin = std::ranges::lower_bound (ticks, batch.front().time, {}, &v1::Tick::time);
    const auto end = std::ranges::upper_bound (begin, ticks.end(), batch.back().time, {}, &v1::Tick::time);
    const auto gap = ticks.erase (begin, end);
    ticks.insert (gap, batch.begin(), batch.end());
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
    shownRows.clear();
}

// The exchange has sent the volume traded at some prices, or a message that only says that a new trading day has begun.
void CTickGraph_Data::arrived (const norvek::PriceVolume& message)
{
    const auto head = IPriVol::to_pvhead (message);
    const bool isNewDay = head.clear;
    previousClose = head.previousClose;
    if (isNewDay)
        clear();
    else
        setPriceVolume (IPriVol::to_privol (message));
    tellListener();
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

// Takes over the volumes that the exchange has sent for some prices. The list begins with the lowest price. If new prices come in above the rows on
// show, the panel goes on showing the same prices.
void CTickGraph_Data::setPriceVolume (const std::vector<v1::stPriVol>& records)
{
    const auto firstShownRow = static_cast<size_t> (shownRows.getFirst());
    const auto firstShownPrice = firstShownRow < levels.size() ? levels[firstShownRow].price : 0;

    for (const auto& record : records)
    {
        auto& level = findOrAddLevel (record.price);
        level.buy = record.buy;
        level.sell = record.sell;
        level.total = record.buy + record.sell;
    }

    dayVolume = 0;
    for (const auto& level : levels)
    {
        dayVolume += level.total;
        maxVolume = std::max (maxVolume, level.total);
    }

    shownRows.startAt (static_cast<int> (findPosition (firstShownPrice) - levels.begin()));
    shownRows.setListLength (static_cast<int> (levels.size()));
}
