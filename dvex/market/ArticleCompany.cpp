// What articles tell of companies: their results and business, who buys their shares, and how they are valued.
#include <algorithm>

#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "Clock.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr size_t longestList = 5;
constexpr unsigned anyButFinance = (everyBusiness & ~unsigned { finance }) | ordinary, factory = technology | material | machinery | newEnergy;

// What these industries decide differs from their neighbours: a game needs no raw material, a clinic tests no drug.
struct OwnWay { const char* industry; unsigned business; };
constexpr OwnWay ownWays[] {
    { "软件开发", media | building }, { "IT服务", media | building }, { "游戏", media },
    { "医疗器械", machinery }, { "医药商业", retail }, { "纺织制造", farming },
    { "房地产", ordinary }, { "通信服务", ordinary }, { "医疗服务", ordinary },
    { "旅游及酒店", ordinary }, { "互联网电商", ordinary }, { "公路铁路", ordinary }
};

// What companies decide or run into, in turn. The sum of money is a part of last year's income, in percent.
struct Affair { Mark mark; unsigned businesses; double least, most; };
constexpr Affair affairs[] {
    { "order", factory | building | power | transport, 2, 12 },
    { "purchase", anyButFinance, 3, 15 },
    { "price", material | food | household | farming | fuel, 0, 0 },
    { "plant", factory | food | household | farming | medicine, 4, 18 },
    { "fine", factory | fuel | power | food | farming | household | medicine, 0.02, 0.3 },
    { "drug", medicine, 2, 8 },
    { "stores", retail | household | food, 1, 4 },
    { "supply", factory | food | farming, 4, 20 },
    { "sale", anyButFinance, 2, 8 },
    { "halt", material | fuel | newEnergy | food, 0, 0 },
    { "licence", media | technology, 1, 5 },
    { "placement", anyButFinance, 6, 25 },
    { "land", factory | food | household | medicine, 1, 6 },
    { "lostOrder", factory | food | household, 3, 12 },
    { "abroad", factory | medicine | building, 1, 8 },
    { "jointVenture", anyButFinance, 2, 9 },
    { "lawsuit", technology | medicine | machinery | household | media, 1, 5 },
    { "fleet", transport, 3, 12 },
    { "bond", finance, 5, 20 },
    { "capital", finance, 2, 8 },
    { "badLoans", finance, 1, 5 },
    { "credit", finance, 2, 8 },
    { "offices", finance, 0.1, 0.5 },
    { "financeFine", finance, 0.03, 0.12 }
};
constexpr Mark harmful[] { "fine", "halt", "lostOrder", "lawsuit", "financeFine" };          // not told of companies that exist

std::string profitMove (double now, double before)
{
    if (now > 0 && before > 0)
        return growthText (100 * (now / before - 1));
    if (now > 0)
        return "同比扭亏为盈";
    if (before > 0)
        return "上年同期为盈利";
    return now < before ? "亏损扩大" : "亏损收窄";
}
} // namespace

unsigned Reporter::business() const
{
    const auto* industry = exchange.industryOf (about.code);
    if (industry == nullptr)
        return anyButFinance;
    for (const auto& way : ownWays)
        if (way.industry == industry->name)
            return way.business;
    for (const auto& row : industryTable())
        if (row.name == industry->name && row.business != everyBusiness)
            return row.business;
    return anyButFinance;
}

//======================================================================================================================
// What is new of a company

// The seats with the largest trades of the day, as the exchange has published them.
void Reporter::tellSeats()
{
    const auto days = exchange.buyers().listed (about.code, trade.day, trade.day);
    if (days.empty())
        return;
    double institutions = 0, all = 0;
    Exhibit seats { .title = "龙虎榜席位 " + dayText (trade.day), .columns = { "席位", "净额" } };
    for (const auto& [name, money] : days[0].seats)
    {
        seats.rows.push_back ({ {}, { { name }, flowCell (money) } });
        institutions += name == institutionSeat ? money : 0;
        all += money;
    }
    facts.mark ("listed");
    tell ("reason", days[0].reason);
    tell ("seatsNet", (all > 0 ? "净买入" : "净卖出") + moneyText (all));
    facts.mark ("institutions", std::abs (institutions) >= 1e7);
    tell ("institutions", std::string ("机构") + (institutions > 0 ? "净买入" : "净卖出") + moneyText (institutions));
    facts.show ("seats", std::move (seats));
}

void Reporter::tellResults()
{
    results = exchange.figures().yearlyResults (about.code);
    std::erase_if (results, [&] (const YearFigures& year) { return year.published > article.time; });
    if (results.size() < 2)
        return;
    const auto year = std::to_string (yearOf (results.back().year));
    tell ("year", year);
    tell ("shortReport", year + "年年报");
    tellGrowth (year + "年", results.back(), results[results.size() - 2]);
}

void Reporter::tellGrowth (const std::string& span, const YearFigures& newest, const YearFigures& before)
{
    // An article that also knows other figures speaks of these.
    constexpr Mark marks[] { "incomeUp", "incomeDown", "profitUp", "profitDown", "marginUp", "marginDown",
                             "loses", "losesLess", "losesMore", "turned" };
    for (const auto mark : marks)
        facts.forget (mark);
    const double income = 100 * (newest.income / before.income - 1);
    const double profit = 100 * (newest.profit / before.profit - 1);
    tell ("span", span);
    tell ("income", moneyText (newest.income));
    tell ("incomeMove", growthText (income));
    tell ("incomePercent", percentText (income));
    tell ("profit", (newest.profit > 0 ? "净利润" : "净亏损") + moneyText (newest.profit));
    tell ("profitMove", profitMove (newest.profit, before.profit));
    facts.mark ("incomeUp", income >= 2);
    facts.mark ("incomeDown", income <= -2);
    facts.mark ("loses", newest.profit <= 0);
    facts.mark ("turned", newest.profit > 0 && before.profit <= 0);
    facts.mark ("losesLess", newest.profit <= 0 && before.profit < newest.profit);
    facts.mark ("losesMore", newest.profit <= 0 && before.profit <= 0 && newest.profit <= before.profit);
    if (newest.profit <= 0 || before.profit <= 0)
        return;
    tell ("profitPercent", percentText (profit));
    facts.mark ("profitUp", profit >= 2);
    facts.mark ("profitDown", profit <= -2);
    const double margin = 100 * newest.profit / newest.income;
    const double formerMargin = 100 * before.profit / before.income;
    tell ("margin", percentText (margin));
    tell ("formerMargin", percentText (formerMargin));
    facts.mark ("marginUp", margin > formerMargin + 0.2);
    facts.mark ("marginDown", margin < formerMargin - 0.2);
}

void Reporter::tellStory()
{
    const auto day = beijingMidnight (article.time);
    if (hasOwnSchedule (about.code) && results.size() >= 2 && results.back().published > day - 7 * secondsPerDay)
        return facts.mark ("results");
    const auto turn = storyNumber (about, day, kind);
    if (! isAboutInvestors (turn))
        return tellAffair (turn);
    // Where nobody buys or sells for days on end there is no article, except on the fixed days of a share that has some.
    if (! tellInvestors() && hasOwnSchedule (about.code))
        tellAffair (turn);
}

void Reporter::tellAffair (uint64_t turn)
{
    if (kind == ArticleKind::affair && results.empty())  // nothing to compare a sum with
        return facts.mark ("unnamed");
    const auto* region = exchange.blockOf (about.code, blockKinds::region);
    const auto own = business();
    const bool isReal = exchange.isReal (about.code);
    std::vector<const Affair*> fitting;
    for (const auto& affair : affairs)
    {
        const bool isHarmful = std::ranges::count (harmful, affair.mark) > 0;
        if ((affair.businesses & own) != 0 && ! (isReal && isHarmful))
            fitting.push_back (&affair);
    }
    const auto& affair = *fitting[turn % fitting.size()];
    facts.mark (affair.mark);
    tell ("place", region != nullptr ? region->name : "");
    tell ("percentage", fixedText (3 + 9 * part (10), 0) + "%");
    tell ("count", std::to_string (20 + 10 * static_cast<int> (13 * part (11))));
    tell ("rate", fixedText (1.9 + 1.4 * part (12), 2) + "%");
    if (results.empty() || affair.most == 0)
        return;
    const double income = results.back().income;
    double deal = income * (affair.least + (affair.most - affair.least) * part (13)) / 100;
    if (affair.mark == "placement")                      // new shares are at most three tenths of the old ones
        if (const double value = exchange.figures().valuation (about.code, article.time).value; value > 0)
            deal = std::min (deal, value * (0.1 + 0.15 * part (14)));
    tell ("year", std::to_string (yearOf (results.back().year)));
    tell ("deal", moneyText (deal));
    tell ("dealPart", percentText (100 * deal / income));
}

// Those who buy or sell a share for days on end: northbound investors, and who trades on margin. false: nobody does.
bool Reporter::tellInvestors()
{
    constexpr int fewest = 5;                            // days in a row
    const auto lastDay = midnightOf (presentAt (article.time).day - 1);          // published on the morning of the next trading day
    const auto runOf = [&] (auto& days, auto valueOf)
    {
        std::erase_if (days, [&] (const auto& each) { return each.day > lastDay; });
        int run = 0;
        for (size_t i = days.size(); i > 1; --i)
        {
            const double move = valueOf (days[i - 1]) - valueOf (days[i - 2]);
            if (move == 0 || move * run < 0)
                break;
            run += move > 0 ? 1 : -1;
        }
        return run;
    };
    if (auto holdings = exchange.figures().northbound (about.code); ! holdings.empty())
        if (const int run = runOf (holdings, [] (const DayHolding& each) { return each.percent; }); std::abs (run) >= fewest)
        {
            const auto& newest = holdings.back();
            const double before = holdings[holdings.size() - 1 - static_cast<size_t> (std::abs (run))].percent;
            facts.mark ("northbound");
            facts.mark ("buying", run > 0);
            facts.mark ("selling", run < 0);
            tell ("days", std::to_string (std::abs (run)));
            tell ("until", dayText (lastDay));
            tell ("held", percentText (newest.percent));
            tell ("heldBefore", percentText (before));
            return true;
        }
    constexpr int daysOfMargin = 60;
    const int since = dayNumber (exchange.now()) - dayNumber (lastDay);
    if (auto margin = exchange.figures().marginTrading (about.code, daysOfMargin + since); margin.size() > fewest)
        if (const int run = runOf (margin, [] (const DayMargin& each) { return each.balance; }); std::abs (run) >= fewest)
        {
            const double before = margin[margin.size() - 1 - static_cast<size_t> (std::abs (run))].balance;
            facts.mark ("margin");
            facts.mark ("buying", run > 0);
            facts.mark ("selling", run < 0);
            tell ("days", std::to_string (std::abs (run)));
            tell ("balance", moneyText (margin.back().balance));
            tell ("balanceMove", percentText (100 * (margin.back().balance / before - 1)));
            return true;
        }
    return false;
}

//======================================================================================================================
// Who it is, and how it stands among others

void Reporter::tellCompany()
{
    if (const auto* region = exchange.blockOf (about.code, blockKinds::region))
        tell ("region", region->name);
    std::string concepts;
    int count = 0;
    for (const auto* block : exchange.blocksOf (about.code))
        if (block->kind == blockKinds::theme && block->members.size() < broadSector && ++count <= 3)
            concepts += (concepts.empty() ? "" : "、") + block->name;
    tell ("concepts", concepts);
    if (article.subject == Subject::announcement)
        return;
    if (results.empty())
        tellResults();
    if (const auto* industry = exchange.industryOf (about.code))
    {
        tell ("trade", tradeText (industry->name));
        tellValuation (*industry);
        tellPeers (*industry);
    }
}

// On the evening before, beside others of its industry.
void Reporter::tellValuation (const v1::stBlock& industry)
{
    const auto valuation = exchange.figures().valuation (about.code, article.time);
    const auto median = exchange.figures().medianRatios (industry.code, 1, article.time);
    facts.mark ("earns", valuation.pe > 0);
    tell ("pe", fixedText (valuation.pe, 2));
    tell ("pb", valuation.pb > 0 ? fixedText (valuation.pb, 2) : "");
    tell ("medianPe", median.empty() ? "" : fixedText (median[0].value, 2));
}

void Reporter::tellPeers (const v1::stBlock& industry)
{
    if (! trade.known)
        return;
    const auto peers = trade.isOver() ? membersOn (industry.members, trade.day) : membersNow (industry.members);
    const auto own = std::ranges::find (peers, about.code, &Member::code);
    if (own == peers.end())
        return;
    if (trade.isOver())
        tell ("turnover", percentText (own->turnover));
    if (peers.size() < 4)
        return;
    tell ("risingPeers", std::to_string (std::ranges::count_if (peers, [] (const Member& member) { return member.change > 0; })));
    tell ("peers", std::to_string (peers.size()));
    tell ("rank", std::to_string (1 + std::ranges::count_if (peers, [own] (const Member& member) { return member.change > own->change; })));
    if (facts.textOf ("index").empty())
        tellIndexOfMarket();
    if (const TradeAt whole (exchange, *exchange.find (industry.code), article.time); whole.known && trade.isOver())
    {
        tell ("industryMove", moveText (whole.change));
        tell ("excess", fixedText (std::abs (trade.change - whole.change), 2));
        facts.mark ("beats", trade.change > whole.change);
        facts.mark ("lags", trade.change <= whole.change);
    }
    auto shown = std::vector (peers.begin(), peers.begin() + static_cast<std::ptrdiff_t> (std::min (longestList, peers.size())));
    if (std::ranges::find (shown, about.code, &Member::code) == shown.end())
        shown.push_back (*own);
    const auto when = dayText (trade.day) + (trade.isOver() ? "" : " " + facts.textOf ("clock"));
    facts.show ("peers", tableOf (tradeText (industry.name) + "涨跌幅 " + when, shown));
}

} // namespace market
