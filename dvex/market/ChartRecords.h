// Small helpers for records of minutes and bars.
#pragma once

#include "Calendar.h"
#include "DailyModel.h"

namespace market
{
constexpr int minuteDaysKept = 250;
constexpr double unknownFlow = -DBL_MAX;

constexpr double v1::HisQuote::*flowFields[] = {
    &v1::HisQuote::superLargeIn, &v1::HisQuote::superLargeOut, &v1::HisQuote::largeIn, &v1::HisQuote::largeOut,
    &v1::HisQuote::mediumIn,     &v1::HisQuote::mediumOut,     &v1::HisQuote::smallIn, &v1::HisQuote::smallOut
};

inline void setFlows (v1::HisQuote& quote, const Flows& flows)
{
    for (size_t i = 0; i < flows.size(); ++i)
        quote.*flowFields[i] = static_cast<double> (flows[i]);
}

inline bool hasFlows (const v1::HisQuote& quote) { return quote.superLargeIn != unknownFlow; }
inline double mainForceNetOf (const v1::HisQuote& q) { return hasFlows (q) ? q.superLargeIn - q.superLargeOut + q.largeIn - q.largeOut : 0; }
} // namespace market
