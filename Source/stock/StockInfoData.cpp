#include "stock/StockInfoData.h"

#include "QZ_Common/Securities.h"

// Several panels show live figures of a security, such as a share or an index. This chooses the security. From then on,
// the exchange sends its quotes, which are reports with the latest prices and volumes.
void CStockInfoData::setCode (const juce::String& code)
{
    if (code.isEmpty())
        return;

    // The last quote of the former security must not be shown for the new one.
    const auto newCode = code.toStdString();
    if (security.code != newCode)
    {
        subscription = nullptr;
        quote.reset();
    }

    // If the exchange doesn't know the security yet, findSecurity() leaves its code empty.
    security = findSecurity (code);
    security.code = newCode;
    readShareCapital();

    // There is no subscription for a new security, nor after pause().
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<IFullQuoteStock>> (newCode, [this] (const auto& message) { arrived (message); });
}

// Looks up how many shares the company has, by its latest report. A number that the company hasn't published is NaN.
void CStockInfoData::readShareCapital()
{
    const auto reports = v1::QZdata_getFin ({ security.code });
    const auto latestReport = reports.empty() ? v1::Financial() : *reports.front();
    totalShares = latestReport.totalShares;
    circulatingShares = latestReport.CirculateEquityA;
}

// A new quote has come from the exchange.
void CStockInfoData::arrived (const norvek::GluedQuote& message)
{
    quote = message;
    listener->quoteChanged();
}

// The latest quote, with the company's own numbers of shares if it has published them. The exchange in Shanghai doesn't
// tell how many trades there were: the numbers that depend on this are -1.
v1::Dyna CStockInfoData::getLatestQuote() const
{
    auto values = quote ? IFullQuoteStock::to_dyna (*quote) : v1::Dyna();
    if (totalShares > 0)
        values.totalShares = totalShares;
    if (circulatingShares > 0)
        values.circulatingShares = circulatingShares;

    const bool isFromShanghai = juce::String (security.code).startsWithIgnoreCase ("SH");
    if (isFromShanghai)
        values.tradeCount = values.sharesPerTrade = -1;
    else
        values.sharesPerTrade = values.tradeCount > 0 ? values.volume / values.tradeCount : 0;
    return values;
}

// The five best offers and the five best bids of the latest quote.
v1::FiveOrder CStockInfoData::getFiveOrder() const { return quote ? IFullQuoteStock::to_fiveorder (*quote) : v1::FiveOrder(); }
