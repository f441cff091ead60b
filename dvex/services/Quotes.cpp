// IFullQuoteStock: quote, money flows and order book of one security, index or sector block.
#include <dvex/objects.h>

#include "services/Watch.h"

struct norvek::QuoteMessage { market::Snapshot snapshot; };

namespace service
{
static const std::string quoteInterface = "IFullQuoteStock";

class QuoteWatch : public Watch<norvek::GluedQuote>
{
public:
    using Watch::Watch;

private:
    // A quote is always sent as a whole. So the first message is the same as each change.
    void sendSnapshot (bool) override { sendChanges(); }
    void sendChanges() override
    {
        send ({ std::make_shared<norvek::QuoteMessage> (norvek::QuoteMessage { exchange.snapshot (label) }) }, Status::data);
    }
};
}

using QuoteObject = service::Object<IFullQuoteStock, std::string>;

// Makes the object through which the program subscribes to the live quote of a security, such as a share: its price and
// its trade. Null: there is no security with this code, or the simulated exchange (the library) isn't running.
std::shared_ptr<IFullQuoteStock> IFullQuoteStock::get (const std::string& code)
{
    const auto library = service::Library::running();
    const auto* security = library ? library->exchange.find (code) : nullptr;
    if (security == nullptr)
        return nullptr;

    // The interface itself has no data, hence the `{}`. QuoteObject is derived from it, and keeps the code as its `label`.
    return std::make_shared<QuoteObject> (QuoteObject { {}, security->code });
}

// Sends the quote to `callback` now and after each change. The result is the key that removes the callback again.
std::string IFullQuoteStock::addCallback (Callback callback)
{
    return service::addWatch<service::QuoteWatch> (service::quoteInterface, static_cast<QuoteObject*> (this)->label, std::move (callback));
}

unsigned IFullQuoteStock::removeCallback (const std::string& key)
{
    return service::removeWatch (service::quoteInterface, static_cast<QuoteObject*> (this)->label, key);
}

// What a live quote tells of a security. After a failed subscription it has no message: then all of this is empty.
static const market::Snapshot& snapshotIn (const norvek::GluedQuote& quote)
{
    static const market::Snapshot empty;
    return quote.message ? quote.message->snapshot : empty;
}

v1::Dyna      IFullQuoteStock::to_dyna (const norvek::GluedQuote& quote) { return snapshotIn (quote).quote; }
v1::FundFlow  IFullQuoteStock::to_fundflow (const norvek::GluedQuote& quote) { return snapshotIn (quote).flows; }
v1::FiveOrder IFullQuoteStock::to_fiveorder (const norvek::GluedQuote& quote) { return snapshotIn (quote).orders; }

// Whether lists should empty their figures of the day before, because a new day has begun and nothing was traded yet.
bool IFullQuoteStock::is_time2clear (const norvek::GluedQuote& quote) { return snapshotIn (quote).isBeforeAuction; }
