#include "web/PageMarket.h"

#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/Json.h"
#include "web/Browser.h"

namespace
{
// A quote as web pages read it. The keys are the Chinese names of the figures in Latin letters: ZuiXinJia is the latest price.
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

// The page gets the live price of this security from now on.
void PageMarket::registerQuotation (const juce::String& code)
{
    constexpr size_t mostQuotesOfPage = 500;
    if (browser == nullptr || quotes.size() >= mostQuotesOfPage || code.isEmpty())
        return;
    quotes[code] = std::make_unique<LiveObject<IFullQuoteStock>> (code.toStdString(), [this, code] (const norvek::GluedQuote& message)
    {
        browser->sendQuotation (toQuoteJson (code, IFullQuoteStock::to_dyna (message)));                 // to_dyna reads the prices from the message.
    });
}

// The page asks for the latest day bars of a security. It gets them as soon as they are there, and again whenever they change.
void PageMarket::requestKData (const juce::String& code, int count)
{
    if (browser == nullptr)
        return;
    constexpr int mostBars = 5000;
    barRequest = { code, juce::jlimit (0, mostBars, count) };
    latestBars = {};
    newBarsCallback = CK_HistoryDataMgr::getInstance()->subscribeToNewBars ([this] { sendBars(); });
    sendBars();
}

// Sends the bars for which the page has asked, if they are there and differ from those that it has.
void PageMarket::sendBars()
{
    if (barRequest.code.isEmpty() || barRequest.count == 0)
        return;
    const auto bars = CK_HistoryDataMgr::getInstance()->requestHistory (barRequest.code, barRequest.count);
    if (bars.empty())
        return;
    const juce::String json = klineToVar (bars);
    if (json == latestBars)
        return;
    latestBars = json;
    browser->sendKData (json);
}

void PageMarket::cancelRequests()
{
    quotes.clear();
    barRequest = {};
    newBarsCallback.reset();
}
