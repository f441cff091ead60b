// IKStock: K-lines, live and by request.
#include <dvex/objects.h>

#include <cstring>

#include "services/Watch.h"

struct norvek::KMessage
{
    LabelExK head;                                       // as asked
    std::vector<v1::HisQuote> none {}, forward {}, backward {};
};

namespace service
{
static const std::string kLineKind = "IKStock";
constexpr int64_t endOfTime = std::numeric_limits<int64_t>::max();
constexpr size_t allBars = std::numeric_limits<int32_t>::max();
enum Period { week = 6, quarter = 8 };

// The three series are computed one after the other: once more when a trade came between them.
static std::shared_ptr<norvek::KMessage> readBars (const market::Exchange& exchange, const LabelExK& label, size_t count,
                                                   int64_t before, bool* hasEarlier = nullptr)
{
    const auto code = upperCase (label.code);
    auto message = std::make_shared<norvek::KMessage> (norvek::KMessage { label });
    for (int attempt = 0; attempt < 3; ++attempt)
    {
        const auto state = exchange.changeCount (code);
        message->none     = exchange.bars (code, label.period, count, before, market::Adjustment::none, hasEarlier);
        message->forward  = exchange.bars (code, label.period, count, before, market::Adjustment::forward);
        message->backward = exchange.bars (code, label.period, count, before, market::Adjustment::backward);
        if (before != endOfTime || state == exchange.changeCount (code))
            break;
    }
    return message;
}

static bool isKnown (const market::Exchange& exchange, const LabelExK& label)
{
    return label.period >= 0 && label.period <= quarter && exchange.find (label.code) != nullptr;
}

static std::string labelText (const LabelExK& label) { return label.code + " " + std::to_string (label.period); }

class KWatch : public Watch<norvek::GluedK>
{
public:
    KWatch (Library& owner, std::string kindOfObject, std::string text, const LabelExK& chosen, IKStock::Callback callback)
        : Watch (owner, std::move (kindOfObject), std::move (text), std::move (callback)), asked (chosen)
    {
    }

private:
    void snapshot (bool) override
    {
        constexpr size_t snapshotBars = 500;
        deliverBars (readBars (exchange, asked, snapshotBars, endOfTime));
    }

    void changes() override
    {
        // Mostly two bars reach back to the one that was sent last.
        bool hasEarlier = true;
        auto message = readBars (exchange, asked, 2, endOfTime, &hasEarlier);
        for (size_t count = 8; hasEarlier && ! message->none.empty() && message->none.front().time > lastRaw.time; count *= 4)
            message = readBars (exchange, asked, count, endOfTime, &hasEarlier);

        const auto& bars = message->none;
        auto first = std::find_if (bars.begin(), bars.end(), [this] (const auto& bar) { return bar.time >= lastRaw.time; });
        if (first != bars.end() && std::memcmp (&*first, &lastRaw, sizeof (lastRaw)) == 0)       // it hasn't changed since
            ++first;
        if (first == bars.end())
            return;
        const auto known = first - bars.begin();
        for (auto* series : { &message->none, &message->forward, &message->backward })
            series->erase (series->begin(), series->begin() + std::min<ptrdiff_t> (known, std::ssize (*series)));
        deliverBars (message);
    }

    // The last bar of a long period gets a new time, and an ex-rights day moves all forward-adjusted prices:
    // both need a new snapshot.
    bool dayChanged() override
    {
        bool stale = asked.period >= week && asked.period <= quarter;
        if (! stale && lastRaw.time != 0)
        {
            const auto same = exchange.bars (upperCase (asked.code), asked.period, 1, lastRaw.time + 1, market::Adjustment::forward);
            stale = ! same.empty() && same.back().time == lastRaw.time && same.back().open != lastForward.open;
        }
        if (stale && ! ended.exchange (true))
            send ({}, Status::ended);
        return ! stale;
    }

    void deliverBars (const std::shared_ptr<norvek::KMessage>& message)
    {
        if (! message->none.empty())
        {
            lastRaw = message->none.back();
            lastForward = message->forward.empty() ? lastRaw : message->forward.back();
        }
        send ({ message }, Status::data);
    }

    uint64_t changeCount() const override { return exchange.changeCount (upperCase (asked.code)); }

    const LabelExK asked;
    v1::HisQuote lastRaw, lastForward;
};

static void requestBars (const std::string& call, const LabelExK& label, size_t count, int64_t time, IKStock::Callback callback)
{
    const auto library = Library::running();
    if (! library)
        return;
    const bool all = count == 0;
    library->request (call, { labelText (label), std::to_string (count), std::to_string (time) },
                      [&exchange = library->exchange, label, count, time, all, callback = std::move (callback)] (const Outcome& outcome)
    {
        if (! callback)
            return;
        if (outcome.kind != Outcome::Kind::normal || ! isKnown (exchange, label))
        {
            const bool isEmptied = outcome.kind == Outcome::Kind::empty || outcome.kind == Outcome::Kind::replaced;
            callback ({ std::make_shared<norvek::KMessage> (norvek::KMessage { label }) }, isEmptied ? Status::complete : Status::failed);
            return;
        }
        bool hasEarlier = false;
        const auto message = readBars (exchange, label, all ? allBars : count, time, &hasEarlier);
        callback ({ message }, hasEarlier && ! all ? Status::data : Status::complete);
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
    constexpr int64_t newest = 0x7fffffff;
    service::requestBars ("IKStock::GetKline", label, std::max (count, 1u), time >= newest ? service::endOfTime : time, std::move (callback));
}

void IKStock::GetAllKline (const LabelExK& label, Callback callback)
{
    service::requestBars ("IKStock::GetAllKline", label, 0, service::endOfTime, std::move (callback));
}

using Bars = std::vector<v1::HisQuote>;
Bars IKStock::to_none_kline (const norvek::GluedK& k) { return k.message ? k.message->none : Bars(); }
Bars IKStock::to_former_kline (const norvek::GluedK& k) { return k.message ? k.message->forward : Bars(); }
Bars IKStock::to_latter_kline (const norvek::GluedK& k) { return k.message ? k.message->backward : Bars(); }
LabelExK IKStock::to_khead (const norvek::GluedK& k) { return k.message ? k.message->head : LabelExK(); }
