#include "stock/StockInfoData.h"

#include <cmath>

void CStockInfoData::setCode (const juce::String& code, bool withFinancial)
{
    if (code.isEmpty())
        return;

    const auto name = code.toStdString();
    if (security.code != name)
    {
        subscription = nullptr;
        quote.reset();
        timeToClear = false;
        totalShares = circulatingShares = 0;
    }
    if (! v1::QZdata_GetGoodsinfo (security, name, 0))
        security.code = name;

    if (withFinancial)
    {
        const auto figures = v1::QZdata_getFin ({ name });
        const auto published = [] (double shares) { return std::isfinite (shares) ? shares : 0.0; };
        totalShares = figures.empty() ? 0 : published (figures.front()->totalShares);
        circulatingShares = figures.empty() ? 0 : published (figures.front()->CirculateEquityA);
    }
    if (subscription == nullptr)
        subscription = std::make_unique<LiveObject<IFullQuoteStock>> (name, [this] (const auto& message) { arrived (message); });
}

void CStockInfoData::pause() { subscription = nullptr; }

void CStockInfoData::arrived (const norvek::GluedQuote& message)
{
    quote = message;
    timeToClear = IFullQuoteStock::is_time2clear (message);
    if (listener != nullptr)
        listener->quoteChanged();
}

v1::Dyna CStockInfoData::getDyna() const
{
    auto values = quote ? IFullQuoteStock::to_dyna (*quote) : v1::Dyna();
    if (totalShares > 0)
        values.totalShares = totalShares;
    if (circulatingShares > 0)
        values.circulatingShares = circulatingShares;

    if (juce::String (security.code).startsWithIgnoreCase ("SH"))
        values.tradeCount = values.sharesPerTrade = -1;
    else
        values.sharesPerTrade = values.tradeCount > 0 ? values.volume / values.tradeCount : 0;
    return values;
}

v1::FiveOrder CStockInfoData::getFiveOrder() const { return quote ? IFullQuoteStock::to_fiveorder (*quote) : v1::FiveOrder(); }
