// What articles tell of sectors and indices: who moves them, how many go with them, and where the money goes.
#include <algorithm>
#include <numeric>

#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "PeriodFlows.h"

namespace market
{
constexpr size_t longestList = 5;

static std::string nameWithPercent (const Member& member) { return member.name + "（" + changeCell (member.change).text + "）"; }
static std::string nameWithMove (const Member& member)   // "甲涨停", "乙涨1.20%"
{
    if (member.limit != 0)
        return member.name + (member.limit > 0 ? "涨停" : "跌停");
    return member.name + shortMove (member.change);
}

static bool rises (const Member& member) { return member.change > 0; }
static bool falls (const Member& member) { return member.change < 0; }

// "29只成分股全部下跌", "25只成分股中10只上涨、15只下跌". Unchanged shares are told only beside a single other number, as in "9只上涨、2只持平".
static std::string risersAndFallersText (ptrdiff_t count, ptrdiff_t rising, ptrdiff_t falling)
{
    if (count == 0)
        return {};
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

static double averageChange (const std::vector<Member>& shares)
{
    double sum = 0;
    for (const auto& share : shares)
        sum += share.change;
    return shares.empty() ? 0 : sum / static_cast<double> (shares.size());
}

// Tells how the shares of a sector or an index stand: during trade, at the opening or at the close, as the article speaks of it.
void Reporter::tellMembers()
{
    const auto* block = exchange.findBlock (about.code);
    const bool isDuringTrade = kind == ArticleKind::sectorDuringTrade;
    const bool areAlreadyTold = ! members.empty(), hasNoTrade = ! isDuringTrade && ! trade.known;
    if (block == nullptr || areAlreadyTold || hasNoTrade)
        return;
    members = standings (block->members, timeOfPrices(), isAboutOpening());
    tellSides();
    constexpr size_t fewestCompared = 6;
    if (members.size() < fewestCompared)
        return;
    if (isDuringTrade)
        tellRally();
    else
        tellLeaders();
}

// Tells how many members rise and fall, and how many are at their price limits.
void Reporter::tellSides()
{
    const auto rising = std::ranges::count_if (members, rises);
    const auto falling = std::ranges::count_if (members, falls);
    const auto limitUps = std::ranges::count (members, 1, &Member::limit);
    const auto limitDowns = std::ranges::count (members, -1, &Member::limit);
    tell ("members", std::to_string (members.size()));
    tell ("rising", std::to_string (rising));
    tell ("falling", std::to_string (falling));
    tell ("sides", risersAndFallersText (std::ssize (members), rising, falling));
    tell ("limitUps", limitUps > 0 ? std::to_string (limitUps) : "");
    tell ("limitDowns", limitDowns > 0 ? std::to_string (limitDowns) : "");
    facts.mark ("limitUps", limitUps >= 3);
    facts.mark ("broad", rising > 2 * falling);
    facts.mark ("narrow", falling > 2 * rising);
    facts.mark ("oneWay", std::max (rising, falling) == std::ssize (members));
    facts.mark ("wholeMarket", members.size() > 1000);
}

// Tells that most shares of a sector rise or fall during trade. It only makes news if they go further than the shares of large companies.
void Reporter::tellRally()
{
    const double average = averageChange (members);
    const double most = 0.7 * static_cast<double> (members.size());
    const bool mostRise = average >= 1 && static_cast<double> (std::ranges::count_if (members, rises)) >= most;
    const bool mostFall = average <= -1 && static_cast<double> (std::ranges::count_if (members, falls)) >= most;
    if (! mostRise && ! mostFall)
        return;
    const auto& largeCompanies = exchange.findBlock ("SH000016")->members;
    const double averageOfLarge = averageChange (standings (largeCompanies, article.time));
    facts.mark ("rallies", mostRise && average - averageOfLarge >= 0.8);
    facts.mark ("slides", mostFall && average - averageOfLarge <= -0.8);
    tell ("today", dayText (article.time));
    tell ("clock", clockText (article.time));
    tell ("average", moveText (average));
    tell ("averagePercent", percentText (average));
    tell ("largeMove", moveText (averageOfLarge));
    tellLeaders();
}

// Names the members that have moved most to either side. They stand in the order of their changes, the strongest first.
void Reporter::tellLeaders()
{
    const auto &best = members[0], &second = members[1];
    const auto &worst = members.back(), &secondWorst = members[members.size() - 2];
    facts.mark ("haveRisers", second.change > 0);
    facts.mark ("haveFallers", secondWorst.change < 0);
    tell ("best", nameWithMove (best));
    tell ("worst", nameWithMove (worst));
    tell ("first", nameWithPercent (best));
    tell ("last", nameWithPercent (worst));
    tell ("leaders", nameWithPercent (best) + "和" + nameWithPercent (second));
    tell ("losers", nameWithPercent (worst) + "和" + nameWithPercent (secondWorst));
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
    return tableOf (risers > 0 ? "涨幅居前" : "跌幅较小", withAmounts (strongest));
}

// The members that fell most, the weakest first; where none has fallen, those that rose least.
Exhibit Reporter::tableOfFallers() const
{
    const auto fallers = std::ranges::count_if (members, falls);
    auto weakest = withAmounts (std::span (members).last (lengthOfTable (fallers, members.size())));
    std::ranges::reverse (weakest);
    return tableOf (fallers > 0 ? "跌幅居前" : "涨幅较小", weakest);
}

// The amounts of trade are looked up for the few shares that a table shows, as those of all members would take long.
std::vector<Member> Reporter::withAmounts (std::span<const Member> shown) const
{
    std::vector<std::string> codes;
    for (const auto& member : shown)
        codes.push_back (member.code);
    return membersOf (codes);
}

// Tells how a sector stands: its members, and how much the main force put into it, beside other sectors of its kind.
void Reporter::tellSector()
{
    tellMembers();
    const bool isAboutWholeDay = trade.isOver() && kind != ArticleKind::sectorDuringTrade;
    if (! isAboutWholeDay || ! trade.known)
        return;
    const auto* block = exchange.findBlock (about.code);
    size_t sectors = 0, withLargerFlow = 0;
    for (const auto& [code, mainForceNet] : exchange.periodFlows().ofSectors (trade.day, trade.day))
    {
        const auto* other = exchange.findBlock (code);
        if (other == nullptr || other->kind != block->kind)
            continue;
        ++sectors;
        if (static_cast<double> (mainForceNet) > trade.mainForceNet)
            ++withLargerFlow;
    }
    tell ("kind", block->kind == blockKinds::industry ? "行业" : "概念");          // an industry or a theme: regions have no articles
    tell ("sectors", std::to_string (sectors));
    tell ("flowRank", std::to_string (withLargerFlow + 1));
}

// Tells how an index opened or closed, beside the other indices that the news reports on.
void Reporter::tellIndex()
{
    tellTrade();
    if (! trade.known)
        return;
    tellTrend();
    if (about.code != mainIndex)
        compareWithIndex (mainIndex);
    std::vector<Member> indices;
    for (const auto* code : { mainIndex, "SZ399001", "SZ399006", "SH000300", "SH000016", "SZ399005" })
    {
        const auto& index = *exchange.find (code);
        const TradeAt market (exchange, index, article.time);
        if (market.known)
            indices.push_back ({ .code = code, .name = index.name, .price = market.price, .change = market.change, .amount = market.amount });
    }
    auto table = tableOf ("主要指数", indices);
    if (trade.isOver())                                  // its last column is for shares: how much the main force has bought
    {
        table.columns.pop_back();
        for (auto& row : table.rows)
            row.cells.pop_back();
    }
    facts.show ("indices", std::move (table));
    tellMainIndices (indices);
}

// Tells how the three indices that everybody names have moved, and which of them has moved farthest. They stand first in the list.
void Reporter::tellMainIndices (std::vector<Member> indices)
{
    constexpr size_t mainCount = 3;
    indices.resize (std::min (indices.size(), mainCount));
    const bool isOver = trade.isOver();
    std::string others;
    for (const auto& index : indices)
        if (index.code != about.code)
            others += (others.empty() ? "" : "，") + index.name + (isOver ? moveText (index.change) : gapText (index.change));
    tell ("others", others);
    facts.mark ("main", about.code == mainIndex);
    if (indices.size() < mainCount)
        return;
    const auto farthest = std::ranges::max (indices, {}, [] (const Member& index) { return std::abs (index.change); });
    tell ("farthest", farthest.name + (isOver ? shortMove (farthest.change) : gapText (farthest.change)));
    facts.mark ("far", std::abs (farthest.change) >= (isOver ? 1 : 0.4));
    facts.mark ("allUp", std::ranges::all_of (indices, [] (const Member& index) { return index.change >= leastChange; }));
    facts.mark ("allDown", std::ranges::all_of (indices, [] (const Member& index) { return index.change <= -leastChange; }));
}

// Tells which industries rose and fell most.
void Reporter::tellIndustries()
{
    std::vector<std::string> codes;
    for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
        codes.push_back (industry->code);
    auto industries = membersOf (codes);                 // strongest first
    if (industries.size() < 2 * longestList)
        return;
    const auto &best = industries[0], &second = industries[1], &worst = industries.back();
    tell ("bestSector", nameWithPercent (best));
    tell ("secondSector", nameWithPercent (second));
    tell ("worstSector", nameWithPercent (worst));
    facts.mark ("sectorsRise", second.change > 0);
    facts.mark ("sectorsFall", worst.change < 0);
    industries.erase (industries.begin() + longestList, industries.end() - longestList);             // the strongest and the weakest stay
    auto table = tableOf ("行业涨跌", industries);
    table.hasBars = true;
    facts.show ("sectors", std::move (table));
}

// Tells of an index. Two of them stand for the whole market instead: each has a piece on it during trade, and another one in the evening.
void Reporter::tellMarket()
{
    if (about.code != morningPieceIndex && about.code != noonPieceIndex)
        return tellIndex();
    if (kind == ArticleKind::marketOpen)
        return tellMarketDuringTrade();
    return about.code == morningPieceIndex ? tellMainForce() : tellInstitutions();
}

// Tells how all shares stand half an hour after the opening, or at noon. The piece at noon goes by the code of an index of its own.
void Reporter::tellMarketDuringTrade()
{
    std::vector<std::string> codes;
    for (const auto& info : exchange.securities())
        if (info.type == securityTypes::share)
            codes.push_back (info.code);
    members = standings (codes, article.time);
    if (members.empty())
        return;
    const bool isNoon = about.code == noonPieceIndex;
    const auto count = [&] (auto isCounted) { return std::to_string (std::ranges::count_if (members, isCounted)); };
    facts.mark ("marketDuringTrade");
    facts.mark ("wholeMarket");
    facts.mark ("noon", isNoon);
    tell ("date", dayText (article.time));
    tell ("clock", isNoon ? "午间收盘" : clockText (article.time));
    tell ("rising", count (rises));
    tell ("falling", count (falls));
    tell ("limitUps", count ([] (const Member& share) { return share.limit > 0; }));
    tell ("limitDowns", count ([] (const Member& share) { return share.limit < 0; }));
    tellLimitUpsOfIndustries();
}

// Tells which industry has most shares at their upper price limit.
void Reporter::tellLimitUpsOfIndustries()
{
    std::map<std::string, int> limitUpsByIndustry;
    for (const auto& share : members)
        if (const auto* industry = share.limit > 0 ? exchange.industryOf (share.code) : nullptr)
            ++limitUpsByIndustry[industry->name];
    if (limitUpsByIndustry.empty())
        return;
    const auto& [industry, limitUps] = *std::ranges::max_element (limitUpsByIndustry, {}, [] (const auto& each) { return each.second; });
    facts.mark ("limitUps");
    facts.mark ("crowded", limitUps >= 3);
    tell ("limitTrade", industry);
    tell ("limitsOfTrade", std::to_string (limitUps));
}

// What a piece on the whole market during trade tells below its headline: the amount of trade, the shares at their upper limit, and the industries.
void Reporter::tellMarketInDetail()
{
    tellAmountOfMarket();
    std::vector<Member> atLimit;
    std::ranges::copy_if (members, std::back_inserter (atLimit), [] (const Member& share) { return share.limit > 0; });
    atLimit = withAmounts (atLimit);
    std::ranges::stable_sort (atLimit, std::greater(), &Member::amount);
    atLimit.resize (std::min (atLimit.size(), 2 * longestList));
    if (! atLimit.empty())
        facts.show ("limits", tableOf ("涨停股，成交额居前", atLimit));
    tellIndustries();
}

// Compares how much has been traded in all shares with the same time on the trading day before.
void Reporter::tellAmountOfMarket()
{
    std::vector<std::string> codes;
    for (const auto& share : members)
        codes.push_back (share.code);
    const auto amountUntil = [&] (int64_t time)
    {
        const auto amounts = exchange.amountsUntil (codes, time);
        return std::accumulate (amounts.begin(), amounts.end(), 0.0);
    };
    const auto timeOfDay = article.time - beijingMidnight (article.time);
    const auto dayBefore = midnightOf (tradingDayNumber (article.time) - 1);
    const double amount = amountUntil (article.time), amountBefore = amountUntil (dayBefore + timeOfDay);
    tell ("amount", moneyText (amount));
    if (amountBefore > 0)
        tell ("amountMove", (amount > amountBefore ? "增加" : "减少") + fixedText (100 * std::abs (amount / amountBefore - 1), 0) + "%");
}

// Tells into which industries the main force, whose orders are large, put its money on this day, and from which it took some.
void Reporter::tellMainForce()
{
    struct Flow { const v1::stBlock* industry; double net; };
    std::vector<Flow> flows;
    double sum = 0;
    for (const auto& [code, net] : exchange.periodFlows().ofSectors (trade.day, trade.day))              // smallest first
    {
        const auto* sector = exchange.findBlock (code);
        if (sector == nullptr || sector->kind != blockKinds::industry)
            continue;
        flows.push_back ({ sector, static_cast<double> (net) });
        sum += flows.back().net;
    }
    if (flows.size() < 2 * longestList)
        return;
    std::ranges::reverse (flows);
    const auto inflows = std::ranges::count_if (flows, [] (const Flow& flow) { return flow.net > 0; });
    const auto outflows = std::ssize (flows) - inflows;
    facts.mark ("marketFlows");
    tell ("date", dayText (trade.day));
    tell ("flow", flowText (sum));
    tell ("inflows", std::to_string (inflows));
    tell ("outflows", std::to_string (outflows));
    tell ("bestSector", inflows > 0 ? flows.front().industry->name : "");
    tell ("worstSector", outflows > 0 ? flows.back().industry->name : "");

    Exhibit table { .title = "行业主力净额 " + dayText (trade.day), .columns = { "行业", "主力净额", "涨跌幅" } };
    flows.erase (flows.begin() + longestList, flows.end() - longestList);        // the largest inflows and outflows stay
    for (const auto& [industry, net] : flows)
    {
        const TradeAt itsTrade (exchange, *exchange.find (industry->code), article.time);
        table.rows.push_back ({ industry->code, { { industry->name }, flowCell (net), changeCell (itsTrade.change) } });
    }
    facts.show ("flows", std::move (table));
}

// A share whose trading seats were published, and what institutions bought of it in all, in yuan; below 0: sold.
struct InstitutionTrade { ShareWithSeats share; double net = 0; };

static std::vector<InstitutionTrade> tradesOfInstitutions (const std::vector<ShareWithSeats>& shares)        // the largest purchase first
{
    std::vector<InstitutionTrade> trades;
    for (const auto& share : shares)
    {
        double net = 0;
        for (const auto& seat : share.seats)
            net += seat.name == institutionSeat ? seat.money : 0;
        if (net != 0)
            trades.push_back ({ share, net });
    }
    std::ranges::stable_sort (trades, std::greater(), &InstitutionTrade::net);
    return trades;
}

// Tells what institutions bought and sold of the shares whose trading seats the exchange published on this day.
void Reporter::tellInstitutions()
{
    auto shares = exchange.buyers().sharesWithSeats (trade.day);
    std::erase_if (shares, [&] (const ShareWithSeats& share) { return exchange.hasStagedDays (share.code); });
    auto trades = tradesOfInstitutions (shares);
    if (trades.size() < 2)
        return;
    const auto nameOf = [&] (const InstitutionTrade& each) { return exchange.find (each.share.code)->name; };
    const auto &largestPurchase = trades.front(), &largestSale = trades.back();
    const bool haveBought = largestPurchase.net > 0, haveSold = largestSale.net < 0;
    facts.mark ("marketSeats");
    tell ("date", dayText (trade.day));
    tell ("count", std::to_string (shares.size()));
    tell ("traded", std::to_string (trades.size()));
    tell ("best", haveBought ? nameOf (largestPurchase) : "");
    tell ("bestMoney", haveBought ? moneyText (largestPurchase.net) : "");
    tell ("worst", haveSold ? nameOf (largestSale) : "");
    tell ("worstMoney", haveSold ? moneyText (largestSale.net) : "");

    Exhibit table { .title = "机构席位净额 " + dayText (trade.day), .columns = { "名称", "收盘", "涨跌幅", "机构净额" } };
    if (trades.size() > 2 * longestList)                 // the largest purchases and sales stay
        trades.erase (trades.begin() + longestList, trades.end() - longestList);
    for (const auto& each : trades)
    {
        const Exhibit::Cell name { nameOf (each) }, price { fixedText (each.share.price, 2) };
        table.rows.push_back ({ each.share.code, { name, price, changeCell (each.share.change), flowCell (each.net) } });
    }
    facts.show ("seats", std::move (table));
}
} // namespace market
