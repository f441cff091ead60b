#include "web/PageMarket.h"

#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/Json.h"
#include "web/Browser.h"

namespace
{
// Writes a quote, the latest figures of a share, as web pages read it. The keys are the Chinese names of the figures in
// Latin letters: ZuiXinJia (最新价) is the latest price.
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

// A web page wants to show the live price of a share. From now on, it gets each new quote: the latest price and other
// figures of this day.
void PageMarket::registerQuotation (const juce::String& code)
{
    constexpr size_t mostQuotesOfPage = 500;
    if (browser == nullptr || quotes.size() >= mostQuotesOfPage || code.isEmpty())
        return;

    // As long as the LiveObject is in `quotes`, it calls the function below for each new quote.
    quotes[code] = std::make_unique<LiveObject<IFullQuoteStock>> (code.toStdString(), [this, code] (const norvek::GluedQuote& message)
    {
        const auto quote = IFullQuoteStock::to_dyna (message);
        browser->sendQuotation (toQuoteJson (code, quote));
    });
}

// A web page asks for the latest day bars of a share. Each bar has the first, highest, lowest and last price of a day.
// The page gets the bars as soon as they are there, and again whenever they change.
void PageMarket::requestKData (const juce::String& code, int count)
{
    if (browser == nullptr)
        return;
    constexpr int mostBars = 5000;
    barRequest = { code, juce::jlimit (0, mostBars, count) };

    // Bars that were sent before don't count as an answer to this request.
    latestBars = {};

    // Sends the bars when they have come, and now if they are there already.
    newBarsCallback = CK_HistoryDataMgr::getInstance()->subscribeToNewBars ([this] { sendBars(); });
    sendBars();
}

// Sends a web page the day bars for which it has asked: the prices of a share on each of the latest days.
// Is called again whenever new bars have come, also those of other shares.
void PageMarket::sendBars()
{
    if (barRequest.code.isEmpty() || barRequest.count == 0)
        return;

    // If the bars aren't there yet, this has them loaded.
    const auto bars = CK_HistoryDataMgr::getInstance()->requestHistory (barRequest.code, barRequest.count);
    if (bars.empty())
        return;

    // The page needn't get the same bars twice.
    const juce::String json = klineToVar (bars);
    if (json == latestBars)
        return;
    latestBars = json;
    browser->sendKData (json);
}

// A web page can ask for live prices, and for bars, which show how a price has moved day by day. It gets no more of
// them from now on, because it closes or another page takes its place.
void PageMarket::cancelRequests()
{
    quotes.clear();
    barRequest = {};
    newBarsCallback.reset();
}
