// IKStock: K-lines, live and by request.
#include <dvex/objects.h>

#include "services/Watch.h"

struct norvek::KMessage
{
    LabelExK head;                                       // as asked
    bool hasEarlierBars = false;                         // before these
    // The same bars with prices as they were, adjusted to the newest price, and adjusted to the first price.
    std::vector<v1::HisQuote> unadjusted {}, forward {}, backward {};
};

namespace service
{
static const std::string kLineKind = "IKStock";
constexpr int64_t endOfTime = std::numeric_limits<int64_t>::max();
constexpr size_t allBars = 0;                            // in place of a number
enum Period { week = 6, month, quarter };                // the longest periods; lower numbers are a day and its parts

// Reads the newest bars before a time. If a trade changes today's bars meanwhile, all are read again.
static std::shared_ptr<norvek::KMessage> readBars (const market::Exchange& exchange, const LabelExK& label, size_t count, int64_t before)
{
    constexpr int mostAttempts = 3;
    const auto code = upperCase (label.code);
    const auto mostBars = count == allBars ? std::numeric_limits<int32_t>::max() : count;
    const bool includesToday = before == endOfTime;
    const auto message = std::make_shared<norvek::KMessage> (norvek::KMessage { label });
    for (int attempt = 0; attempt < mostAttempts; ++attempt)
    {
        const auto changesBefore = exchange.changeCount (code);
        message->unadjusted = exchange.bars (code, label.period, mostBars, before, market::Adjustment::none, &message->hasEarlierBars);
        message->forward    = exchange.bars (code, label.period, mostBars, before, market::Adjustment::forward);
        message->backward   = exchange.bars (code, label.period, mostBars, before, market::Adjustment::backward);
        if (! includesToday || exchange.changeCount (code) == changesBefore)
            break;
    }
    return message;
}

static void removeBarsBefore (int64_t time, norvek::KMessage& message)
{
    for (auto* bars : { &message.unadjusted, &message.forward, &message.backward })
        std::erase_if (*bars, [time] (const v1::HisQuote& bar) { return bar.time < time; });
}

static bool isKnown (const market::Exchange& exchange, const LabelExK& label)
{
    return label.period >= 0 && label.period <= quarter && exchange.find (label.code) != nullptr;
}

static bool isAnswerEmpty (const Outcome& outcome) { return outcome.kind == Outcome::Kind::empty || outcome.kind == Outcome::Kind::replaced; }

static norvek::GluedK emptyMessage (const LabelExK& label) { return { std::make_shared<norvek::KMessage> (norvek::KMessage { label }) }; }

static std::string labelText (const LabelExK& label) { return label.code + " " + std::to_string (label.period); }

// A live subscription to the K-lines of one security and period.
class KWatch : public Watch<norvek::GluedK>
{
public:
    KWatch (Library& owner, std::string kindOfObject, std::string text, const LabelExK& chosen, IKStock::Callback callback)
        : Watch (owner, std::move (kindOfObject), std::move (text), std::move (callback)), asked (chosen) {}

private:
    void sendSnapshot (bool) override
    {
        constexpr size_t snapshotBars = 500;
        deliverBars (readBars (exchange, asked, snapshotBars, endOfTime));
    }

    // Sends the bars that are new or have changed.
    void sendChanges() override
    {
        const auto message = readBackToLastSent();
        const auto firstToSend = firstUnsent (message->unadjusted, lastSent);
        if (firstToSend == message->unadjusted.end())
            return;
        removeBarsBefore (firstToSend->time, *message);
        deliverBars (message);
    }

    // Reads the newest bars, back to the last one that was sent.
    std::shared_ptr<norvek::KMessage> readBackToLastSent() const
    {
        for (size_t count = 2;; count *= 4)
        {
            const auto message = readBars (exchange, asked, count, endOfTime);
            const bool isFarEnough = ! message->hasEarlierBars || message->unadjusted.front().time <= lastSent.time;
            if (isFarEnough)
                return message;
        }
    }

    // Sends the first bars of a new day, or ends the subscription if the chart has to load all bars again.
    void sendNewDay() override
    {
        if (! haveSentBarsChanged())
            return sendChanges();
        const bool hadEnded = ended.exchange (true);
        if (! hadEnded)
            send ({}, Status::ended);
    }

    // Whether a new day has changed bars that were sent. The bar of a week, a month or a quarter always gets the date of its latest day.
    bool haveSentBarsChanged() const { return asked.period >= week || hasDividendChangedPrices(); }

    // Whether a dividend has changed the adjusted prices of the last bar that was sent.
    bool hasDividendChangedPrices() const
    {
        const bool wasAnyBarSent = lastSent.time != 0;
        if (! wasAnyBarSent)
            return false;
        const auto bars = exchange.bars (upperCase (asked.code), asked.period, 1, lastSent.time + 1, market::Adjustment::forward);
        return ! bars.empty() && bars.back().time == lastSent.time && bars.back().open != lastSentAdjusted.open;
    }

    // Sends bars to the chart, and remembers the last one.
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
    v1::HisQuote lastSent, lastSentAdjusted;             // the same bar, unadjusted and adjusted to the newest price
};

// Gives the callback the newest bars before a time, and tells it whether there are older ones.
static void requestBars (const std::string& call, const LabelExK& label, size_t count, int64_t time, IKStock::Callback callback)
{
    const auto library = Library::running();
    if (! library)
        return;
    library->request (call, { labelText (label), std::to_string (count), std::to_string (time) },
                      [&exchange = library->exchange, label, count, time, callback = std::move (callback)] (const Outcome& outcome)
    {
        if (! callback)
            return;
        constexpr auto earlierBarsExist = Status::data, noEarlierBars = Status::complete;
        if (isAnswerEmpty (outcome))
            return callback (emptyMessage (label), noEarlierBars);
        if (outcome.kind == Outcome::Kind::failed || ! isKnown (exchange, label))
            return callback (emptyMessage (label), Status::failed);
        const auto message = readBars (exchange, label, count, time);
        callback ({ message }, message->hasEarlierBars ? earlierBarsExist : noEarlierBars);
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

// Gives the callback the newest bars before a time. The latest time of 32 bits, or a later one, stands for the newest bars of all.
void IKStock::GetKline (const LabelExK& label, unsigned count, int64_t time, Callback callback)
{
    const auto before = time < std::numeric_limits<int32_t>::max() ? time : service::endOfTime;
    service::requestBars ("IKStock::GetKline", label, std::max (count, 1u), before, std::move (callback));
}

void IKStock::GetAllKline (const LabelExK& label, Callback callback)
{
    service::requestBars ("IKStock::GetAllKline", label, service::allBars, service::endOfTime, std::move (callback));
}

using Bars = std::vector<v1::HisQuote>;
Bars IKStock::to_none_kline (const norvek::GluedK& k) { return k.message ? k.message->unadjusted : Bars(); }
Bars IKStock::to_former_kline (const norvek::GluedK& k) { return k.message ? k.message->forward : Bars(); }
Bars IKStock::to_latter_kline (const norvek::GluedK& k) { return k.message ? k.message->backward : Bars(); }
LabelExK IKStock::to_khead (const norvek::GluedK& k) { return k.message ? k.message->head : LabelExK(); }
