// IMinStock: minutes of today, live, and of past days.
#include <dvex/objects.h>

#include <cstring>

#include "services/Watch.h"

struct norvek::MinuteMessage { market::MinuteDay day; };

namespace service
{
static const std::string minuteKind = "IMinStock";

// The minutes of a day as they are sent, under the code as the program wrote it.
static norvek::GluedMinChart minuteMessage (market::MinuteDay day, const std::string& asked)
{
    const bool hasData = ! day.head.code.empty();
    if (hasData)
        day.head.code = asked;
    return { std::make_shared<norvek::MinuteMessage> (norvek::MinuteMessage { std::move (day) }) };
}

// A live subscription to today's minutes of one security.
class MinuteWatch : public Watch<norvek::GluedMinChart>
{
public:
    using Watch::Watch;

private:
    static constexpr int64_t today = 0;

    void sendSnapshot (bool) override { deliverMinutes (exchange.minutes (code, today)); }

    // Sends all minutes since the last one that the program has. That one is sent again if it has changed.
    void sendChanges() override
    {
        auto day = exchange.minutes (code, today);
        auto& minutes = day.minutes;
        auto firstNew = std::lower_bound (minutes.begin(), minutes.end(), lastSent.time,
                                       [] (const auto& minute, int64_t time) { return minute.time < time; });
        const bool isUnchanged = firstNew != minutes.end() && std::memcmp (&*firstNew, &lastSent, sizeof (lastSent)) == 0;
        if (isUnchanged)
            ++firstNew;
        minutes.erase (minutes.begin(), firstNew);
        if (! minutes.empty())
            deliverMinutes (std::move (day));
    }

    // Sends the new day, which has no minutes yet. Returns false, as there are no changes to send besides.
    bool beginNewDay() override
    {
        constexpr bool hasOlderState = true;
        sendSnapshot (hasOlderState);
        return false;
    }

    void deliverMinutes (market::MinuteDay day)
    {
        lastSent = day.minutes.empty() ? v1::HisQuote() : day.minutes.back();
        if (day.minutes.empty())                         // before the first trade, the program gets the date and the previous close
            day.head = { code, exchange.currentDay(), exchange.snapshot (code).quote.previousClose };
        send (minuteMessage (std::move (day), label), Status::data);
    }

    uint64_t changeCount() const override { return exchange.changeCount (code); }

    v1::HisQuote lastSent;
};
}

using MinuteObject = service::Object<IMinStock, std::string>;

std::shared_ptr<IMinStock> IMinStock::get (const std::string& code) { return service::findObject<IMinStock> (code); }

std::string IMinStock::addCallback (Callback callback)
{
    return service::addWatch<service::MinuteWatch> (service::minuteKind, static_cast<MinuteObject*> (this)->label, std::move (callback));
}

unsigned IMinStock::removeCallback (const std::string& key)
{
    return service::removeWatch (service::minuteKind, static_cast<MinuteObject*> (this)->label, key);
}

// The minutes of a past day.
void IMinStock::getHisMin (const std::string& code, const std::string& yyyymmdd, Callback callback)
{
    const auto library = service::Library::running();
    if (! library)
        return;
    library->request ("IMinStock::getHisMin", { code, yyyymmdd },
                      [&exchange = library->exchange, code, yyyymmdd, callback = std::move (callback)] (const service::Outcome& outcome)
    {
        const auto time = market::parseTime (yyyymmdd);
        const bool isDate = time != 0;
        const bool hasMinutes = outcome.kind == service::Outcome::Kind::normal && isDate && exchange.find (code) != nullptr;
        const auto day = hasMinutes ? exchange.minutes (service::upperCase (code), market::beijingMidnight (time)) : market::MinuteDay();
        const auto status = outcome.kind == service::Outcome::Kind::failed ? service::Status::failed : service::Status::data;
        if (callback)
            callback (service::minuteMessage (day, code), status);
    });
}

// The days of which a security has minutes, written as 20240510.
void IMinStock::tradeCalendar (const std::string& code, std::function<void (const std::string&, const std::vector<std::string>&)> callback)
{
    const auto library = service::Library::running();
    if (! library)
        return;
    library->request ("IMinStock::tradeCalendar", { code },
                      [&exchange = library->exchange, code, callback = std::move (callback)] (const service::Outcome& outcome)
    {
        std::vector<std::string> days;
        if (outcome.kind == service::Outcome::Kind::normal && exchange.find (code) != nullptr)
            for (const auto day : exchange.minuteDays (service::upperCase (code)))
            {
                auto text = market::dateText (day);
                std::erase (text, '-');
                days.push_back (std::move (text));
            }
        if (callback)
            callback (code, days);
    });
}

v1::MinHead IMinStock::to_minhead (const norvek::GluedMinChart& chart) { return chart.message ? chart.message->day.head : v1::MinHead(); }
std::vector<v1::HisQuote> IMinStock::to_min (const norvek::GluedMinChart& chart)
{
    return chart.message ? chart.message->day.minutes : std::vector<v1::HisQuote>();
}
