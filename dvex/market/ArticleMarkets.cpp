// What articles tell of sectors and indices: who moves them, how many go with them, and where the money goes.
#include <algorithm>
#include <numeric>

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

static bool rises (const Quote& quote) { return quote.change > 0; }
static bool falls (const Quote& quote) { return quote.change < 0; }

static std::vector<std::string> codesOf (std::span<const Quote> quotes)
{
    std::vector<std::string> codes;
    for (const auto& quote : quotes)
        codes.push_back (quote.code);
    return codes;
}

template <typename Item> static void keepFirstAndLastFive (std::vector<Item>& sorted)
{
    if (sorted.size() > 10)
        sorted.erase (sorted.begin() + 5, sorted.end() - 5);
}

// Says how many shares rise and fall: "25只成分股中10只上涨、15只下跌". Unchanged ones are only counted where the others all move one way.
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
    const bool moveBothWays = rising > 0 && falling > 0;
    if (! moveBothWays)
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
void Reporter::tellClosedSector()
{
    tellTrade();
    compareWithIndex (mainIndex);                        // this finds whether the sector is ahead of the market or behind it
    if (facts.has ("aheadOfMarket") || facts.has ("behindMarket"))
    {
        tellTrend();
        tellMembers();
    }
}

// Finds what an article can say of the shares in a sector or an index. Where there are only a few, none is named.
void Reporter::tellMembers()
{
    members = pricesOf (exchange.findBlock (security.code)->members);
    countRisersAndFallers();
    constexpr size_t fewestCompared = 6;
    if (members.size() < fewestCompared)
        return;
    return kind == ArticleKind::sectorDuringTrade ? tellRally() : tellLeaders();
}

void Reporter::countRisersAndFallers()
{
    const auto rising = std::ranges::count_if (members, rises);
    const auto falling = std::ranges::count_if (members, falls);
    const auto limitUps = std::ranges::count_if (members, &Quote::isAtUpperLimit);
    const auto limitDowns = std::ranges::count_if (members, &Quote::isAtLowerLimit);
    tell ("members", std::to_string (members.size()));
    tell ("rising", std::to_string (rising));
    tell ("falling", std::to_string (falling));
    tell ("risersAndFallers", risersAndFallersText (std::ssize (members), rising, falling));
    tell ("limitUps", limitUps > 0 ? std::to_string (limitUps) : "");
    tell ("limitDowns", limitDowns > 0 ? std::to_string (limitDowns) : "");
    facts.mark ("severalLimitUps", limitUps >= 3);
    facts.mark ("mostRise", rising > 2 * falling);
    facts.mark ("mostFall", falling > 2 * rising);
    facts.mark ("allMoveAlike", std::max (rising, falling) == std::ssize (members));
}

// Finds whether a sector rises or falls as a whole during trade. This is only news if its shares move farther than those of large companies.
void Reporter::tellRally()
{
    constexpr const char* indexOfLargeCompanies = "SH000016";
    const double average = averageChange (members);      // percent
    const double sharesNeeded = 0.7 * static_cast<double> (members.size());
    const auto rising = static_cast<double> (std::ranges::count_if (members, rises));
    const auto falling = static_cast<double> (std::ranges::count_if (members, falls));
    const bool mostRise = average >= 1 && rising >= sharesNeeded, mostFall = average <= -1 && falling >= sharesNeeded;
    if (! mostRise && ! mostFall)
        return;
    const double averageOfLarge = averageChange (pricesOf (exchange.findBlock (indexOfLargeCompanies)->members));
    const double lead = average - averageOfLarge;        // percentage points
    facts.mark ("rallies", mostRise && lead >= 0.8);
    facts.mark ("slides", mostFall && lead <= -0.8);
    tell ("today", dayText (today));
    tell ("clock", clockText (article.time));
    tell ("average", moveText (average));
    tell ("averagePercent", percentText (average));
    tell ("moveOfLargeCompanies", moveText (averageOfLarge));
    tellLeaders();
}

// Finds what an article can say of the shares in a sector or an index that rose and fell most. `members` has the strongest share first.
void Reporter::tellLeaders()
{
    const auto &best = members[0], &second = members[1];
    const auto &worst = members.back(), &secondWorst = members[members.size() - 2];
    facts.mark ("severalRise", second.change > 0);
    facts.mark ("severalFall", secondWorst.change < 0);
    tell ("best", nameWithMove (best));
    tell ("worst", nameWithMove (worst));
    tell ("bestWithPercent", nameWithPercent (best));
    tell ("worstWithPercent", nameWithPercent (worst));
    tell ("bestTwo", nameWithPercent (best) + "和" + nameWithPercent (second));
    tell ("worstTwo", nameWithPercent (worst) + "和" + nameWithPercent (secondWorst));
    facts.show ("leaders", tableOfRisers());
    facts.show ("losers", tableOfFallers());
}

// How many shares a table of risers or fallers has: only those that did move this way, unless there is none, and never more than half of all.
static size_t lengthOfTable (ptrdiff_t movers, size_t members)
{
    const auto length = movers > 0 ? std::min (static_cast<size_t> (movers), longestList) : longestList;
    return std::min (length, members / 2);
}

// The members that rose most; where none has risen, those that fell least.
Exhibit Reporter::tableOfRisers() const
{
    const auto risers = std::ranges::count_if (members, rises);
    const auto strongest = std::span (members).first (lengthOfTable (risers, members.size()));
    return tableOf (risers > 0 ? "涨幅居前" : "跌幅较小", pricesAndAmountsOf (codesOf (strongest)));
}

// The table of the shares that fell most, or rose least. The weakest share comes first.
Exhibit Reporter::tableOfFallers() const
{
    const auto fallers = std::ranges::count_if (members, falls);
    const auto weakest = std::span (members).last (lengthOfTable (fallers, members.size()));
    auto weakestFirst = pricesAndAmountsOf (codesOf (weakest));
    std::ranges::reverse (weakestFirst);
    return tableOf (fallers > 0 ? "跌幅居前" : "涨幅较小", weakestFirst);
}

struct SectorFlow { const v1::stBlock* sector; double net; };

// What the main force, whose orders are large, put into each sector of a kind on a day, in yuan. The largest sum comes first.
static std::vector<SectorFlow> flowsInto (const Exchange& exchange, int kindOfSector, int64_t day)
{
    std::vector<SectorFlow> flows;
    for (const auto& [code, net] : exchange.periodFlows().ofSectors (day, day))                  // the smallest sum first
    {
        const auto* sector = exchange.findBlock (code);
        if (sector->kind == kindOfSector)
            flows.push_back ({ sector, static_cast<double> (net) });
    }
    std::ranges::reverse (flows);
    return flows;
}

// Finds the rank of a sector among all of its kind, by the money that the main force, whose orders are large, put in on this day.
void Reporter::tellPlaceOfSector()
{
    if (kind == ArticleKind::sectorDuringTrade)          // the day isn't over
        return;
    const int kindOfSector = exchange.findBlock (security.code)->kind;
    const auto flows = flowsInto (exchange, kindOfSector, today);
    const auto withMoreMoney = std::ranges::count_if (flows, [&] (const SectorFlow& flow) { return flow.net > session.mainForceNet; });
    tell ("kindOfSector", kindOfSector == blockKinds::industry ? "行业" : "概念");
    tell ("sectors", std::to_string (flows.size()));
    tell ("flowRank", std::to_string (withMoreMoney + 1));
}

// Finds what the headline of an article on an index or on the whole market can tell.
void Reporter::tellMarket()
{
    if (! isOnWholeMarket())
        return tellIndex();
    if (kind == ArticleKind::marketDuringTrade)
        return tellMarketDuringTrade();
    return isOnMainForce() ? tellMainForce() : tellInstitutions();
}

// Finds what an article on an index or on the whole market can say below its headline.
void Reporter::tellMarketInDetail()
{
    const bool isOnlyAboutBuyers = facts.has ("marketFlows") || facts.has ("marketSeats");
    if (isOnlyAboutBuyers)
        return;
    if (facts.has ("marketDuringTrade"))
    {
        tellAmountOfMarket();
        tellLimitUps();
    }
    else
        tellMembers();
    const bool isAboutAllIndustries = members.size() > 1000;
    if (isAboutAllIndustries)
        tellIndustries();
}

// Finds what an article can say of how an index opened or closed, also beside the other indices.
void Reporter::tellIndex()
{
    tellTrade();
    if (! session.hasTrade)
        return;
    tellTrend();
    if (security.code != mainIndex)
        compareWithIndex (mainIndex);
    tellReportedIndices();
}

// Adds a table of the six indices that the news reports on, and finds what an article can say of the three best-known ones.
void Reporter::tellReportedIndices()
{
    const bool isOver = session.isOver();                // else the indices have only opened, and no amounts are shown
    Exhibit table { .title = "主要指数", .columns = { "名称", "开盘", "涨跌幅" } };
    if (isOver)
        table.columns = { "名称", "收盘", "涨跌幅", "成交额" };
    std::vector<Quote> indices;
    for (const auto* code : reportedIndices)
    {
        const auto& name = exchange.find (code)->name;
        const TradeAt index (exchange, *exchange.find (code), article.time);
        if (! index.hasTrade)                            // as when a file gives its bars, and has ended
            continue;
        indices.push_back ({ .code = code, .name = name, .change = index.change });
        table.rows.push_back ({ code, { { name }, { fixedText (index.price, 2) }, changeCell (index.change) } });
        if (isOver)
            table.rows.back().cells.push_back (moneyCell (index.amount));
    }
    facts.show ("indices", std::move (table));
    tellMainIndices (std::span (indices).first (std::min (numMainIndices, indices.size())));
}

// Finds what an article can say of the three best-known indices.
void Reporter::tellMainIndices (std::span<const Quote> indices)
{
    std::string others;
    for (const auto& index : indices)
        if (index.code != security.code)
            others += (others.empty() ? "" : "，") + index.name + moveOrOpeningText (index.change);
    tell ("others", others);
    facts.mark ("aboutMainIndex", security.code == mainIndex);
    if (indices.size() == numMainIndices)
        compareMainIndices (indices);
}

void Reporter::compareMainIndices (std::span<const Quote> indices)
{
    const auto farthest = std::ranges::max (indices, {}, [] (const Quote& index) { return std::abs (index.change); });
    const bool isOpening = isAboutOpening();
    const double farMove = isOpening ? 0.4 : 1;          // percent
    tell ("farthest", farthest.name + (isOpening ? openingText (farthest.change) : shortMove (farthest.change)));
    facts.mark ("movedFar", std::abs (farthest.change) >= farMove);
    facts.mark ("allUp", std::ranges::all_of (indices, [] (const Quote& index) { return index.change >= leastVisibleChange; }));
    facts.mark ("allDown", std::ranges::all_of (indices, [] (const Quote& index) { return index.change <= -leastVisibleChange; }));
}

// Finds what an article on the market can say of the industries that rose and fell most, and adds a table of them.
void Reporter::tellIndustries()
{
    std::vector<std::string> codes;
    for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
        codes.push_back (industry->code);
    auto industries = pricesAndAmountsOf (codes);        // strongest first
    keepFirstAndLastFive (industries);
    const auto &best = industries[0], &second = industries[1], &worst = industries.back();
    facts.mark ("coversAllIndustries");
    tell ("bestIndustry", nameWithPercent (best));
    tell ("secondIndustry", nameWithPercent (second));
    tell ("worstIndustry", nameWithPercent (worst));
    facts.mark ("industriesRise", second.change > 0);
    facts.mark ("industriesFall", worst.change < 0);
    auto table = tableOf ("行业涨跌", industries);
    table.hasBars = true;
    facts.show ("sectors", std::move (table));
}

// Finds what an article can say of the whole market half an hour after the opening, or at noon: how many shares rise and fall.
void Reporter::tellMarketDuringTrade()
{
    std::vector<std::string> codes;
    for (const auto& info : exchange.securities())
        if (info.type == securityTypes::share)
            codes.push_back (info.code);
    members = pricesOf (codes);
    const bool isNoon = article.time >= today + clock_times::morningEnd;
    const auto count = [&] (auto isCounted) { return std::to_string (std::ranges::count_if (members, isCounted)); };
    facts.mark ("marketDuringTrade");
    facts.mark ("noon", isNoon);
    tell ("date", dayText (today));
    tell ("clock", isNoon ? "午间收盘" : clockText (article.time));
    tell ("rising", count (rises));
    tell ("falling", count (falls));
    tell ("limitUps", count (&Quote::isAtUpperLimit));
    tell ("limitDowns", count (&Quote::isAtLowerLimit));
    tellLimitUpsOfIndustries();
}

// Finds which industry has most shares at their upper price limit, so that an article on the market can name it.
void Reporter::tellLimitUpsOfIndustries()
{
    std::map<std::string, int> limitUpsByIndustry;
    for (const auto& share : members)
        if (share.isAtUpperLimit)
            ++limitUpsByIndustry[exchange.industryOf (share.code)->name];
    if (limitUpsByIndustry.empty())
        return;
    const auto& [industry, limitUps] = *std::ranges::max_element (limitUpsByIndustry, {}, [] (const auto& each) { return each.second; });
    facts.mark ("anyLimitUps");
    facts.mark ("severalOfOneIndustry", limitUps >= 3);
    tell ("limitUpIndustry", industry);
    tell ("limitUpsOfIndustry", std::to_string (limitUps));
}

// Adds a table of ten shares at their upper price limit to an article on the market: those in which most money was traded.
void Reporter::tellLimitUps()
{
    std::vector<Quote> limitUps;
    std::ranges::copy_if (members, std::back_inserter (limitUps), &Quote::isAtUpperLimit);
    limitUps = pricesAndAmountsOf (codesOf (limitUps));
    std::ranges::stable_sort (limitUps, std::greater(), &Quote::amount);
    limitUps.resize (std::min (limitUps.size(), 2 * longestList));
    if (! limitUps.empty())
        facts.show ("limits", tableOf ("涨停股，成交额居前", limitUps));
}

// Finds how much money has been traded on the whole market so far, and how much more or less that is than at the same time of the day before.
void Reporter::tellAmountOfMarket()
{
    const auto codes = codesOf (members);
    const auto amountUntil = [&] (int64_t time)
    {
        const auto amounts = exchange.amountsUntil (codes, time);
        return std::accumulate (amounts.begin(), amounts.end(), 0.0);
    };
    const auto timeOfDay = article.time - today;
    const auto dayBefore = midnightOf (tradingDayNumber (today) - 1);
    const double amount = amountUntil (article.time), amountBefore = amountUntil (dayBefore + timeOfDay);
    tell ("amount", moneyText (amount));
    if (amountBefore > 0)
        tell ("amountMove", (amount > amountBefore ? "增加" : "减少") + fixedText (100 * std::abs (amount / amountBefore - 1), 0) + "%");
}

// The table of how much money the main force, whose orders are large, put into industries on a day, and how far their prices moved.
static Exhibit tableOfFlows (const Exchange& exchange, std::span<const SectorFlow> flows, int64_t time)
{
    Exhibit table { .title = "行业主力净额 " + dayText (time), .columns = { "行业", "主力净额", "涨跌幅" } };
    for (const auto& [industry, net] : flows)
    {
        const TradeAt industrySession (exchange, *exchange.find (industry->code), time);
        table.rows.push_back ({ industry->code, { { industry->name }, flowCell (net), changeCell (industrySession.change) } });
    }
    return table;
}

// Finds into which industries the main force, whose orders are large, put its money on this day, and from which industries it took money out.
void Reporter::tellMainForce()
{
    auto flows = flowsInto (exchange, blockKinds::industry, today);      // the largest sum first
    double sum = 0;
    for (const auto& flow : flows)
        sum += flow.net;
    const auto inflows = std::ranges::count_if (flows, [] (const SectorFlow& flow) { return flow.net > 0; });
    const auto outflows = std::ssize (flows) - inflows;
    facts.mark ("marketFlows");
    tell ("date", dayText (today));
    tell ("flow", flowText (sum));
    tell ("inflows", std::to_string (inflows));
    tell ("outflows", std::to_string (outflows));
    tell ("bestIndustry", inflows > 0 ? flows.front().sector->name : "");
    tell ("worstIndustry", outflows > 0 ? flows.back().sector->name : "");
    keepFirstAndLastFive (flows);
    facts.show ("flows", tableOfFlows (exchange, flows, article.time));
}

// What institutions bought of a share in all, in yuan; below 0: sold.
struct InstitutionTrade { ShareWithSeats share; double net = 0; };

static std::vector<InstitutionTrade> tradesOfInstitutions (const std::vector<ShareWithSeats>& shares)
{
    std::vector<InstitutionTrade> trades;
    for (const auto& share : shares)
    {
        double net = 0;
        for (const auto& seat : share.seats)
            if (seat.name == institutionSeat)
                net += seat.money;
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

// Finds which shares institutions bought and sold today.
void Reporter::tellInstitutions()
{
    auto shares = exchange.buyers().sharesWithSeats (today);
    std::erase_if (shares, [&] (const ShareWithSeats& share) { return ! mayBeNamed (share.code); });
    auto trades = tradesOfInstitutions (shares);
    if (trades.size() < 2)
        return;
    facts.mark ("marketSeats");
    tell ("date", dayText (today));
    tell ("sharesWithSeats", std::to_string (shares.size()));
    tell ("tradedByInstitutions", std::to_string (trades.size()));
    const auto &bought = trades.front(), &sold = trades.back();
    tell ("mostBought", bought.net > 0 ? exchange.find (bought.share.code)->name : "");
    tell ("mostBoughtMoney", bought.net > 0 ? moneyText (bought.net) : "");
    tell ("mostSold", sold.net < 0 ? exchange.find (sold.share.code)->name : "");
    tell ("mostSoldMoney", sold.net < 0 ? moneyText (sold.net) : "");
    keepFirstAndLastFive (trades);
    facts.show ("seats", tableOfInstitutions (exchange, trades, today));
}
} // namespace market
