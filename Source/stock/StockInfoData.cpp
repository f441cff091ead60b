#include "stock/StockInfoData.h"

#include <cmath>

// Follows this security's quotes. With withShareCapital, it also looks up how many shares the company has.
void CStockInfoData::setCode (const juce::String& code, bool withShareCapital)
{
    if (code.isEmpty())
        return;

    const auto newCode = code.toStdString();
    if (security.code != newCode)
    {
        subscription = nullptr;
        quote.reset();
        timeToClear = false;
        totalShares = circulatingShares = 0;
    }

    const bool isKnownSecurity = v1::QZdata_GetGoodsinfo (security, newCode, 0);
    if (! isKnownSecurity)
        security.code = newCode;
    if (withShareCapital)
        readShareCapital (newCode);
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<IFullQuoteStock>> (newCode, [this] (const auto& message) { arrived (message); });
}

// How many shares the company has, by its latest report. Numbers that it hasn't published become 0.
void CStockInfoData::readShareCapital (const std::string& code)
{
    const auto reports = v1::QZdata_getFin ({ code });
    const auto zeroIfMissing = [] (double shares) { return std::isfinite (shares) ? shares : 0.0; };
    totalShares = reports.empty() ? 0 : zeroIfMissing (reports.front()->totalShares);
    circulatingShares = reports.empty() ? 0 : zeroIfMissing (reports.front()->CirculateEquityA);
}

void CStockInfoData::pause() { subscription = nullptr; }

// A new quote has come from the exchange.
void CStockInfoData::arrived (const norvek::GluedQuote& message)
{
    quote = message;
    timeToClear = IFullQuoteStock::is_time2clear (message);
    if (listener != nullptr)
        listener->quoteChanged();
}

// The latest quote. Numbers of shares that the company has published take the place of those in the quote.
v1::Dyna CStockInfoData::getDyna() const
{
    auto values = quote ? IFullQuoteStock::to_dyna (*quote) : v1::Dyna();
    if (totalShares > 0)
        values.totalShares = totalShares;
    if (circulatingShares > 0)
        values.circulatingShares = circulatingShares;

    const bool isFromShanghai = juce::String (security.code).startsWithIgnoreCase ("SH");
    constexpr int notPublished = -1;                     // Shanghai doesn't tell how many trades there were
    if (isFromShanghai)
        values.tradeCount = values.sharesPerTrade = notPublished;
    else
        values.sharesPerTrade = values.tradeCount > 0 ? values.volume / values.tradeCount : 0;
    return values;
}

// The five best offers and the five best bids of the latest quote.
v1::FiveOrder CStockInfoData::getFiveOrder() const { return quote ? IFullQuoteStock::to_fiveorder (*quote) : v1::FiveOrder(); }
