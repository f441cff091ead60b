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
constexpr size_t fewestDaysOfRun = 5;                    // on which investors buy, or sell; less isn't worth an article
constexpr unsigned anyButFinance = (everyBusiness & ~unsigned { finance }) | ordinary, factory = technology | material | machinery | newEnergy;

// What these industries decide differs from their neighbours: a game needs no raw material, a clinic tests no drug.
struct OtherBusinesses { const char* industry; unsigned businesses; };
constexpr OtherBusinesses otherBusinesses[] {
    { "软件开发", media | building }, { "IT服务", media | building }, { "游戏", media },
    { "医疗器械", machinery }, { "医药商业", retail }, { "纺织制造", farming },
    { "房地产", ordinary }, { "通信服务", ordinary }, { "医疗服务", ordinary },
    { "旅游及酒店", ordinary }, { "互联网电商", ordinary }, { "公路铁路", ordinary }
};

// What companies decide or run into, in turn. The sum of money is a part of last year's income, in percent; 0: no sum is told.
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

// "同比增长1.20%"; of a loss, in words.
std::string profitMove (double profit, double profitYearBefore)
{
    if (profit > 0 && profitYearBefore > 0)
        return growthText (100 * (profit / profitYearBefore - 1));
    if (profit > 0)
        return "同比扭亏为盈";
    if (profitYearBefore > 0)
        return "上年同期为盈利";
    return profit < profitYearBefore ? "亏损扩大" : "亏损收窄";
}

// Made-up news must fit its company: a bank builds no factory. One whose name belongs to a real company gets none that could harm it.
std::vector<Affair> affairsThatFit (unsigned businesses, bool isRealCompany)
{
    std::vector<Affair> fitting;
    for (const auto& affair : affairs)
    {
        const bool couldHarm = std::ranges::count (harmful, affair.mark) > 0;
        if ((affair.businesses & businesses) != 0 && ! (isRealCompany && couldHarm))
            fitting.push_back (affair);
    }
    return fitting;
}

struct Run { size_t days = 0; bool rises = false; double valueBefore = 0, valueNow = 0; };

// The days in a row, up to `lastDay`, on which a value such as a holding has only risen or only fallen.
template <typename Day> Run newestRun (std::vector<Day> history, double Day::*value, int64_t lastDay)
{
    std::erase_if (history, [&] (const Day& each) { return each.day > lastDay; });
    Run run;
    for (size_t i = history.size(); i > 1; --i)
    {
        const double now = history[i - 1].*value, dayBefore = history[i - 2].*value;
        const bool rises = now > dayBefore, changesDirection = run.days > 0 && rises != run.rises;
        if (now == dayBefore || changesDirection)
            break;
        run = { .days = run.days + 1, .rises = rises, .valueBefore = dayBefore, .valueNow = history.back().*value };
    }
    return run;
}

// The first three themes that a share belongs to: "甲、乙、丙". Themes of most shares say nothing of a company, and are left out.
std::string themesOf (const Exchange& exchange, const std::string& code)
{
    std::string themes;
    int count = 0;
    for (const auto* block : exchange.sectorsOf (code))
    {
        const bool isNarrowTheme = block->kind == blockKinds::theme && block->members.size() < membersOfBroadSector;
        if (! isNarrowTheme || count == 3)
            continue;
        addToList (themes, block->name);
        ++count;
    }
    return themes;
}
} // namespace

// The kinds of business that the company is in: they decide which news fits it.
unsigned Reporter::businesses() const
{
    const auto* industry = exchange.industryOf (about.code);
    if (industry == nullptr)
        return anyButFinance;
    for (const auto& exception : otherBusinesses)
        if (exception.industry == industry->name)
            return exception.businesses;
    for (const auto& row : industryTable())
        if (row.name == industry->name && row.business != everyBusiness)
            return row.business;
    return anyButFinance;                                // conglomerates do anything, but banks have news of their own
}

// Tells how the share did on a day, and which trading seats bought and sold most of it, as the exchange has published them.
void Reporter::tellSeats()
{
    tellTrade();
    tellTrend();
    compareWithIndexOfMarket();
    const auto days = exchange.buyers().sharesWithSeats (about.code, trade.day, trade.day);
    if (days.empty())
        return;
    double netOfInstitutions = 0, netOfAll = 0;
    Exhibit seats { .title = "龙虎榜席位 " + dayText (trade.day), .columns = { "席位", "净额" } };
    for (const auto& [name, money] : days[0].seats)
    {
        seats.rows.push_back ({ {}, { { name }, flowCell (money) } });
        netOfAll += money;
        if (name == institutionSeat)                     // all institutions trade under one name
            netOfInstitutions += money;
    }
    facts.show ("seats", std::move (seats));
    facts.mark ("listed");
    tell ("reason", days[0].reason);
    tell ("seatsNet", (netOfAll > 0 ? "净买入" : "净卖出") + moneyText (netOfAll));
    facts.mark ("institutions", std::abs (netOfInstitutions) >= 1e7);
    tell ("institutions", std::string ("机构") + (netOfInstitutions > 0 ? "净买入" : "净卖出") + moneyText (netOfInstitutions));
}

// Tells the results of the newest year with a report, and how they changed.
void Reporter::tellResults()
{
    yearlyResults = exchange.figures().yearlyResults (about.code);
    std::erase_if (yearlyResults, [&] (const YearFigures& year) { return year.published > article.time; });
    if (yearlyResults.size() < 2)
        return;
    const auto year = std::to_string (yearOf (yearlyResults.back().year));
    tell ("year", year);
    tell ("shortReport", year + "年年报");
    tellGrowth (year + "年", yearlyResults.back(), yearlyResults[yearlyResults.size() - 2]);
}

// Compares the income and profit of a period, such as "上半年", with a year before.
void Reporter::tellGrowth (const std::string& period, const YearFigures& newest, const YearFigures& before)
{
    const double incomeGrowth = 100 * (newest.income / before.income - 1);
    tell ("span", period);
    tell ("income", moneyText (newest.income));
    tell ("incomeMove", growthText (incomeGrowth));
    facts.mark ("incomeUp", incomeGrowth >= 2);
    facts.mark ("incomeDown", incomeGrowth <= -2);
    const bool isLoss = newest.profit <= 0, wasLoss = before.profit <= 0;
    tell ("profit", (isLoss ? "净亏损" : "净利润") + moneyText (newest.profit));
    tell ("profitMove", profitMove (newest.profit, before.profit));
    facts.mark ("loses", isLoss);
    facts.mark ("turned", wasLoss && ! isLoss);
    facts.mark ("losesLess", wasLoss && isLoss && newest.profit > before.profit);
    facts.mark ("losesMore", wasLoss && isLoss && newest.profit <= before.profit);
    if (! isLoss && ! wasLoss)                           // between a profit and a loss, percentages say nothing
        tellProfitGrowth (newest, before);
}

// Tells by how many percent a profit has grown within a year, and which part of the income it is: the margin.
void Reporter::tellProfitGrowth (const YearFigures& newest, const YearFigures& before)
{
    const double growth = 100 * (newest.profit / before.profit - 1);
    tell ("profitPercent", percentText (growth));
    facts.mark ("profitUp", growth >= 2);
    facts.mark ("profitDown", growth <= -2);
    const double margin = 100 * newest.profit / newest.income;
    const double formerMargin = 100 * before.profit / before.income;
    tell ("margin", percentText (margin));
    tell ("formerMargin", percentText (formerMargin));
    facts.mark ("marginUp", margin > formerMargin + 0.2);
    facts.mark ("marginDown", margin < formerMargin - 0.2);
}

// Finds what a piece of news tells of a company: a new report of its results, what it has decided or run into, or who buys its share.
void Reporter::tellStory()
{
    facts.mark ("company");
    tellResults();
    const auto day = beijingMidnight (article.time);
    const bool appearsOnFixedDays = hasFixedNewsDays (about.code);
    const bool hasNewReport = yearlyResults.size() >= 2 && yearlyResults.back().published > day - 7 * secondsPerDay;
    if (appearsOnFixedDays && hasNewReport)              // the reports of other companies have articles of their own
        return facts.mark ("results");
    if (! isStoryAboutInvestors (numberOfStory (about, day, kind)))
        return tellAffair();
    tellInvestors();
    // If nobody buys or sells for days on end, the article gets no headline and doesn't appear. Only on a fixed day, another story takes its place.
    const bool hasNothingToTell = ! facts.has ("northbound") && ! facts.has ("margin");
    if (hasNothingToTell && appearsOnFixedDays)
        tellAffair();
}

// Tells what a company has decided or run into, such as a large order. The company announces this, and the news tells the same a little later.
void Reporter::tellAffair()
{
    if (kind == ArticleKind::affair && yearlyResults.empty())            // there is no income to compare a sum of money with
        return facts.mark ("asUsual");
    // The stories of a company are numbered, and each takes the next affair that fits.
    const auto fitting = affairsThatFit (businesses(), exchange.isReal (about.code));
    const auto& affair = fitting[numberOfStory (about, beijingMidnight (article.time), kind) % fitting.size()];
    facts.mark (affair.mark);
    // These made-up figures are ready for whichever affair needs them.
    const auto* region = exchange.sectorOf (about.code, blockKinds::region);
    tell ("place", region != nullptr ? region->name : "");
    tell ("percentage", fixedText (3 + 9 * randomFraction (Choice::percentage), 0) + "%");
    tell ("count", std::to_string (20 + 10 * static_cast<int> (13 * randomFraction (Choice::shops))));
    tell ("rate", fixedText (1.9 + 1.4 * randomFraction (Choice::interestRate), 2) + "%");
    const bool namesMoney = affair.most > 0;
    if (! namesMoney || yearlyResults.empty())
        return;
    const auto& lastYear = yearlyResults.back();
    const double sum = sumOfMoney (affair.mark, affair.least, affair.most);
    tell ("year", std::to_string (yearOf (lastYear.year)));
    tell ("deal", moneyText (sum));
    tell ("dealPart", percentText (100 * sum / lastYear.income));
}

// Between two percentages of the last year's income. New shares bring in at most a quarter of what the company is worth: more isn't allowed.
double Reporter::sumOfMoney (Mark affair, double leastPercent, double mostPercent) const
{
    const double percent = leastPercent + (mostPercent - leastPercent) * randomFraction (Choice::sumOfMoney);
    const double sum = yearlyResults.back().income * percent / 100;
    if (affair != "placement")                           // this one alone brings new shares
        return sum;
    const double companyValue = exchange.figures().valuation (about.code, article.time).value;
    const double mostRaised = companyValue * (0.1 + 0.15 * randomFraction (Choice::placement));
    return companyValue > 0 ? std::min (sum, mostRaised) : sum;
}

// Tells who has bought or sold the share for days on end: northbound investors, or else those who trade on margin. It may be nobody.
void Reporter::tellInvestors()
{
    const auto lastPublishedDay = midnightOf (presentAt (article.time).day - 1);             // each day's figures come the next morning
    tellNorthbound (lastPublishedDay);
    if (! facts.has ("northbound"))
        tellMarginBuyers (lastPublishedDay);
}

// Tells for how many days in a row northbound investors, who buy through Hong Kong, have bought or sold the share. A few days aren't told.
void Reporter::tellNorthbound (int64_t lastDay)
{
    const auto run = newestRun (exchange.figures().northbound (about.code), &DayHolding::percent, lastDay);
    if (run.days < fewestDaysOfRun)
        return;
    facts.mark ("northbound");
    facts.mark (run.rises ? Mark ("buying") : Mark ("selling"));
    tell ("days", std::to_string (run.days));
    tell ("until", dayText (lastDay));
    tell ("held", percentText (run.valueNow));
    tell ("heldBefore", percentText (run.valueBefore));
}

// Tells for how many days in a row investors have borrowed more money to buy the share, or have paid some back. A few days aren't told.
void Reporter::tellMarginBuyers (int64_t lastDay)
{
    constexpr int daysLookedAt = 60;
    const int daysSince = tradingDayNumber (exchange.now()) - tradingDayNumber (lastDay);        // the list of days ends today
    const auto run = newestRun (exchange.figures().marginTrading (about.code, daysLookedAt + daysSince), &DayMargin::balance, lastDay);
    if (run.days < fewestDaysOfRun)
        return;
    facts.mark ("margin");
    facts.mark (run.rises ? Mark ("buying") : Mark ("selling"));
    tell ("days", std::to_string (run.days));
    tell ("balance", moneyText (run.valueNow));
    tell ("balanceMove", percentText (100 * (run.valueNow / run.valueBefore - 1)));
}

// Tells who the company is: where it sits, which themes its share belongs to, and, but for announcements, how it stands in its industry.
void Reporter::tellCompany()
{
    if (const auto* region = exchange.sectorOf (about.code, blockKinds::region))
        tell ("region", region->name);
    tell ("concepts", themesOf (exchange, about.code));
    if (article.subject == Subject::announcement)
        return;
    const bool areResultsTold = facts.has ("results") || ! yearlyResults.empty();
    if (! areResultsTold)
        tellResults();
    if (const auto* industry = exchange.industryOf (about.code))
    {
        tell ("trade", industryText (industry->name));
        tellValuation (*industry);
        tellPeers (*industry);
    }
}

// What the share cost on the evening before the article, beside others of its industry.
void Reporter::tellValuation (const v1::stBlock& industry)
{
    const auto valuation = exchange.figures().valuation (about.code, article.time);
    const auto medianOfLastDay = exchange.figures().medianPriceEarnings (industry.code, 1, article.time);
    facts.mark ("earns", valuation.pe > 0);
    tell ("pe", fixedText (valuation.pe, 2));
    tell ("pb", valuation.pb > 0 ? fixedText (valuation.pb, 2) : "");
    tell ("medianPe", medianOfLastDay.empty() ? "" : fixedText (medianOfLastDay[0].value, 2));
}

// Compares the share with the others of its industry: their moves on the day that the article speaks of.
void Reporter::tellPeers (const v1::stBlock& industry)
{
    if (! trade.known)
        return;
    const auto peers = membersOf (industry.members);
    const auto own = std::ranges::find (peers, about.code, &Member::code);
    if (own == peers.end())
        return;
    if (trade.isOver())
        tell ("turnover", percentText (own->turnover));
    constexpr size_t fewestPeers = 4;
    if (peers.size() < fewestPeers)
        return;
    const auto rising = std::ranges::count_if (peers, [] (const Member& peer) { return peer.change > 0; });
    const auto stronger = std::ranges::count_if (peers, [&] (const Member& peer) { return peer.change > own->change; });
    tell ("peers", std::to_string (peers.size()));
    tell ("risingPeers", std::to_string (rising));
    tell ("rank", std::to_string (stronger + 1));
    if (facts.textOf ("index").empty())
        compareWithIndexOfMarket();
    if (trade.isOver())
        compareWithIndustry (industry);
    std::vector<Member> shown;                           // the strongest, and the share itself
    for (const auto& peer : peers)
        if (shown.size() < longestList || peer.code == about.code)
            shown.push_back (peer);
    const auto time = dayText (trade.day) + (trade.isOver() ? "" : " " + facts.textOf ("clock"));
    facts.show ("peers", tableOf (industryText (industry.name) + "涨跌幅 " + time, shown));
}

// Compares the share's move on a day that is over with the move of its industry.
void Reporter::compareWithIndustry (const v1::stBlock& industry)
{
    const TradeAt wholeIndustry (exchange, *exchange.find (industry.code), article.time);
    if (! wholeIndustry.known)
        return;
    tell ("industryMove", moveText (wholeIndustry.change));
    tell ("excess", fixedText (std::abs (trade.change - wholeIndustry.change), 2));
    facts.mark ("beats", trade.change > wholeIndustry.change);
    facts.mark ("lags", trade.change <= wholeIndustry.change);
}
} // namespace market
