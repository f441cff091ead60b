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

// The functions of formulas that need only the bars of a chart, such as CLOSE or MONTH. A bar holds the prices and
// trades of a day, for example. The map leads from a function's id to the code that writes its value for every bar.
const std::unordered_map<int, WriteValues>& getBarFunctions()
{
    static const auto functions = indexByFunction<WriteValues> ({
        // The first, highest, lowest and last price.
        { "OPEN", write<&Bar::open> }, { "HIGH", write<&Bar::high> }, { "LOW", write<&Bar::low> }, { "CLOSE", write<&Bar::close> },

        // How many shares were traded, and for how much money.
        { "VOL", write<&Bar::volume> }, { "AMOUNT", write<&Bar::amount> },

        // How much money flowed into the share and out of it, by the size of the orders.
        { "SUPERIN", write<&Bar::superLargeIn> }, { "SUPEROUT", write<&Bar::superLargeOut> },
        { "LARGEIN", write<&Bar::largeIn> }, { "LARGEOUT", write<&Bar::largeOut> },
        { "MIDDLEIN", write<&Bar::mediumIn> }, { "MIDDLEOUT", write<&Bar::mediumOut> },
        { "SMALLIN", write<&Bar::smallIn> }, { "SMALLOUT", write<&Bar::smallOut> },

        // How the price moved. TR (true range): from low to high, or farther if the bar before closed outside.
        { "ISUP", write<hasRisen> }, { "ISDOWN", write<hasFallen> }, { "ISEQUAL", write<isUnchanged> }, { "TR", writeTrueRange },

        // The time of the bar. DATE is 1240510 for 10 May 2024, and TIME is 93015 for 09:30:15.
        { "YEAR", writeTime<&MarketTime::year> }, { "MONTH", writeTime<&MarketTime::month> }, { "DAY", writeTime<&MarketTime::day> },
        { "HOUR", writeTime<getHour> }, { "MINUTE", writeTime<getMinute> }, { "WEEKDAY", writeTime<&MarketTime::getWeekday> },
        { "DATE", writeTime<&MarketTime::getDate> }, { "TIME", writeTime<&MarketTime::getTime> },

        // Days since 1970, and seconds since midnight.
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
