// dvexctl: what the market and the connection do.
#include <charconv>
#include <span>

#include "market/Buyers.h"
#include "services/Command.h"
#include "services/Pools.h"

namespace service
{
static const json::Value done = json::Object { { "done", true } };

// Counts the subscriptions of the program, by their interface and by the security or the list that they are about.
static json::Object countSubscriptions (Library& library)
{
    std::map<std::string, std::map<std::string, int>> countsByInterface;
    for (const auto& subscription : library.registrations.all())
        if (! subscription->ended)
            ++countsByInterface[subscription->interfaceName][subscription->label];
    json::Object subscriptions;
    for (const auto& [interfaceName, counts] : countsByInterface)
    {
        json::Object countsBySubject;
        for (const auto& [subject, count] : counts)
            countsBySubject.add (subject, count);
        subscriptions.add (interfaceName, countsBySubject);
    }
    return subscriptions;
}

// Tells the time on the exchange, whether it is connected, who is signed in, what the program has subscribed to, and its latest calls.
static json::Value status (Library& library, const Arguments&)
{
    json::Array calls;
    for (const auto& call : library.calls.latest())
        calls.add (json::Object { { "time", market::timeText (call.time) }, { "call", call.name }, { "arguments", json::Array (call.arguments) } });
    return json::Object { { "clock", market::timeText (library.exchange.now()) }, { "connected", library.connection.isConnected() },
                          { "user", library.accounts.presentUserId() }, { "registrations", countSubscriptions (library) }, { "calls", calls } };
}

// Adds which signals a share gave lately, in which pools it is, and who bought it.
static void addSignalsAndBuyers (json::Object& result, Library& library, const std::string& code)
{
    const auto signals = RecentSignals::at (library, timeOfLatestSignals (library))->signalsOf (code);
    std::vector<std::string> pools;
    for (auto* pool : Pool::all())
        if (pool->codes (library).contains (code))
            pools.push_back (pool->name);
    json::Array buyers;
    constexpr std::pair<market::Buyer, const char*> kinds[] {
        { market::Buyer::executives, "executives" }, { market::Buyer::brokers, "seats" }, { market::Buyer::largeInvestors, "main force" } };
    for (const auto& [kind, name] : kinds)
        for (const auto& purchase : library.exchange.buyers().latestPurchases (kind, library.exchange.now()))
            if (purchase.code == code)
                buyers.add (json::Object { { "who", name }, { "day", market::dateText (purchase.day) }, { "money", purchase.money } });
    result.add ("signals", json::Array (signals)).add ("pools", json::Array (pools)).add ("buyers", buyers);
}

static json::Array describeOrders (std::span<const double> prices, std::span<const int64_t> volumes)
{
    json::Array orders;
    for (size_t i = 0; i < prices.size(); ++i)
        orders.add (json::Array (std::vector<double> { prices[i], static_cast<double> (volumes[i]) }));
    return orders;
}

static json::Object describeQuote (const v1::Dyna& quote)
{
    return { { "time", market::timeText (quote.time) }, { "last", quote.last }, { "previousClose", quote.previousClose }, { "open", quote.open },
             { "high", quote.high }, { "low", quote.low }, { "changePercent", quote.changePercent }, { "volume", quote.volume },
             { "amount", quote.amount }, { "turnover", quote.turnover }, { "pe", quote.pe }, { "pb", quote.pb },
             { "limitUp", quote.limitUp }, { "limitDown", quote.limitDown } };
}

static json::Object describeCompany (const v1::Financial& figures)
{
    return { { "basicEps", figures.basicEps }, { "netAssetsPerShare", figures.netAssetsPerShare }, { "roe", figures.roe },
             { "totalShares", figures.totalShares }, { "netMargin", figures.netMargin }, { "profitGrowth", figures.profitGrowth },
             { "incomeGrowth", figures.incomeGrowth }, { "income", figures.MainIncome() } };
}

static json::Object describeFlows (const v1::FundFlow& flows)
{
    return { { "mainNet", flows.mainForceNet }, { "superLarge", flows.superLarge.net() }, { "large", flows.large.net() },
             { "medium", flows.medium.net() }, { "small", flows.small.net() } };
}

// Tells what the simulated exchange knows of a share, a sector or an index at present. Testers see this when they give
// the command "show" to dvexctl.
static json::Value describeSecurity (Library& library, const v1::ObjInfo& security)
{
    const auto& exchange = library.exchange;
    const auto present = exchange.snapshot (security.code);
    json::Array sectors;
    for (const auto* sector : exchange.sectorsOf (security.code))
        sectors.add (json::Object { { "code", sector->code }, { "name", sector->name } });

    // Bids are offers to buy, asks are offers to sell. Flows are purchases less sales, by the size of the orders.
    json::Object result { { "code", security.code }, { "name", security.name }, { "quote", describeQuote (present.quote) },
                          { "bids", describeOrders (present.orders.bid, present.orders.bidVolume) },
                          { "asks", describeOrders (present.orders.ask, present.orders.askVolume) },
                          { "flows", describeFlows (present.flows) }, { "blocks", sectors } };

    // Only a share has a company, and the company may have published nothing yet.
    if (const auto company = exchange.financial (security.code))
        result.add ("figures", describeCompany (*company));

    // A security is a share, an index or a sector. isIndex() is true of indices and of sectors.
    const bool isShare = ! security.isIndex();

    // For a sector or an index, add the shares of which it consists (its members), if they are known. For a share, add
    // its signals and buyers.
    if (const auto* group = exchange.findBlock (security.code))
        result.add ("members", json::Array (group->members));
    else if (isShare)
        addSignalsAndBuyers (result, library, security.code);
    return result;
}

// Shows what the exchange knows of a share, an index or a group of shares.
static json::Value show (Library& library, const Arguments& words)
{
    if (const auto* security = library.exchange.find (words[0]))
        return describeSecurity (library, *security);
    if (const auto* group = library.exchange.findBlock (words[0]))
        return json::Object { { "id", group->id }, { "name", group->name }, { "code", group->code }, { "kind", group->kind },
                              { "count", group->members.size() }, { "members", json::Array (group->members) } };
    throw CommandError ("Nobody knows " + words[0]);
}

// Ends the program's subscriptions to live data as a server does, to test how the program copes. "end all" ends all of
// them, "end IKStock" those of one interface, and "end IKStock SH600000" only those on this subject, here a share.
static json::Value end (Library& library, const Arguments& words)
{
    // `words` are those after "end", at least one. Without a subject, all subjects are meant.
    const auto& wantedInterface = words[0];
    const auto wantedSubject = runtime::joined ({ words.begin() + 1, words.end() }, " ");
    int count = 0;
    for (const auto& registration : library.registrations.all())
    {
        const auto &interfaceName = registration->interfaceName, &subject = registration->label;

        // The beginning suffices: "ztzb" also means "ztzb::list", and "SH600000" also "SH600000 5", a chart of it.
        const bool hasInterface = wantedInterface == "all" || interfaceName == wantedInterface || interfaceName.starts_with (wantedInterface + "::");
        const bool hasSubject = wantedSubject.empty() || subject == wantedSubject || subject.starts_with (wantedSubject + " ");

        // A monitor gets no data: it tells the program whether it is connected.
        const bool isSubscription = interfaceName != "monitor";
        if (hasInterface && hasSubject && isSubscription && ! registration->ended)
        {
            registration->end();
            ++count;
        }
    }
    if (count == 0)
        throw CommandError ("Nothing is subscribed under that name");
    return json::Object { { "ended", count } };
}

static int readNumber (const std::string& text, const std::string& name, int64_t least, int64_t most)
{
    return static_cast<int> (std::clamp (numberFrom (text, name), least, most));
}

// Replaces the next answers to a request, to test how the program copes with late, missing or wrong ones.
static json::Value mock (Library& library, const Arguments& words)
{
    using Kind = runtime::Outcome::Kind;
    constexpr int hour = 3'600'000, mostTimes = 1'000'000;
    const auto& request = words[0];
    runtime::Outcome answer;
    int times = 1;
    for (const auto& [option, value] : options (words, 1))
    {
        if (option == "delay")        answer.delay = readNumber (value, "delay", 0, hour);
        else if (option == "times")   times = readNumber (value, "times", 1, mostTimes);
        else if (option == "fail")    answer.kind = Kind::failed;
        else if (option == "empty")   answer.kind = Kind::empty;
        else if (option == "garbage") answer = { Kind::replaced, "{\"code\":200,\"data\":[{\"\xff\x01", answer.delay };
        else if (option == "json")    answer = { Kind::replaced, value, answer.delay };
        else throw CommandError ("Unknown: " + option);
    }
    library.calls.planOutcome (request, answer, times);
    return done;
}

// Sends a text to the subscribers of a request family: "push calendar <text>". With words in between, only those get it who subscribed with them.
static json::Value push (Library&, const Arguments& words)
{
    const auto& feedName = words.front();
    const auto& text = words.back();
    const Arguments subscribedWith (words.begin() + 1, words.end() - 1);
    const auto feed = std::ranges::find (Feed::all(), feedName, &Feed::name);
    if (feed == Feed::all().end())
        throw CommandError ("There is no family " + feedName);
    if (subscribedWith.empty())
        (*feed)->pushToAllSubscribers (text);
    else
        (*feed)->pushToSubscribers (subscribedWith, text);
    return done;
}

// Makes a trade: "trade SH600000 10.25", perhaps with a volume.
static json::Value trade (Library& library, const Arguments& words)
{
    const auto &code = words[0], &priceText = words[1];
    double price = 0;
    const auto* end = priceText.data() + priceText.size();
    const bool isNumber = std::from_chars (priceText.data(), end, price).ptr == end;
    if (! isNumber || ! (price > 0))
        throw CommandError ("A price, please, not \"" + priceText + "\"");
    constexpr int64_t usualVolume = 100;
    const auto volume = words.size() > 2 ? numberFrom (words[2], "The volume") : usualVolume;
    if (volume <= 0 || ! library.exchange.trade (runtime::upperCase (code), price, volume))
        throw CommandError ("No such trade: unknown code, market closed, or price outside the limits");
    library.registrations.sendChangesNow();
    return done;
}

// Moves the exchange's clock forward: "clock nextday", "clock 2024-05-10" or "clock 2024-05-10 10:30:00". A number after the time is the new speed.
static json::Value clock (Library& library, const Arguments& words)
{
    auto& exchange = library.exchange;
    if (words[0] == "nextday")
        exchange.moveClockToNextDay();
    else
    {
        const bool hasTimeOfDay = words.size() > 1 && words[1].find (':') != std::string::npos;
        const auto time = market::parseTime (hasTimeOfDay ? words[0] + " " + words[1] : words[0]);
        if (time == 0)
            throw CommandError ("A time, please: 2024-05-10 10:30:00");
        if (time < exchange.now())
            throw CommandError ("The clock only goes forward; it is " + market::timeText (exchange.now()));
        std::optional<double> speed;
        constexpr int64_t highestSpeed = 100'000;
        const size_t placeOfSpeed = hasTimeOfDay ? 2 : 1;
        if (words.size() > placeOfSpeed)
            speed = static_cast<double> (std::clamp<int64_t> (numberFrom (words[placeOfSpeed], "The speed"), 0, highestSpeed));
        exchange.moveClock (time, speed);
    }
    library.registrations.sendChangesNow();
    return json::Object { { "clock", market::timeText (exchange.now()) } };
}

static const Command marketCommands[] {
    { "status", "", "clock, connection, user, what is subscribed, and the latest calls", 0, status },
    { "show", "<code or block id>", "quote, orders, flows, figures, blocks, signals and pools of a security; members of a block", 1, show },
    { "drop", "[seconds]", "loses the connection, for a while or until restore", 0, [] (Library& library, const Arguments& words)
      {
          constexpr int day = 86'400;
          library.connection.block (words.empty() ? std::nullopt : std::optional (readNumber (words[0], "The time", 0, day)));
          return done;
      } },
    { "restore", "", "brings the connection back", 0, [] (Library& library, const Arguments&) { library.connection.restore(); return done; } },
    { "end", "<family, interface or all> [arguments]", "ends subscriptions, as a server does", 1, end },
    { "next", "<call or *> [delay=<ms>] [fail | empty | garbage | json=<file>] [times=<n>]", "what happens to the next answer of a call", 2, mock },
    { "push", "<family> [arguments] <json or @file>", "sends a text to a family's subscribers", 2, push },
    { "trade", "<code> <price> [volume]", "a trade at that price", 2, trade },
    { "clock", "nextday | <yyyy-mm-dd hh:mm:ss> [speed]", "moves the exchange's clock forward", 1, clock },
};
}
