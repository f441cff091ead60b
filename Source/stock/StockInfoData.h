// The live quote of one security, for the panels that show its figures or its order book.
#pragma once

#include <optional>

#include <dvex/lookups.h>

#include "QZ_Common/LiveObject.h"

class CStockInfoData
{
public:
    struct Listener { virtual ~Listener() = default; virtual void quoteChanged() = 0; };

    void setCode (const juce::String& code);                                     // an empty code changes nothing
    void pause() { subscription = nullptr; }                                     // setCode takes the subscription up again

    v1::Dyna getLatestQuote() const;                                             // zero before the first one
    v1::FiveOrder getFiveOrder() const;
    const v1::ObjInfo& getSecurity() const { return security; }
    bool isBeforeFirstTrade() const { return quote && IFullQuoteStock::is_time2clear (*quote); }         // new day, nothing traded yet
    bool hasFiguresOfToday() const { return quote && ! isBeforeFirstTrade(); }   // false: zeros would be wrong figures

    Listener* listener = nullptr;                        // to be set by the owner before setCode

private:
    void readShareCapital();
    void arrived (const norvek::GluedQuote& message);

    v1::ObjInfo security;
    double totalShares = 0, circulatingShares = 0;                               // not above 0: as the quote says
    std::optional<norvek::GluedQuote> quote;
    std::unique_ptr<LiveObject<IFullQuoteStock>> subscription;
};
