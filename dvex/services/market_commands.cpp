// dvexctl: what the market and the connection do.
#include <charconv>

#include "market/Buyers.h"
#include "services/Command.h"
#include "services/Pools.h"

namespace service
{
static const json::Value done = json::Object { { "done", true } };

// Clock, connection and user, how many subscriptions there are of each kind, and the latest calls.
static json::Value status (Library& library, const Arguments&)
{
    std::map<std::string, std::map<std::string, int>> counts;
    for (const auto& registration : library.registrations.all())
        if (! registration->ended)
            ++counts[registration->kind][registration->label];
    json::Object registrations;
    for (const auto& [kind, labels] : counts)
    {
        json::Object byLabel;
        for (const auto& [label, count] : labels)
            byLabel.add (label, count);
        registrations.add (kind, byLabel);
    }

    json::Array calls;
    for (const auto& call : library.calls.latest())
        calls.add (json::Object { { "time", market::timeText (call.time) }, { "call", call.name }, { "arguments", json::Array (call.arguments) } });

    return json::Object { { "clock", market::timeText (library.exchange.now()) },
                          { "connected", library.connection.isConnected() },
                          { "user", library.accounts.presentUserId() },
                          { "registrations", registrations },
                          { "calls", calls } };
}

static json::Value showBlock (const v1::stBlock& block)
{
    return json::Object { { "id", block.id }, { "name", block.name }, { "code", block.code }, { "kind", block.kind },
                          { "count", block.members.size() }, { "members", json::Array (block.members) } };
}

// All that the exchange knows of a security, or the members of a block.
static json::Value show (Library& library, const Arguments& words)
{
    const auto& exchange = library.exchange;
    const auto* security = exchange.find (words[0]);
    const auto* block = exchange.findBlock (words[0]);
    if (security == nullptr && block == nullptr)
        throw CommandError ("Nobody knows " + words[0]);
    if (security == nullptr)                             // many blocks have no quote, and so aren't securities
        return showBlock (*block);

    const auto snapshot = exchange.snapshot (security->code);
    const auto& quote = snapshot.quote;
    const auto& flows = snapshot.flows;
    json::Array bids, asks, blocks;
    constexpr int pricesOnEachSide = 5;
    for (int i = 0; i < pricesOnEachSide; ++i)
    {
        bids.add (json::Array (std::vector<double> { snapshot.orders.bid[i], static_cast<double> (snapshot.orders.bidVolume[i]) }));
        asks.add (json::Array (std::vector<double> { snapshot.orders.ask[i], static_cast<double> (snapshot.orders.askVolume[i]) }));
    }
    for (const auto* owner : exchange.blocksOf (security->code))
        blocks.add (json::Object { { "code", owner->code }, { "name", owner->name } });

    json::Object result {
        { "code", security->code }, { "name", security->name },
        { "quote", json::Object { { "time", market::timeText (quote.time) }, { "last", quote.last },
                                  { "previousClose", quote.previousClose }, { "open", quote.open },
                                  { "high", quote.high }, { "low", quote.low }, { "changePercent", quote.changePercent },
                                  { "volume", quote.volume }, { "amount", quote.amount }, { "turnover", quote.turnover },
                                  { "pe", quote.pe }, { "pb", quote.pb },
                                  { "limitUp", quote.limitUp }, { "limitDown", quote.limitDown } } },
        { "bids", bids }, { "asks", asks },
        { "flows", json::Object { { "mainNet", flows.mainForceNet }, { "superLarge", flows.superLarge.net() }, { "large", flows.large.net() },
                                  { "medium", flows.medium.net() }, { "small", flows.small.net() } } },
        { "blocks", blocks } };

    if (const auto figures = exchange.financial (security->code))
        result.add ("figures", json::Object { { "basicEps", figures->basicEps }, { "netAssetsPerShare", figures->netAssetsPerShare },
                                              { "roe", figures->roe }, { "totalShares", figures->totalShares },
                                              { "netMargin", figures->netMargin }, { "profitGrowth", figures->profitGrowth },
                                              { "incomeGrowth", figures->incomeGrowth }, { "income", figures->MainIncome() } });
    if (block != nullptr)
        result.add ("members", json::Array (block->members));
    else if (! security->isIndex())
    {
        const auto signals = PickTable::at (library, Pool::find ("yijiansandiao")->computedAt (library) / 1000)->signalsOf (security->code);
        std::vector<std::string> holders;
        for (auto* pool : Pool::all())
            if (pool->holds (library, security->code))
                holders.push_back (pool->node);
        json::Array buyers;
        const std::pair<market::Buyer, const char*> kinds[] { { market::Buyer::executives, "executives" },
                                                              { market::Buyer::seats, "seats" },
                                                              { market::Buyer::mainForce, "main force" } };
        for (const auto& [kind, name] : kinds)
            for (const auto& purchase : exchange.buyers().pool (kind, exchange.now()))
                if (purchase.code == security->code)
                    buyers.add (json::Object { { "who", name }, { "day", market::dateText (purchase.day) }, { "money", purchase.money } });
        result.add ("signals", json::Array (signals)).add ("pools", json::Array (holders)).add ("buyers", buyers);
    }
    return result;
}

// Ends subscriptions as a server does, by the name of their kind and, if given, by what was subscribed. "all" is every kind.
static json::Value end (Library& library, const Arguments& words)
{
    const auto& name = words[0];
    const auto label = runtime::joined ({ words.begin() + 1, words.end() }, " ");
    int count = 0;
    for (const auto& registration : library.registrations.all())
    {
        const bool hasName = name == "all" || registration->kind == name || registration->kind.starts_with (name + "::");
        const bool hasLabel = label.empty() || registration->label == label || registration->label.starts_with (label + " ");
        const bool isSubscription = registration->kind != "monitor";     // a monitor tells the program whether it is connected
        if (hasName && hasLabel && isSubscription && ! registration->ended)
        {
            registration->end();
            ++count;
        }
    }
    if (count == 0)
        throw CommandError ("Nothing is subscribed under that name");
    return json::Object { { "ended", count } };
}

// Plans what happens to the next answers of a call: they come late, fail, are empty, or are replaced by another text.
static json::Value next (Library& library, const Arguments& words)
{
    constexpr auto unreadable = "{\"code\":200,\"data\":[{\"\xff\x01";
    runtime::Outcome outcome;
    int64_t times = 1;
    for (const auto& [option, value] : options (words, 1))
    {
        if (option == "delay")        outcome.delay = static_cast<int> (std::clamp<int64_t> (numberFrom (value, "delay"), 0, 3'600'000));
        else if (option == "times")   times = numberFrom (value, "times");
        else if (option == "fail")    outcome.kind = runtime::Outcome::Kind::failed;
        else if (option == "empty")   outcome.kind = runtime::Outcome::Kind::empty;
        else if (option == "garbage") outcome = { runtime::Outcome::Kind::replaced, unreadable, outcome.delay };
        else if (option == "json")    outcome = { runtime::Outcome::Kind::replaced, value, outcome.delay };
        else throw CommandError ("Unknown: " + option);
    }
    library.calls.planOutcome (words[0], outcome, static_cast<int> (std::clamp<int64_t> (times, 1, 1'000'000)));
    return done;
}

// Sends the last word to the subscribers of a family: to all, or only to those who subscribed with the arguments in between.
static json::Value push (Library&, const Arguments& words)
{
    for (auto* family : Family::all())
        if (family->name == words[0])
        {
            const bool hasArguments = words.size() > 2;
            if (! hasArguments)
                family->pushToAllSubscribers (words.back());
            else
                family->pushToSubscribers ({ words.begin() + 1, words.end() - 1 }, words.back());
            return done;
        }
    throw CommandError ("There is no family " + words[0]);
}

// Makes a trade: code, price and perhaps a volume.
static json::Value trade (Library& library, const Arguments& words)
{
    double price = 0;
    const auto& text = words[1];
    if (std::from_chars (text.data(), text.data() + text.size(), price).ptr != text.data() + text.size() || ! (price > 0))
        throw CommandError ("A price, please, not \"" + text + "\"");
    const auto volume = words.size() > 2 ? numberFrom (words[2], "The volume") : 100;
    if (volume <= 0 || ! library.exchange.trade (runtime::upperCase (words[0]), price, volume))
        throw CommandError ("No such trade: unknown code, market closed, or price outside the limits");
    library.registrations.checkAllAtOnce();
    return done;
}

// Moves the exchange's clock to the next trading day or to a time, which may be followed by a new speed.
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
        const size_t speedWord = hasTimeOfDay ? 2 : 1;
        if (words.size() > speedWord)
            speed = static_cast<double> (std::clamp<int64_t> (numberFrom (words[speedWord], "The speed"), 0, 100'000));
        exchange.moveClock (time, speed);
    }
    library.registrations.checkAllAtOnce();
    return json::Object { { "clock", market::timeText (exchange.now()) } };
}

static const Command marketCommands[] {
    { "status", "", "clock, connection, user, what is subscribed, and the latest calls", 0, status },
    { "show", "<code or block id>", "quote, orders, flows, figures, blocks, signals and pools of a security; members of a block", 1, show },
    { "drop", "[seconds]", "loses the connection, for a while or until restore", 0, [] (Library& library, const Arguments& words)
      {
          library.connection.block (words.empty()
              ? std::nullopt
              : std::optional (static_cast<int> (std::clamp<int64_t> (numberFrom (words[0], "The time"), 0, 86'400))));
          return done;
      } },
    { "restore", "", "brings the connection back", 0, [] (Library& library, const Arguments&) { library.connection.restore(); return done; } },
    { "end", "<family, interface or all> [arguments]", "ends subscriptions, as a server does", 1, end },
    { "next", "<call or *> [delay=<ms>] [fail | empty | garbage | json=<file>] [times=<n>]", "what happens to the next answer of a call", 2, next },
    { "push", "<family> [arguments] <json or @file>", "sends a text to a family's subscribers", 2, push },
    { "trade", "<code> <price> [volume]", "a trade at that price", 2, trade },
    { "clock", "nextday | <yyyy-mm-dd hh:mm:ss> [speed]", "moves the exchange's clock forward", 1, clock },
};
}
