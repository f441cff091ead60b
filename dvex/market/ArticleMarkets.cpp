// What articles tell of sectors and indices: who moves them, how many go with them, and where the money goes.
#include <algorithm>

#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "PeriodFlows.h"

namespace market
{
constexpr size_t longestList = 5;

static std::string named (const Member& member) { return member.name + "（" + changeCell (member.change).text + "）"; }
static std::string withMove (const Member& member)
{
    if (member.limit != 0)
        return member.name + (member.limit > 0 ? "涨停" : "跌停");
    return member.name + shortMove (member.change);
}

static bool rises (const Member& member) { return member.change > 0; }
static bool falls (const Member& member) { return member.change < 0; }

// "29只成分股全部下跌", "25只成分股中10只上涨、15只下跌": a number that would be 0 is left out.
static std::string sidesOf (ptrdiff_t count, ptrdiff_t rising, ptrdiff_t falling)
{
    if (count == 0)
        return {};
    const auto all = std::to_string (count) + "只成分股";
    if (rising == count || falling == count)
        return all + (rising > 0 ? "全部上涨" : "全部下跌");
    std::string parts;
    const auto add = [&parts] (ptrdiff_t number, const char* what)
    {
        if (number > 0)
            parts += (parts.empty() ? "" : "、") + std::to_string (number) + what;
    };
    add (rising, "只上涨");
    add (falling, "只下跌");
    if (rising == 0 || falling == 0)
        add (count - rising - falling, "只持平");
    return all + "中" + parts;
}

static double averageOf (const std::vector<Member>& shares)              // of their changes
{
    double sum = 0;
    for (const auto& share : shares)
        sum += share.change;
    return shares.empty() ? 0 : sum / static_cast<double> (shares.size());
}

// Its shares: at the article's own time, at the opening or at the close.
void Reporter::tellMembers()
{
    const auto* block = exchange.findBlock (about.code);
    const bool isNow = kind == ArticleKind::sectorNow;
    if (block == nullptr || ! members.empty() || (! isNow && ! trade.known))
        return;
    const bool atOpening = ! isNow && trade.state == TradeAt::State::opened;
    members = standings (block->members, isNow ? article.time : trade.day + clock_times::afterHoursEnd, atOpening);
    tellSides();
    constexpr size_t fewest = 6;
    if (members.size() < fewest)
        return;
    if (! isNow || tellsRally())
        tellLeaders();
}

// How many rise and fall.
void Reporter::tellSides()
{
    const auto rising = std::ranges::count_if (members, rises);
    const auto falling = std::ranges::count_if (members, falls);
    const auto limitUps = std::ranges::count (members, 1, &Member::limit);
    const auto limitDowns = std::ranges::count (members, -1, &Member::limit);
    tell ("members", std::to_string (members.size()));
    tell ("rising", std::to_string (rising));
    tell ("falling", std::to_string (falling));
    tell ("sides", sidesOf (std::ssize (members), rising, falling));
    tell ("limitUps", limitUps > 0 ? std::to_string (limitUps) : "");
    tell ("limitDowns", limitDowns > 0 ? std::to_string (limitDowns) : "");
    facts.mark ("limitUps", limitUps >= 3);
    facts.mark ("broad", rising > 2 * falling);
    facts.mark ("narrow", falling > 2 * rising);
    facts.mark ("oneWay", std::max (rising, falling) == std::ssize (members));
    facts.mark ("wide", members.size() > 1000);
}

// During trade. false: they don't move as one.
bool Reporter::tellsRally()
{
    const double average = averageOf (members);
    tell ("today", dayText (article.time));
    tell ("clock", timeText (article.time).substr (11, 5));
    tell ("average", moveText (average));
    tell ("averagePercent", percentText (average));
    const double most = 0.7 * static_cast<double> (members.size());
    const bool rallies = average >= 1 && static_cast<double> (std::ranges::count_if (members, rises)) >= most;
    const bool slides = average <= -1 && static_cast<double> (std::ranges::count_if (members, falls)) >= most;
    if (! rallies && ! slides)
        return false;
    // Where the large companies move as far, it is the market's doing.
    const double large = averageOf (standings (exchange.findBlock ("SH000016")->members, article.time));
    tell ("largeMove", moveText (large));
    facts.mark ("rallies", rallies && average - large >= 0.8);
    facts.mark ("slides", slides && average - large <= -0.8);
    return true;
}

// Who leads a rise has risen himself.
void Reporter::tellLeaders()
{
    const auto &best = members[0], &second = members[1];
    const auto &worst = members.back(), &worse = members[members.size() - 2];
    facts.mark ("haveRisers", second.change > 0);
    facts.mark ("haveFallers", worse.change < 0);
    tell ("best", withMove (best));
    tell ("worst", withMove (worst));
    tell ("first", named (best));
    tell ("last", named (worst));
    tell ("leaders", named (best) + "和" + named (second));
    tell ("losers", named (worst) + "和" + named (worse));
    facts.show ("leaders", listOfLeaders (members, 1, "涨幅居前", "跌幅较小"));
    facts.show ("losers", listOfLeaders (std::vector (members.rbegin(), members.rend()), -1, "跌幅居前", "涨幅较小"));
}

// sign: 1 for those that rose most, -1 for those that fell most, which stand first. `otherwise` is the title where no share has moved that way.
Exhibit Reporter::listOfLeaders (std::vector<Member> shown, double sign, const char* title, const char* otherwise) const
{
    const auto movers = std::ranges::count_if (shown, [sign] (const Member& member) { return member.change * sign > 0; });
    const auto most = movers > 0 ? std::min (static_cast<size_t> (movers), longestList) : longestList;
    shown.resize (std::min (most, shown.size() / 2));
    std::vector<std::string> codes;
    for (const auto& member : shown)
        codes.push_back (member.code);
    if (sign < 0)
        std::ranges::reverse (codes);                    // strongest first, as the two below have them
    shown = kind == ArticleKind::sectorNow ? membersNow (codes) : membersOn (codes, trade.day);
    if (sign < 0)
        std::ranges::reverse (shown);
    return tableOf (movers > 0 ? title : otherwise, shown);
}

void Reporter::tellSector()
{
    tellMembers();
    const auto* block = exchange.findBlock (about.code);
    tell ("kind", block->kind == blockKinds::industry ? "行业" : block->kind == blockKinds::theme ? "概念" : "地域");
    if (! trade.isOver() || ! trade.known || kind == ArticleKind::sectorNow)
        return;
    size_t count = 0, larger = 0;
    for (const auto& [code, net] : exchange.periodFlows().ofSectors (trade.day, trade.day))
        if (const auto* other = exchange.findBlock (code); other != nullptr && other->kind == block->kind)
        {
            ++count;
            larger += static_cast<double> (net) > trade.mainNet;
        }
    tell ("sectors", std::to_string (count));
    tell ("flowRank", std::to_string (larger + 1));
}

void Reporter::tellIndices()
{
    const bool isOver = trade.isOver();
    Exhibit table { .title = "主要指数", .columns = { "名称", isOver ? "收盘" : "开盘", "涨跌幅" } };
    if (isOver)
        table.columns.emplace_back ("成交额");
    struct Index { std::string name; double change; };
    std::vector<Index> main;                             // the three that everybody names
    std::string others;
    for (const auto* code : { "SH000001", "SZ399001", "SZ399006", "SH000300", "SH000016", "SZ399005" })
    {
        const auto& index = *exchange.find (code);
        const TradeAt market (exchange, index, article.time);
        if (! market.known)
            continue;
        Exhibit::Row row { index.code, { { index.name }, { fixedText (market.price, 2) }, changeCell (market.change) } };
        if (isOver)
            row.cells.push_back (moneyCell (market.amount));
        table.rows.push_back (std::move (row));
        if (main.size() == 3)
            continue;
        main.push_back ({ index.name, market.change });
        if (index.code != about.code)
            others += (others.empty() ? "" : "，") + index.name + (isOver ? moveText (market.change) : gapText (market.change));
    }
    tell ("others", others);
    facts.show ("indices", std::move (table));
    facts.mark ("main", about.code == "SH000001");
    if (main.size() < 3)
        return;
    const auto farthest = std::ranges::max (main, {}, [] (const Index& index) { return std::abs (index.change); });
    tell ("farthest", farthest.name + (isOver ? shortMove (farthest.change) : gapText (farthest.change)));
    facts.mark ("allUp", std::ranges::all_of (main, [] (const Index& index) { return index.change >= 0.005; }));
    facts.mark ("allDown", std::ranges::all_of (main, [] (const Index& index) { return index.change <= -0.005; }));
    facts.mark ("far", std::abs (farthest.change) >= (isOver ? 1 : 0.4));
}

void Reporter::tellIndustries()
{
    std::vector<std::string> codes;
    for (const auto* industry : exchange.blocksOfType (v1::eBlockType::industry))
        codes.push_back (industry->code);
    auto industries = facts.has ("session") ? membersNow (codes) : membersOn (codes, trade.day);
    if (industries.size() < 2 * longestList)
        return;
    tell ("bestSector", named (industries[0]));
    tell ("secondSector", named (industries[1]));
    tell ("worstSector", named (industries.back()));
    facts.mark ("sectorsRise", industries[1].change > 0);
    facts.mark ("sectorsFall", industries.back().change < 0);
    industries.erase (industries.begin() + longestList, industries.end() - longestList);
    auto table = tableOf ("行业涨跌", industries);
    table.hasBars = true;
    facts.show ("sectors", std::move (table));
}

//======================================================================================================================
// Pieces on the whole market during trade

void Reporter::tellSession()
{
    std::vector<std::string> codes;
    for (const auto& info : exchange.securities())
        if (info.type == securityTypes::share)
            codes.push_back (info.code);
    members = standings (codes, article.time);
    if (members.empty())
        return;
    const auto count = [&] (auto isCounted) { return std::to_string (std::ranges::count_if (members, isCounted)); };
    facts.mark ("session");
    facts.mark ("wide");
    const bool isNoon = about.code == seatsIndex;        // else the piece of half an hour after the opening
    facts.mark ("noon", isNoon);
    tell ("date", dayText (article.time));
    tell ("clock", isNoon ? "午间收盘" : timeText (article.time).substr (11, 5));
    tell ("rising", count (rises));
    tell ("falling", count (falls));
    tell ("limitUps", count ([] (const Member& share) { return share.limit > 0; }));
    tell ("limitDowns", count ([] (const Member& share) { return share.limit < 0; }));

    // The industry that most shares at their upper limit belong to.
    std::map<std::string, int> limits;
    for (const auto& share : members)
        if (const auto* industry = share.limit > 0 ? exchange.industryOf (share.code) : nullptr)
            ++limits[industry->name];
    facts.mark ("limitUps", ! limits.empty());
    if (limits.empty())
        return;
    const auto& [industry, most] = *std::ranges::max_element (limits, {}, [] (const auto& each) { return each.second; });
    facts.mark ("crowded", most >= 3);
    tell ("limitTrade", industry);
    tell ("limitsOfTrade", std::to_string (most));
}

void Reporter::tellRestOfSession()
{
    std::vector<std::string> codes;
    for (const auto& share : members)
        codes.push_back (share.code);
    const auto sumAt = [&] (int64_t time)
    {
        double sum = 0;
        for (const auto& share : exchange.standingsAt (codes, time, true))
            sum += share.amount;
        return sum;
    };
    const auto dayBefore = midnightOf (dayNumber (article.time) - 1);
    const double amount = sumAt (article.time);
    const double before = sumAt (dayBefore + article.time - beijingMidnight (article.time));             // at the same time of the day
    tell ("amount", moneyText (amount));
    if (before > 0)
        tell ("amountMove", (amount > before ? "增加" : "减少") + fixedText (100 * std::abs (amount / before - 1), 0) + "%");

    codes.clear();
    for (const auto& share : members)
        if (share.limit > 0)
            codes.push_back (share.code);
    auto limits = membersNow (codes);
    std::ranges::stable_sort (limits, std::greater(), &Member::amount);
    limits.resize (std::min (limits.size(), 2 * longestList));
    if (! limits.empty())
        facts.show ("limits", tableOf ("涨停股，成交额居前", limits));
    tellIndustries();
}

//======================================================================================================================
// The evening's pieces on the whole market

void Reporter::tellFunds()
{
    struct Flow { const v1::stBlock* sector; double net; };
    std::vector<Flow> flows;
    for (const auto& [code, net] : exchange.periodFlows().ofSectors (trade.day, trade.day))              // smallest first
        if (const auto* sector = exchange.findBlock (code); sector != nullptr && sector->kind == blockKinds::industry)
            flows.push_back ({ sector, static_cast<double> (net) });
    double sum = 0;
    for (const auto& flow : flows)
        sum += flow.net;
    if (flows.size() < 2 * longestList)
        return;
    facts.mark ("funds");
    tell ("date", dayText (trade.day));
    tell ("flow", flowText (sum));
    const auto inflows = std::ranges::count_if (flows, [] (const Flow& flow) { return flow.net > 0; });
    tell ("inflows", std::to_string (inflows));
    tell ("outflows", std::to_string (std::ssize (flows) - inflows));
    tell ("bestSector", inflows > 0 ? flows.back().sector->name : "");
    tell ("worstSector", inflows < std::ssize (flows) ? flows.front().sector->name : "");
    Exhibit table { .title = "行业主力净额 " + dayText (trade.day), .columns = { "行业", "主力净额", "涨跌幅" } };
    std::ranges::reverse (flows);
    flows.erase (flows.begin() + longestList, flows.end() - longestList);
    for (const auto& [sector, net] : flows)
    {
        const TradeAt itsTrade (exchange, *exchange.find (sector->code), article.time);
        table.rows.push_back ({ sector->code, { { sector->name }, flowCell (net), changeCell (itsTrade.change) } });
    }
    facts.show ("flows", std::move (table));
}

void Reporter::tellListed()
{
    struct Bought { ListedShare share; double money = 0; };
    std::vector<Bought> traded;
    auto listed = exchange.buyers().listed (trade.day);
    std::erase_if (listed, [&] (const ListedShare& share) { return exchange.isExample (share.code); });
    for (const auto& share : listed)
    {
        double money = 0;
        for (const auto& seat : share.seats)
            money += seat.name == institutionSeat ? seat.money : 0;
        if (money != 0)
            traded.push_back ({ share, money });
    }
    if (traded.size() < 2)
        return;
    std::ranges::stable_sort (traded, std::greater(), &Bought::money);
    const auto nameOf = [&] (const Bought& each) { return exchange.find (each.share.code)->name; };
    facts.mark ("seats");
    tell ("date", dayText (trade.day));
    tell ("count", std::to_string (listed.size()));
    tell ("traded", std::to_string (traded.size()));
    if (traded.front().money > 0)
    {
        tell ("best", nameOf (traded.front()));
        tell ("bestMoney", moneyText (traded.front().money));
    }
    if (traded.back().money < 0)
    {
        tell ("worst", nameOf (traded.back()));
        tell ("worstMoney", moneyText (traded.back().money));
    }
    Exhibit table { .title = "机构席位净额 " + dayText (trade.day), .columns = { "名称", "收盘", "涨跌幅", "机构净额" } };
    if (traded.size() > 2 * longestList)
        traded.erase (traded.begin() + longestList, traded.end() - longestList);
    for (const auto& each : traded)
    {
        const Exhibit::Cell name { nameOf (each) }, price { fixedText (each.share.price, 2) };
        table.rows.push_back ({ each.share.code, { name, price, changeCell (each.share.change), flowCell (each.money) } });
    }
    facts.show ("seats", std::move (table));
}
} // namespace market
