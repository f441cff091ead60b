// IMinStock: minutes of today, live, and of past days.
#include <dvex/objects.h>

#include "services/Watch.h"

struct norvek::MinuteMessage { market::MinuteDay day; };

namespace service
{
static const std::string minuteInterface = "IMinStock";

// Packs the prices of a security in each minute of a day into a message for its chart. The program gets the code of the
// security back as it wrote it, while the exchange writes all codes in capitals.
static norvek::GluedMinChart minuteMessage (market::MinuteDay day, const std::string& askedCode)
{
    // An empty code tells the program that there are no data of this day, so it stays empty.
    const bool hasData = ! day.head.code.empty();
    if (hasData)
        day.head.code = askedCode;
    return { std::make_shared<norvek::MinuteMessage> (std::move (day)) };
}

// A live subscription to today's minutes of one security.
class MinuteWatch : public Watch<norvek::GluedMinChart>
{
public:
    using Watch::Watch;

private:
    static constexpr int64_t today = 0;

    void sendSnapshot (bool) override { deliverMinutes (exchange.minutes (code, today)); }

    // The program draws today's prices of a share minute by minute. This sends it the new minutes. The last one that it
    // got may not have been over then, and is sent again if it has changed.
    void sendChanges() override
    {
        auto day = exchange.minutes (code, today);

        // Removes what the program has already.
        day.minutes.erase (day.minutes.cbegin(), firstNewOrChanged (day.minutes, lastSent));
        if (! day.minutes.empty())
            deliverMinutes (std::move (day));
    }

    void sendNewDay() override { deliverMinutes (exchange.minutes (code, today)); }

    // Sends the prices of a security in each minute of today to its chart. The last minute is remembered, as later
    // messages only have the minutes that are new or have changed since.
    void deliverMinutes (market::MinuteDay day)
    {
        // Before the first trade, the chart only gets the date, and the last price of the day before.
        if (day.minutes.empty())
            day.head = { .code = code, .time = exchange.currentDay(), .previousClose = exchange.snapshot (code).quote.previousClose };
        lastSent = day.minutes.empty() ? v1::HisQuote() : day.minutes.back();
        send (minuteMessage (std::move (day), label), Status::data);
    }

    v1::HisQuote lastSent;
};
}

std::shared_ptr<IMinStock> IMinStock::get (const std::string& code) { return service::makeObject<IMinStock> (code); }

std::string IMinStock::addCallback (Callback callback)
{
    return service::addWatch<service::MinuteWatch> (service::minuteInterface, service::labelOf (*this), std::move (callback));
}

unsigned IMinStock::removeCallback (const std::string& key)
{
    return service::removeWatch (service::minuteInterface, service::labelOf (*this), key);
}

// Asks the simulated server for the prices of a security in each minute of a past day. The callback gets them later, or
// an empty message if there are none.
void IMinStock::getHisMin (const std::string& code, const std::string& yyyymmdd, Callback callback)
{
    const auto library = service::Library::running();
    if (! library)
        return;

    // The library calls this after a while, when the simulated server answers.
    auto giveMinutes = [&exchange = library->exchange, code, yyyymmdd, callback = std::move (callback)] (const service::Outcome& outcome)
    {
        const auto time = market::parseTime (yyyymmdd);
        const bool isDate = time != 0;

        // `day` stays empty if the text is no date, if the request has failed, or if a test wants an empty answer.
        market::MinuteDay day;
        if (isDate && outcome.kind == service::Outcome::Kind::normal)
            day = exchange.minutes (code, market::beijingMidnight (time));

        // The request fails if the connection is lost, or if a test wants a failure.
        const bool hasFailed = outcome.kind == service::Outcome::Kind::failed;
        if (callback)
            callback (service::minuteMessage (day, code), hasFailed ? service::Status::failed : service::Status::data);
    };
    library->request ("IMinStock::getHisMin", service::ForLog { code, yyyymmdd }, std::move (giveMinutes));
}

// Asks the simulated server for which days it has the prices of a security in each minute. The callback gets these days
// later, written as 20240510.
void IMinStock::tradeCalendar (const std::string& code, std::function<void (const std::string&, const std::vector<std::string>&)> callback)
{
    const auto library = service::Library::running();
    if (! library)
        return;
    const auto answer = [&exchange = library->exchange, code, callback = std::move (callback)] (const service::Outcome& outcome)
    {
        // The list stays empty if the connection is lost, or if a test wants a failure or an empty answer.
        std::vector<std::string> days;
        if (outcome.kind == service::Outcome::Kind::normal && exchange.find (code) != nullptr)
            for (const auto day : exchange.minuteDays (code))
                days.push_back (market::compactDateText (day));
        if (callback)
            callback (code, days);
    };
    library->request ("IMinStock::tradeCalendar", service::ForLog { code }, answer);
}

v1::MinHead IMinStock::to_minhead (const norvek::GluedMinChart& chart) { return chart.message ? chart.message->day.head : v1::MinHead(); }
using Bars = std::vector<v1::HisQuote>;
Bars IMinStock::to_min (const norvek::GluedMinChart& chart) { return chart.message ? chart.message->day.minutes : Bars(); }
