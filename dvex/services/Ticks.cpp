// ITick and IPriVol: the trades of the day, one by one and by price.
#include <dvex/objects.h>

#include <unordered_map>

#include "services/Watch.h"

struct norvek::TickMessage { ITick::TickHead head; std::vector<v1::Tick> ticks {}; };
struct norvek::PriceMessage { IPriVol::PriVolHead head; std::vector<v1::stPriVol> prices {}; };

namespace service
{
static const std::string tickInterface = "ITick", priceInterface = "IPriVol";

class TickWatch : public Watch<norvek::Ticks>
{
public:
    using Watch::Watch;

private:
    // Sends all trades of the day in several batches. The newest come first, as the user sees them first.
    void sendSnapshot (bool receiverHasOldData) override
    {
        if (receiverHasOldData)
            clearReceiver();
        previousClose = exchange.snapshot (code).quote.previousClose;
        const auto ticks = exchange.ticks (code);
        lastSentTime = ticks.empty() ? 0 : ticks.back().time;
        constexpr size_t sizeOfFirstBatch = 200, sizeOfLaterBatches = 1000;
        std::span unsent (ticks);
        bool isSubscribed = deliverTicks (takeLast (unsent, sizeOfFirstBatch));
        while (isSubscribed && ! unsent.empty())
            isSubscribed = deliverTicks (takeLast (unsent, sizeOfLaterBatches));
    }

    // Takes the last trades off a list, at most `maxCount`.
    static std::vector<v1::Tick> takeLast (std::span<const v1::Tick>& trades, size_t maxCount)
    {
        const auto taken = trades.last (std::min (maxCount, trades.size()));
        trades = trades.first (trades.size() - taken.size());
        return { taken.begin(), taken.end() };
    }

    void sendChanges() override
    {
        auto ticks = exchange.ticks (code, lastSentTime);
        if (ticks.empty())
            return;
        lastSentTime = ticks.back().time;
        deliverTicks (std::move (ticks));
    }

    // Replaces the trades of the day before by those of the new day.
    void sendNewDay() override
    {
        previousClose = exchange.snapshot (code).quote.previousClose;
        lastSentTime = 0;
        clearReceiver();
        sendChanges();
    }

    // Tells the receiver to forget all trades that it has.
    void clearReceiver() { sendMessage ({ { label, previousClose, true } }); }
    bool deliverTicks (std::vector<v1::Tick> ticks) { return sendMessage ({ { label, previousClose, false }, std::move (ticks) }); }
    bool sendMessage (norvek::TickMessage message) { return send ({ std::make_shared<norvek::TickMessage> (std::move (message)) }, Status::data); }

    int64_t lastSentTime = 0;
    double previousClose = 0;
};

class PriceWatch : public Watch<norvek::PriceVolume>
{
public:
    using Watch::Watch;

private:
    // Sends all prices of the day with the shares that were traded at each.
    void sendSnapshot (bool receiverHasOldData) override
    {
        if (receiverHasOldData)
            clearReceiver();
        previousClose = exchange.snapshot (code).quote.previousClose;
        forgetSentPrices();
        deliverPrices (takeUnsentPrices());
    }

    void sendChanges() override
    {
        if (auto prices = takeUnsentPrices(); ! prices.empty())
            deliverPrices (std::move (prices));
    }

    // Replaces the prices of the day before by those of the new day.
    void sendNewDay() override
    {
        previousClose = exchange.snapshot (code).quote.previousClose;
        forgetSentPrices();
        clearReceiver();
        sendChanges();
    }

    // The prices at which more shares were traded than the receiver was told. From now on they count as told.
    std::vector<v1::stPriVol> takeUnsentPrices()
    {
        auto prices = exchange.priceVolumes (code);
        std::erase_if (prices, [this] (const v1::stPriVol& traded) { return sharesSentAtPrice[traded.price] == traded.buy + traded.sell; });
        for (const auto& traded : prices)
            sharesSentAtPrice[traded.price] = traded.buy + traded.sell;
        return prices;
    }

    // Tells the receiver to forget all prices that it has.
    void clearReceiver() { sendMessage ({ { label, previousClose, true } }); }
    void deliverPrices (std::vector<v1::stPriVol> prices) { sendMessage ({ { label, previousClose, false }, std::move (prices) }); }
    void forgetSentPrices() { sharesSentAtPrice.clear(); }
    void sendMessage (norvek::PriceMessage message) { send ({ std::make_shared<norvek::PriceMessage> (std::move (message)) }, Status::data); }

    std::unordered_map<double, int64_t> sharesSentAtPrice;
    double previousClose = 0;
};
}

using namespace service;

// The trades of a security on the present day.
std::shared_ptr<ITick> ITick::get (const std::string& code) { return makeObject<ITick> (code); }
std::string ITick::addCallback (Callback callback) { return addWatch<TickWatch> (tickInterface, labelOf (*this), std::move (callback)); }
unsigned ITick::removeCallback (const std::string& key) { return removeWatch (tickInterface, labelOf (*this), key); }

ITick::TickHead ITick::to_tickhead (const norvek::Ticks& ticks) { return ticks.message ? ticks.message->head : TickHead(); }
std::vector<v1::Tick> ITick::to_tick (const norvek::Ticks& ticks) { return ticks.message ? ticks.message->ticks : std::vector<v1::Tick>(); }

// The prices at which a security was traded on the present day.
std::shared_ptr<IPriVol> IPriVol::get (const std::string& code) { return makeObject<IPriVol> (code); }
std::string IPriVol::addCallback (Callback callback) { return addWatch<PriceWatch> (priceInterface, labelOf (*this), std::move (callback)); }
unsigned IPriVol::removeCallback (const std::string& key) { return removeWatch (priceInterface, labelOf (*this), key); }

IPriVol::PriVolHead IPriVol::to_pvhead (const norvek::PriceVolume& prices) { return prices.message ? prices.message->head : PriVolHead(); }
std::vector<v1::stPriVol> IPriVol::to_privol (const norvek::PriceVolume& prices)
{
    return prices.message ? prices.message->prices : std::vector<v1::stPriVol>();
}
