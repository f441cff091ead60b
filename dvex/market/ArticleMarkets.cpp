// What articles tell of sectors and indices: who moves them, how many go with them, and where the money goes.
#include <algorithm>
#include <numeric>
#include <ranges>

#include "ArticleReporter.h"
#include "PeriodFlows.h"

namespace market
{
static std::string nameWithPercent (const Quote& quote) { return quote.name + "（" + changeCell (quote.change).text + "）"; }

// "甲涨停", "乙涨1.20%"
static std::string nameWithMove (const Quote& quote)
{
    if (quote.isAtUpperLimit)
        return quote.name + "涨停";
    if (quote.isAtLowerLimit)
        return quote.name + "跌停";
    return quote.name + shortMove (quote.change);
}

static double sumOf (const std::vector<double>& amounts) { return std::accumulate (amounts.begin(), amounts.end(), 0.0); }
static bool rises (const Quote& quote) { return quote.change > 0; }
static bool falls (const Quote& quote) { return quote.change < 0; }
static bool isShare (const v1::ObjInfo& security) { return security.type == securityTypes::share; }

template <typename Item> static void keepFirstAndLastFive (std::vector<Item>& sorted)
{
    if (sorted.size() > 10)
        sorted.erase (sorted.begin() + 5, sorted.end() - 5);
}

// Says how many shares rise and fall: "25只成分股中10只上涨、15只下跌". Unchanged ones are only counted if none rises or none falls.
static std::string risersAndFallersText (ptrdiff_t count, ptrdiff_t rising, ptrdiff_t falling)
{
    const auto allMembers = std::to_string (count) + "只成分股";
    if (rising == count)
        return allMembers + "全部上涨";
    if (falling == count)
        return allMembers + "全部下跌";
    std::string numbers;
    if (rising > 0)
        addToList (numbers, std::to_string (rising) + "只上涨");
    if (falling > 0)
        addToList (numbers, std::to_string (falling) + "只下跌");
    if (rising == 0 || falling == 0)
        addToList (numbers, std::to_string (count - rising - falling) + "只持平");
    return allMembers + "中" + numbers;
}

static double averageChange (const std::vector<Quote>& shares)
{
    double sum = 0;
    for (const auto& share : shares)
        sum += share.change;
    return shares.empty() ? 0 : sum / static_cast<double> (shares.size());
}

// Finds what an article can say of how a sector closed. Only sectors that did much better or worse than the market have an article.
void Reporter::describeClosedSector()
{
    describePrice();
    compareWithIndex (mainIndex);                        // this finds whether the sector is ahead of the market or behind it
    if (hasFlag ("aheadOfMarket") || hasFlag ("behindMarket"))
    {
        describeTrend();
        describeMembers();
    }
}

// Finds what an article can say of the shares in a sector or an index. Where there are only a few, none is named.
void Reporter::describeMembers()
{
    members = pricesOf (exchange.findBlock (security.code)->members);
    countRisersAndFallers();
    if (members.size() < 6)
        return;
    return kind == ArticleKind::sectorDuringTrade ? describeRally() : describeLeaders();
}

void Reporter::countRisersAndFallers()
{
    const auto rising = std::ranges::count_if (members, rises);
    const auto falling = std::ranges::count_if (members, falls);
    const auto limitUps = std::ranges::count_if (members, &Quote::isAtUpperLimit);
    const auto limitDowns = std::ranges::count_if (members, &Quote::isAtLowerLimit);
    setText ("members", std::to_string (members.size()));
    setText ("rising", std::to_string (rising));
    setText ("falling", std::to_string (falling));
    setText ("risersAndFallers", risersAndFallersText (std::ssize (members), rising, falling));
    setText ("limitUps", limitUps > 0 ? std::to_string (limitUps) : "");
    setText ("limitDowns", limitDowns > 0 ? std::to_string (limitDowns) : "");
    setFlag ("severalLimitUps", limitUps >= 3);
    setFlag ("mostRise", rising > 2 * falling);
    setFlag ("mostFall", falling > 2 * rising);
    setFlag ("allMoveAlike", std::max (rising, falling) == std::ssize (members));
}

// Whether at least 70% of the shares rise or fall together, and by at least 1% on average.
static bool moveTogether (const std::vector<Quote>& shares)
{
    const double average = averageChange (shares);
    const auto moving = std::ranges::count_if (shares, average > 0 ? rises : falls);
    return std::abs (average) >= 1 && static_cast<double> (moving) >= 0.7 * static_cast<double> (shares.size());
}

// Describes a sector whose shares rise or fall together during trade, and farther than those of large companies.
void Reporter::describeRally()
{
    if (! moveTogether (members))
        return;
    constexpr const char* largeCompanies = "SH000016";   // an index
    const double average = averageChange (members), averageOfLarge = averageChange (pricesOf (exchange.findBlock (largeCompanies)->members));
    const double lead = average - averageOfLarge;        // percentage points
    setFlag ("rallies", average > 0 && lead >= 0.8);
    setFlag ("slides", average < 0 && lead <= -0.8);
    setText ("today", dayText (today));
    setText ("clock", clockText (article.time));
    setText ("average", moveText (average));
    setText ("averagePercent", percentText (average));
    setText ("moveOfLargeCompanies", moveText (averageOfLarge));
    describeLeaders();
}

// Finds what an article can say of the shares in a sector or an index that rose and fell most. `members` has the strongest share first.
void Reporter::describeLeaders()
{
    const auto &best = members[0], &second = members[1];
    const auto &worst = members.back(), &secondWorst = members[members.size() - 2];
    setFlag ("severalRise", second.change > 0);
    setFlag ("severalFall", secondWorst.change < 0);
    setText ("best", nameWithMove (best));
    setText ("worst", nameWithMove (worst));
    setText ("bestWithPercent", nameWithPercent (best));
    setText ("worstWithPercent", nameWithPercent (worst));
    setText ("bestTwo", nameWithPercent (best) + "和" + nameWithPercent (second));
    setText ("worstTwo", nameWithPercent (worst) + "和" + nameWithPercent (secondWorst));
    addExhibit ("leaders", tableOfRisers());
    addExhibit ("losers", tableOfFallers());
}

// How many shares a table of risers or fallers has: only those that did move this way, unless there is none, and never more than half of all.
static size_t lengthOfTable (ptrdiff_t movers, size_t members)
{
    const auto length = movers > 0 ? std::min (static_cast<size_t> (movers), longestList) : longestList;
    return std::min (length, members / 2);
}

// Makes a table for an article on a sector or an index: those of its shares that rose most.
// Where none rose, the table has those that fell least, and another title.
Exhibit Reporter::tableOfRisers() const
{
    const auto risers = std::ranges::count_if (members, rises);

    // `members` begins with the share that rose most
    const auto strongest = std::span (members).first (lengthOfTable (risers, members.size()));

    // The table can also show for how much money each share was traded, which `members` doesn't tell
    const auto quotes = pricesAndAmountsOf (codesOf (strongest));
    return tableOf (risers > 0 ? "涨幅居前" : "跌幅较小", quotes);
}

// Makes a table for an article on a sector or an index: those of its shares that fell most.
// Where none fell, the table has those that rose least, and another title.
Exhibit Reporter::tableOfFallers() const
{
    // If only three shares fell, the table has three. If none fell, the table has its usual length
    const auto fallers = std::ranges::count_if (members, falls);
    const auto length = lengthOfTable (fallers, members.size());

    // `members` begins with the share that rose most
    const auto weakest = std::span (members).last (length);

    // The table can also show for how much money each share was traded, which `members` doesn't tell
    auto quotes = pricesAndAmountsOf (codesOf (weakest));

    // The weakest share comes first in the table
    std::ranges::reverse (quotes);
    return tableOf (fallers > 0 ? "跌幅居前" : "涨幅较小", quotes);
}

struct SectorFlow { const v1::stBlock* sector; double net; };

// Finds how much money the main force put into each industry, or each theme, on a day. The largest sum comes first.
// The main force are all investors with large orders. A sum is what they bought of the shares, less what they sold.
static std::vector<SectorFlow> flowsInto (const Exchange& exchange, int kindOfSector, int64_t day)
{
    std::vector<SectorFlow> flows;

    // ofSectors() takes a first and a last day. It lists sectors of all kinds, the smallest sum first
    for (const auto& [code, net] : exchange.periodFlows().ofSectors (day, day))
    {
        const auto* sector = exchange.findBlock (code);
        if (sector->kind == kindOfSector)
            flows.push_back ({ sector, static_cast<double> (net) });
    }
    std::ranges::reverse (flows);
    return flows;
}

// Finds the rank of a sector among all of its kind, by the money that the main force, whose orders are large, put in on this day.
void Reporter::describeRankOfSector()
{
    if (kind == ArticleKind::sectorDuringTrade)          // the day isn't over
        return;
    const int kindOfSector = exchange.findBlock (security.code)->kind;
    const auto flows = flowsInto (exchange, kindOfSector, today);
    const auto withMoreMoney = std::ranges::count_if (flows, [&] (const SectorFlow& flow) { return flow.net > session.mainForceNet; });
    setText ("kindOfSector", kindOfSector == blockKinds::industry ? "行业" : "概念");
    setText ("sectors", std::to_string (flows.size()));
    setText ("flowRank", std::to_string (withMoreMoney + 1));
}

// Finds what the headline of an article on the stock market can tell. Most of these articles are about an index, which
// shows how the prices of many shares move. Others are about the whole market.
void Reporter::describeMarket()
{
    if (! isOnWholeMarket())
        return describeIndex();
    if (kind == ArticleKind::marketDuringTrade)
        return describeMarketDuringTrade();

    // After trade, an article on the whole market tells what large investors have bought and sold: either all investors
    // with large orders, or only institutions, such as funds
    return isAboutLargeOrders() ? describeLargeOrders() : describeInstitutions();
}

// Finds what an article on a stock index or on the whole market can tell below its headline: how its shares moved.
void Reporter::describeMarketInDetail()
{
    // All that such an article tells was already found for its headline
    if (isOnlyAboutBuyers())
        return;

    // Limit-ups are shares that have risen as far as the exchange allows in a day
    if (isOnWholeMarket())
    {
        describeAmountOfMarket();
        describeLimitUps();
    }
    else
        describeMembers();

    // `members` are the shares that the article is about. If there are so many, they come from all industries
    if (members.size() > 1000)
        describeIndustries();
}

// Finds what an article can say of how an index opened or closed, and of how the best-known indices did.
void Reporter::describeIndex()
{
    describePrice();
    if (! session.hasTrade)
        return;
    describeTrend();
    if (security.code != mainIndex)
        compareWithIndex (mainIndex);
    describeBestKnownIndices();
}

// Adds a table of how the best-known indices opened or, in an article after trade, how they closed. Describes the first three of them.
void Reporter::describeBestKnownIndices()
{
    Exhibit table { .title = "主要指数", .columns = { "名称", "开盘", "涨跌幅" } };
    if (session.isDayOver())
        table.columns = { "名称", "收盘", "涨跌幅", "成交额" };
    std::vector<Quote> indices;
    for (const auto* code : reportedIndices)
    {
        const auto& index = *exchange.find (code);
        const TradeAt trade (exchange, index, article.time);
        if (! trade.hasTrade)
            continue;
        indices.push_back ({ .code = code, .name = index.name, .change = trade.change });
        table.rows.push_back ({ code, { { index.name }, { fixedText (trade.price, 2) }, changeCell (trade.change) } });
        if (session.isDayOver())
            table.rows.back().cells.push_back (moneyCell (trade.amount));
    }
    addExhibit ("indices", std::move (table));
    indices.resize (std::min (indices.size(), numMainIndices));
    describeMainIndices (indices);
}

// Finds what an article on a stock index can tell of the three best-known ones.
// An index shows how the prices of many shares move.
void Reporter::describeMainIndices (std::span<const Quote> indices)
{
    // How the others moved: "深证成指上涨1.20%" (rose) or, in an article on the opening, "深证成指高开1.20%" (opened higher)
    std::string others;
    for (const auto& index : indices)
        if (index.code != security.code)
            others += (others.empty() ? "" : "，") + index.name + moveOrOpeningText (index.change);

    // Flags choose the sentences of the article, and texts fill their gaps. The main index is the best known one
    setText ("others", others);
    setFlag ("aboutMainIndex", security.code == mainIndex);

    // There are fewer than three if one has no trade yet
    if (indices.size() == numMainIndices)
        compareMainIndices (indices);
}

// Finds what an article can say of the main indices together: which one has moved farthest since the last close, and whether all rise or fall.
void Reporter::compareMainIndices (std::span<const Quote> indices)
{
    const auto farthest = std::ranges::max (indices, {}, [] (const Quote& index) { return std::abs (index.change); });
    const double farMove = isAboutOpening() ? 0.4 : 1;   // percent; in an article on the opening, smaller moves count as far
    setText ("farthest", farthest.name + (isAboutOpening() ? openingText (farthest.change) : shortMove (farthest.change))); // "高开1.20%" or "涨1.20%"
    setFlag ("movedFar", std::abs (farthest.change) >= farMove);
    setFlag ("allUp", std::ranges::all_of (indices, [] (const Quote& index) { return index.change >= leastVisibleChange; }));
    setFlag ("allDown", std::ranges::all_of (indices, [] (const Quote& index) { return index.change <= -leastVisibleChange; }));
}

// Finds what an article on the stock market can tell of the industries that rose and fell most, and adds a table.
// An industry has a code and a price like a share. The price shows how the shares of its companies move.
void Reporter::describeIndustries()
{
    std::vector<std::string> codes;
    for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
        codes.push_back (industry->code);

    // pricesAndAmountsOf() sorts the industries: the one that rose most comes first
    auto industries = pricesAndAmountsOf (codes);
    keepFirstAndLastFive (industries);
    const auto &best = industries[0], &second = industries[1], &worst = industries.back();

    // Flags choose the sentences of the article, and texts fill their gaps
    setFlag ("coversAllIndustries");
    setText ("bestIndustry", nameWithPercent (best));
    setText ("secondIndustry", nameWithPercent (second));
    setText ("worstIndustry", nameWithPercent (worst));
    setFlag ("twoIndustriesRise", second.change > 0);
    setFlag ("anyIndustryFalls", worst.change < 0);

    // Bars in the table show how far each industry moved
    auto table = tableOf ("行业涨跌", industries);
    table.hasBars = true;
    addExhibit ("sectors", std::move (table));
}

// Finds what an article can say of the whole market half an hour after the opening, or at noon: how many shares rise and fall.
void Reporter::describeMarketDuringTrade()
{
    members = pricesOf (codesOf (exchange.securities() | std::views::filter (isShare)));
    const bool isNoon = article.time >= today + clock_times::morningEnd;
    const auto count = [&] (auto isCounted) { return std::to_string (std::ranges::count_if (members, isCounted)); };
    setFlag ("marketDuringTrade");
    setFlag ("noon", isNoon);
    setText ("date", dayText (today));
    setText ("clock", isNoon ? "午间收盘" : clockText (article.time));
    setText ("rising", count (rises));
    setText ("falling", count (falls));
    setText ("limitUps", count (&Quote::isAtUpperLimit));
    setText ("limitDowns", count (&Quote::isAtLowerLimit));
    describeLimitUpsOfIndustries();
}

// Finds which industry has most shares at their upper price limit, so that an article on the market can name it.
void Reporter::describeLimitUpsOfIndustries()
{
    std::map<std::string, int> limitUpsByIndustry;
    for (const auto& share : members)
        if (share.isAtUpperLimit)
            ++limitUpsByIndustry[exchange.industryOf (share.code)->name];
    if (limitUpsByIndustry.empty())
        return;
    const auto& [industry, limitUps] = *std::ranges::max_element (limitUpsByIndustry, {}, [] (const auto& each) { return each.second; });
    setFlag ("anyLimitUps");
    setFlag ("severalOfOneIndustry", limitUps >= 3);
    setText ("limitUpIndustry", industry);
    setText ("limitUpsOfIndustry", std::to_string (limitUps));
}

// Adds a table of limit-ups to an article on the stock market: shares that rose as far as the exchange allows in a day.
// It has at most ten of them, those that were traded for most money.
void Reporter::describeLimitUps()
{
    // `members` are all shares of the market
    auto limitUps = pricesAndAmountsOf (codesOf (members | std::views::filter (&Quote::isAtUpperLimit)));
    std::ranges::stable_sort (limitUps, std::greater(), &Quote::amount);
    limitUps.resize (std::min<size_t> (limitUps.size(), 10));
    if (! limitUps.empty())
        addExhibit ("limits", tableOf ("涨停股，成交额居前", limitUps));
}

// Finds how much money has been traded on the whole market today, and how much more or less that is than at the same time of the day before.
void Reporter::describeAmountOfMarket()
{
    const auto allShares = codesOf (members);
    const auto dayBefore = midnightOf (tradingDayNumber (today) - 1), timeSinceMidnight = article.time - today;
    const double amount = sumOf (exchange.amountsUntil (allShares, article.time));
    const double amountBefore = sumOf (exchange.amountsUntil (allShares, dayBefore + timeSinceMidnight));
    setText ("amount", moneyText (amount));
    if (amountBefore > 0)
        setText ("amountMove", (amount > amountBefore ? "增加" : "减少") + fixedText (100 * std::abs (amount / amountBefore - 1), 0) + "%");
}

// Makes a table for an article: how much money the main force put into some industries on a day, and how far their
// prices moved. The main force are all investors with large orders.
static Exhibit tableOfFlows (const Exchange& exchange, std::span<const SectorFlow> flows, int64_t time)
{
    Exhibit table { .title = "行业主力净额 " + dayText (time), .columns = { "行业", "主力净额", "涨跌幅" } };
    for (const auto& [industry, net] : flows)
    {
        // TradeAt finds the price of the industry at `time`, which shows how the shares of its companies moved
        const TradeAt industrySession (exchange, *exchange.find (industry->code), time);
        table.rows.push_back ({ industry->code, { { industry->name }, flowCell (net), changeCell (industrySession.change) } });
    }
    return table;
}

// Finds into which industries the main force put money on the day of an article, and from which it took money out.
// The main force are all investors with large orders. They take money out if they sell more shares than they buy.
void Reporter::describeLargeOrders()
{
    // The industry with the largest sum comes first
    auto flows = flowsInto (exchange, blockKinds::industry, today);
    double sum = 0;
    for (const auto& flow : flows)
        sum += flow.net;
    const auto inflows = std::ranges::count_if (flows, [] (const SectorFlow& flow) { return flow.net > 0; });
    const auto outflows = std::ssize (flows) - inflows;

    // Flags choose the sentences of the article, and texts fill their gaps
    setFlag ("marketFlows");
    setText ("date", dayText (today));
    setText ("flow", flowText (sum));
    setText ("inflows", std::to_string (inflows));
    setText ("outflows", std::to_string (outflows));

    // A sentence isn't used if the text for one of its gaps is empty
    setText ("bestIndustry", inflows > 0 ? flows.front().sector->name : "");
    setText ("worstIndustry", outflows > 0 ? flows.back().sector->name : "");

    // The table only has the first and the last five industries
    keepFirstAndLastFive (flows);
    addExhibit ("flows", tableOfFlows (exchange, flows, article.time));
}

struct InstitutionTrade { ShareWithSeats share; double net = 0; };       // net: for how many yuan institutions bought more than they sold

// Adds up what institutions bought and sold of each share. Its "seats" are its largest traders, among them several institutions under one name.
static std::vector<InstitutionTrade> tradesOfInstitutions (const std::vector<ShareWithSeats>& shares)
{
    std::vector<InstitutionTrade> trades;
    for (const auto& share : shares)
    {
        double net = 0;
        for (const auto& seat : share.seats)
            net += seat.name == institutionSeat ? seat.money : 0;        // below 0 for a sale
        if (net != 0)
            trades.push_back ({ share, net });
    }
    std::ranges::stable_sort (trades, std::greater(), &InstitutionTrade::net);
    return trades;
}

static Exhibit tableOfInstitutions (const Exchange& exchange, std::span<const InstitutionTrade> trades, int64_t day)
{
    Exhibit table { .title = "机构席位净额 " + dayText (day), .columns = { "名称", "收盘", "涨跌幅", "机构净额" } };
    for (const auto& [share, net] : trades)
    {
        const Exhibit::Cell name { exchange.find (share.code)->name }, price { fixedText (share.price, 2) };
        table.rows.push_back ({ share.code, { name, price, changeCell (share.change), flowCell (net) } });
    }
    return table;
}

// Tells which shares institutions, such as funds, bought and sold most today. This is only known of a few shares: those
// whose largest buyers and sellers, called seats, the exchange has published.
void Reporter::describeInstitutions()
{
    auto shares = exchange.buyers().sharesWithSeats (today);

    // Some shares may only be mentioned in articles of their own, so this article leaves them out of its numbers, too.
    std::erase_if (shares, [&] (const ShareWithSeats& share) { return ! canMention (share.code); });
    auto mostBoughtFirst = tradesOfInstitutions (shares);
    if (mostBoughtFirst.size() < 2)
        return;

    // The flag chooses the sentences of the article, and the texts fill their gaps.
    setFlag ("aboutInstitutions");
    setText ("date", dayText (today));
    setText ("sharesPublished", std::to_string (shares.size()));
    setText ("tradedByInstitutions", std::to_string (mostBoughtFirst.size()));

    // A sentence isn't used if the text for one of its gaps is empty. `net` is above 0 if institutions bought more than
    // they sold.
    const auto &mostBought = mostBoughtFirst.front(), &mostSold = mostBoughtFirst.back();
    setText ("mostBought", mostBought.net > 0 ? exchange.find (mostBought.share.code)->name : "");
    setText ("mostBoughtMoney", mostBought.net > 0 ? moneyText (mostBought.net) : "");
    setText ("mostSold", mostSold.net < 0 ? exchange.find (mostSold.share.code)->name : "");
    setText ("mostSoldMoney", mostSold.net < 0 ? moneyText (mostSold.net) : "");
    keepFirstAndLastFive (mostBoughtFirst);
    addExhibit ("seats", tableOfInstitutions (exchange, mostBoughtFirst, today));
}
} // namespace market
