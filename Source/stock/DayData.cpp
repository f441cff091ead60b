#include "stock/DayData.h"

#include <cmath>

#include "QZ_Common/BeijingTime.h"

namespace
{
constexpr int emptyRowsBelow = 2, leastRoomForThem = 6;

bool isEarlier (const v1::Tick& tick, int64_t time) { return tick.time < time; }
}

//======================================================================================================================
void RowWindow::clear()
{
    count = first = 0;
    followsEnd = true;
}

int RowWindow::getFirstAtEnd() const { return std::max (0, count - room + (room >= leastRoomForThem ? emptyRowsBelow : 0)); }
int RowWindow::getFirst() const { return followsEnd ? getFirstAtEnd() : first; }
int RowWindow::getEnd() const { return followsEnd ? count : std::min (first + room, count); }

void RowWindow::setRoom (int rows)
{
    const int end = getEnd();
    followsEnd = end >= count;
    room = std::max (0, rows);
    first = std::max (0, end - room);
}

void RowWindow::setCount (int rows)
{
    followsEnd = followsEnd || room <= emptyRowsBelow || first >= rows || (reachedEnd && rows > count);
    count = rows;
}

void RowWindow::moveTo (int firstRow) { first = std::max (0, firstRow); }

bool RowWindow::pageUp()
{
    const int top = getFirst();
    if (top == 0)
        return false;
    first = std::max (0, top - room);
    followsEnd = reachedEnd = false;
    return true;
}

bool RowWindow::pageDown()
{
    if (followsEnd)
        return false;
    first += room;
    followsEnd = getFirstAtEnd() <= first;               // a page that shows the last row can begin earlier: the end leaves rows empty
    reachedEnd = first + room >= count;
    return true;
}

//======================================================================================================================
void DayData::setCode (const juce::String& code)
{
    if (code.isEmpty())
        return;

    const auto name = code.toStdString();
    if (security.code != name)
    {
        unsubscribe();
        clear();
        window.clear();
        previousClose = 0;
    }
    if (! v1::QZdata_GetGoodsinfo (security, name, 0))
        security.code = name;
    subscribe (name);
}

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
void CTick_Data::subscribe (const std::string& code)
{
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<ITick>> (code, [this] (const auto& message) { arrived (message); });
}

void CTick_Data::clear() { ticks.clear(); }

void CTick_Data::arrived (const norvek::Ticks& message)
{
    const auto head = ITick::to_tickhead (message);
    readHead (head.previousClose, head.clear);
    if (! head.clear)
        mergeTicks (ITick::to_tick (message));
    tellListener();
}

void CTick_Data::mergeTicks (const std::vector<v1::Tick>& batch)
{
    if (batch.empty())
        return;
    if (! ticks.empty() && getBeijingDay (ticks.back().time) != getBeijingDay (batch.front().time))
    {
        ticks.clear();
        window.clear();
    }

    // A page that the user looks at keeps its trades, whatever comes in before them.
    const auto top = static_cast<size_t> (window.getFirst());
    const auto topTime = top < ticks.size() ? ticks[top].time : 0;

    const auto from = std::lower_bound (ticks.begin(), ticks.end(), batch.front().time, isEarlier);
    const auto to = std::lower_bound (from, ticks.end(), batch.back().time + 1, isEarlier);
    ticks.insert (ticks.erase (from, to), batch.begin(), batch.end());

    window.moveTo (static_cast<int> (std::lower_bound (ticks.begin(), ticks.end(), topTime, isEarlier) - ticks.begin()));
    window.setCount (static_cast<int> (ticks.size()));
}

//======================================================================================================================
void CTickGraph_Data::subscribe (const std::string& code)
{
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<IPriVol>> (code, [this] (const auto& message) { arrived (message); });
}

void CTickGraph_Data::clear()
{
    levels.clear();
    volume = maxVolume = 0;
}

void CTickGraph_Data::arrived (const norvek::PriceVolume& message)
{
    const auto head = IPriVol::to_pvhead (message);
    readHead (head.previousClose, head.clear);
    if (! head.clear)
        setPriceVolume (IPriVol::to_privol (message));
    tellListener();
}

int64_t CTickGraph_Data::keyOf (double price) const { return std::llround (price * std::pow (10.0, getDecimals())); }

double CTickGraph_Data::getShare (const PriceLevel& level) const
{
    return volume > 0 ? static_cast<double> (level.total) / static_cast<double> (volume) * 100 : 0;
}

void CTickGraph_Data::setPriceVolume (const std::vector<v1::stPriVol>& records)
{
    const auto positionOf = [this] (double price)
    {
        return std::lower_bound (levels.begin(), levels.end(), keyOf (price),
                                 [this] (const PriceLevel& level, int64_t key) { return keyOf (level.price) < key; });
    };
    const auto top = static_cast<size_t> (window.getFirst());
    const auto topPrice = top < levels.size() ? levels[top].price : 0;

    for (const auto& record : records)
    {
        auto level = positionOf (record.price);
        if (level == levels.end() || keyOf (level->price) != keyOf (record.price))
            level = levels.insert (level, { .price = record.price });
        const bool sided = record.buy != 0 || record.sell != 0;                  // true wherever there are trades: `neutral` is 0, as records.h says
        level->buy = record.buy;
        level->sell = sided ? record.sell : record.neutral;
        level->total = record.neutral + level->buy + level->sell;
    }

    volume = 0;
    for (const auto& level : levels)
    {
        volume += level.total;
        maxVolume = std::max (maxVolume, level.total);
    }
    window.moveTo (static_cast<int> (positionOf (topPrice) - levels.begin()));
    window.setCount (static_cast<int> (levels.size()));
}
