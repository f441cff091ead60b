// The bars that a series holds, ascending, one per period. Answers of the library are merged in here.
#pragma once

#include <vector>

#include <dvex/records.h>

class HeldBars
{
public:
    using Bars = std::vector<v1::HisQuote>;

    void clear() { bars.clear(); }
    const Bars& get() const { return bars; }
    int size() const { return static_cast<int> (bars.size()); }
    bool isEmpty() const { return bars.empty(); }
    int64_t getOldestTime() const { return bars.front().time; }

    bool areContinuedBy (const Bars& newest, int period) const;                  // false: all must be loaded anew
    void addNewest (const Bars& newest, int period);
    int addEarlier (const Bars& earlier, int period);    // returns how many of them were new

    int indexOfTime (int64_t time) const;                // -1: none
    int indexCovering (int64_t time, int period) const;

private:
    void updatePreviousCloses (size_t first);
    Bars bars;
};
