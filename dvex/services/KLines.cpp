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
static const std::string kLineInterface = "IKStock";
constexpr int64_t endOfTime = std::numeric_limits<int64_t>::max();
constexpr size_t allBars = 0;                            // in place of a number
enum Period { week = 6, month, quarter };                // the longest periods; lower numbers are a day and its parts

// Reads the newest bars before a time.
static std::shared_ptr<norvek::KMessage> readBars (const market::Exchange& exchange, const LabelExK& label, size_t count, int64_t before)
{
    const auto code = upperCase (label.code);
    const auto mostBars = count == allBars ? std::numeric_limits<int32_t>::max() : count;
    const auto message = std::make_shared<norvek::KMessage> (label);
    message->unadjusted = exchange.bars (code, label.period, mostBars, before, market::Adjustment::none, &message->hasEarlierBars);
    message->forward    = exchange.bars (code, label.period, mostBars, before, market::Adjustment::forward);
    message->backward   = exchange.bars (code, label.period, mostBars, before, market::Adjustment::backward);
    return message;
}

// Reads the newest bars. If a trade changes them meanwhile, they are read again, but three times at most.
static std::shared_ptr<norvek::KMessage> readNewestBars (const market::Exchange& exchange, const LabelExK& label, size_t count)
{
    constexpr int mostAttempts = 3;
    const auto code = upperCase (label.code);
    for (int attempt = 1;; ++attempt)
    {
        const auto changesBefore = exchange.changeCount (code);
        const auto message = readBars (exchange, label, count, endOfTime);
        if (exchange.changeCount (code) == changesBefore || attempt == mostAttempts)
            return message;
    }
}

// Whether the bars begin at this time or before it, or there are no earlier ones.
static bool reachesBackTo (int64_t time, const norvek::KMessage& bars) { return ! bars.hasEarlierBars || bars.unadjusted.front().time <= time; }

static void removeBarsBefore (int64_t time, norvek::KMessage& message)
{
    for (auto* bars : { &message.unadjusted, &message.forward, &message.backward })
        std::erase_if (*bars, [time] (const v1::HisQuote& bar) { return bar.time < time; });
}

static bool isKnown (const market::Exchange& exchange, const LabelExK& label)
{
    return label.period >= 0 && label.period <= quarter && exchange.find (label.code) != nullptr;
}

static norvek::GluedK emptyMessage (const LabelExK& label) { return { std::make_shared<norvek::KMessage> (label) }; }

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
        deliverBars (readNewestBars (exchange, asked, snapshotBars));
    }

    // Sends a chart the bars that are new or have changed since the last message. A bar shows the prices of a period,
    // such as a minute or a day. Each trade can change the bar of the running period.
    void sendChanges() override
    {
        const auto message = readLastSentBarAndNewer();

        // Finds the first bar to send. `unadjusted` has the prices that were really paid, not adjusted for dividends.
        const auto firstToSend = firstNewOrChanged (message->unadjusted, lastSent);
        if (firstToSend == message->unadjusted.end())
            return;
        removeBarsBefore (firstToSend->time, *message);
        deliverBars (message);
    }

    // Reads the last bar that was sent to the chart, as it may have changed, and all newer bars. The number of newer
    // bars isn't known, so more and more bars are read until the last sent one is among them.
    std::shared_ptr<norvek::KMessage> readLastSentBarAndNewer() const
    {
        for (size_t count = 2;; count *= 4)
        {
            const auto message = readNewestBars (exchange, asked, count);
            if (reachesBackTo (lastSent.time, *message))
                return message;
        }
    }

    // Sends the first bars of a new day, or ends the subscription if the chart has to load all bars again.
    void sendNewDay() override
    {
        if (mustChartLoadAgain())
            endSubscription();
        else
            sendChanges();
    }

    void endSubscription() { if (! ended.exchange (true)) send ({}, Status::ended); }

    // Whether the chart has to load all bars again. On each new day, the bar of a week, a month or a quarter gets another date.
    bool mustChartLoadAgain() const { return asked.period >= week || hasDividendChangedPrices(); }

    // When a company pays a dividend, its share price drops by as much. To hide this drop, charts can show all earlier
    // prices lowered, too (`forward` adjustment). Tells whether a new dividend has changed the prices in the chart.
    bool hasDividendChangedPrices() const
    {
        const bool hasSentAnyBar = lastSent.time != 0;
        if (! hasSentAnyBar)
            return false;

        // A bar has the prices of a period, such as a day. Read the bar that was sent last (`lastSent`) once more.
        constexpr size_t oneBar = 1;
        const auto end = lastSent.time + 1;
        const auto barNow = exchange.bars (upperCase (asked.code), asked.period, oneBar, end, market::Adjustment::forward);
        const bool isSameBar = ! barNow.empty() && barNow.back().time == lastSent.time;

        // Only a dividend can change the opening price of a bar. The other prices also change while trade goes on.
        return isSameBar && barNow.back().open != loweredOpenOfLastSent;
    }

    // Sends bars to the chart of a security. A bar has the prices of a period, such as a day. The last bar is
    // remembered as `lastSent`, as later messages only have the bars that are new or have changed since.
    void deliverBars (const std::shared_ptr<norvek::KMessage>& message)
    {
        if (! message->unadjusted.empty())
        {
            // `unadjusted` has the prices that were really paid. In `forward`, they are lowered by all later dividends.
            lastSent = message->unadjusted.back();

            // hasDividendChangedPrices() finds a new dividend by this opening price, which falls with each dividend.
            loweredOpenOfLastSent = message->forward.empty() ? lastSent.open : message->forward.back().open;
        }
        send ({ message }, Status::data);
    }

    uint64_t changeCount() const override { return exchange.changeCount (upperCase (asked.code)); }

    const LabelExK asked;

    // The last bar that the chart has got, with the prices that were really paid.
    v1::HisQuote lastSent;

    // The opening price of this bar, lowered by all dividends up to the moment when the bar was sent.
    double loweredOpenOfLastSent = 0;
};

// Gives a chart the newest bars before a time. A bar shows the prices of a minute, a day or another period: the `label`
// names this period and the security. The status `complete` tells the chart that there are no earlier bars.
static void giveBars (const market::Exchange& exchange, const LabelExK& label, size_t count, int64_t before, const IKStock::Callback& callback)
{
    if (! isKnown (exchange, label))
        return callback (emptyMessage (label), Status::failed);

    // `endOfTime` asks for the newest bars of all. A trade may change the newest bars while they are read:
    // readNewestBars() then reads them again. For earlier bars, readBars() is enough.
    const bool wantsNewest = before == endOfTime;
    const auto message = wantsNewest ? readNewestBars (exchange, label, count) : readBars (exchange, label, count, before);
    callback ({ message }, message->hasEarlierBars ? Status::data : Status::complete);
}

// Asks the simulated server for the newest bars before a time, which a chart wants to show. A bar has the prices of a
// minute, a day or another period. The callback gets the answer later.
static void requestBars (const std::string& callName, const LabelExK& label, size_t count, int64_t before, const IKStock::Callback& callback)
{
    const auto library = Library::running();
    if (! library)
        return;

    // When the library ends, it drops the answers that are still to come. So the exchange exists whenever this runs.
    const auto answer = [=, &exchange = library->exchange] (const Outcome& outcome)
    {
        if (! callback)
            return;
        if (outcome.kind == Outcome::Kind::normal)
            return giveBars (exchange, label, count, before, callback);

        // The request fails if the connection is lost, or if a test wants a failure.
        if (outcome.kind == Outcome::Kind::failed)
            return callback (emptyMessage (label), Status::failed);

        // A test wants an answer without bars. `complete` tells the chart that there are no earlier bars, either.
        callback (emptyMessage (label), Status::complete);
    };
    library->request (callName, ForLog { labelText (label), std::to_string (count), std::to_string (before) }, answer);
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
    return service::addWatch<service::KWatch> (service::kLineInterface, service::labelText (label), label, std::move (callback));
}

unsigned IKStock::removeCallback (const std::string& key)
{
    return service::removeWatch (service::kLineInterface, service::labelText (static_cast<KObject*> (this)->label), key);
}

// Gives the callback the newest bars before a time. The latest time of 32 bits, or a later one, stands for the newest bars of all.
void IKStock::GetKline (const LabelExK& label, unsigned count, int64_t time, Callback callback)
{
    const auto before = time < std::numeric_limits<int32_t>::max() ? time : service::endOfTime;
    service::requestBars ("IKStock::GetKline", label, std::max (count, 1u), before, callback);
}

void IKStock::GetAllKline (const LabelExK& label, Callback callback)
{
    service::requestBars ("IKStock::GetAllKline", label, service::allBars, service::endOfTime, callback);
}

using Bars = std::vector<v1::HisQuote>;
Bars IKStock::to_none_kline (const norvek::GluedK& k) { return k.message ? k.message->unadjusted : Bars(); }
Bars IKStock::to_former_kline (const norvek::GluedK& k) { return k.message ? k.message->forward : Bars(); }
Bars IKStock::to_latter_kline (const norvek::GluedK& k) { return k.message ? k.message->backward : Bars(); }
LabelExK IKStock::to_khead (const norvek::GluedK& k) { return k.message ? k.message->head : LabelExK(); }
