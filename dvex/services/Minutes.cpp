// IMinStock: minutes of today, live, and of past days.
#include <dvex/objects.h>

#include "services/Watch.h"

struct norvek::MinuteMessage { market::MinuteDay day; };

namespace service
{
static const std::string minuteInterface = "IMinStock";

// Packs the minutes of a day, with the code of the security as it was written in the request. If there are no data, the code stays empty.
static norvek::GluedMinChart minuteMessage (market::MinuteDay day, const std::string& askedCode)
{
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

    // Sends the new minutes, and the last one that was sent if it has changed since.
    void sendChanges() override
    {
        auto day = exchange.minutes (code, today);
        day.minutes.erase (day.minutes.cbegin(), firstNewOrChanged (day.minutes, lastSent));
        if (! day.minutes.empty())
            deliverMinutes (std::move (day));
    }

    void sendNewDay() override { deliverMinutes (exchange.minutes (code, today)); }

    // Sends minutes of today. Before the first trade, there are only the date and the close of the day before.
    void deliverMinutes (market::MinuteDay day)
    {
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
