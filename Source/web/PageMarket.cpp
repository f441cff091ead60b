#include "web/PageMarket.h"

#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/Json.h"
#include "web/Browser.h"

namespace
{
// As the pages want it, with the exchange's names.
juce::String toQuoteJson (const juce::String& code, const v1::Dyna& quote)
{
    return juce::JSON::toString (makeObject ({ { "StockCode", code }, { "ZuiXinJia", quote.last },
                                               { "ZuoShouJia", quote.previousClose }, { "ZhangDie", quote.change },
                                               { "ZhangFu", quote.changePercent },
                                               { "ChengJiaoLiang", static_cast<juce::int64> (quote.volume) },
                                               { "ChengJiaoE", quote.amount }, { "JunJia", quote.averagePrice },
                                               { "HuanShouLv", quote.turnover }, { "LiangBi", quote.volumeRatio } }));
}
}

PageMarket::~PageMarket() { cancelRequests(); }

// The page gets the live price of this security from now on.
void PageMarket::registerQuotation (const juce::String& code)
{
    constexpr size_t mostQuotes = 500;                   // a page shows no more at once
    if (browser == nullptr || quotes.size() >= mostQuotes || code.isEmpty())
        return;
    quotes[code] = std::make_unique<LiveObject<IFullQuoteStock>> (code.toStdString(), [this, code] (const norvek::GluedQuote& message)
    {
        browser->sendQuotation (toQuoteJson (code, IFullQuoteStock::to_dyna (message)));
    });
}

// The page wants the latest day bars of a security, as many as the count says.
void PageMarket::requestKData (const juce::String& code, int count)
{
    if (browser == nullptr)
        return;
    constexpr int mostBars = 5000;
    barRequest = { code, juce::jlimit (0, mostBars, count) };
    sentBars = {};
    barsArrived = CK_HistoryDataMgr::getInstance()->subscribeToNewBars ([this] { sendBars(); });
    sendBars();
}

// The page gets the bars when they are here, and again when they have changed.
void PageMarket::sendBars()
{
    if (barRequest.code.isEmpty() || barRequest.count == 0)
        return;
    const auto bars = CK_HistoryDataMgr::getInstance()->requestHistory (barRequest.code, barRequest.count);
    if (bars.empty())
        return;
    const auto json = klineToVar (bars);
    if (json == sentBars)
        return;
    sentBars = json;
    browser->sendKData (json);
}

void PageMarket::cancelRequests()
{
    quotes.clear();
    barRequest = {};
    barsArrived.reset();
}
