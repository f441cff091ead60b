// IKStock: K-lines, live and by request.
#include <dvex/objects.h>

#include <cstring>

#include "services/Watch.h"

struct norvek::KMessage
{
    LabelExK head;                                       // as asked
    // The same bars with prices as they were, adjusted to the newest price, and adjusted to the first price.
    std::vector<v1::HisQuote> unadjusted {}, forward {}, backward {};
};

namespace service
{
static const std::string kLineKind = "IKStock";
constexpr int64_t endOfTime = std::numeric_limits<int64_t>::max();
constexpr size_t allBars = std::numeric_limits<int32_t>::max();
constexpr size_t everyBar = 0;                           // in a request
enum Period { week = 6, quarter = 8 };

// Reads the newest bars before a time, with each kind of adjustment. `hasEarlier` tells whether there are older bars.
static std::shared_ptr<norvek::KMessage> readBars (const market::Exchange& exchange, const LabelExK& label, size_t count,
                                                   int64_t before, bool* hasEarlier = nullptr)
{
    const auto code = upperCase (label.code);
    auto message = std::make_shared<norvek::KMessage> (norvek::KMessage { label });
    for (int attempt = 0; attempt < 3; ++attempt)
    {
        const auto countBefore = exchange.changeCount (code);
        message->unadjusted = exchange.bars (code, label.period, count, before, market::Adjustment::none, hasEarlier);
        message->forward    = exchange.bars (code, label.period, count, before, market::Adjustment::forward);
        message->backward   = exchange.bars (code, label.period, count, before, market::Adjustment::backward);

        // A trade between these calls changes the newest bar. Then the three don't fit together, and are read again.
        const bool hasNewestBar = before == endOfTime;
        if (! hasNewestBar || exchange.changeCount (code) == countBefore)
            break;
    }
    return message;
}

// Whether the exchange has bars of this security and period.
static bool isKnown (const market::Exchange& exchange, const LabelExK& label)
{
    return label.period >= 0 && label.period <= quarter && exchange.find (label.code) != nullptr;
}

static std::string labelText (const LabelExK& label) { return label.code + " " + std::to_string (label.period); }

// A live subscription to the K-lines of one security and period.
class KWatch : public Watch<norvek::GluedK>
{
public:
    KWatch (Library& owner, std::string kindOfObject, std::string text, const LabelExK& chosen, IKStock::Callback callback)
        : Watch (owner, std::move (kindOfObject), std::move (text), std::move (callback)), asked (chosen)
    {
    }

private:
    void sendSnapshot (bool) override
    {
        constexpr size_t snapshotBars = 500;
        deliverBars (readBars (exchange, asked, snapshotBars, endOfTime));
    }

    // Sends all bars since the last one that the program has. That one is sent again if it has changed.
    void sendChanges() override
    {
        const auto message = readBackToLastSent();
        const auto& bars = message->unadjusted;
        auto firstNew = std::find_if (bars.begin(), bars.end(), [this] (const auto& bar) { return bar.time >= lastSent.time; });
        const bool isUnchanged = firstNew != bars.end() && std::memcmp (&*firstNew, &lastSent, sizeof (lastSent)) == 0;
        if (isUnchanged)
            ++firstNew;
        if (firstNew == bars.end())
            return;
        const auto knownBars = firstNew - bars.begin();
        for (auto* series : { &message->unadjusted, &message->forward, &message->backward })
            series->erase (series->begin(), series->begin() + std::min<ptrdiff_t> (knownBars, std::ssize (*series)));
        deliverBars (message);
    }

    // The newest bars, back to the one that was sent last. Mostly two are enough. If not, more and more are read.
    std::shared_ptr<norvek::KMessage> readBackToLastSent() const
    {
        bool hasEarlier = true;
        auto message = readBars (exchange, asked, 2, endOfTime, &hasEarlier);
        for (size_t count = 8; hasEarlier && ! message->unadjusted.empty() && message->unadjusted.front().time > lastSent.time; count *= 4)
            message = readBars (exchange, asked, count, endOfTime, &hasEarlier);
        return message;
    }

    // A new day can make the bars wrong that the program has. Then the subscription ends, so that it is made anew with all bars.
    // Returns whether the subscription goes on.
    bool beginNewDay() override
    {
        const bool newestBarGetsNewTime = asked.period >= week && asked.period <= quarter;
        const bool needsAllBars = newestBarGetsNewTime || haveAdjustedPricesMoved();
        if (needsAllBars && ! ended.exchange (true))
            send ({}, Status::ended);
        return ! needsAllBars;
    }

    // A dividend or new shares move all earlier prices that are adjusted to the newest price.
    bool haveAdjustedPricesMoved() const
    {
        if (lastSent.time == 0)                          // no bar was sent yet
            return false;
        const auto sameBar = exchange.bars (upperCase (asked.code), asked.period, 1, lastSent.time + 1, market::Adjustment::forward);
        return ! sameBar.empty() && sameBar.back().time == lastSent.time && sameBar.back().open != lastSentAdjusted.open;
    }

    void deliverBars (const std::shared_ptr<norvek::KMessage>& message)
    {
        if (! message->unadjusted.empty())
        {
            lastSent = message->unadjusted.back();
            lastSentAdjusted = message->forward.empty() ? lastSent : message->forward.back();
        }
        send ({ message }, Status::data);
    }

    uint64_t changeCount() const override { return exchange.changeCount (upperCase (asked.code)); }

    const LabelExK asked;
    v1::HisQuote lastSent, lastSentAdjusted;
};

// Answers a single request for the newest `count` bars before a time. The status tells the program whether there are older ones.
static void requestBars (const std::string& call, const LabelExK& label, size_t count, int64_t time, IKStock::Callback callback)
{
    const auto library = Library::running();
    if (! library)
        return;
    const bool wantsAll = count == everyBar;
    library->request (call, { labelText (label), std::to_string (count), std::to_string (time) },
                      [&exchange = library->exchange, label, count, time, wantsAll, callback = std::move (callback)] (const Outcome& outcome)
    {
        if (! callback)
            return;
        if (outcome.kind != Outcome::Kind::normal || ! isKnown (exchange, label))
        {
            // dvexctl can replace an answer by a text. There is none among bars: the answer is empty then, too.
            const bool isEmptied = outcome.kind == Outcome::Kind::empty || outcome.kind == Outcome::Kind::replaced;
            callback ({ std::make_shared<norvek::KMessage> (norvek::KMessage { label }) }, isEmptied ? Status::complete : Status::failed);
            return;
        }
        bool hasEarlier = false;
        const auto message = readBars (exchange, label, wantsAll ? allBars : count, time, &hasEarlier);
        callback ({ message }, hasEarlier && ! wantsAll ? Status::data : Status::complete);
    });
}
}

using KObject = service::Object<IKStock, LabelExK>;

std::shared_ptr<IKStock> IKStock::get (const LabelExK& label)
{
    const auto library = service::Library::running();
    return library && service::isKnown (library->exchange, label) ? std::make_shared<KObject> (KObject { {}, label }) : nullptr;
}

std::string IKStock::addCallback (Callback callback)
{
    const auto& label = static_cast<KObject*> (this)->label;
    return service::addWatch<service::KWatch> (service::kLineKind, service::labelText (label), label, std::move (callback));
}

unsigned IKStock::removeCallback (const std::string& key)
{
    return service::removeWatch (service::kLineKind, service::labelText (static_cast<KObject*> (this)->label), key);
}

void IKStock::GetKline (const LabelExK& label, unsigned count, int64_t time, Callback callback)
{
    constexpr int64_t latestTime = 0x7fffffff;           // and any later time ask for the newest bars
    const auto before = time >= latestTime ? service::endOfTime : time;
    service::requestBars ("IKStock::GetKline", label, std::max (count, 1u), before, std::move (callback));
}

void IKStock::GetAllKline (const LabelExK& label, Callback callback)
{
    service::requestBars ("IKStock::GetAllKline", label, service::everyBar, service::endOfTime, std::move (callback));
}

using Bars = std::vector<v1::HisQuote>;
Bars IKStock::to_none_kline (const norvek::GluedK& k) { return k.message ? k.message->unadjusted : Bars(); }
Bars IKStock::to_former_kline (const norvek::GluedK& k) { return k.message ? k.message->forward : Bars(); }
Bars IKStock::to_latter_kline (const norvek::GluedK& k) { return k.message ? k.message->backward : Bars(); }
LabelExK IKStock::to_khead (const norvek::GluedK& k) { return k.message ? k.message->head : LabelExK(); }
