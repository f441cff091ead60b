#include "formula/kernels/Kernels.h"
#include "formula/kernels/MarketTime.h"

#include <unordered_map>

namespace {

using Bars = std::span<const v1::HisQuote>;
using Fill = void (*) (Bars bars, double* out);

template <auto getValue> void fill (Bars bars, double* out)
{
    for (size_t i = 0; i < bars.size(); ++i)
        out[i] = static_cast<double> (getValue (bars[i]));
}

template <auto getPart> void fillTime (Bars bars, double* out)
{
    for (size_t i = 0; i < bars.size(); ++i)
        out[i] = static_cast<double> (getPart (MarketTime (bars[i].time)));
}

const std::unordered_map<int, Fill>& getFields()
{
    using Bar = v1::HisQuote;
    static const std::unordered_map<int, Fill> fields {
        { 2, fill<[] (const Bar& bar) { return bar.open; }> },
        { 3, fill<[] (const Bar& bar) { return bar.high; }> },
        { 4, fill<[] (const Bar& bar) { return bar.low; }> },
        { 5, fill<[] (const Bar& bar) { return bar.close; }> },
        { 6, fill<[] (const Bar& bar) { return bar.volume; }> },
        { 7, fill<[] (const Bar& bar) { return bar.amount; }> },
        { 96, fill<[] (const Bar& bar) { return bar.superLargeIn; }> },
        { 97, fill<[] (const Bar& bar) { return bar.superLargeOut; }> },
        { 98, fill<[] (const Bar& bar) { return bar.largeIn; }> },
        { 99, fill<[] (const Bar& bar) { return bar.largeOut; }> },
        { 100, fill<[] (const Bar& bar) { return bar.mediumIn; }> },
        { 101, fill<[] (const Bar& bar) { return bar.mediumOut; }> },
        { 102, fill<[] (const Bar& bar) { return bar.smallIn; }> },
        { 103, fill<[] (const Bar& bar) { return bar.smallOut; }> },
        { 26, fill<[] (const Bar& bar) { return (bar.close > bar.open); }> },
        { 27, fill<[] (const Bar& bar) { return std::abs (bar.close - bar.open) < 0.0001; }> },
        { 28, fill<[] (const Bar& bar) { return (bar.open > bar.close); }> },
        { 11, fillTime<[] (const MarketTime& time) { return time.day; }> },
        { 12, fillTime<[] (const MarketTime& time) { return time.getWeekday(); }> },
        { 13, fillTime<[] (const MarketTime& time) { return time.month; }> },
        { 14, fillTime<[] (const MarketTime& time) { return time.year; }> },
        { 15, fillTime<[] (const MarketTime& time) { return time.second / 60 % 60; }> },
        { 16, fillTime<[] (const MarketTime& time) { return time.second / 3600; }> },
        { 291, fillTime<[] (const MarketTime& time) { return time.getDate(); }> },
        { 292, fillTime<[] (const MarketTime& time) { return time.getTime(); }> },
        { 52997, fillTime<[] (const MarketTime& time) { return time.days; }> },
        { 52998, fillTime<[] (const MarketTime& time) { return time.second; }> },
    };
    return fields;
}

}

bool fillBarData (int function, int period, Bars bars, double* out)
{
    constexpr int minute = 15, time = 292, day = 5;
    const auto found = getFields().find (function);
    if (found == getFields().end())
        return false;
    if ((function == minute || function == time) && period > day)
        std::fill_n (out, bars.size(), 0.0);
    else
        found->second (bars, out);
    return true;
}
