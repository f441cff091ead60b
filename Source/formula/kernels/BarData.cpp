#include "constants/Labels.h"
#include "formula/FunctionTable.h"
#include "formula/Results.h"
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

namespace {

using Bars = std::span<const v1::HisQuote>;
using FillField = void (*) (Bars bars, double* out);

// Writes one value of each bar, such as its closing price.
template <auto getValue> void fill (Bars bars, double* out)
{
    for (size_t i = 0; i < bars.size(); ++i)
        out[i] = static_cast<double> (getValue (bars[i]));
}

// Writes a part of each bar's time, such as the month.
template <auto getPart> void fillTime (Bars bars, double* out)
{
    fill<[] (const v1::HisQuote& bar) { return getPart (MarketTime (bar.time)); }> (bars, out);
}

// Writes the true range of each bar: from low to high, or farther if the close before lies outside. The first bar has no close before, and no range.
void fillTrueRange (Bars bars, double* out)
{
    for (size_t i = 0; i < bars.size(); ++i)
        out[i] = i == 0 ? invalidValue : std::max ({ bars[i].high - bars[i].low, bars[i].high - bars[i - 1].close, bars[i - 1].close - bars[i].low });
}

// What writes the values of functions such as CLOSE or MONTH, which need only the bars.
const std::unordered_map<int, FillField>& getFields()
{
    using Bar = v1::HisQuote;
    static const auto fields = indexByFunction<FillField> ({
        { "OPEN", fill<[] (const Bar& bar) { return bar.open; }> },
        { "HIGH", fill<[] (const Bar& bar) { return bar.high; }> },
        { "LOW", fill<[] (const Bar& bar) { return bar.low; }> },
        { "CLOSE", fill<[] (const Bar& bar) { return bar.close; }> },
        { "VOL", fill<[] (const Bar& bar) { return bar.volume; }> },
        { "AMOUNT", fill<[] (const Bar& bar) { return bar.amount; }> },
        { "TR", fillTrueRange },
        { "SUPERIN", fill<[] (const Bar& bar) { return bar.superLargeIn; }> },
        { "SUPEROUT", fill<[] (const Bar& bar) { return bar.superLargeOut; }> },
        { "LARGEIN", fill<[] (const Bar& bar) { return bar.largeIn; }> },
        { "LARGEOUT", fill<[] (const Bar& bar) { return bar.largeOut; }> },
        { "MIDDLEIN", fill<[] (const Bar& bar) { return bar.mediumIn; }> },
        { "MIDDLEOUT", fill<[] (const Bar& bar) { return bar.mediumOut; }> },
        { "SMALLIN", fill<[] (const Bar& bar) { return bar.smallIn; }> },
        { "SMALLOUT", fill<[] (const Bar& bar) { return bar.smallOut; }> },
        { "ISUP", fill<[] (const Bar& bar) { return (bar.close > bar.open); }> },
        { "ISEQUAL", fill<[] (const Bar& bar) { return std::abs (bar.close - bar.open) < 0.0001; }> },
        { "ISDOWN", fill<[] (const Bar& bar) { return (bar.open > bar.close); }> },
        { "DAY", fillTime<[] (const MarketTime& time) { return time.day; }> },
        { "WEEKDAY", fillTime<[] (const MarketTime& time) { return time.getWeekday(); }> },
        { "MONTH", fillTime<[] (const MarketTime& time) { return time.month; }> },
        { "YEAR", fillTime<[] (const MarketTime& time) { return time.year; }> },
        { "MINUTE", fillTime<[] (const MarketTime& time) { return time.second / 60 % 60; }> },
        { "HOUR", fillTime<[] (const MarketTime& time) { return time.second / 3600; }> },
        { "DATE", fillTime<[] (const MarketTime& time) { return time.getDate(); }> },
        { "TIME", fillTime<[] (const MarketTime& time) { return time.getTime(); }> },
        { "DAYS1970", fillTime<[] (const MarketTime& time) { return time.days; }> },
        { "TIME0", fillTime<[] (const MarketTime& time) { return time.second; }> },
    });
    return fields;
}

}

// Writes the values of a function such as CLOSE or MONTH, which needs only the bars.
// Bars of weeks and longer periods have no time of day: there MINUTE and TIME are 0.
void fillBarData (int function, int period, Bars bars, double* out)
{
    const bool isTimeOfDay = function == getFunctionId ("MINUTE") || function == getFunctionId ("TIME");
    if (period > dayBars && isTimeOfDay)
        std::fill_n (out, bars.size(), 0.0);
    else
        getFields().at (function) (bars, out);
}
