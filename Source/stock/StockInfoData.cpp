#include "stock/StockInfoData.h"

#include <cmath>

#include "QZ_Common/Securities.h"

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

    security = findSecurity (code);
    security.code = newCode;                             // the exchange may not know the security yet
    if (withShareCapital)
        readShareCapital (newCode);
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<IFullQuoteStock>> (newCode, [this] (const auto& message) { arrived (message); });
}

// How many shares the company has, by its latest report. Numbers that it hasn't published become 0.
void CStockInfoData::readShareCapital (const std::string& code)
{
    const auto reports = v1::QZdata_getFin ({ code });
    const auto latestReport = reports.empty() ? v1::Financial() : *reports.front();
    const auto zeroIfMissing = [] (double shares) { return std::isfinite (shares) ? shares : 0.0; };
    totalShares = zeroIfMissing (latestReport.totalShares);
    circulatingShares = zeroIfMissing (latestReport.CirculateEquityA);
}

// A new quote has come from the exchange.
void CStockInfoData::arrived (const norvek::GluedQuote& message)
{
    quote = message;
    timeToClear = IFullQuoteStock::is_time2clear (message);
    if (listener != nullptr)
        listener->quoteChanged();
}

// The latest quote. Numbers of shares that the company has published take the place of those in the quote.
v1::Dyna CStockInfoData::getLatestQuote() const
{
    auto values = quote ? IFullQuoteStock::to_dyna (*quote) : v1::Dyna();
    if (totalShares > 0)
        values.totalShares = totalShares;
    if (circulatingShares > 0)
        values.circulatingShares = circulatingShares;

    values.sharesPerTrade = values.tradeCount > 0 ? values.volume / values.tradeCount : 0;
    const bool isFromShanghai = juce::String (security.code).startsWithIgnoreCase ("SH");
    if (isFromShanghai)
    {
        constexpr int notPublished = -1;                 // the exchange in Shanghai doesn't tell how many trades there were
        values.tradeCount = notPublished;
        values.sharesPerTrade = notPublished;
    }
    return values;
}

// The five best offers and the five best bids of the latest quote.
v1::FiveOrder CStockInfoData::getFiveOrder() const { return quote ? IFullQuoteStock::to_fiveorder (*quote) : v1::FiveOrder(); }
