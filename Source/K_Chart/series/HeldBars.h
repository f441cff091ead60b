// The bars that a series holds, ascending, one per period. Answers of the library are merged in here.
#pragma once

#include <vector>

#include <dvex/records.h>

class HeldBars
{
public:
    using Bars = std::vector<v1::HisQuote>;

    enum class Merge { merged, earlierOutdated };        // outdated: the adjustment changed, or bars are missing between

    void clear() { bars.clear(); }
    const Bars& get() const { return bars; }
    int size() const { return static_cast<int> (bars.size()); }
    bool isEmpty() const { return bars.empty(); }

    // The newest bars replace all that is held from their first period on.
    Merge addNewest (Bars newest, int period);
    int addEarlier (Bars earlier, int period);           // in front of the first; returns how many came

    int indexOfTime (int64_t time) const;                // -1: none
    int indexCovering (int64_t time, int period) const;

private:
    void setPreviousCloses (size_t first, size_t end);

    Bars bars;
};
