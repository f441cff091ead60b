// ITick and IPriVol: the trades of the day, one by one and by price.
#include <dvex/objects.h>

#include <unordered_map>

#include "services/Watch.h"

struct norvek::TickMessage { ITick::TickHead head; std::vector<v1::Tick> ticks {}; };
struct norvek::PriceMessage { IPriVol::PriVolHead head; std::vector<v1::stPriVol> prices {}; };

namespace service
{
static const std::string tickKind = "ITick", priceKind = "IPriVol";

class TickWatch : public Watch<norvek::Ticks>
{
public:
    using Watch::Watch;

private:
    // Sends all trades of the day. The newest are on screen first, so they are sent first. The earlier ones follow in batches.
    void sendSnapshot (bool receiverHasOldState) override
    {
        constexpr ptrdiff_t firstBatch = 200, laterBatches = 1000;
        if (receiverHasOldState)
            clearReceiver();
        previousClose = exchange.snapshot (code).quote.previousClose;
        const auto ticks = exchange.ticks (code);
        lastSentTime = ticks.empty() ? 0 : ticks.back().time;
        auto end = ticks.end();
        auto size = firstBatch;
        do
        {
            const auto begin = end - std::min (size, end - ticks.begin());
            if (! deliverTicks ({ begin, end }))
                return;
            end = begin;
            size = laterBatches;
        }
        while (end != ticks.begin());
    }

    void sendChanges() override
    {
        auto ticks = exchange.ticks (code, lastSentTime);
        if (ticks.empty())
            return;
        lastSentTime = ticks.back().time;
        deliverTicks (std::move (ticks));
    }

    bool beginNewDay() override
    {
        previousClose = exchange.snapshot (code).quote.previousClose;
        lastSentTime = 0;
        clearReceiver();
        return true;
    }

    // Tells the receiver to forget all trades that it has.
    void clearReceiver()
    {
        send ({ std::make_shared<norvek::TickMessage> (norvek::TickMessage { { label, previousClose, true } }) }, Status::data);
    }
    bool deliverTicks (std::vector<v1::Tick> ticks)
    {
        return send ({ std::make_shared<norvek::TickMessage> (norvek::TickMessage { { label, previousClose, false },
                                                                                    std::move (ticks) }) }, Status::data);
    }

    uint64_t changeCount() const override { return exchange.changeCount (code); }

    int64_t lastSentTime = 0;
    double previousClose = 0;
};

class PriceWatch : public Watch<norvek::PriceVolume>
{
public:
    using Watch::Watch;

private:
    void sendSnapshot (bool receiverHasOldState) override
    {
        if (receiverHasOldState)
            clearReceiver();
        previousClose = exchange.snapshot (code).quote.previousClose;
        sharesSentAtPrice.clear();                       // so all prices count as changed
        deliverPrices (takeChanged());
    }

    void sendChanges() override
    {
        if (auto changed = takeChanged(); ! changed.empty())
            deliverPrices (std::move (changed));
    }

    bool beginNewDay() override
    {
        previousClose = exchange.snapshot (code).quote.previousClose;
        sharesSentAtPrice.clear();
        clearReceiver();
        return true;
    }

    // The prices at which shares were traded since the receiver was last told. They count as told from now on.
    std::vector<v1::stPriVol> takeChanged()
    {
        auto prices = exchange.priceVolumes (code);
        std::erase_if (prices, [this] (const v1::stPriVol& price)
        {
            auto& sentVolume = sharesSentAtPrice[price.price];
            const auto volume = price.buy + price.sell;
            const bool isUnchanged = sentVolume == volume;
            sentVolume = volume;
            return isUnchanged;
        });
        return prices;
    }

    // Tells the receiver to forget all prices that it has.
    void clearReceiver()
    {
        send ({ std::make_shared<norvek::PriceMessage> (norvek::PriceMessage { { label, previousClose, true } }) }, Status::data);
    }
    void deliverPrices (std::vector<v1::stPriVol> prices)
    {
        send ({ std::make_shared<norvek::PriceMessage> (norvek::PriceMessage { { label, previousClose, false },
                                                                               std::move (prices) }) }, Status::data);
    }

    uint64_t changeCount() const override { return exchange.changeCount (code); }

    std::unordered_map<double, int64_t> sharesSentAtPrice;
    double previousClose = 0;
};
}

using TickObject = service::Object<ITick, std::string>;
using PriceObject = service::Object<IPriVol, std::string>;

std::shared_ptr<ITick> ITick::get (const std::string& code) { return service::findObject<ITick> (code); }

std::string ITick::addCallback (Callback callback)
{
    return service::addWatch<service::TickWatch> (service::tickKind, static_cast<TickObject*> (this)->label, std::move (callback));
}

unsigned ITick::removeCallback (const std::string& key)
{
    return service::removeWatch (service::tickKind, static_cast<TickObject*> (this)->label, key);
}

ITick::TickHead ITick::to_tickhead (const norvek::Ticks& ticks) { return ticks.message ? ticks.message->head : TickHead(); }
std::vector<v1::Tick> ITick::to_tick (const norvek::Ticks& ticks) { return ticks.message ? ticks.message->ticks : std::vector<v1::Tick>(); }

std::shared_ptr<IPriVol> IPriVol::get (const std::string& code) { return service::findObject<IPriVol> (code); }

std::string IPriVol::addCallback (Callback callback)
{
    return service::addWatch<service::PriceWatch> (service::priceKind, static_cast<PriceObject*> (this)->label, std::move (callback));
}

unsigned IPriVol::removeCallback (const std::string& key)
{
    return service::removeWatch (service::priceKind, static_cast<PriceObject*> (this)->label, key);
}

IPriVol::PriVolHead IPriVol::to_pvhead (const norvek::PriceVolume& prices) { return prices.message ? prices.message->head : PriVolHead(); }
std::vector<v1::stPriVol> IPriVol::to_privol (const norvek::PriceVolume& prices)
{
    return prices.message ? prices.message->prices : std::vector<v1::stPriVol>();
}
