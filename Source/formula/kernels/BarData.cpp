#include "constants/Labels.h"
#include "formula/FunctionTable.h"
#include "formula/Results.h"
#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <functional>

namespace {

using Bar = v1::HisQuote;
using Bars = std::span<const Bar>;
using WriteValues = void (*) (Bars bars, double* out);

// Writes one value of each bar, such as its closing price.
template <auto value> void write (Bars bars, double* out)
{
    for (size_t i = 0; i < bars.size(); ++i)
        out[i] = static_cast<double> (std::invoke (value, bars[i]));
}

// Writes a part of each bar's time, such as the month.
template <auto part> void writeTime (Bars bars, double* out)
{
    for (size_t i = 0; i < bars.size(); ++i)
        out[i] = static_cast<double> (std::invoke (part, MarketTime (bars[i].time)));
}

int getHour (const MarketTime& time) { return time.second / 3600; }
int getMinute (const MarketTime& time) { return time.second / 60 % 60; }

bool hasRisen (const Bar& bar) { return bar.close > bar.open; }
bool hasFallen (const Bar& bar) { return bar.open > bar.close; }
bool isUnchanged (const Bar& bar) { return std::abs (bar.close - bar.open) < 0.0001; }

// Writes the true range of each bar: from low to high, or farther if the close before lies outside. The first bar has no close before, and no range.
void writeTrueRange (Bars bars, double* out)
{
    for (size_t i = 0; i < bars.size(); ++i)
        out[i] = i == 0 ? invalidValue : std::max ({ bars[i].high - bars[i].low, bars[i].high - bars[i - 1].close, bars[i - 1].close - bars[i].low });
}

// The functions of the formula language that need only the bars, such as CLOSE or MONTH, each with the code that writes its values.
const std::unordered_map<int, WriteValues>& getBarFunctions()
{
    static const auto functions = indexByFunction<WriteValues> ({
        { "OPEN", write<&Bar::open> }, { "HIGH", write<&Bar::high> }, { "LOW", write<&Bar::low> }, { "CLOSE", write<&Bar::close> },
        { "VOL", write<&Bar::volume> }, { "AMOUNT", write<&Bar::amount> },
        { "SUPERIN", write<&Bar::superLargeIn> }, { "SUPEROUT", write<&Bar::superLargeOut> },
        { "LARGEIN", write<&Bar::largeIn> }, { "LARGEOUT", write<&Bar::largeOut> },
        { "MIDDLEIN", write<&Bar::mediumIn> }, { "MIDDLEOUT", write<&Bar::mediumOut> },
        { "SMALLIN", write<&Bar::smallIn> }, { "SMALLOUT", write<&Bar::smallOut> },
        { "ISUP", write<hasRisen> }, { "ISDOWN", write<hasFallen> }, { "ISEQUAL", write<isUnchanged> }, { "TR", writeTrueRange },
        { "YEAR", writeTime<&MarketTime::year> }, { "MONTH", writeTime<&MarketTime::month> }, { "DAY", writeTime<&MarketTime::day> },
        { "HOUR", writeTime<getHour> }, { "MINUTE", writeTime<getMinute> }, { "WEEKDAY", writeTime<&MarketTime::getWeekday> },
        { "DATE", writeTime<&MarketTime::getDate> }, { "TIME", writeTime<&MarketTime::getTime> },
        { "DAYS1970", writeTime<&MarketTime::days> }, { "TIME0", writeTime<&MarketTime::second> },
    });
    return functions;
}

}

// Writes the values of a function such as CLOSE or MONTH. Bars of weeks and longer periods have no time of day: there MINUTE and TIME are 0.
void fillBarData (int function, int period, Bars bars, double* out)
{
    const bool isTimeOfDay = function == getFunctionId ("MINUTE") || function == getFunctionId ("TIME");
    if (period > dayBars && isTimeOfDay)
        std::fill_n (out, bars.size(), 0.0);
    else
        getBarFunctions().at (function) (bars, out);
}
